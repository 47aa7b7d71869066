// Reads the path text of the kit back into polygons, and measures between them.
import { distanceToEdge, signedArea } from "../geometry/polygons";
import type { Flat } from "../geometry/vectors";

const [MINUS, POINT, ZERO, NINE, MOVE] = [..."-.09M"].map((letter) => letter.charCodeAt(0));

/** The points of each subpath of a text of M, L and Z. A sweep reads millions of numbers, so by hand. */
export function pathPolys(path?: string | null): Flat[][] {
  const text = path ?? "";
  const polygons: Flat[][] = [];
  let x: number | null = null;
  for (let at = 0; at < text.length; ) {
    let code = text.charCodeAt(at);
    const sign = code === MINUS ? -1 : 1;
    if (sign < 0) code = text.charCodeAt(++at);
    const start = at;
    let digits = 0;
    let scale = 0;
    for (; (code >= ZERO && code <= NINE) || code === POINT; code = text.charCodeAt(++at)) {
      scale = code === POINT ? 1 : scale * 10;
      if (code !== POINT) digits = digits * 10 + code - ZERO;
    }
    if (at === start) {
      if (code === MOVE) polygons.push([]);
      at++;
    } else if (x === null) x = (sign * digits) / (scale || 1);
    else {
      polygons.at(-1)?.push([x, (sign * digits) / (scale || 1)]);
      x = null;
    }
  }
  return polygons;
}

export const areaOfPath = (text: string) =>
  pathPolys(text).reduce((sum, polygon) => sum + Math.abs(signedArea(polygon)), 0);

/** The least distance to `count` edges of a closed polygon, from edge `first` on; `enough` ends the search. */
export function distanceToPolygon(
  point: Flat,
  polygon: Flat[],
  first = 0,
  count = polygon.length,
  enough = 0,
): number {
  const { length } = polygon;
  let least = Infinity;
  for (let step = 0; step < count && least > enough; step++) {
    const edge = (((first + step) % length) + length) % length;
    least = Math.min(least, distanceToEdge(point, polygon[edge], polygon[(edge + 1) % length]));
  }
  return least;
}

function oneWay(from: Flat[], to: Flat[]): number {
  let most = 0;
  // Two drawings of one outline run alike, so the search begins at the same share of the way.
  for (const [i, point] of from.entries()) {
    const first = Math.round((i * to.length) / from.length) - 1;
    most = Math.max(most, distanceToPolygon(point, to, first, to.length, most));
  }
  return most;
}

/** How far two closed outlines stray from each other. */
export const outlineDistance = (a: Flat[], b: Flat[]) =>
  a.length && b.length ? Math.max(oneWay(a, b), oneWay(b, a)) : 0;
