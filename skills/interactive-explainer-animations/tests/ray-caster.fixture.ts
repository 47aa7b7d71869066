// The truth that drawings are held against. It imports nothing from the kit, whose halves share their formulas.

export type Vec = [number, number, number];

export interface View {
  origin: [number, number];
  scale: number;
  azimuth?: number;
  elevation?: number;
}

export interface Frame {
  o: Vec;
  a: Vec;
  u: Vec;
  v: Vec;
}

export interface Hit {
  /** Along the way to the viewer: larger is nearer. */
  depth: number;
  normal: Vec;
}

export interface Solid {
  /** Of the line c + V·t, the surface point with the largest t. */
  cast(c: Vec, V: Vec): Hit | null;
  inside(p: Vec): boolean;
}

export const dot = (a: Vec, b: Vec) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
/** a + b·k */
export const step = (a: Vec, b: Vec, k: number): Vec => [a[0] + b[0] * k, a[1] + b[1] * k, a[2] + b[2] * k];
const ZERO: Vec = [0, 0, 0];
const scaled = (a: Vec, k: number) => step(ZERO, a, k);
export const unit = (a: Vec) => scaled(a, 1 / Math.hypot(...a));
export const cross = (a: Vec, b: Vec): Vec => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];

export const FLOOR: Frame = { o: ZERO, a: [0, 0, 1], u: [1, 0, 0], v: [0, 1, 0] };

/** Screen right, screen down, toward the viewer, toward the light, and screen units a model unit. */
export function axesOf({ scale, azimuth = 45, elevation = 30 }: View) {
  const [A, E] = [(azimuth * Math.PI) / 180, (elevation * Math.PI) / 180];
  const R: Vec = [Math.sin(A), -Math.cos(A), 0];
  const D: Vec = [Math.cos(A) * Math.sin(E), Math.sin(A) * Math.sin(E), -Math.cos(E)];
  const V: Vec = [Math.cos(A) * Math.cos(E), Math.sin(A) * Math.cos(E), Math.sin(E)];
  return { R, D, V, L: unit([-Math.sin(A), Math.cos(A), 1.2]), k: scale * Math.sqrt(1.6) };
}

/** The tone, 0 to 4, of a surface with this normal. */
export const bandOfNormal = (normal: Vec, view: View) =>
  [0, 0.2, 0.42, 0.62].filter((edge) => dot(normal, axesOf(view).L) >= edge).length;

/** Gives, for a screen point, the nearest of the named solids. */
export function caster(
  view: View,
  solids: Record<string, Solid>,
): (x: number, y: number) => (Hit & { name: string }) | null {
  const { R, D, V, k } = axesOf(view);
  const named = Object.entries(solids);
  return (x, y) => {
    const c = step(scaled(R, (x - view.origin[0]) / k), D, (y - view.origin[1]) / k);
    let best = null;
    for (const [name, solid] of named) {
      const hit = solid.cast(c, V);
      if (hit && (!best || hit.depth > best.depth)) best = { ...hit, name };
    }
    return best;
  };
}

/** A piece of a boundary: `value` is negative inside, and `roots` are where a line meets it. */
interface Wall {
  value(p: Vec): number;
  normal(p: Vec): Vec;
  roots(c: Vec, V: Vec): number[];
}

/** What lies inside all the walls. */
function within(walls: Wall[]): Solid {
  return {
    inside: (p) => walls.every((wall) => wall.value(p) < 0),
    cast(c, V) {
      let best: Hit | null = null;
      for (const wall of walls) {
        for (const depth of wall.roots(c, V)) {
          if (best && depth <= best.depth) continue;
          const p = step(c, V, depth);
          if (walls.every((other) => other === wall || other.value(p) < 1e-7))
            best = { depth, normal: wall.normal(p) };
        }
      }
      return best;
    },
  };
}

const halfSpace = (normal: Vec, point: Vec): Wall => ({
  value: (p) => dot(step(p, point, -1), normal),
  normal: () => normal,
  roots: (c, V) => (dot(V, normal) > 1e-12 ? [dot(step(point, c, -1), normal) / dot(V, normal)] : []),
});

function solve(a: number, b: number, c: number): number[] {
  if (Math.abs(a) < 1e-12) return Math.abs(b) < 1e-12 ? [] : [-c / b];
  const rest = b * b - 4 * a * c;
  return rest < 0 ? [] : [-1, 1].map((sign) => (-b + sign * Math.sqrt(rest)) / (2 * a));
}

type Axis = Pick<Frame, "o" | "a">;

const ends = ({ o, a }: Axis, s0: number, s1: number) => [
  halfSpace(scaled(a, -1), step(o, a, s0)),
  halfSpace(a, step(o, a, s1)),
];

/** A point as its place along an axis and its offset from it. */
function about({ o, a }: Axis, p: Vec): [s: number, out: Vec] {
  const q = step(p, o, -1);
  return [dot(q, a), step(q, a, -dot(q, a))];
}

/** A convex polygon of the frame's (u, v) plane, of either winding, from s0 to s1. */
export function prism(F: Frame, polygon: [number, number][], s0: number, s1: number): Solid {
  const corners = polygon.map(([x, y]) => step(step(F.o, F.u, x), F.v, y));
  const middle = corners.reduce((sum, corner) => step(sum, corner, 1 / corners.length), ZERO);
  const sides = corners.flatMap((corner, i) => {
    const edge = step(corners[(i + 1) % corners.length], corner, -1);
    if (Math.hypot(...edge) < 1e-9) return [];
    const normal = unit(cross(edge, F.a));
    return [halfSpace(scaled(normal, Math.sign(dot(normal, step(corner, middle, -1)))), corner)];
  });
  return within([...ends(F, s0, s1), ...sides]);
}

export function box([x0, y0, z0]: Vec, [x1, y1, z1]: Vec): Solid {
  return prism(
    FLOOR,
    [
      [x0, y0],
      [x1, y0],
      [x1, y1],
      [x0, y1],
    ],
    z0,
    z1,
  );
}

/** A cone with flat ends; with equal radii, a cylinder. */
export function cone(axis: Axis, s0: number, r0: number, s1: number, r1: number): Solid {
  const slope = (r1 - r0) / (s1 - s0);
  const radius = (s: number) => r0 + slope * (s - s0);
  const side: Wall = {
    value(p) {
      const [s, out] = about(axis, p);
      return Math.hypot(...out) - radius(s);
    },
    normal: (p) => unit(step(unit(about(axis, p)[1]), axis.a, -slope)),
    roots(c, V) {
      const [s, out] = about(axis, c);
      const [ds, dOut] = about({ o: ZERO, a: axis.a }, V);
      const [r, dr] = [radius(s), slope * ds];
      return solve(dot(dOut, dOut) - dr * dr, 2 * (dot(out, dOut) - r * dr), dot(out, out) - r * r);
    },
  };
  return within([...ends(axis, s0, s1), side]);
}

/** A flat [nx, ny, nz, d] cuts off what lies farther than d along n from the centre. */
export function ball(centre: Vec, r: number, flats: [number, number, number, number][] = []): Solid {
  const sphere: Wall = {
    value: (p) => Math.hypot(...step(p, centre, -1)) - r,
    normal: (p) => unit(step(p, centre, -1)),
    roots(c, V) {
      const q = step(c, centre, -1);
      return solve(1, 2 * dot(q, V), dot(q, q) - r * r);
    },
  };
  return within([sphere, ...flats.map(([x, y, z, d]) => halfSpace([x, y, z], step(centre, [x, y, z], d)))]);
}

export function union(...solids: Solid[]): Solid {
  return {
    inside: (p) => solids.some((solid) => solid.inside(p)),
    cast: (c, V) =>
      solids
        .map((solid) => solid.cast(c, V))
        .reduce((best, hit) => (hit && (!best || hit.depth > best.depth) ? hit : best), null),
  };
}

export function capsule(axis: Axis, s0: number, s1: number, r: number): Solid {
  return union(cone(axis, s0, r, s1, r), ...[s0, s1].map((s) => ball(step(axis.o, axis.a, s), r)));
}

/** A cable along a polyline, with flat ends. */
export function tube(points: Vec[], r: number): Solid {
  const lengths = points.slice(1).map((point, i) => {
    const way = step(point, points[i], -1);
    return cone({ o: points[i], a: unit(way) }, 0, r, Math.hypot(...way), r);
  });
  return union(...lengths, ...points.slice(1, -1).map((point) => ball(point, r)));
}

/** A surface of revolution with flat ends. Its side is found by marching through the cylinder around it. */
export function revolved(axis: Axis, s0: number, s1: number, radius: (s: number) => number): Solid {
  const widest = Math.max(...Array.from({ length: 101 }, (_, i) => radius(s0 + ((s1 - s0) * i) / 100)));
  const around = cone(axis, s0, widest * 1.01, s1, widest * 1.01);
  const inside = (p: Vec) => {
    const [s, out] = about(axis, p);
    return s > s0 && s < s1 && dot(out, out) < radius(s) ** 2;
  };
  return {
    inside,
    cast(c, V) {
      const [entry, exit] = [around.cast(c, V), around.cast(c, scaled(V, -1))];
      if (!entry || !exit) return null;
      if (inside(step(c, V, entry.depth - 1e-6))) return entry;
      let stride = widest / 40;
      let depth = entry.depth;
      for (; !inside(step(c, V, depth - stride)); depth -= stride) if (depth < -exit.depth) return null;
      for (let i = 0; i < 20; i++) if (!inside(step(c, V, depth - (stride /= 2)))) depth -= stride;
      const [s, out] = about(axis, step(c, V, depth));
      const [before, after] = [Math.max(s0, s - 1e-4), Math.min(s1, s + 1e-4)];
      return {
        depth,
        normal: unit(step(unit(out), axis.a, (radius(before) - radius(after)) / (after - before))),
      };
    },
  };
}

/** The solid under a rigid motion, given as what it does to a point. */
export function posed(solid: Solid, move: (p: Vec) => Vec): Solid {
  const shift = move(ZERO);
  const [x, y, z] = [FLOOR.u, FLOOR.v, FLOOR.a].map((axis) => step(move(axis), shift, -1));
  const back = (d: Vec): Vec => [dot(d, x), dot(d, y), dot(d, z)];
  return {
    inside: (p) => solid.inside(back(step(p, shift, -1))),
    cast(c, V) {
      const hit = solid.cast(back(step(c, shift, -1)), back(V));
      return hit && { depth: hit.depth, normal: step(move(hit.normal), shift, -1) };
    },
  };
}

/** The motion that turns by `degrees` about an axis, from x toward y when the axis is z. */
export const turning =
  ({ o, a }: Axis, degrees: number) =>
  (p: Vec): Vec => {
    const [s, out] = about({ o, a }, p);
    const angle = (degrees * Math.PI) / 180;
    return step(step(step(o, a, s), out, Math.cos(angle)), cross(a, out), Math.sin(angle));
  };
