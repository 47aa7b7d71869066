// Everything in a figure that a line may end on, as the browser has laid it out, in viewport pixels.
import { TAU, times } from "../../kit/geometry/numbers";
import { type Box, boxOf, distanceToEdge } from "../../kit/geometry/polygons";
import { distance2, type Flat } from "../../kit/geometry/vectors";
import { flatten, valuesOf } from "./flatten";

export interface Stroke {
  element: SVGGraphicsElement;
  points: Flat[];
  closed: boolean;
  /** The length up to each point. */
  lengths: number[];
  opacity: number;
}

/**
 * One thing in the grid. A circle or ellipse has no stroke and takes index 0, so clearance can't
 * mistake it for a piece of the line it measures.
 */
interface Entry {
  distanceTo(point: Flat): number;
  /** Of a segment: its stroke, and which of the segments it is. */
  stroke?: Stroke;
  index: number;
}

const CELL = 6;
const SHAPES = "path,line,polyline,polygon,circle,ellipse,rect";
const NOT_DRAWN = "defs,clipPath,mask,pattern,marker,symbol";

export function opacityOf(shape: Element, within: Element): number {
  // Visibility is inherited, so the shape's own computed value is enough, while opacity and
  // display must be gathered from each ancestor up to and including `within`: 0.5 inside a group
  // of 0.5 gives 0.25.
  if (getComputedStyle(shape).visibility === "hidden") return 0;
  let product = 1;
  for (
    let element: Element | null = shape;
    element;
    element = element === within ? null : element.parentElement
  ) {
    const { display, opacity } = getComputedStyle(element);
    product *= display === "none" ? 0 : Number(opacity);
  }
  return product;
}

export function mapped(matrix: DOMMatrix, [x, y]: Flat): Flat {
  return [matrix.a * x + matrix.c * y + matrix.e, matrix.b * x + matrix.d * y + matrix.f];
}

export class Strokes {
  readonly all: Stroke[] = [];
  /** Viewport pixels for one unit of the view box. */
  scale = 1;
  private readonly cells = new Map<string, Entry[]>();

  constructor(within: Element) {
    for (const element of within.querySelectorAll<SVGGraphicsElement>(SHAPES)) {
      if (!element.ownerSVGElement || element.closest(NOT_DRAWN)) continue;
      const opacity = opacityOf(element, within);
      // What is fainter than 0.1 is left out, as is an element for which the browser has no screen
      // matrix.
      const matrix = opacity >= 0.1 && element.getScreenCTM();
      if (!matrix) continue;
      const style = getComputedStyle(element);
      const stroked =
        style.stroke !== "none" &&
        Number.parseFloat(style.strokeWidth) > 0 &&
        Number(style.strokeOpacity) > 0.05;
      const filled = style.fill !== "none" && Number(style.fillOpacity) > 0.05;
      // Lines, paths, polygons and rects enter by their stroke alone, so a filled face without an
      // outline isn't in the index. Circles and ellipses also enter by their fill.
      if (!element.matches("circle,ellipse")) {
        if (stroked) this.addStroked(element, matrix, opacity);
      } else if (stroked || filled) this.addRound(element, matrix, filled);
    }
  }

  /** How far an end of a stroke is from everything but its own last stretch. */
  clearance(stroke: Stroke, end: "start" | "end", reach: number): number {
    const { points, lengths } = stroke;
    const [x, y] = points[end === "start" ? 0 : points.length - 1];
    // Distance along the stroke from the measured end to the near side of a segment. With lengths
    // 0, 10, 30 and measured from "end", segment 1 is 0 back and segment 0 is 20.
    const back = (index: number) =>
      end === "start" ? lengths[index] : lengths[lengths.length - 1] - lengths[index + 1];
    let least = Infinity;
    // Only the cells within 4 × reach are searched, so a result beyond that isn't exact, and
    // Infinity means that nothing else was entered there.
    for (const key of cellsOf([x - 4 * reach, y - 4 * reach, x + 4 * reach, y + 4 * reach])) {
      for (const entry of this.cells.get(key) ?? []) {
        if (entry.stroke !== stroke || back(entry.index) >= 2 * reach)
          least = Math.min(least, entry.distanceTo([x, y]));
      }
    }
    return least;
  }

  private enter(points: Flat[], entry: Entry) {
    // An entry goes into each cell its bounding box touches, so a search may meet it several
    // times. push returns the new length, so only a missing cell gets a new list.
    for (const key of cellsOf(boxOf(points)))
      if (!this.cells.get(key)?.push(entry)) this.cells.set(key, [entry]);
  }

  private addStroked(element: SVGGraphicsElement, matrix: DOMMatrix, opacity: number) {
    const outer = element.ownerSVGElement?.getScreenCTM();
    this.scale = (outer && Math.hypot(outer.a, outer.b)) || this.scale;
    for (const { points: own, closed } of flatten(element)) {
      const points = own.map((point) => mapped(matrix, point));
      let walked = 0;
      const lengths = points.map((point, i) => (walked += i ? distance2(point, points[i - 1]) : 0));
      const stroke = { element, points, closed, lengths, opacity };
      this.all.push(stroke);
      points.slice(1).forEach((b, index) => {
        this.enter([points[index], b], {
          stroke,
          index,
          distanceTo: (point) => distanceToEdge(point, points[index], b),
        });
      });
    }
  }

  private addRound(element: Element, matrix: DOMMatrix, filled: boolean) {
    const [cx, cy, rx, ry] = valuesOf(
      element,
      "cx",
      "cy",
      ...(element.localName === "circle" ? ["r", "r"] : ["rx", "ry"]),
    );
    if (rx <= 0 || ry <= 0) return;
    const rim = times(128, (k) =>
      mapped(matrix, [cx + rx * Math.cos((TAU * k) / 128), cy + ry * Math.sin((TAU * k) / 128)]),
    );
    const distanceTo = (point: Flat) => {
      // The inside test runs in the shape's own units, where the matrix hasn't skewed it. A point
      // in a filled shape is at distance 0; in an unfilled ring it still has its distance to the
      // rim.
      const [x, y] = mapped(matrix.inverse(), point);
      if (filled && Math.hypot((x - cx) / rx, (y - cy) / ry) <= 1) return 0;
      return Math.min(...rim.map((corner, k) => distanceToEdge(point, corner, rim[(k + 1) % 128])));
    };
    this.enter(rim, { index: 0, distanceTo });
  }
}

function* cellsOf(box: Box): Generator<string> {
  // A box from 5 to 13 covers cells 0 to 2 on that axis.
  const [x0, y0, x1, y1] = box.map((value) => Math.floor(value / CELL));
  for (let x = x0; x <= x1; x++) for (let y = y0; y <= y1; y++) yield `${x},${y}`;
}
