// The figure's words. Every number in them comes from the model.
import type { LegendKey } from "../../kit/iso-kit";
import { DATA } from "./data";
import { BEAT, SLOPE, stateOf } from "./model";
import { LAMP, Z } from "./sizes";

export const [AT_16, AT_28] = [16, 28].map((frequency) => stateOf(frequency, 50, DATA.optics));

const paperDown = ((Z.water - Z.paper) / 10).toFixed(1);
const magnification = DATA.optics.magnification.toFixed(2);

export const TITLE = "Ripple tank";
export const HINT = "Move across for f · up and down for spacing";
export const HOW_TO =
  "Ripple tank. Move the pointer across the tank to set the frequency and up or down to set the dipper spacing; or use the left and right arrow keys for frequency and up and down for spacing, with Shift for bigger steps.";
export const LABEL =
  "A ripple tank on a base plate: a shallow glass-bottomed tank of water standing on four tall legs with knurled levelling screws, high over a paper screen. A strobe lamp on an arm from a post behind the tank shines down through the water. A bridge across the tank carries a vibrating bar on two coil springs, shaken by a small motor with an eccentric; two point dippers on the bar touch the water. A control box beside the paper sets the frequency. The two sets of circular ripples interfere; the water's surface sheen moves with them, and the lamp projects the pattern of bright crest lines and grey nodal lines onto the paper far below.";

export const KEYS: LegendKey[] = [
  { mark: "lit", label: "Two dippers, in phase: the sources" },
  { mark: "raised", label: "Tank on legs, bridge and vibrating bar" },
  { mark: "flat", label: `The paper, ${paperDown} cm down: the pattern ${magnification}× life size` },
];

export const CAPTION = [
  `A ripple tank seen by strobe light. Two dippers on one vibrating bar touch 6 mm of water in phase; the lamp flashes ${BEAT} times a second slower than they dip, so each wave seems to crawl outward at ${BEAT} Hz, which is honest slow motion.`,
  `Ripples this small are held flat by surface tension as well as gravity, ω² = (gk + σk³/ρ) tanh kh, so at 16 Hz the wavelength is ${(AT_16.lambdaMm / 10).toFixed(2)} cm and a crest travels ${(100 * AT_16.speed).toFixed(0)} cm/s.`,
  `Wherever the paths from the two dippers differ by half a wavelength the waves cancel, so dippers d apart draw 2⌊d/λ + ½⌋ nodal lines: ${AT_16.nodal} at 5 cm.`,
  `A crest one wavelength out stands only ${AT_16.amplitude.toFixed(3)} mm high (ka = ${SLOPE}), yet it is a weak lens.`,
  `The lamp is ${((LAMP[2] - Z.water) / 10).toFixed(1)} cm above the water and the paper ${paperDown} cm below it, so the shadow is ${magnification} times life size and the paper sits ${AT_16.focus.toFixed(2)} of a crest's focal length down at 16 Hz, ${AT_28.focus.toFixed(2)} at 28 Hz.`,
  "Near the dippers, where the two waves add, the light passes through focus and every crest draws a sharp bright line, and the plain grey bands that break them are the nodal lines.",
  "A sloped foam beach inside the walls soaks up each wave before it can reflect.",
  "The damping here is clean water's viscosity alone, so these ripples carry farther than in a real tank, where a surface film calms them sooner.",
].join(" ");
