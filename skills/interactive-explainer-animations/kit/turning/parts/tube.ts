/*
 * Turns one prepared chunk of a cable into the paths and the geometry of a frame. The stations are
 * projected to the screen and joined with the caps into a ribbon, which supplies the body, the
 * edges and the optional stripes. Ring lines are worked out separately from points on the tube's
 * surface. The ribbon's sides and the cap rims then serve again for the bounding box and for the
 * pieces stored in the frame, whose buffers are reused from call to call.
 */
import { fadeOf } from "../../geometry/numbers";
import { boxOf } from "../../geometry/polygons";
import { type Cap, capOf, ribbonOf, sideFrame } from "../../geometry/ribbon";
import { ringNormal } from "../../geometry/ring-stations";
import { add3, dot3, type Flat, mul3, sub2 } from "../../geometry/vectors";
import { pointsPath } from "../paths";
import { imageOf, screenOf, type TurnCamera } from "../poses";
import type { RunOf, TurnFrame } from "../records";
import { emitFaded, FAINTEST, type FadedLine } from "./faded";
import type { Station } from "./tube-chunk";

function ringLines({ rings, r }: RunOf<"tube">, cam: TurnCamera): FadedLine[] {
  const lines: FadedLine[] = [];
  for (const [key, [a, b]] of rings!.segments.entries()) {
    const [onA, onB] = [ringNormal(a.direction, cam.V, a.angle), ringNormal(b.direction, cam.V, b.angle)];
    if (!onA || !onB) continue;
    // The fade depends on the mean of both ends: 0.5 and 0.3 are looked up as 0.4. A null fade
    // draws the line at full strength.
    const alpha = rings!.fade ? fadeOf((dot3(onA, cam.V) + dot3(onB, cam.V)) / 2, rings!.fade) : 1;
    if (alpha < FAINTEST) continue;
    const ends = [screenOf(cam, add3(a.centre, mul3(onA, r))), screenOf(cam, add3(b.centre, mul3(onB, r)))];
    // The key is the segment's index with skipped ones counted, so a line keeps its key while
    // others fade out.
    lines.push({ d: pointsPath(ends, false), alpha, key });
  }
  return lines;
}

function setPieces(frame: TurnFrame, pieces: Flat[][]) {
  if (frame.quadList.length !== pieces.length) {
    frame.quadList = pieces.map(({ length }) => [new Float64Array(2 * length), length]);
  }
  for (const [at, points] of pieces.entries()) {
    const piece = frame.quadList[at];
    // Buffers grow but don't shrink while the number of pieces stays the same. After 20 points, a
    // piece of 12 still has room for 40 numbers, so readers must go by the count in piece[1].
    if (piece[0].length < 2 * points.length) piece[0] = new Float64Array(2 * points.length);
    for (const [i, point] of points.entries()) piece[0].set(point, 2 * i);
    piece[1] = points.length;
  }
  frame.quads = frame.quadList;
  frame.quadN = pieces.length;
  frame.hullN = 0;
}

export function emitTube(run: RunOf<"tube">, cam: TurnCamera, frame: TurnFrame) {
  const { r, body, role } = run;
  const sidesOf = (stations: Station[]) =>
    stations.map(({ centre, direction }) =>
      sideFrame(screenOf(cam, centre), imageOf(cam, direction), r * cam.k),
    );
  const sides = sidesOf(body);
  const caps = run.tips.map((tip, end): Cap | null => {
    if (!run.capped[end]) return null;
    // Both tips run in the direction of the route, so the first is reversed to point out of the
    // chunk. Below, at(-end) picks the first station for end 0 and the last for end 1.
    const outward = mul3(tip, end ? 1 : -1);
    const rim = capOf(
      (p) => screenOf(cam, p),
      cam.V,
      body.at(-end)!.centre,
      tip,
      r,
      sub2([0, 0], imageOf(cam, outward)),
    );
    return { ...rim, facing: dot3(outward, cam.V) > 0 };
  });
  const ribbon = ribbonOf(sides, caps[0], caps[1]);
  frame.d[role.body] = ribbon.body.map((polygon) => pointsPath(polygon, true)).join("");
  frame.d[role.edges] = ribbon.edges.map((line) => pointsPath(line, false)).join("");
  if (role.shine !== undefined) {
    // Without an open joint the stripe is the same array as the body, and the projected sides can
    // be used again.
    const along = run.stripe === body ? sides : sidesOf(run.stripe);
    for (const kind of ["shine", "shade"] as const)
      frame.d[role[kind]] = pointsPath(ribbon.stripe(kind, along), true);
  }
  if (run.rings) emitFaded(frame, run, "r", () => ringLines(run, cam));

  const { left, right } = ribbon;
  const rims = caps.flatMap((cap) => (cap ? [cap.ring] : []));
  frame.box.set(boxOf(left.concat(right, ...rims)));
  // Each quad goes up the left side and back down the right, so its outline doesn't cross itself:
  // left 0, left 1, right 1, right 0. Three points a side give two quads.
  setPieces(frame, [...left.slice(1).map((next, i) => [left[i], next, right[i + 1], right[i]]), ...rims]);
}
