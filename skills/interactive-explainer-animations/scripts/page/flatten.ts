// An SVG shape as polylines, in its own units.
import { ARGUMENTS, COMMANDS, cornersOfBox, numbersOf, pairsOf } from "../../kit/audits/svg-text";
import { clamp, TAU, times } from "../../kit/geometry/numbers";
import { type Flat, lerp2 } from "../../kit/geometry/vectors";

/**
 * A closed subpath repeats its first point as its last, so neighbouring pairs give every side
 * without wrapping round.
 */
export interface Subpath {
  points: Flat[];
  closed: boolean;
}

export const SVG = "http://www.w3.org/2000/svg";

export const valuesOf = (element: Element, ...names: string[]): number[] =>
  names.map((name) => numbersOf(element.getAttribute(name) ?? "")[0] ?? 0);

/**
 * De Casteljau's rule, for any degree: each pass replaces neighbouring controls by the point at
 * `t` between them, until one is left.
 */
function bezier(controls: Flat[], t: number): Flat {
  return controls.length > 1
    ? bezier(
        controls.slice(1).map((point, i) => lerp2(controls[i], point, t)),
        t,
      )
    : controls[0];
}

function arc(from: Flat, letter: string, numbers: number[]): Flat[] {
  const path = document.createElementNS(SVG, "path");
  // The browser measures the arc. Moving to `from` first lets a relative letter work as well.
  path.setAttribute("d", `M${from}${letter}${numbers}`);
  const length = path.getTotalLength();
  const count = Math.max(8, Math.ceil(length / 2));
  // Sampling begins one step in, since the caller already holds `from`, and ends on the arc's end.
  // A length of 40 gives 20 points.
  return times(count, (k) => path.getPointAtLength((length * (k + 1)) / count)).map(({ x, y }) => [x, y]);
}

function flattenPath(d: string): Subpath[] {
  const subpaths: Subpath[] = [];
  let open: Subpath | null = null;
  let at: Flat = [0, 0];
  /** The last control point, which a smooth curve of the same degree mirrors. */
  let control: { point: Flat; cubic: boolean } | null = null;

  for (const [, letter, list] of d.matchAll(COMMANDS)) {
    const command = letter.toUpperCase();
    if (command === "Z") {
      if (open) {
        open.closed = true;
        // The pen goes back to the start, so a command that follows Z without an M opens its
        // subpath there.
        open.points.push((at = open.points[0]));
      }
      open = control = null;
      continue;
    }
    const numbers = numbersOf(list);
    for (let i = 0, size = ARGUMENTS[command]; i + size <= numbers.length; i += size) {
      const group = numbers.slice(i, i + size);
      const [x, y]: Flat = letter === command ? [0, 0] : at;
      let points: Flat[] = pairsOf(group).map((pair): Flat => [x + pair[0], y + pair[1]]);
      const before: typeof control = control;
      // Cleared for each group, so that only a curve directly before can be mirrored.
      control = null;
      if (command === "H") points = [[x + group[0], at[1]]];
      else if (command === "V") points = [[at[0], y + group[0]]];
      else if (command === "A") points = arc(at, letter, group);
      else if ("CSQT".includes(command)) {
        const cubic = "CS".includes(command);
        // Going twice the way from the old control to `at` mirrors it: (2, 3) seen from (5, 5)
        // gives (8, 7). After anything but a curve of the same degree the mirror is `at` itself.
        const mirrored: Flat = before?.cubic === cubic ? lerp2(before.point, at, 2) : at;
        const controls: Flat[] = [at, ...("ST".includes(command) ? [mirrored] : []), ...points];
        const count = cubic ? 8 : 6;
        control = { point: controls[controls.length - 2], cubic };
        points = times(count, (k) => bezier(controls, (k + 1) / count));
      }
      // Only the first pair of an M moves, and later pairs are lines: M0 0 4 0 4 3 is one subpath
      // of three points.
      const moving = command === "M" && i === 0;
      if (moving || !open) subpaths.push((open = { points: moving ? [] : [at], closed: false }));
      open.points.push(...points);
      at = points[points.length - 1];
    }
  }
  return subpaths;
}

function rectOutline(rect: Element): Flat[] {
  const [x, y, w, h] = valuesOf(rect, "x", "y", "width", "height");
  const [rx, ry] = valuesOf(
    rect,
    rect.hasAttribute("rx") ? "rx" : "ry",
    rect.hasAttribute("ry") ? "ry" : "rx",
  ).map((r, i) => clamp(r, 0, (i ? h : w) / 2));
  if (!rx || !ry) return cornersOfBox([x, y, x + w, y + h]);
  // The corners of the inner box are the centres of the arcs. Corner 0 sweeps from half a turn to
  // three quarters, from the left side to the top, so the corners must come clockwise on the
  // screen from the top left.
  return cornersOfBox([x + rx, y + ry, x + w - rx, y + h - ry]).flatMap(([cx, cy], corner) =>
    times(33, (k) => (TAU / 4) * (corner + 2 + k / 32)).map(
      (angle): Flat => [cx + rx * Math.cos(angle), cy + ry * Math.sin(angle)],
    ),
  );
}

export function flatten(element: Element): Subpath[] {
  const closed = (points: Flat[]) => [{ points: [...points, ...points.slice(0, 1)], closed: true }];
  const listed = () => pairsOf(numbersOf(element.getAttribute("points") ?? ""));
  switch (element.localName) {
    case "path":
      return flattenPath(element.getAttribute("d") ?? "");
    case "line":
      return [{ points: pairsOf(valuesOf(element, "x1", "y1", "x2", "y2")), closed: false }];
    case "polyline":
      return [{ points: listed(), closed: false }];
    case "polygon":
      return closed(listed());
    case "rect":
      return closed(rectOutline(element));
    default:
      return [];
  }
}
