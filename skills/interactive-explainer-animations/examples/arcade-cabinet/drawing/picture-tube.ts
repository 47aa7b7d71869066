/*
 * Draws the tilted picture tube behind its pane, from the glass back to the small board on the
 * neck. The parts share the frame `F`: station 0 is the front of the pane and negative stations go
 * deeper, with neighbouring parts meeting at common stations. The live screen is painted as part
 * of the bezel, so it takes the bezel's place in the order.
 */
import * as A from "../../../kit/audit";
import { axisVector, fadedSvg, groupSvg, iso, type Plane, type Point3 } from "../../../kit/iso-kit";
import { arcOf, frameOf, pointOf, ribsOf, unit3 } from "../../../kit/lathe";
import { L } from "../../shared/pen";
import { P, SIDE } from "../layout";
import { SCREEN } from "../screen";
import { D, loop, prism, R, rect, rod, rounded, shape, turned, X } from "./items";
import { placeIn } from "./prism-paths";

/** The axis looks at the player from the middle of the tilted glass; v runs down it, as the raster's rows do. */
const F = frameOf([0, 123, 250.5], unit3([0, 111, 26]), X, unit3([0, 26, -111]));
/**
 * Half the length of the profile edge from (110, 306) to (136, 195), which is about 114. `F` has
 * its origin at the middle of that edge and its v along it, so all three must change together.
 */
const HALF_GLASS = 57;
const FACE = -2;
const RASTER_SCALE = 1.2;
const NECK_END = -92;

/** A point on the tube's axis, so far behind the board on its neck. */
export const behindNeck = (by: number): Point3 => pointOf(F, NECK_END - 1.2 - by, 0, 0);

const at = (s: number, polygon: Plane[]) => loop(polygon.map((point) => placeIn(F, s, point)));

function face() {
  const opening = at(FACE, rounded(38, 48, 8));
  // Builds the six numbers of an SVG matrix: the page vectors of u and v, scaled, then the
  // projected middle of the face. Raster x thus follows u, raster y follows v, and raster (0, 0)
  // lands at the centre.
  const axes = [F.u, F.v].flatMap((axis) => axisVector(P, axis).map((by) => by * RASTER_SCALE));
  const matrix = [...axes, ...iso(pointOf(F, FACE, 0, 0), P)].map((value) => value.toFixed(3));
  // The order matters: the bezel comes after the screen and so covers a picture that runs past the
  // opening.
  return [
    `<path class="ac-glass" data-part="glass" d="${opening}"/>`,
    groupSvg(SCREEN.svg(), { "data-part": "screen", transform: `matrix(${matrix.join(" ")})` }),
    shape("ac-bezel", at(FACE, rounded(43, 52, 10)) + opening),
    L(opening, { tone: "mid" }),
    L(at(FACE, rounded(43, 52, 10))),
  ].join("");
}

export function pictureTube() {
  // The pane is clear: only its edge and the glare are drawn.
  const pane = rect(-SIDE, -HALF_GLASS, SIDE, HALF_GLASS);
  const glare = at(0, [
    [-SIDE, 6],
    [-4, -HALF_GLASS],
    [22, -HALF_GLASS],
    [-SIDE, 35],
  ]);
  // Put directly rather than through `prism`, which would paint a body. The pane still counts as a
  // solid 0.6 thick.
  R.put({
    name: "pane",
    at: F.o,
    svg: shape("ac-glare", glare) + L(at(0, pane), { tone: "mid" }),
    shapes: [R.solid(A.prism(F, pane, -0.6, 0, { name: "pane" }))],
  });
  prism("bezel", F, rect(-47, -55, 47, 55), FACE - 1, FACE, {}, { extra: face() });

  for (const v of [-54, 50]) {
    const screws = D(
      [-8, -5].map((s) => placeIn(F, s, [-SIDE, v + 2])),
      { tone: "lo" },
    );
    prism("crt.rail", F, rect(-SIDE, v, SIDE, v + 4), -10, FACE - 1, {}, { extra: screws });
  }
  prism("crt.band", F, rounded(40, 50, 14), -19, FACE - 1);
  // The radii repeat the funnel's profile at the same stations; otherwise the seams would leave
  // its surface.
  const seams = [-26, -46].map((s, i) => arcOf(F, s, [36.5, 22][i], P, { slope: [0.45, 1][i] }));
  turned(
    "crt.funnel",
    F,
    [
      [-62, 6],
      [-46, 22, 1],
      [-26, 36.5, 1],
      [-19, 39],
    ],
    {},
    { extra: L(seams.join("")) },
  );
  const windings = fadedSvg(ribsOf(F, -72, -62, 7, 36, P, { r1: 11, fade: [0.1, 0.4] }));
  turned(
    "crt.yoke",
    F,
    [
      [-72, 7],
      [-62, 11],
    ],
    { tone: "hi" },
    { extra: windings },
  );
  turned("crt.rings", F, rod(-77, -72, 5), {}, { extra: L(arcOf(F, -75.3, 5, P) + arcOf(F, -73.7, 5, P)) });
  turned("crt.neck", F, rod(-88, -77, 2.9));
  turned("crt.socket", F, rod(NECK_END, -88, 4));
  const solder = D(rect(-6.5, -6.5, 6.5, 6.5).map((point) => placeIn(F, NECK_END, point)));
  // The thickness of 1.2 is also subtracted in `behindNeck`, whose 0 is therefore the rear of this
  // board.
  prism("crt.board", F, rect(-9, -9, 9, 9), NECK_END - 1.2, NECK_END, { tone: "hi" }, { extra: solder });
}
