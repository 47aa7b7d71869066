// Enough of a reader of SVG text to tell where an element lies.
import { type Box, boxOf } from "../geometry/polygons";
import type { Flat } from "../geometry/vectors";

export type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

export const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];

/** First n, then m. */
export const multiply = ([a, b, c, d, e, f]: Matrix, n: Matrix): Matrix => [
  a * n[0] + c * n[1],
  b * n[0] + d * n[1],
  a * n[2] + c * n[3],
  b * n[2] + d * n[3],
  a * n[4] + c * n[5] + e,
  b * n[4] + d * n[5] + f,
];

const mapped = ([a, b, c, d, e, f]: Matrix, [x, y]: Flat): Flat => [a * x + c * y + e, b * x + d * y + f];

/**
 * Points are mapped before the box is taken, so a rotated shape gets a box around its real
 * corners. No points give null, not an empty box.
 */
export function boxOfPoints(points: readonly Flat[], matrix: Matrix): Box | null {
  return points.length ? boxOf(points.map((point) => mapped(matrix, point))) : null;
}

/**
 * Numbers in SVG may follow each other without a separator: "1-2.5.5" reads as 1, -2.5 and .5.
 */
const NUMBER = /-?(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?/g;
export const numbersOf = (text = "") => (text.match(NUMBER) ?? []).map(Number);

const radians = (degrees = 0) => (degrees * Math.PI) / 180;
const translation = (x = 0, y = 0): Matrix => [1, 0, 0, 1, x, y];

const TRANSFORMS: Record<string, (...numbers: number[]) => Matrix> = {
  // Anything but exactly six numbers leaves the element where it is.
  matrix: (a, b, c, d, e, f, more) => (f === undefined || more !== undefined ? IDENTITY : [a, b, c, d, e, f]),
  translate: translation,
  scale: (x = 1, y = x) => [x, 0, 0, y, 0, 0],
  // Brings the centre to the origin, turns, and moves it back, so (x, y) itself stays put. Without
  // a centre it turns about the origin.
  rotate(angle, x = 0, y = 0) {
    const [cos, sin] = [Math.cos(radians(angle)), Math.sin(radians(angle))];
    return multiply([cos, sin, -sin, cos, x, y], translation(-x, -y));
  },
  skewX: (angle) => [1, 0, Math.tan(radians(angle)), 1, 0, 0],
  skewY: (angle) => [1, Math.tan(radians(angle)), 0, 1, 0, 0],
};

/**
 * Transforms multiply from left to right, so the last one written acts on a point first:
 * "translate(10) scale(2)" takes x = 1 to 12.
 */
export function matrixOf(transform = ""): Matrix {
  return [...transform.matchAll(/(matrix|translate|scale|rotate|skewX|skewY)\s*\(([^)]*)\)/g)].reduce(
    (matrix, [, name, list]) => multiply(matrix, TRANSFORMS[name](...numbersOf(list))),
    IDENTITY,
  );
}

const ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

function decoded(text: string): string {
  // One pass decodes each entity once, so "&amp;lt;" ends as "&lt;". A code outside the Unicode
  // range stays as written, since `String.fromCodePoint` would throw on it.
  return text.replace(/&(?:(amp|lt|gt|quot|apos)|#(\d+)|#x([\da-fA-F]+));/g, (whole, name, decimal, hex) => {
    if (name) return ENTITIES[name];
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
    return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}

export function attributeOf(attributes: string, name: string): string | undefined {
  // Each match takes in a whole quoted value, so text inside a value is not mistaken for an
  // attribute. The key is compared in full: asking for "x" does not find "rx".
  for (const [, key, double, single] of attributes.matchAll(
    /(?:^|\s)([^\s=/>]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g,
  )) {
    if (key === name) return decoded(double ?? single);
  }
  return undefined;
}

/**
 * The letter e is not a command, so an exponent such as 1e-3 stays within the arguments.
 */
export const COMMANDS = /([MLHVCSQTAZ])([^MLHVCSQTAZ]*)/gi;
/** How many numbers make one use of each path command. */
export const ARGUMENTS: Record<string, number> = { M: 2, L: 2, T: 2, S: 4, Q: 4, C: 6, A: 7, H: 1, V: 1 };

/**
 * A number left over without a partner is dropped.
 */
export function pairsOf(numbers: number[]): Flat[] {
  return numbers.flatMap((y, i): Flat[] => (i % 2 ? [[numbers[i - 1], y]] : []));
}

/** Control points count; the bulge of an arc does not. */
function pointsOfPath(d = ""): Flat[] {
  const points: Flat[] = [];
  let at: Flat = [0, 0];
  let start = at;
  for (const [, letter, list] of d.matchAll(COMMANDS)) {
    const command = letter.toUpperCase();
    // Z has no entry in `ARGUMENTS`, so the comparison below is with NaN and the loop does not
    // run; all that Z does is return to the start of the subpath.
    if (command === "Z") at = start;
    const numbers = numbersOf(list);
    const size = ARGUMENTS[command];
    for (let i = 0; i + size <= numbers.length; i += size) {
      // A lower-case command counts from the current point. `at` changes only after a whole use,
      // so both control points and the end of a relative curve are measured from the same place.
      const [x, y] = letter === command ? [0, 0] : at;
      if (command === "H") points.push([x + numbers[i], at[1]]);
      else if (command === "V") points.push([at[0], y + numbers[i]]);
      else
        for (const pair of pairsOf(numbers.slice(command === "A" ? i + 5 : i, i + size)))
          points.push([x + pair[0], y + pair[1]]);
      at = points[points.length - 1];
      // Further pairs after M are lines and must not move the start: "m10 10 5 0z" visits (10, 10)
      // and (15, 10), then returns to (10, 10).
      if (command === "M" && i === 0) start = at;
    }
  }
  return points;
}

/**
 * A missing attribute counts as 0, and only the first number is read, so a unit after it is
 * ignored.
 */
const valuesOf = (attributes: string, ...names: string[]) =>
  names.map((name) => numbersOf(attributeOf(attributes, name))[0] ?? 0);

export const cornersOfBox = ([x0, y0, x1, y1]: Box): Flat[] => [
  [x0, y0],
  [x1, y0],
  [x1, y1],
  [x0, y1],
];

export function pointsOfShape(tag: string, attributes: string): Flat[] {
  if (tag === "path") return pointsOfPath(attributeOf(attributes, "d"));
  if (tag === "line") return pairsOf(valuesOf(attributes, "x1", "y1", "x2", "y2"));
  if (tag === "polyline" || tag === "polygon") return pairsOf(numbersOf(attributeOf(attributes, "points")));
  if (tag !== "rect") return [];
  const [x, y, width, height] = valuesOf(attributes, "x", "y", "width", "height");
  return cornersOfBox([x, y, x + width, y + height]);
}

export function boxOfShape(tag: string, attributes: string, matrix: Matrix): Box | null {
  if (tag !== "circle" && tag !== "ellipse") return boxOfPoints(pointsOfShape(tag, attributes), matrix);
  const [cx, cy, rx, ry] = valuesOf(
    attributes,
    "cx",
    "cy",
    ...(tag === "circle" ? ["r", "r"] : ["rx", "ry"]),
  );
  const [x, y] = mapped(matrix, [cx, cy]);
  const [a, b, c, d] = matrix;
  // The exact half extents of a transformed ellipse, where mapping the corners of its box would
  // give too much under rotation. A circle of radius 2 scaled by (3, 1) reaches 6 across and 2
  // down.
  const [across, down] = [Math.hypot(a * rx, c * ry), Math.hypot(b * rx, d * ry)];
  return [x - across, y - down, x + across, y + down];
}
