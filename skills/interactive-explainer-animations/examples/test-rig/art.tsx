// The groups that keep their shape. They are made once; the live stage moves them and paints between them.
import { Dots, FaceText, Line, Solid } from "../../kit/components/draw";
import { Solids } from "../shared/solids";
import {
  BASE_ART,
  CARRIAGE_ART,
  DIAL_ART,
  FINGER_ART,
  FRAME_ART,
  PLUNGER_ART,
  PROBE_ART,
  RAIL_ART,
  REST_OUTLINE,
  RIDER,
  RODS,
} from "./geometry";
import { type Groups, StretchLive } from "./live";

/**
 * Handed to the live stage as the figure's label. Its sizes and counts are written out, not
 * derived from the geometry, so a change to the glass, the rods or the springs has to be made here
 * too, and in the caption of figure.tsx, which repeats the 120 × 32 size, the two rods and the
 * four springs.
 */
export const LABEL =
  "A test rig for a glass button. A 120 × 32 capsule of glass sits on a carriage that slides on two guide rods inside a frame, held at rest by four coil springs, two at each end. A finger probe hangs from a carriage on a rail behind it: it comes down to press the glass, which swells, then slides along the rail to pull, and the glass leans after it, giving less the further it goes. A dial gauge at the end of the frame reads the lean. Let go and the springs bring it back, once past rest.";

/**
 * Built once when the module loads, so the stage gets the same elements on each render and React
 * can skip what is inside them. Within a group the order is the painting order: a solid comes
 * before the lines and screws that lie on it, or it would cover them. The near bushes are picked
 * by index and depend on the order of BUSHES in geometry.ts, where 1 and 3 are the two at +ROD_Y.
 * With two screws to a bush, `screw % 4 > 1` keeps screws 2, 3, 6 and 7, which belong to those
 * same bushes.
 */
const GROUPS: Groups = {
  base: (
    <g>
      <path className="iso-halo" d={BASE_ART.halo} />
      {BASE_ART.feet.map(([pad, post]) => (
        <g key={pad.fill}>
          <Solid paths={pad} tone="lo" />
          <Solid paths={post} tone="mid" />
        </g>
      ))}
      <Solid paths={BASE_ART.slab} tone="mid" />
      <Line d={BASE_ART.groove} />
      <Line d={BASE_ART.screwRings} />
      <Dots points={BASE_ART.screws} />
      <Solid paths={BASE_ART.plate} tone="lo" crease="none" />
      <Line d={BASE_ART.plateLine} tone="faint" />
      <Line d={BASE_ART.plateRule} free />
      <Dots points={BASE_ART.plateScrews} size={0.45} />
    </g>
  ),
  rail: (
    <g>
      <Solids of={RAIL_ART.feet} tone="lo" />
      <Dots points={RAIL_ART.footScrews} size={0.45} />
      <Solids of={RAIL_ART.posts} />
      <Line d={RAIL_ART.postLines} tone="faint" free />
      <Solid paths={RAIL_ART.rail} tone="mid" />
      <Line d={RAIL_ART.ruleBase} tone="faint" free />
      <Line d={RAIL_ART.ruleMinor} />
      <Line d={RAIL_ART.ruleMajor} tone="mid" />
      <Dots points={RAIL_ART.railScrews} />
      <Solids of={RAIL_ART.stops} />
    </g>
  ),
  rider: (
    <g>
      <Solid paths={RIDER.body} />
      <Line d={RIDER.tick} tone="hi" free />
    </g>
  ),
  block: (
    <g>
      <Solid paths={PROBE_ART.block} tone="mid" />
      <Line d={PROBE_ART.blockLine} tone="faint" />
      <Dots points={PROBE_ART.blockScrews} size={0.45} />
      <Solid paths={PROBE_ART.thumb} tone="mid" />
      <Line d={PROBE_ART.thumbKnurl} />
      <Solid paths={PROBE_ART.pointer} tone="mid" crease="none" />
      <Line d={PROBE_ART.index} tone="lit" free />
    </g>
  ),
  frameBack: (
    <g>
      <Solid paths={FRAME_ART.back} tone="mid" />
      <Dots points={FRAME_ART.backScrews} />
      <Solid paths={FRAME_ART.left} tone="mid" />
      <Dots points={FRAME_ART.leftScrews} />
      <Solid paths={FRAME_ART.floor} tone="lo" crease="none" flat />
      <Line d={FRAME_ART.grid} tone="faint" />
      <Line d={FRAME_ART.leftBores} />
    </g>
  ),
  rods: <Solids of={RODS} crease="none" />,
  carriage: (
    <g>
      <path className="iso-halo ms-shadow" d={CARRIAGE_ART.halo} />
      <Solid paths={CARRIAGE_ART.plate} tone="mid" />
      <Line d={CARRIAGE_ART.seatInner} tone="faint" />
      <Line d={CARRIAGE_ART.seat} />
      <Dots points={CARRIAGE_ART.rivets} size={0.4} tone="lo" />
      <Solids of={CARRIAGE_ART.bushes} />
      <Dots points={CARRIAGE_ART.bushScrews} size={0.45} />
      <Line d={CARRIAGE_ART.bushBores} />
      <Solid paths={CARRIAGE_ART.contact} tone="mid" />
    </g>
  ),
  // Stretched, the glass reaches behind these two, so they are painted over it once more.
  nearBushes: (
    <g>
      <Solids of={[CARRIAGE_ART.bushes[1], CARRIAGE_ART.bushes[3]]} />
      <Dots points={CARRIAGE_ART.bushScrews.filter((_, screw) => screw % 4 > 1)} size={0.45} />
      <Line d={CARRIAGE_ART.bushBores} />
    </g>
  ),
  plunger: (
    <g>
      <Solid paths={PLUNGER_ART.rod} tone="mid" crease="none" />
      <Solid paths={PLUNGER_ART.collar} tone="mid" />
    </g>
  ),
  rest: <Line d={REST_OUTLINE} tone="mid" dotted />,
  frameFront: (
    <g>
      <Solid paths={FRAME_ART.right} tone="mid" />
      <Dots points={FRAME_ART.rightScrews} />
      <Line d={FRAME_ART.rodEnds} />
      <Dots points={FRAME_ART.rodNuts} size={0.55} />
      <Line d={FRAME_ART.bore} />
      <Solid paths={FRAME_ART.front} tone="mid" />
      <Dots points={FRAME_ART.frontScrews} />
      <Line d={FRAME_ART.ticksMinor} />
      <Line d={FRAME_ART.ticksMajor} tone="mid" />
      <Line d={FRAME_ART.zero} tone="hi" free />
    </g>
  ),
  dial: (
    <g>
      <Solid paths={DIAL_ART.stand} tone="lo" />
      <Dots points={DIAL_ART.standScrews} size={0.45} />
      <Solid paths={DIAL_ART.sleeve} tone="mid" />
      <Solid paths={DIAL_ART.clamp} tone="mid" crease="none" />
      <Solids of={[DIAL_ART.lug, DIAL_ART.puck]} />
      <Line d={DIAL_ART.band} tone="faint" />
      <Line d={DIAL_ART.knurl} tone="faint" />
      <Line d={DIAL_ART.bezel} />
      <Line d={DIAL_ART.face} tone="faint" />
      <Line d={DIAL_ART.minor} />
      <Line d={DIAL_ART.major} tone="mid" />
      <Dots points={DIAL_ART.give} size={0.55} tone="hi" />
      <FaceText transform={DIAL_ART.label} size={2.6} tone="lo" anchor="middle">
        px
      </FaceText>
      <Solids of={[DIAL_ART.crown, DIAL_ART.crownCap]} />
    </g>
  ),
  finger: (
    <g>
      <Solid paths={FINGER_ART.pad} />
      <Line d={FINGER_ART.padRing} />
      <Solid paths={FINGER_ART.collar} tone="mid" />
      <Solid paths={FINGER_ART.stem} tone="mid" crease="none" />
      <Line d={FINGER_ART.marks} />
    </g>
  ),
  arm: (
    <g>
      <Solids of={[PROBE_ART.collar, PROBE_ART.housing]} />
      <Line d={PROBE_ART.housingSeam} tone="faint" />
      <Solid paths={PROBE_ART.lock} tone="mid" crease="none" />
      <Solids of={[PROBE_ART.lockHead, PROBE_ART.cap, PROBE_ART.arm]} />
      <Line d={PROBE_ART.armLine} tone="faint" free />
      <Dots points={PROBE_ART.armScrews} size={0.45} />
    </g>
  ),
};

/**
 * Spreads the groups into props of the same names, so a key in GROUPS has to match what the stage
 * expects, as the Groups type demands. Nothing here depends on state: label and groups are the
 * same on each render, and whatever moves is left to StretchLive.
 */
export function StretchArt() {
  return <StretchLive label={LABEL} {...GROUPS} />;
}
