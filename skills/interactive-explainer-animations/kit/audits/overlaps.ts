// Where two items overlap on screen, and which is in front there, in every state of a figure.
import type { Projection } from "../geometry/camera";
import { mustBePositive } from "../geometry/numbers";
import { dot3, type Flat, type Point3 } from "../geometry/vectors";
import { cameraBasis, ZERO } from "./bounds";
import { type ExplodeState, offsetOf } from "./explode";
import { DepthRaster, UNKNOWN } from "./raster";
import { Cells } from "./regions";
import type { AuditShape, Moving } from "./shapes";

export interface FrontRegion {
  /** Of the largest patch in which this side is in front, in square screen units. */
  area: number;
  /** By how much it is in front at most, and where. */
  depth: number;
  at: Flat | null;
}

export interface OverlapPair {
  state: ExplodeState;
  a: number;
  b: number;
  front: [a: FrontRegion, b: FrontRegion];
}

export interface OverlapSet {
  pairs: OverlapPair[];
  least: number;
  states: readonly ExplodeState[];
  step: number;
  V: Point3;
}

export interface OverlapOptions<Item> {
  /** Screen units a cell. */
  step?: number;
  /** Surfaces nearer to each other than this, in model units, have no order. */
  tolerance?: number;
  least?: number;
  states?: readonly ExplodeState[];
  skip?: (a: Item, b: Item) => boolean;
}

type Sides = OverlapPair["front"];

/** Compares two rasters, the second shifted by whole cells and by a depth. */
function measure(
  a: DepthRaster,
  b: DepthRaster,
  [dx, dy, dz]: Point3,
  step: number,
  tolerance: number,
): Sides {
  const x0 = Math.max(a.x0, b.x0 + dx);
  const y0 = Math.max(a.y0, b.y0 + dy);
  const w = Math.min(a.x1, b.x1 + dx) - x0 + 1;
  const h = Math.min(a.y1, b.y1 + dy) - y0 + 1;
  const [aFront, bFront] = [a, b].map(() => ({ cells: new Cells(w, h), depth: 0, x: 0, y: 0 }));
  const [aDepths, bDepths] = [a.depths, b.depths];
  // The small item misses most cells, and then the large one needs no ray there.
  const aFirst = a.w * a.h < b.w * b.h;
  for (let y = 0; y < h; y++) {
    const aRow = a.cellOf(x0, y0 + y);
    const bRow = b.cellOf(x0 - dx, y0 + y - dy);
    for (let x = 0; x < w; x++) {
      let ahead = aDepths[aRow + x] - bDepths[bRow + x] - dz;
      if (aDepths[aRow + x] === UNKNOWN || bDepths[bRow + x] === UNKNOWN) {
        if (Number.isNaN(aFirst ? a.depthAt(aRow + x) : b.depthAt(bRow + x))) continue;
        ahead = a.depthAt(aRow + x) - b.depthAt(bRow + x) - dz;
      }
      const by = Math.abs(ahead);
      if (!(by > tolerance)) continue;
      const side = ahead > 0 ? aFront : bFront;
      side.cells.add(x, y);
      if (by <= side.depth) continue;
      side.depth = by;
      side.x = x;
      side.y = y;
    }
  }
  const regionOf = ({ cells, depth, x, y }: typeof aFront): FrontRegion =>
    depth
      ? { area: cells.largestPatch() * step * step, depth, at: [(x0 + x) * step, (y0 + y) * step] }
      : { area: 0, depth, at: null };
  return [regionOf(aFront), regionOf(bFront)];
}

export function overlapsOf<Item extends Moving & { shapes?: readonly AuditShape[] }>(
  items: readonly Item[],
  P: Projection,
  { step = 0.25, tolerance = 0.3, least = 0.25, states = [0], skip }: OverlapOptions<Item> = {},
): OverlapSet {
  mustBePositive("overlapsOf", "step", step);
  const cam = cameraBasis(P);
  const rasters = new Map<string, DepthRaster>();
  const measured = new Map<string, Sides>();

  /** An item keeps one raster through all states and is shifted; only one that stretches needs a new one. */
  const place = (item: Item, index: number, state: ExplodeState) => {
    const offset = offsetOf(item, state);
    const sliding = item.shapes!.some((shape) => "slide" in shape && shape.slide);
    const key = sliding ? `${index}|${offset.map((value) => value.toFixed(2))}` : `${index}`;
    if (!rasters.has(key))
      rasters.set(key, new DepthRaster(item.shapes!, cam, step, sliding ? offset : ZERO, rasters.size));
    const cells = (way: Point3) => (sliding ? 0 : Math.round((dot3(offset, way) * cam.k) / step));
    return {
      item,
      index,
      raster: rasters.get(key)!,
      gx: cells(cam.R),
      gy: cells(cam.D),
      dz: sliding ? 0 : dot3(offset, cam.V),
    };
  };

  const pairs: OverlapPair[] = [];
  for (const state of states) {
    const placed = items.flatMap((item, index) => (item.shapes?.length ? [place(item, index, state)] : []));
    placed.forEach((a, position) => {
      for (let other = position + 1; other < placed.length; other++) {
        const b = placed[other];
        const [ra, rb, dx, dy] = [a.raster, b.raster, b.gx - a.gx, b.gy - a.gy];
        if (ra.x0 > rb.x1 + dx || rb.x0 + dx > ra.x1 || ra.y0 > rb.y1 + dy || rb.y0 + dy > ra.y1) continue;
        if (skip?.(a.item, b.item)) continue;
        const key = `${ra.uid}|${rb.uid}|${dx}|${dy}|${Math.round((b.dz - a.dz) * 1000)}`;
        if (!measured.has(key)) measured.set(key, measure(ra, rb, [dx, dy, b.dz - a.dz], step, tolerance));
        const sides = measured.get(key)!;
        if (!sides.some(({ at, area }) => at && area >= least)) continue;
        const shifted = (side: FrontRegion): FrontRegion => ({
          ...side,
          at: side.at && [side.at[0] + a.gx * step, side.at[1] + a.gy * step],
        });
        pairs.push({ state, a: a.index, b: b.index, front: [shifted(sides[0]), shifted(sides[1])] });
      }
    });
  }
  return { pairs, least, states, step, V: cam.V };
}
