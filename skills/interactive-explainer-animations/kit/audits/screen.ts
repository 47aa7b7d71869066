// What the checks of the picture share: what is seen at a screen point, and routes as lines on screen.

import { placeIn } from "../geometry/frames";
import { clamp } from "../geometry/numbers";
import { type Box, boxOf } from "../geometry/polygons";
import { resample } from "../geometry/polylines";
import { add3, dot3, type Flat, len3, mul3, type Point3, sub3 } from "../geometry/vectors";
import { axisOf, type CameraBasis, grownBox, holds, onScreen, screenBox, under } from "./bounds";
import type { Mounts } from "./mounts";
import { nameOf, ownerOf } from "./names";
import { RAY_TOLERANCE, rayDepth } from "./raster";
import type { AuditItem, RouteRecord } from "./recorder";
import {
  type AuditShape,
  type BoxShape,
  cutsOf,
  type Moving,
  type PrismShape,
  type TubeShape,
} from "./shapes";

export type ScreenItem = Moving & Pick<AuditItem, "name" | "route"> & { shapes: readonly AuditShape[] };

/** One shape of one item. */
export interface ScreenEntry {
  shape: AuditShape;
  box: Box;
  owner: string;
  bundle?: string;
  item: string;
}

export function entriesOf(items: readonly ScreenItem[], cam: CameraBasis): ScreenEntry[] {
  return items.flatMap(({ name, route, shapes }) =>
    shapes.map((shape) => ({
      shape,
      box: grownBox(screenBox(shape, cam), 1),
      owner: route ?? shape.owner ?? name,
      bundle: shape.bundle,
      item: name,
    })),
  );
}

export function frontEntry(
  entries: readonly ScreenEntry[],
  cam: CameraBasis,
  [x, y]: Flat,
): ScreenEntry | null {
  const c = under(cam, x, y);
  let front: ScreenEntry | null = null;
  let nearest = -Infinity;
  for (const entry of entries) {
    const depth = holds(entry.box, x, y) ? rayDepth(entry.shape, c, cam.V, RAY_TOLERANCE) : null;
    if (depth !== null && depth > nearest) [front, nearest] = [entry, depth];
  }
  return front;
}

export const frontAt = (entries: readonly ScreenEntry[], cam: CameraBasis, point: Flat): string | null =>
  frontEntry(entries, cam, point)?.owner ?? null;

export function belongs(entry: ScreenEntry | null, name: string, bundle?: string): boolean {
  return !!entry && (entry.owner === name || entry.item === name || (!!bundle && entry.bundle === bundle));
}

export type Links = Map<string, Set<string>>;

/** A tube is linked with what it ends on, and with the other tubes that end there. */
export function linksOf(tubes: readonly TubeShape[], mounts: Mounts): Links {
  const links: Links = new Map();
  const link = (a?: string, b?: string) => {
    if (!a || !b || a === b) return;
    links.set(a, (links.get(a) ?? new Set<string>()).add(b));
    links.set(b, (links.get(b) ?? new Set<string>()).add(a));
  };
  const ends = tubes.flatMap((tube) =>
    (mounts.get(tube) ?? []).flatMap((mount) => (mount ? [{ owner: ownerOf(tube), on: mount.shape }] : [])),
  );
  for (const { owner, on } of ends) {
    for (const shape of [on, ...cutsOf(on)]) link(owner, ownerOf(shape));
    for (const other of ends) if (ownerOf(on) && ownerOf(other.on) === ownerOf(on)) link(owner, other.owner);
  }
  return links;
}

/** A slender solid as a line: it crowds a cable as another cable would. */
export interface Rod extends RouteRecord {
  solid: string;
  owners: Set<string>;
  rod: true;
}

function boxAround(shape: PrismShape | BoxShape): Pick<BoxShape, "o" | "axes" | "half"> {
  if (shape.kind === "box") return shape;
  const { F, s0, s1 } = shape;
  const [x0, y0, x1, y1] = boxOf(shape.poly);
  return {
    o: placeIn(F, (s0 + s1) / 2, (x0 + x1) / 2, (y0 + y1) / 2),
    axes: [F.u, F.v, F.a],
    half: [(x1 - x0) / 2, (y1 - y0) / 2, (s1 - s0) / 2],
  };
}

/** A solid's long axis, its half width, and the length that is held against that. */
function longAxisOf(shape: AuditShape): { points: Point3[]; r: number; length: number } | null {
  if (shape.kind === "tube" || shape.kind === "ball" || shape.fitting) return null;
  if (shape.kind === "body") {
    const [s0, , s1] = boxOf(shape.poly);
    const { ends, r } = axisOf(shape);
    return { points: ends, r, length: s1 - s0 };
  }
  const { o, axes, half } = boxAround(shape);
  const [long, middle] = [0, 1, 2].sort((i, j) => half[j] - half[i]);
  const reach = mul3(axes[long], half[long]);
  return { points: [sub3(o, reach), add3(o, reach)], r: half[middle], length: half[long] };
}

export function slenderOf(solids: readonly AuditShape[], { ratio = 4, least = 0.3 } = {}): Rod[] {
  return solids.flatMap((shape): Rod[] => {
    const axis = longAxisOf(shape);
    if (!axis || axis.r < least || axis.length < ratio * axis.r) return [];
    const { move, ride, piece } = shape;
    const [solid, name] = [nameOf(shape), shape.owner ?? nameOf(shape)];
    return [
      {
        name,
        solid,
        owners: new Set([solid, name]),
        points: axis.points,
        r: axis.r,
        move,
        ride,
        piece,
        rod: true,
      },
    ];
  });
}

/** A route at even steps of half its radius, in the model and on screen. */
export interface ScreenLine {
  points: Point3[];
  flat: Flat[];
  /** Half its width on screen. */
  half: number;
  /** How many samples make that many radii. */
  samplesIn(radii: number): number;
}

export function screenLine(
  route: readonly Point3[],
  r: number,
  cam: CameraBasis,
  step = Math.max(0.25, r / 2),
): ScreenLine {
  const points = resample(route, step);
  return {
    points,
    flat: points.map((p) => onScreen(cam, p)),
    half: r * cam.k,
    samplesIn: (radii) => Math.round((radii * r) / step),
  };
}

/** By how many degrees a line turns at sample `at`, between the chords from `before` and to `after`. */
export function turnAt(line: readonly (Flat | Point3)[], before: number, at: number, after: number): number {
  const [p0, p1, p2] = [before, at, after].map((i): Point3 => [line[i][0], line[i][1], line[i][2] ?? 0]);
  const [a, b] = [sub3(p1, p0), sub3(p2, p1)];
  return (Math.acos(clamp(dot3(a, b) / (len3(a) * len3(b) || 1), -1, 1)) * 180) / Math.PI;
}
