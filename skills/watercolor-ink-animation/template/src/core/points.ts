import { jit } from "./boil";
import { lerp, type Point, TAU, upTo } from "./numbers";

/** Points from a flat list x, y, x, y, …, in units of so many pixels. */
export const pairs = (flat: number[], unit = 1) =>
  upTo(flat.length / 2).map((i): Point => [flat[2 * i] * unit, flat[2 * i + 1] * unit]);

/** Corners and side middles, clockwise from the top left. */
export function rectPts(x: number, y: number, w: number, h: number, j = 0): Point[] {
  const corner = (cx: number, cy: number): Point => [cx + jit(j), cy + jit(j)];
  const level = (cy: number): Point => [x + w / 2 + jit(j), cy + jit(j) / 2];
  const side = (cx: number): Point => [cx + jit(j) / 2, y + h / 2];
  return [
    corner(x, y),
    level(y),
    corner(x + w, y),
    side(x + w),
    corner(x + w, y + h),
    level(y + h),
    corner(x, y + h),
    side(x),
  ];
}

export function rrPts(x: number, y: number, w: number, h: number, r: number, j = 0): Point[] {
  const centres = pairs([x + w - r, y + r, x + w - r, y + h - r, x + r, y + h - r, x + r, y + r]);
  return centres.flatMap(([cx, cy], corner) =>
    upTo(6).map((step): Point => {
      const angle = ((corner - 1 + step / 5) * TAU) / 4;
      return [cx + r * Math.cos(angle) + jit(j), cy + r * Math.sin(angle) + jit(j)];
    }),
  );
}

export function ellPts(cx: number, cy: number, rx: number, ry: number, n = 24, j = 0, rot = 0): Point[] {
  const [cos, sin] = [Math.cos(rot), Math.sin(rot)];
  return upTo(n).map((i) => {
    const [x, y] = [rx * Math.cos((TAU * i) / n), ry * Math.sin((TAU * i) / n)];
    return [cx + x * cos - y * sin + jit(j), cy + x * sin + y * cos + jit(j)];
  });
}

/** The point at a distance and an angle from (x, y). */
export const polar = (x: number, y: number, r: number, angle: number): Point => [
  x + r * Math.cos(angle),
  y + r * Math.sin(angle),
];

/** A star of n tips, the first pointing up. */
export const starPts = (cx: number, cy: number, r: number, inner = 0.38, n = 4, rot = 0) =>
  upTo(2 * n).map((i) => polar(cx, cy, i % 2 ? r * inner : r, rot - TAU / 4 + (Math.PI * i) / n));

/** A smooth curve through the points, n samples a span. */
export function through(P: Point[], n = 6): Point[] {
  if (P.length < 3) return P.map(([x, y]) => [x, y]);
  const spline = (a: number, b: number, c: number, d: number, u: number) =>
    b + (u * (c - a + u * (2 * a - 5 * b + 4 * c - d + u * (3 * (b - c) + d - a)))) / 2;
  const samples = upTo(P.length - 1).flatMap((i) => {
    const [a, b, c, d] = [P[i - 1] ?? P[i], P[i], P[i + 1], P[i + 2] ?? P[i + 1]];
    return upTo(n).map(
      (k): Point => [spline(a[0], b[0], c[0], d[0], k / n), spline(a[1], b[1], c[1], d[1], k / n)],
    );
  });
  return [...samples, P.at(-1)!];
}

export const distance = (a: Point, b: Point) => Math.hypot(b[0] - a[0], b[1] - a[1]);

/** The direction from a to b, of length 1; nothing when they coincide. */
export function heading(a: Point, b: Point): Point {
  const length = distance(a, b) || 1;
  return [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
}

/** A line's points moved to its left by `by` of their index. */
export const sideways = (line: Point[], by: (i: number) => number) =>
  line.map((point, i): Point => {
    const [dx, dy] = heading(line[i - 1] ?? point, line[i + 1] ?? point);
    return [point[0] - dy * by(i), point[1] + dx * by(i)];
  });

/** One closed outline around a path, tapering from width w0 to w1: tails, tentacles, fat strokes. */
export function ribbon(P: Point[], w0: number, w1 = w0): Point[] {
  const curve = through(P);
  const half = (i: number) => lerp(w0, w1, i / (curve.length - 1 || 1)) / 2;
  return [...sideways(curve, half), ...sideways(curve, (i) => -half(i)).reverse()];
}
