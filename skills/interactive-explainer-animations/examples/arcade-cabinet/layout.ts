// The places that drawing and page agree on. A unit is 5 mm; y runs from the back toward the player.
import type { Point3, Projection } from "../../kit/iso-kit";
import { add3, mul3, unit3 } from "../../kit/lathe";
import type { Stick } from "./parts";

export const [W, H] = [600, 760];
export const P: Projection = {
  origin: [174.857, 578.454],
  scale: 1.2436993959816403,
  azimuth: 146,
  elevation: 24,
};

/** The inside runs from −SIDE to SIDE. */
export const SIDE = 60;
export const METER_START = 4127;

/**
 * The slope falls 11 over 42: y 136 gives z 195, y 178 gives 184 and the stick's y 160 gives about
 * 188.7. These ends match the cabinet's side profile.
 */
export const panelAt = (x: number, y: number): Point3 => [x, y, 195 - ((y - 136) * 11) / 42];
const nc = unit3([0, 11, 42]);
const dc = unit3([0, 42, -11]);
const o = panelAt(-49, 160);
const OUTWARD: [string, Point3][] = [
  ["left", [-1, 0, 0]],
  ["right", [1, 0, 0]],
  ["up", mul3(dc, -1)],
  ["down", dc],
];
/**
 * Switches sit 10.4 below the panel along its normal and 4.6 out from the stick's axis.
 */
const stick: Stick = {
  o,
  nc,
  dc,
  pivot: -4,
  switches: OUTWARD.map(([id, out]) => ({ id, c: add3(add3(o, mul3(nc, -10.4)), mul3(out, 4.6)), out })),
};

const chute = { x0: -50, x1: -10, y0: 148, y1: 104, z0: 82, slope: Math.tan(Math.PI / 6) };
/**
 * Height of the chute at a given y: 82 at the front, y 148, falling to about 56.6 at y 104.
 */
export const chuteZ = (y: number) => chute.z0 - chute.slope * (chute.y0 - y);

/**
 * `tray.top` is the height of the last coin, 1.8 + 0.42 * 6 = 4.32. It is written out, so a new
 * `step` or `count` needs a new `top`.
 */
export const DATA = {
  P,
  stick,
  tray: { x: -74, y: 188, top: 4.32, step: 0.42, count: 7 },
  slot: { x: -42, y: 159.8, z: 104 },
  mech: { x0: -48.5, x1: -35.5, y0: 141, y1: 150, z0: 84, z1: 106 },
  chute,
  wire: { from: [-50.7, 124, chuteZ(124) + 1.4] as Point3, length: 13 },
  box: { x0: -58, x1: -16, y0: 62, y1: 104, z0: 8, z1: 30 },
  meter: METER_START,
};
export type Data = typeof DATA;
