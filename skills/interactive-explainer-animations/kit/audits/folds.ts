// A route that is gentle in the model can turn sharply on screen. Only places where it is seen count.
import type { Projection } from "../geometry/camera";
import { signedArea } from "../geometry/polygons";
import { sideFrame } from "../geometry/ribbon";
import { distance2, type Flat, lerp2, lerp3, type Point3, sub2 } from "../geometry/vectors";
import { cameraBasis } from "./bounds";
import type { RouteRecord } from "./recorder";
import {
  entriesOf,
  frontAt,
  frontEntry,
  type ScreenEntry,
  type ScreenItem,
  type ScreenLine,
  screenLine,
  turnAt,
} from "./screen";

interface Turn {
  name: string;
  /** Degrees on screen. */
  flatTurn: number;
  at: Point3;
}

/** A bend on screen that is tighter than the tube is wide. */
export interface Pinch extends Turn {
  kind: "pinch";
  radius: number;
  width: number;
  index: number;
}

/** A line that doubles back on screen, though not in the model. */
export interface Fold extends Turn {
  kind: "fold";
  realTurn: number;
}

export type FoldEntry = Pinch | Fold;

function worstPinch(
  name: string,
  { points, flat, half, samplesIn }: ScreenLine,
  limit: number,
  shown: (i: number) => boolean,
): Pinch[] {
  let total = 0;
  const walked = flat.map((point, i) => (total += i ? distance2(point, flat[i - 1]) : 0));
  let worst: Pinch | undefined;
  for (const span of [1.5, 3, 6]) {
    const near = Math.max(1, samplesIn(span));
    for (let i = near; i + near < flat.length; i++) {
      // The cap hides a pinch near an end, and such a one must not take the place of one that shows.
      if (Math.min(walked[i], total - walked[i]) <= 3 * half) continue;
      const corners = [flat[i - near], flat[i], flat[i + near]];
      const [a, b, c] = corners.map((corner, j) => distance2(corner, corners[(j + 1) % 3]));
      const flatTurn = turnAt(flat, i - near, i, i + near);
      if (Math.min(a, b) < 0.3 * half || flatTurn <= 90) continue;
      const area = Math.abs(signedArea(corners));
      const radius = area > 1e-9 ? (a * b * c) / (4 * area) : Infinity;
      if (radius < (worst?.radius ?? limit * half) && shown(i))
        worst = { name, kind: "pinch", flatTurn, radius, width: half, at: points[i], index: i };
    }
  }
  return worst ? [worst] : [];
}

export interface FoldOptions {
  /** A fold turns by more than `fold` degrees on screen and by less than `turn` in the model. */
  fold?: number;
  turn?: number;
  /** The tightest radius, in half widths. */
  pinch?: number;
  items?: readonly ScreenItem[] | null;
}

export function folds(
  routes: readonly RouteRecord[],
  P: Projection,
  { fold = 140, turn = 110, pinch = 2, items }: FoldOptions = {},
): FoldEntry[] {
  const cam = cameraBasis(P);
  const entries = items && entriesOf(items, cam);
  return routes.flatMap(({ name, points: route, r }) => {
    const line = screenLine(route, r, cam);
    const { points, flat } = line;
    const shown = (i: number) => !entries || frontAt(entries, cam, flat[i]) === name;
    const found: FoldEntry[] = worstPinch(name, line, pinch, shown);
    const reach = Math.max(2, line.samplesIn(4));
    for (let i = reach; i + reach < flat.length; i++) {
      if (Math.min(distance2(flat[i], flat[i - reach]), distance2(flat[i], flat[i + reach])) < 1e-6) continue;
      const flatTurn = turnAt(flat, i - reach, i, i + reach);
      const realTurn = turnAt(points, i - reach, i, i + reach);
      if (flatTurn <= fold || realTurn >= turn || !shown(i)) continue;
      found.push({ name, kind: "fold", flatTurn, realTurn, at: points[i] });
      i += 2 * reach;
    }
    return found;
  });
}

export interface SelfOverlap {
  name: string;
  route: string;
  radius: number;
  /** Half the tube's width on screen. */
  width: number;
  at: Point3;
  screen: Flat;
}

export interface SelfOverlapOptions {
  entries?: readonly ScreenEntry[];
  /** How fast the outline must run backward, as a share of the centre line's pace. */
  fold?: number;
  least?: number;
}

/** The chunks whose outline runs backward on the inside of a bend, and so crosses itself. */
export function selfOverlaps(
  items: readonly ScreenItem[],
  P: Projection,
  options: SelfOverlapOptions = {},
): SelfOverlap[] {
  const cam = cameraBasis(P);
  const { entries = entriesOf(items, cam), fold = 0.25, least = 0.5 } = options;
  return items.flatMap(({ name, route, shapes: [shape] }) => {
    if (!route || shape?.kind !== "tube") return [];
    const r = shape.radii.reduce((sum, one) => sum + one, 0) / shape.radii.length;
    const { points, flat, half } = screenLine(shape.points, r, cam, Math.max(0.1, r / 5));
    const frames = flat.map((p, i) =>
      sideFrame(p, sub2(flat[Math.min(flat.length - 1, i + 3)], flat[Math.max(0, i - 3)]), half),
    );
    let worst: SelfOverlap | undefined;
    for (const side of [1, -1]) {
      for (let i = 3; i <= flat.length - 5; i++) {
        const [dx, dy] = sub2(flat[i + 1], flat[i]);
        const length = Math.hypot(dx, dy);
        if (length < 1e-6) continue;
        const swing = (frames[i + 1].nx - frames[i].nx) * dx + (frames[i + 1].ny - frames[i].ny) * dy;
        const pace = 1 + (side * half * swing) / length ** 2;
        const radius = half / Math.abs(1 - pace);
        if (pace > -fold || half - radius < least || radius >= (worst?.radius ?? Infinity)) continue;
        const screen = lerp2(flat[i], flat[i + 1], 0.5);
        const front = frontEntry(entries, cam, screen);
        if (front && front.owner !== route && front.item !== name) continue;
        worst = { name, route, radius, width: half, at: lerp3(points[i], points[i + 1], 0.5), screen };
      }
    }
    return worst ? [worst] : [];
  });
}
