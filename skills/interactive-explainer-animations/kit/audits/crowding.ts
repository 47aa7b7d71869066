// An end or a bend that touches another line on screen reads as joined to it, however far apart the two are.
import type { Projection } from "../geometry/camera";
import { type Box, boxOf } from "../geometry/polygons";
import { add3, distance2, dot3, type Flat, lerp2, type Point3, sub3 } from "../geometry/vectors";
import { axisOf, cameraBasis, grownBox, holds, onScreen } from "./bounds";
import { type ExplodeState, labelOf, offsetOf } from "./explode";
import { type AllowPair, excused, unorderedPair } from "./names";
import type { RouteRecord } from "./recorder";
import {
  belongs,
  entriesOf,
  frontEntry,
  type Links,
  type Rod,
  type ScreenEntry,
  type ScreenItem,
  type ScreenLine,
  screenLine,
  turnAt,
} from "./screen";
import { moved } from "./shapes";

export interface CrowdingEntry {
  a: string;
  b: string;
  where: "start" | "end" | "bend" | "fitting";
  /** Screen units between the outlines; negative when they overlap. */
  gap: number;
  /** Model units between the two places along the view, and how many would tell them apart. */
  depth: number;
  need: number;
  screen: Flat;
  at: Point3;
  state: string;
}

export interface CrowdingOptions {
  gap?: number;
  /** From how many degrees a turn is a bend. */
  bend?: number;
  links?: Links;
  /** With the items, what is hidden does not count. */
  items?: readonly ScreenItem[] | null;
  allow?: readonly AllowPair[];
  state?: ExplodeState | null;
  /** The gap that fittings need. */
  clear?: number;
  rods?: readonly Rod[];
}

interface Line extends ScreenLine, Pick<RouteRecord, "name" | "r" | "bundle"> {
  rod: Rod | null;
  /** What it is called, and what it belongs to. */
  owners: Set<string>;
  box: Box;
  /** Two radii, in samples. */
  reach: number;
}

function marksOf({ points, reach }: Line, bend: number): { i: number; where: CrowdingEntry["where"] }[] {
  return points.flatMap((_, i) => {
    const atEnd = i <= reach ? "start" : i >= points.length - 1 - reach ? "end" : null;
    return atEnd || turnAt(points, i - reach, i, i + reach) > bend ? [{ i, where: atEnd ?? "bend" }] : [];
  });
}

function nearestOn({ flat }: Line, [x, y]: Flat): { j: number; distance: number } {
  let j = 0;
  let least = Infinity;
  flat.forEach((point, i) => {
    const squared = (point[0] - x) ** 2 + (point[1] - y) ** 2;
    if (squared < least) [j, least] = [i, squared];
  });
  return { j, distance: Math.sqrt(least) };
}

/** The last stretch of `a` passes over a straight part of `b` and ends clear of it. */
function merelyCrosses(a: Line, tip: Flat, b: Line, j: number, bend: number): boolean {
  const [before, after] = [Math.max(0, j - b.reach), Math.min(b.points.length - 1, j + b.reach)];
  return (
    after - before >= 2 &&
    turnAt(b.points, before, j, after) < bend &&
    nearestOn(b, tip).distance > a.half + b.half + 1
  );
}

/** Whether both lines are seen just inside their outlines, on the sides that they turn to each other. */
function bothShown(
  a: Line,
  here: Flat,
  b: Line,
  there: Flat,
  front: (point: Flat) => ScreenEntry | null,
): boolean {
  const inside = ({ half }: Line) => Math.max(0.2, half - 0.35) / (distance2(here, there) || 1);
  if (!belongs(front(lerp2(here, there, inside(a))), a.name, a.bundle)) return false;
  if (!b.rod) return belongs(front(lerp2(there, here, inside(b))), b.name, b.bundle);
  return [1, -1].some((side) => {
    const entry = front(lerp2(there, here, side * inside(b)));
    return entry && (entry.shape.name ?? entry.item) === b.rod?.solid;
  });
}

export function crowding(
  routes: readonly RouteRecord[],
  P: Projection,
  options: CrowdingOptions = {},
): CrowdingEntry[] {
  const { gap: least = 1, bend = 30, links, items, allow = [], state, clear = 2, rods = [] } = options;
  const cam = cameraBasis(P);
  const placed = items?.map((item) => ({
    ...item,
    shapes: item.shapes.map((shape) => moved(shape, offsetOf(item, state))),
  }));
  const entries = entriesOf(placed ?? [], cam);
  const front = (point: Flat) => frontEntry(entries, cam, point);
  const lineOf = (source: RouteRecord, rod: Rod | null): Line => {
    const line = screenLine(
      source.points.map((p) => add3(p, offsetOf(source, state))),
      source.r,
      cam,
    );
    return {
      ...source,
      ...line,
      rod,
      owners: rod?.owners ?? new Set([source.name, source.owner ?? source.name]),
      box: grownBox(boxOf(line.flat), line.half),
      reach: Math.max(2, line.samplesIn(2)),
    };
  };
  const cables = routes.map((route) => lineOf(route, null));
  const lines = [...cables, ...rods.map((rod) => lineOf(rod, rod))];
  const related = (a: Iterable<string>, { owners }: Line) =>
    [...a].some((one) => owners.has(one) || [...owners].some((other) => links?.get(one)?.has(other)));

  const found = new Map<string, CrowdingEntry>();
  /** Of each pair, the place where the outlines come nearest to touching. `shown` casts rays, so it is asked last. */
  const note = (
    b: Line,
    j: number,
    entry: Omit<CrowdingEntry, "b" | "depth" | "state">,
    shown: () => boolean,
  ) => {
    const key = unorderedPair(entry.a, b.name);
    if (Math.abs(entry.gap) >= Math.abs(found.get(key)?.gap ?? Infinity) || !shown()) return;
    const depth = Math.abs(dot3(sub3(entry.at, b.points[j]), cam.V));
    found.set(key, { ...entry, b: b.rod ? `${b.rod.solid} (rod)` : b.name, depth, state: labelOf(state) });
  };

  for (const a of cables) {
    const marks = marksOf(a, bend);
    for (const b of lines) {
      const names = b.rod ? [...b.owners] : [b.name];
      if (
        (a.bundle && a.bundle === b.bundle) ||
        related(a.owners, b) ||
        names.some((name) => excused(allow, a.name, name))
      )
        continue;
      const near = grownBox(b.box, a.half + least);
      for (const { i, where } of marks) {
        const screen = a.flat[i];
        if (!holds(near, ...screen)) continue;
        const { j, distance } = nearestOn(b, screen);
        const gap = distance - a.half - b.half;
        if (gap >= least) continue;
        const tip = a.flat[where === "start" ? 0 : a.flat.length - 1];
        if (where !== "bend" && gap <= -2 * Math.min(a.half, b.half) && merelyCrosses(a, tip, b, j, bend))
          continue;
        const entry = { a: a.name, where, gap, need: 2 * (a.r + b.r), screen, at: a.points[i] };
        note(b, j, entry, () => !items || bothShown(a, screen, b, b.flat[j], front));
      }
    }
  }

  for (const fitting of entries) {
    const { shape, owner, bundle, item } = fitting;
    if (shape.kind !== "body" || !shape.fitting) continue;
    const screen = onScreen(cam, shape.F.o);
    for (const b of cables) {
      if ((bundle && bundle === b.bundle) || related([owner], b) || excused(allow, item, b.name)) continue;
      const { j, distance } = nearestOn(b, screen);
      const gap = distance - axisOf(shape).r * cam.k - b.half;
      if (gap < clear)
        note(b, j, { a: item, where: "fitting", gap, need: 0, screen, at: shape.F.o }, () =>
          belongs(front(screen), owner, bundle),
        );
    }
  }
  return [...found.values()].sort((a, b) => Math.abs(a.gap) - Math.abs(b.gap));
}
