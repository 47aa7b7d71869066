import { ease, frac, hash, lerp, type Point, upTo } from "./numbers";
import { distance, heading } from "./points";
import { SURFACE } from "./surface";

/** The line through the points, bent at each by `curv`. The tips of a closed shape stay pointed. */
export function curvedLine(pts: Point[], curv: number, closed: boolean): Point[] {
  const count = pts.length;
  if (!curv || count < 3) return pts;
  const handles = pts.map((point, i): Point => {
    if (!closed && (i === 0 || i === count - 1)) return [0, 0];
    const [before, after] = [pts.at(i - 1)!, pts[(i + 1) % count]];
    const [into, onward] = [heading(before, point), heading(point, after)];
    if (closed && into[0] * onward[0] + into[1] * onward[1] < -0.5) return [0, 0];
    const reach = 0.6 * curv * Math.min(distance(before, point), distance(point, after));
    const [dx, dy] = heading([0, 0], [into[0] + onward[0], into[1] + onward[1]]);
    return [dx * reach, dy * reach];
  });
  const line = upTo(closed ? count : count - 1).flatMap((i) => {
    const j = (i + 1) % count;
    const [a, b] = [pts[i], pts[j]];
    const controls: Point[] = [
      a,
      [a[0] + handles[i][0], a[1] + handles[i][1]],
      [b[0] - handles[j][0], b[1] - handles[j][1]],
      b,
    ];
    const steps = Math.min(14, 2 + Math.ceil(distance(a, b) / 6));
    return upTo(steps).map((step) => bezierPt(step / steps, controls));
  });
  return closed ? line : [...line, pts[count - 1]];
}

/** The point at k of the cubic curve with four control points. */
export function bezierPt(k: number, [a, b, c, d]: Point[]): Point {
  const m = 1 - k;
  const along = (i: number) => m ** 3 * a[i] + 3 * m * k * (m * b[i] + k * c[i]) + k ** 3 * d[i];
  return [along(0), along(1)];
}

export const lineLength = (line: Point[]) =>
  line.reduce((sum, point, i) => sum + distance(line[i - 1] ?? point, point), 0);

/** The same line, with further points wherever two lie more than `step` apart. */
export function subdivided(line: Point[], step: number): Point[] {
  const inner = line.slice(1).flatMap((b, i) => {
    const a = line[i];
    const parts = Math.ceil(distance(a, b) / step);
    return upTo(parts).map((k): Point => [lerp(a[0], b[0], k / parts), lerp(a[1], b[1], k / parts)]);
  });
  return [...inner, line.at(-1)!];
}

export function boundsOf(pts: Point[]) {
  const [xs, ys] = [pts.map(([x]) => x), pts.map(([, y]) => y)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y };
}

/** A smooth wave of chance between -1 and 1 over 0 to 1, with so many knots. It ends as it begins. */
export function waveOf(chance: () => number, knots: number): (k: number) => number {
  const first = Math.floor(chance() * 1e4);
  const noise = (at: number) =>
    2 * lerp(hash(first + Math.floor(at)), hash(first + Math.floor(at) + 1), ease(frac(at))) - 1;
  return (k) =>
    k < 0.85 ? noise(k * knots) : lerp(noise(k * knots), noise((k - 1) * knots), ease((k - 0.85) / 0.15));
}

export function tracePolygon(pts: Point[]) {
  SURFACE.beginPath();
  for (const [x, y] of pts) SURFACE.lineTo(x, y);
  SURFACE.closePath();
}
