// What rounds and lathes draw besides their shading and outline: end discs, creases, seams and ribs.
import { BANDS } from "../../geometry/light";
import { clamp, fadeOf, TAU } from "../../geometry/numbers";
import { distance2 } from "../../geometry/vectors";
import type { RibSpec, SeamRing } from "../data";
import { sliverWidth, toneLevel } from "../levels";
import { pointsPath } from "../paths";
import type { RunBase, TurnFrame } from "../records";
import { emitFaded, FAINTEST, type FadedLine } from "./faded";
import { type Angles, arcOf, CHORD, type FrameGeometry, type Ring, ringPoint, visibleAngles } from "./rings";

/** An end, with the normal of the side next to it. */
export interface End extends Ring {
  nr: number;
  na: number;
}

/** Screen units by which a seam stops short of the silhouette. */
const TRIM = 0.3;

const lineOf = (geo: FrameGeometry, ring: Ring, angles: Angles, most: number) =>
  arcOf(geo, ring, angles, clamp(Math.ceil(((angles.to - angles.from) * ring.r * geo.k) / CHORD), 4, most));

/** The discs of those ends that have a face, and the creases between them and the side. */
export function emitEnds(
  frame: TurnFrame,
  { role }: RunBase,
  geo: FrameGeometry,
  ends: End[],
  points: number,
) {
  let crease = "";
  for (const [at, end] of ends.entries()) {
    const face = role[`k${at}`];
    if (face === undefined) continue;
    const sign = at ? 1 : -1;
    const facing = sign * geo.view.a;
    frame.d[face] = "";
    if (!(facing > 1e-9 && end.r > 1e-9)) continue;
    frame.d[face] = pointsPath(arcOf(geo, end, { from: 0, to: TAU }, points).slice(0, -1), true);
    frame.q[face] = toneLevel(sign * geo.light.a, BANDS);
    frame.w[face] = sliverWidth(2 * end.r * geo.k * facing);
    const seen = role.crease !== undefined && visibleAngles(geo, end.nr, end.na);
    if (seen) crease += pointsPath(lineOf(geo, end, seen, 400), false);
  }
  if (role.crease !== undefined) frame.d[role.crease] = crease;
}

/** The angle, up to `most` (which may be negative), after which a ring has left a point by `TRIM`. */
function trimOf(geo: FrameGeometry, ring: Ring, angle: number, most: number): number {
  const start = ringPoint(geo, ring, angle);
  const away = (by: number) => distance2(ringPoint(geo, ring, angle + by), start);
  if (away(most) <= TRIM) return most;
  let [low, high] = [0, most];
  for (let round = 0; round < 18; round++) {
    const middle = (low + high) / 2;
    if (away(middle) < TRIM) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}

function seamArc(geo: FrameGeometry, seam: SeamRing): string {
  const seen = visibleAngles(geo, 1, -seam.slope);
  if (!seen) return "";
  if (seen.full) return pointsPath(lineOf(geo, seam, seen, 512).slice(0, -1), true);
  const quarter = (seen.to - seen.from) / 4;
  const from = seen.from + trimOf(geo, seam, seen.from, quarter);
  return pointsPath(
    lineOf(geo, seam, { from, to: seen.to + trimOf(geo, seam, seen.to, -quarter) }, 512),
    false,
  );
}

export function emitSeams(frame: TurnFrame, { role }: RunBase, geo: FrameGeometry, seams: SeamRing[]) {
  if (role.inner !== undefined) frame.d[role.inner] = seams.map((seam) => seamArc(geo, seam)).join("");
}

/** The two rings between which the ribs run. */
export function ribRings({ s0, s1, r = 0, r0 = r, r1 = r0 }: RibSpec): SeamRing[] {
  const slope = (r1 - r0) / (s1 - s0 || 1);
  return [
    { s: s0, r: r0, slope },
    { s: s1, r: r1, slope },
  ];
}

export function emitRibs(frame: TurnFrame, run: RunBase, geo: FrameGeometry, ribs: RibSpec) {
  emitFaded(frame, run, "r", () => {
    const { count, phase = 0, twist = 0, fade = [0.1, 0.55] } = ribs;
    const [first, last] = ribRings(ribs);
    const { view } = geo;
    const lines: FadedLine[] = [];
    for (let key = 0; key < count; key++) {
      const angle = phase + (TAU * key) / count;
      const facing = view.flat * Math.cos(angle + twist / 2 - view.phi) - first.slope * view.a;
      const alpha = fadeOf(facing / Math.hypot(1, first.slope), fade);
      if (alpha < FAINTEST) continue;
      lines.push({
        d: pointsPath([ringPoint(geo, first, angle), ringPoint(geo, last, angle + twist)], false),
        alpha,
        key,
      });
    }
    return lines;
  });
}
