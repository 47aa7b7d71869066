// Rings around an axis as one camera sees them: the ground of rounds, lathes and their marks.
import { type AxisFrame, type Bearing, bearingOf, pointOf } from "../../geometry/frames";
import { TAU, times } from "../../geometry/numbers";
import { oriented } from "../../geometry/polygons";
import type { Flat, Point3 } from "../../geometry/vectors";
import { pointsPath } from "../paths";
import { imageOf, screenOf, type TurnCamera } from "../poses";
import type { RunBase, TurnFrame } from "../records";

export interface FrameGeometry {
  /** The frame's origin and its three axes on screen. */
  O: Flat;
  SA: Flat;
  SU: Flat;
  SV: Flat;
  view: Bearing;
  light: Bearing;
  k: number;
}

/** One cross-section. */
export interface Ring {
  s: number;
  r: number;
}

export interface Angles {
  from: number;
  to: number;
}

/** Screen units between two points of a curved line. */
export const CHORD = 1.5;

export const geometryOf = (F: AxisFrame, cam: TurnCamera): FrameGeometry => ({
  O: screenOf(cam, F.o),
  SA: imageOf(cam, F.a),
  SU: imageOf(cam, F.u),
  SV: imageOf(cam, F.v),
  view: bearingOf(F, cam.V),
  light: bearingOf(F, cam.L),
  k: cam.k,
});

export function ringPoint({ O, SA, SU, SV }: FrameGeometry, { s, r }: Ring, angle: number): Flat {
  const x = r * Math.cos(angle);
  const y = r * Math.sin(angle);
  return [O[0] + s * SA[0] + x * SU[0] + y * SV[0], O[1] + s * SA[1] + x * SU[1] + y * SV[1]];
}

export const arcOf = (geo: FrameGeometry, ring: Ring, { from, to }: Angles, steps: number): Flat[] =>
  times(steps + 1, (j) => ringPoint(geo, ring, from + ((to - from) * j) / steps));

/** An arc that is smooth enough for an outline. */
export function rimOf(geo: FrameGeometry, ring: Ring, angles: Angles = { from: 0, to: TAU }): Flat[] {
  const span = Math.abs(angles.to - angles.from);
  return arcOf(
    geo,
    ring,
    angles,
    Math.max(2, Math.ceil((span * 48) / TAU), Math.ceil((span * ring.r * geo.k) / CHORD)),
  );
}

/** The strip between an arc of one ring and an arc of another. All wind alike, so that they never cancel. */
export function stripOf(
  geo: FrameGeometry,
  a: Ring,
  onA: Angles,
  b: Ring,
  onB: Angles,
  step: number,
): string {
  const along = (ring: Ring, angles: Angles) =>
    arcOf(geo, ring, angles, Math.max(1, Math.ceil((angles.to - angles.from) / step)));
  return pointsPath(oriented(along(a, onA).concat(along(b, onB).reverse())), true);
}

/**
 * The cosine of the angle from `view.phi` at which a side with this normal turns away: -1 or less when it is
 * seen all round, 1 or more when it is not seen at all.
 */
export function limbCosine({ view }: FrameGeometry, nr: number, na: number): number {
  if (view.flat < 1e-9) return na * view.a > 1e-9 ? -2 : 2;
  return -(na * view.a) / (nr * view.flat);
}

export function visibleAngles(
  geo: FrameGeometry,
  nr: number,
  na: number,
): (Angles & { full: boolean }) | null {
  const cosine = limbCosine(geo, nr, na);
  const { phi } = geo.view;
  if (!(cosine < 1)) return null;
  if (cosine <= -1) return { from: phi, to: phi + TAU, full: true };
  return { from: phi - Math.acos(cosine), to: phi + Math.acos(cosine), full: false };
}

/** The five tone sheets, darkest first. */
export const emptySheets = () => ["", "", "", "", ""];

export function setSheets(frame: TurnFrame, { role }: RunBase, sheets: string[]) {
  for (const [tone, d] of sheets.entries()) frame.d[role.s0 + tone] = d;
}

/** Points for a circle `around` pixels long. */
export const pointsFor = (around: number, apart: number, least: number, most: number) =>
  Math.max(least, Math.min(most, Math.ceil(around / apart)));

export const ringCloud = (F: AxisFrame, { s, r }: Ring, count: number): Point3[] =>
  times(count, (j) => pointOf(F, s, r, (TAU * j) / count));
