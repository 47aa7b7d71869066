// The hull of its rings is right for most round parts. One with a waist is outlined along its true silhouette.
import { type Projection, pointsAt, scaleOf, viewOf } from "../geometry/camera";
import { type AxisFrame, angleToward, bearingOf, pointOf } from "../geometry/frames";
import { clamp, TAU, wrapped } from "../geometry/numbers";
import { pathOf } from "../geometry/path-text";
import { chains, convexHull, distanceToEdge, hullOf } from "../geometry/polygons";
import { type Flat, type Point3, sub3 } from "../geometry/vectors";
import {
  type Analytic,
  type Meridian,
  type OfS,
  type Smooth,
  shapeOf,
  smoothingOf,
  widestOf,
} from "./meridian";
import { chordsOf, solidSteps, stageOf } from "./stage";

export type Rims = "all" | "first" | "last" | "ends" | "none";

export interface OutlineOptions {
  steps?: number;
  /** "auto", "surface" or "hull". With any other word the shading is the fill, and there is no outline. */
  fill?: string;
  hole?: readonly [s: number, r: number] | null;
  rims?: Rims;
  smooth?: Smooth;
  /** How many screen units the silhouette may lie inside the hull before the hull is given up. */
  waist?: number;
}

export interface Outline {
  fill: string;
  outline: string;
}

export interface SilhouetteOptions extends Analytic {
  samples?: number;
}

interface EdgeOptions extends SilhouetteOptions {
  /** The lines cross a steep side, too: at its front where nothing of it is seen, at its back where all is. */
  through?: boolean;
}

const keeps = (rims: Rims, end: "first" | "last") => rims === "all" || rims === "ends" || rims === end;

/** The two lines along which the surface turns away from the viewer. Where it is too steep for that, they pause. */
export function silhouettePoints(
  profile: Meridian,
  F: AxisFrame,
  P: Projection,
  { samples = 72, slope, radius }: SilhouetteOptions = {},
): [left: Point3[], right: Point3[]] {
  const view = bearingOf(F, viewOf(P));
  const s0 = profile[0][0];
  const s1 = profile[profile.length - 1][0];
  const radiusAt: OfS =
    radius ??
    ((s) => {
      let i = 1;
      while (i < profile.length - 1 && profile[i][0] < s) i++;
      const [[a, ra], [b, rb]] = [profile[i - 1], profile[i]];
      return ra + ((rb - ra) * (s - a)) / (b - a || 1);
    });
  const h = (s1 - s0) / (2 * samples) || 0.01;
  const slopeAt: OfS =
    slope ??
    ((s) => {
      const [a, b] = [clamp(s - h, s0, s1), clamp(s + h, s0, s1)];
      return (radiusAt(b) - radiusAt(a)) / (b - a || 1);
    });
  const lines: [Point3[], Point3[]] = [[], []];
  for (let i = 0; i <= samples; i++) {
    const s = s0 + ((s1 - s0) * i) / samples;
    const cosine = (slopeAt(s) * view.a) / (view.flat || 1e-9);
    if (Math.abs(cosine) > 1) continue;
    lines[0].push(pointOf(F, s, radiusAt(s), view.phi + Math.acos(cosine)));
    lines[1].push(pointOf(F, s, radiusAt(s), view.phi - Math.acos(cosine)));
  }
  return lines;
}

/** How far round a point lies from the middle of the side that is seen. */
function asideOf(point: Point3, F: AxisFrame, P: Projection): number {
  const turn = angleToward(F, sub3(point, F.o)) - bearingOf(F, viewOf(P)).phi;
  return Math.abs(wrapped(turn + Math.PI) - Math.PI);
}

/**
 * The same for a profile with edges. At a knot without a soft flag the surface has two slopes, and the silhouette
 * follows that knot's ring from the angle of the one to the angle of the other. `pause` is the length on screen of
 * the longest side along which the lines pause.
 */
export function edgedSilhouette(
  profile: Meridian,
  F: AxisFrame,
  P: Projection,
  { samples = 72, slope, radius, through = false }: EdgeOptions = {},
): { lines: [left: Point3[], right: Point3[]]; pause: number } {
  const last = profile.length - 1;
  const { a: along, phi } = bearingOf(F, viewOf(P));
  const stops = profile.flatMap(([, , soft], knot) => (knot > 0 && knot < last && soft ? [] : [knot]));
  const lines: [Point3[], Point3[]] = [[], []];
  let pause = 0;
  let ended = false;
  for (let i = 1; i < stops.length; i++) {
    const stretch = profile.slice(stops[i - 1], stops[i] + 1);
    const [[from, r], [to, end]] = [stretch[0], stretch[stretch.length - 1]];
    const count = Math.ceil((samples * (to - from)) / (profile[last][0] - profile[0][0]) - 1e-9) || 1;
    const hair = (to - from) * 1e-6;
    const own = slope && ((s: number) => slope(clamp(s, from + hair, to - hair)));
    let sides = silhouettePoints(stretch, F, P, { samples: count, slope: own, radius });
    const isWhole = sides[0].length > count;
    const crosses = through && !sides[0].length;
    if (crosses) {
      const angle = (end - r) * along > 0 ? phi : phi + Math.PI;
      const middle = [pointOf(F, from, r, angle), pointOf(F, to, end, angle)];
      sides = [middle, middle];
    }
    if (ended && (isWhole || crosses)) {
      const [a, b] = [lines[0].at(-1)!, sides[0][0]].map((point) => asideOf(point, F, P));
      const chords = chordsOf(r, Math.abs(b - a), scaleOf(P));
      for (let j = 1; j < chords; j++) {
        const aside = a + ((b - a) * j) / chords;
        lines[0].push(pointOf(F, from, r, phi + aside));
        lines[1].push(pointOf(F, from, r, phi - aside));
      }
    }
    for (const [line, side] of sides.entries()) lines[line].push(...side);
    ended = isWhole || crosses;
    if (!isWhole) pause = Math.max(pause, Math.hypot(to - from, end - r) * scaleOf(P));
  }
  return { lines, pause };
}

/** Where the segments a–b and c–d cross. */
function crossingOf(a: Flat, b: Flat, c: Flat, d: Flat): Flat | null {
  const [x, y] = [b[0] - a[0], b[1] - a[1]];
  const [u, v] = [d[0] - c[0], d[1] - c[1]];
  const area = x * v - y * u;
  if (Math.abs(area) < 1e-9) return null;
  const along = ((c[0] - a[0]) * v - (c[1] - a[1]) * u) / area;
  const other = ((c[0] - a[0]) * y - (c[1] - a[1]) * x) / area;
  return along > 0 && along < 1 && other > 0 && other < 1 ? [a[0] + x * along, a[1] + y * along] : null;
}

/** Such a silhouette on screen. At an inward edge its two sides run on behind each other; that loop is not seen. */
function seenLine(line: Point3[], P: Projection): Flat[] {
  const points = pointsAt(line, P);
  const seen = points.slice(0, 1);
  for (let i = 1; i < points.length; i++) {
    const from = seen[seen.length - 1];
    let crossing: Flat | null = null;
    for (let j = points.length - 1; j > i + 1 && !crossing; j--) {
      crossing = crossingOf(from, points[i], points[j - 1], points[j]);
      if (crossing) i = j;
    }
    if (crossing) seen.push(crossing);
    seen.push(points[i]);
  }
  return seen;
}

export const linesOf = (lines: readonly Point3[][], P: Projection): string =>
  lines.map((line) => pathOf(seenLine(line, P))).join("");

export function silhouetteOf(
  profile: Meridian,
  F: AxisFrame,
  P: Projection,
  options: SilhouetteOptions = {},
): string {
  return silhouettePoints(profile, F, P, options)
    .map((line) => pathOf(pointsAt(line, P)))
    .join("");
}

/** The meridian without its ends on the axis, when that is one rising line that could have a waist. */
function sideOf(meridian: Meridian): Meridian | null {
  const side = meridian.filter(([, r], i) => r > 1e-9 || (i > 0 && i < meridian.length - 1));
  return side.length >= 3 && side.every(([s], i) => i === 0 || s - side[i - 1][0] > 1e-9) ? side : null;
}

/** Cuts a line of a closed loop and the next one where they cross. */
function joinAt(loop: Flat[][], i: number): void {
  const next = (i + 1) % loop.length;
  const [line, other] = [loop[i], loop[next]];
  for (let a = 1; a < line.length; a++) {
    for (let b = other.length - 1; b > 0; b--) {
      const crossing = crossingOf(line[a - 1], line[a], other[b - 1], other[b]);
      if (!crossing) continue;
      loop[i] = [...line.slice(0, a), crossing];
      loop[next] = [crossing, ...other.slice(b)];
      return;
    }
  }
}

const SAMPLES = 96;
/** A steep side costs a part its waist, unless it is shorter than this on screen or falls between the samples. */
const LOW_STEP = 3;

function surfaceOf(
  side: Meridian,
  F: AxisFrame,
  P: Projection,
  rims: Rims,
  slope?: OfS | null,
): (Outline & { gap: number }) | null {
  const options = { samples: SAMPLES, slope };
  let { lines, pause } = edgedSilhouette(side, F, P, options);
  if (pause >= LOW_STEP && silhouettePoints(side, F, P, options)[0].length <= SAMPLES) return null;
  if (pause) {
    lines = edgedSilhouette(side, F, P, { ...options, through: true }).lines;
    // A step that ends the part lies within the outline or is covered: the lines stop before it.
    const atMiddle = (i: number) => Math.sin(asideOf(lines[0].at(i)!, F, P)) < 1e-6;
    const cut = (from: number, to?: number) => {
      lines = [lines[0].slice(from, to), lines[1].slice(from, to)];
    };
    while (lines[0].length > 1 && atMiddle(0) && atMiddle(1)) cut(1);
    while (lines[0].length > 1 && atMiddle(-1) && atMiddle(-2)) cut(0, -1);
  }
  const stage = stageOf(F, P);
  const [first, last] = [side[0], side[side.length - 1]];
  const rim = ([s, r]: Meridian[number], from: number, sweep: number) => {
    if (Math.abs(sweep) < 1e-6) return [];
    const count = Math.max(4, Math.ceil(Math.abs(sweep) / (TAU / SAMPLES)), stage.chords(r, Math.abs(sweep)));
    return stage.arc(s, r, from, from + sweep, count);
  };
  // An end that faces the viewer shows the back of its rim, one that faces away the front.
  const { a, phi } = stage.view;
  const [start, end] = [0, -1].map((i) => asideOf(lines[0].at(i)!, F, P));
  const top = rim(last, phi + end, (a > 0 ? TAU : 0) - 2 * end);
  const bottom = rim(first, phi - start, 2 * start - (a < 0 ? TAU : 0));
  const [left, right] = lines.map((line) => seenLine(line, P));
  const hull = hullOf([...[first, last].flatMap((knot) => rim(knot, 0, TAU - 1e-6)), ...left, ...right]);
  const inside = (point: Flat) =>
    hull.reduce(
      (least, corner, i) => Math.min(least, distanceToEdge(point, corner, hull[(i + 1) % hull.length])),
      Infinity,
    );
  const loop = [left, top, [...right].reverse(), bottom];
  if (pause) for (const i of loop.keys()) joinAt(loop, i);
  return {
    fill: pathOf(loop.flat(), true),
    outline:
      pathOf(loop[0]) +
      pathOf([...loop[2]].reverse()) +
      (keeps(rims, "last") ? pathOf(loop[1]) : "") +
      (keeps(rims, "first") ? pathOf(loop[3]) : ""),
    gap: Math.max(...[...left, ...right].map(inside)),
  };
}

/** Null when `fill` asks for the shading as the fill. */
export function tracedOutline(
  meridian: Meridian,
  F: AxisFrame,
  P: Projection,
  options: OutlineOptions,
): Outline | null {
  const {
    fill = "auto",
    hole = null,
    rims = "all",
    waist = 0.5,
    steps = solidSteps(widestOf(meridian), P),
  } = options;
  if (fill !== "auto" && fill !== "surface" && fill !== "hull") return null;
  const smooth = smoothingOf(meridian, options.smooth ?? "auto");
  const shape = shapeOf(meridian, P, smooth);

  const side = fill !== "hull" && !hole && sideOf(shape);
  const surface = side && surfaceOf(side, F, P, rims, smooth?.slope);
  if (surface && (fill === "surface" || surface.gap > waist))
    return { fill: surface.fill, outline: surface.outline };

  const stage = stageOf(F, P);
  const count = Math.min(320, Math.max(steps, stage.chords(widestOf(shape), TAU)));
  const tagged = shape.flatMap(([s, r], knot) =>
    stage.ring(s, r, count).map(([x, y]) => [x, y, knot] as const),
  );
  const hull = convexHull(tagged, 1e-9);
  const corners = hull.map(([x, y]): Flat => [x, y]);
  const holeRing = hole ? pathOf(stage.ring(hole[0], hole[1], count), true) : "";
  const closed = pathOf(corners, true) + holeRing;
  if (rims === "all") return { fill: closed, outline: closed };
  const edges = hull.map(([, , knot], i): [Flat, Flat, boolean] => {
    const next = (i + 1) % hull.length;
    const end = knot === 0 ? "first" : knot === shape.length - 1 ? "last" : null;
    return [corners[i], corners[next], knot !== hull[next][2] || !end || keeps(rims, end)];
  });
  return {
    fill: closed,
    outline:
      chains(edges)
        .map((line) => pathOf(line))
        .join("") + holeRing,
  };
}
