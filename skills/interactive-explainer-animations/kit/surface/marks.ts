// Marks on round parts. They show only where the surface under them faces the viewer.
import { type Projection, pointsAt } from "../geometry/camera";
import { type AxisFrame, type Bearing, facingOf, pointOf } from "../geometry/frames";
import { fadeOf, TAU, times } from "../geometry/numbers";
import { joinPaths, pathOf, type SolidPaths } from "../geometry/path-text";
import { hullOf } from "../geometry/polygons";
import { distance2, type Flat, type Point3 } from "../geometry/vectors";
import { disc, type LatheOptions } from "./revolve";
import { stageOf, stepsFor } from "./stage";

type Fade = readonly [number, number];

export interface ArcOptions {
  /** dr/ds of the surface that the ring lies on. */
  slope?: number;
  steps?: number;
  least?: number;
  /** The ring lies on the wall of a bore. */
  inward?: boolean;
  from?: number;
  to?: number;
  /** How many screen units short of the silhouette the line stops. */
  trim?: number;
}

/**
 * Finds the angles at which the surface under a ring faces the viewer by at least `least`. Facing
 * follows a cosine around `phi`, so the seen stretch is symmetric about it. With slope 0 and
 * `least` 0 it is exactly half a turn; a higher `least` narrows it. In a bore the normals point
 * inwards, which flips the sign of the slope term and moves the middle to the far side.
 */
function seenOfRing(
  { a, flat, phi }: Bearing,
  slope: number,
  least: number,
  inward: boolean,
): { from: number; to: number; whole: boolean } | null {
  const needed = least * Math.hypot(1, slope) + (inward ? -slope * a : slope * a);
  // Looking straight along the axis, every angle faces alike and the division would blow up, so
  // the sign alone decides between the whole ring and none.
  const cosine = flat < 1e-9 ? (needed < 0 ? -1 : 1) : needed / flat;
  if (cosine >= 1) return null;
  if (cosine <= -1) return { from: phi, to: phi + TAU, whole: true };
  const middle = inward ? phi + Math.PI : phi;
  return { from: middle - Math.acos(cosine), to: middle + Math.acos(cosine), whole: false };
}

/** What is seen of a ring. */
export function arcOf(F: AxisFrame, s: number, r: number, P: Projection, options: ArcOptions = {}): string {
  const { slope = 0, steps = 0, least = 0.02, inward = false, from = 0, to = TAU, trim = 0.3 } = options;
  const stage = stageOf(F, P);
  const seen = seenOfRing(stage.view, slope, least, inward);
  if (!seen) return "";
  // The steps count for a full turn, so 48 steps give a half turn 24 chords, unless the stage asks
  // for more.
  const chords = (angle: number) =>
    Math.max(2, Math.ceil(((steps || stepsFor(r, 24, 112)) * angle) / TAU), stage.chords(r, angle));
  // Screen distance per radian, measured across 0.002 radians. The fallback of 1 avoids dividing
  // by zero where the ring does not move on screen.
  const speedAt = (angle: number) =>
    distance2(stage.at(s, r, angle - 0.001), stage.at(s, r, angle + 0.001)) / 0.002 || 1;
  const piece = (start: number, end: number, limbs: [boolean, boolean]) => {
    // Turns the trim into an angle: 0.3 units at a speed of 60 is 0.005 radians. The cap of a
    // quarter leaves at least half of a short piece.
    const back = (angle: number, limb: boolean) =>
      limb && trim > 0 ? Math.min((end - start) / 4, trim / speedAt(angle)) : 0;
    const [a, b] = [start + back(start, limbs[0]), end - back(end, limbs[1])];
    return pathOf(stage.arc(s, r, a, b, chords(b - a)));
  };
  // A full turn is drawn as one piece over the seen stretch, so it is not split at `from`.
  if (Math.abs(to - from - TAU) < 1e-9) {
    if (!seen.whole) return piece(seen.from, seen.to, [true, true]);
    // The last point repeats the first and is dropped, because the path is closed.
    return pathOf(stage.arc(s, r, from, from + TAU, chords(TAU)).slice(0, -1), true);
  }
  // The seen stretch is tried at several whole turns, as a partial arc can meet it twice. Asked
  // for 0 to 300 degrees with 240 to 420 seen, it draws 240 to 300 and, one turn back, 0 to 60.
  return joinPaths(
    [-2, -1, 0, 1, 2].map((turns) => {
      const start = Math.max(from, seen.from + turns * TAU);
      const end = Math.min(to, seen.to + turns * TAU);
      // A ring that is seen all round runs into no silhouette: trimming would leave a notch in it.
      const limbs: [boolean, boolean] = [!seen.whole && start > from + 1e-9, !seen.whole && end < to - 1e-9];
      return end - start > 1e-6 ? piece(start, end, limbs) : "";
    }),
  );
}

/**
 * Draws the ring all round, without asking which side faces the viewer.
 */
export function circleOf(F: AxisFrame, s: number, r: number, P: Projection, steps = 0): string {
  return pathOf(stageOf(F, P).ring(s, r, steps || stepsFor(r, 24, 112)), true);
}

export function spokesOf(
  F: AxisFrame,
  s: number,
  r0: number,
  r1: number,
  count: number,
  P: Projection,
  { phase = 0, sweep = 0, from = 0, to = TAU } = {},
): string {
  const { at } = stageOf(F, P);
  return joinPaths(
    times(count, (j) => {
      // The end angle is not used: four spokes over a full turn stand at 0, 90, 180 and 270
      // degrees, and none is doubled.
      const angle = phase + from + (j / count) * (to - from);
      return pathOf([at(s, r0, angle), at(s, r1, angle + sweep)]);
    }),
  );
}

export interface RibOptions {
  phase?: number;
  twist?: number;
  least?: number;
  /** The radius at s1, on a cone. */
  r1?: number;
  /** With this the ribs come as faded lines instead of one path. */
  fade?: Fade | null;
  seams?: boolean | "first" | "last";
}

export interface FadedLine {
  d: string;
  alpha: number;
}

type Ribs<Options> = [
  F: AxisFrame,
  s0: number,
  s1: number,
  r: number,
  count: number,
  P: Projection,
  options?: Options,
];

export function ribsOf(...args: Ribs<RibOptions & { fade?: null }>): string;
export function ribsOf(...args: Ribs<RibOptions & { fade: Fade }>): FadedLine[];
export function ribsOf(...args: Ribs<RibOptions>): string | FadedLine[];
export function ribsOf(
  F: AxisFrame,
  s0: number,
  s1: number,
  r: number,
  count: number,
  P: Projection,
  options: RibOptions = {},
) {
  const { phase = 0, twist = 0, least = 0.12, r1 = r, fade = null, seams = false } = options;
  // Going from radius 10 to 6 over a length of 8 gives -0.5. The fallback of 1 covers a length of
  // zero.
  const slope = (r1 - r) / (s1 - s0 || 1);
  const lines = times(count, (j): FadedLine => {
    const angle = phase + (TAU * j) / count;
    // A twisted rib is judged once, at its middle angle, so it shows or fades as a whole.
    const facing = facingOf(F, angle + twist / 2, P, slope);
    const d = pathOf(pointsAt([pointOf(F, s0, r, angle), pointOf(F, s1, r1, angle + twist)], P));
    return { d, alpha: fade ? fadeOf(facing, fade) : Number(facing >= least) };
  });
  // Seams are arcs that already leave out their hidden side, so they need no fading.
  if (seams && seams !== "last") lines.push({ d: arcOf(F, s0, r, P, { slope }), alpha: 1 });
  if (seams && seams !== "first") lines.push({ d: arcOf(F, s1, r1, P, { slope }), alpha: 1 });
  const seen = lines.filter(({ d, alpha }) => d && alpha > 0.02);
  return fade ? seen : joinPaths(seen.map(({ d }) => d));
}

export interface DotOptions {
  phase?: number;
  slope?: number;
  least?: number;
  /** Every dot, as on a flat end. */
  all?: boolean;
  fade?: Fade | null;
}

export function dotsOf(
  F: AxisFrame,
  s: number,
  r: number,
  count: number,
  P: Projection,
  options: DotOptions = {},
) {
  const { phase = 0, slope = 0, least = 0.08, all = false, fade = null } = options;
  const { at } = stageOf(F, P);
  const dots: (Flat | [x: number, y: number, alpha: number])[] = [];
  for (let j = 0; j < count; j++) {
    const angle = phase + (TAU * j) / count;
    const facing = facingOf(F, angle, P, slope);
    // `all` wins over `fade`, and `fade` over the plain threshold.
    const alpha = all ? 1 : fade ? fadeOf(facing, fade) : Number(facing >= least);
    // A fully opaque dot has two numbers and a faded one three, so a reader has to allow for both
    // lengths.
    if (alpha > 0.02) dots.push(alpha < 1 ? [...at(s, r, angle), alpha] : at(s, r, angle));
  }
  return dots;
}

export interface Rod {
  paths: SolidPaths;
  /** Hides the length of the rod that is still in its bore. */
  clip: string;
  from: number;
  to: number;
  stroke: number;
  reach: number;
}

/** A rod that a page slides out of its bore by up to `stroke`. */
export function rodOut(
  F: AxisFrame,
  from: number,
  to: number,
  r: number,
  P: Projection,
  { stroke = 0, ...options }: LatheOptions & { stroke?: number } = {},
): Rod {
  const { ring, k } = stageOf(F, P);
  const reach = to + stroke;
  // The clip is the hull of the rings at the mouth and at full reach, a little wider than the rod
  // so that its edge is not shaved off.
  const clip = pathOf(hullOf([from, reach].flatMap((s) => ring(s, r + 0.35 / k, 48))), true);
  // The body starts one stroke behind the mouth, so its rear end never shows. With from 10, to 14
  // and stroke 3 it spans 7 to 14 and the clip 10 to 17; slid out fully, it fills the clip
  // exactly.
  return { paths: disc(from - stroke, to, r, F, P, options), clip, from, to, stroke, reach };
}

export function spiral(
  F: AxisFrame,
  s: number,
  r0: number,
  r1: number,
  a0: number,
  a1: number,
  steps = 28,
): Point3[] {
  // Both ends are included, hence one point more than `steps`, which must not be 0. Radius and
  // angle grow evenly together.
  return times(steps + 1, (j) => pointOf(F, s, r0 + ((r1 - r0) * j) / steps, a0 + ((a1 - a0) * j) / steps));
}

/**
 * A spiral of constant radius. It returns points in space, hidden ones included, unlike `arcOf`.
 */
export function arcPoints(F: AxisFrame, s: number, r: number, a0: number, a1: number, steps = 24): Point3[] {
  return spiral(F, s, r, r, a0, a1, steps);
}
