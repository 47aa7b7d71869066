import { clamp } from "./numbers";
import type { Flat, Plane } from "./vectors";

export function signedArea(points: readonly Flat[]): number {
  let sum = 0;
  for (let i = 0; i < points.length; i++) {
    const next = points[(i + 1) % points.length];
    sum += points[i][0] * next[1] - next[0] * points[i][1];
  }
  return sum / 2;
}

/** Pieces of one path must wind alike, or they cancel where they overlap. */
export const oriented = (points: Flat[]): Flat[] => (signedArea(points) < 0 ? [...points].reverse() : points);

/**
 * The convex hull, wound positively. It returns the very points it was given, so whatever they carry after x and
 * y comes back with them. A point that turns the chain by no more than `slack` is left out.
 */
export function convexHull<T extends readonly [number, number, ...unknown[]]>(
  points: readonly T[],
  slack: number,
): T[] {
  const sorted = [...points].sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  if (sorted.length < 3) return sorted;
  // Points on an upright line differ in x by their rounding, which must not take its ends from the hull.
  const outer: T[] = [];
  for (let i = 0; i < sorted.length; ) {
    let [low, high] = [sorted[i], sorted[i]];
    const [first] = sorted[i++];
    for (; i < sorted.length && sorted[i][0] - first <= 1e-9; i++) {
      if (sorted[i][1] < low[1]) low = sorted[i];
      if (sorted[i][1] > high[1]) high = sorted[i];
    }
    outer.push(low);
    if (high[1] - low[1] > 1e-9) outer.push(high);
  }
  const chainOf = (list: T[]) => {
    const chain: T[] = [];
    for (const b of list) {
      while (chain.length > 1) {
        const o = chain[chain.length - 2];
        const a = chain[chain.length - 1];
        if ((a[0] - o[0]) * (b[1] - o[1]) - (a[1] - o[1]) * (b[0] - o[0]) > slack) break;
        chain.pop();
      }
      chain.push(b);
    }
    chain.pop();
    return chain;
  };
  return chainOf(outer).concat(chainOf(outer.reverse()));
}

export const hullOf = (points: readonly Flat[]): Flat[] => convexHull(points, 1e-9);

/** Stretches of equal keys around a ring of edges, each as its vertices. Edges with the key null are in none. */
export function groupsOf<Key>(keys: readonly (Key | null)[]): { key: Key; run: number[] }[] {
  const n = keys.length;
  const start = Math.max(
    0,
    keys.findIndex((key, i) => key !== keys[(i + n - 1) % n]),
  );
  const groups: { key: Key; run: number[] }[] = [];
  for (let step = 0; step < n; step++) {
    const edge = (start + step) % n;
    const key = keys[edge];
    if (key === null) continue;
    if (step === 0 || key !== keys[(edge + n - 1) % n]) groups.push({ key, run: [edge] });
    groups[groups.length - 1].run.push((edge + 1) % n);
  }
  return groups;
}

/** The stretches of true edges around a ring, each as its vertices. */
export function runsOf(flags: readonly boolean[]): number[][] {
  return groupsOf(flags.map((flag) => flag || null)).map((group) => group.run);
}

export const along = <T>(points: readonly T[], run: readonly number[]): T[] => run.map((i) => points[i]);

/** Joins the kept edges of a closed outline into as few polylines as possible. */
export function chains(edges: readonly [from: Flat, to: Flat, keep: boolean][]): Flat[][] {
  const lines: Flat[][] = [];
  edges.forEach(([from, to, keep], i) => {
    if (!keep) return;
    if (!edges[i - 1]?.[2]) lines.push([from]);
    lines[lines.length - 1].push(to);
  });
  if (lines.length > 1 && edges[0][2] && edges[edges.length - 1][2])
    lines[0] = [...lines.pop()!, ...lines[0].slice(1)];
  return lines;
}

/**
 * The outward unit normal of every edge of a ring of either winding. Where the arcs of a pill meet, an edge has
 * no length: it is no face, and takes the normal before it so that it does not break the run of its neighbours.
 */
export function edgeNormals(ring: readonly Plane[]): { normals: Plane[]; faces: boolean[] } {
  const sign = signedArea(ring) > 0 ? 1 : -1;
  const own = ring.map(([x, y], i): Plane | null => {
    const [nextX, nextY] = ring[(i + 1) % ring.length];
    const length = Math.hypot(nextX - x, nextY - y);
    return length < 1e-9 ? null : [(sign * (nextY - y)) / length, (sign * (x - nextX)) / length];
  });
  let before: Plane = own.findLast((normal) => normal) ?? [0, 0];
  return {
    normals: own.map((normal) => (before = normal ?? before)),
    faces: own.map((normal) => normal !== null),
  };
}

/** By corner, the outward direction halfway between its two edges. An edge without length is passed over. */
export function cornerNormals({ normals, faces }: ReturnType<typeof edgeNormals>): Plane[] {
  return normals.map((normal, i) => {
    const before = normals.at(i - 1)!;
    const after = faces[i] ? normal : normals[(i + 1) % normals.length];
    const [x, y] = [before[0] + after[0], before[1] + after[1]];
    const length = Math.hypot(x, y) || 1;
    return [x / length, y / length];
  });
}

export function distanceToEdge([x, y]: Flat, a: Flat, b: Flat): number {
  const dx = b[0] - a[0];
  const dy = b[1] - a[1];
  const t = clamp(((x - a[0]) * dx + (y - a[1]) * dy) / (dx * dx + dy * dy || 1), 0, 1);
  return Math.hypot(x - a[0] - dx * t, y - a[1] - dy * t);
}

/** left, top, right, bottom */
export type Box = [number, number, number, number];

export function boxOf(points: Iterable<Flat>): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of points) {
    box[0] = Math.min(box[0], x);
    box[1] = Math.min(box[1], y);
    box[2] = Math.max(box[2], x);
    box[3] = Math.max(box[3], y);
  }
  return box;
}
