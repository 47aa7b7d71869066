/*
 * Paints polygons into a grid of cells, one row at a time. Edges leave signed crossings in the
 * rows they pass, and the spans between sorted crossings are filled wherever the winding is not
 * zero.
 */
import type { Flat } from "../geometry/vectors";

/** Square cells, row by row; the corner of the first lies at (x0, y0). */
export interface Grid {
  x0: number;
  y0: number;
  cell: number;
  width: number;
  height: number;
}

export const gridOver = ([x0, y0, x1, y1]: ArrayLike<number> & Iterable<number>, cell: number): Grid => ({
  x0,
  y0,
  cell,
  width: Math.ceil((x1 - x0) / cell) + 1,
  height: Math.ceil((y1 - y0) / cell) + 1,
});

/** Writes `value` into the cells whose centres the polygons cover, by the non-zero rule, and `reach` cells around. */
export function fillPolygons(
  cells: Int16Array | Int8Array,
  { x0, y0, cell, width, height }: Grid,
  polygons: Flat[][],
  value: number,
  reach = 0,
) {
  const rows = new Map<number, [column: number, winding: number][]>();
  // The first cell whose centre is at or past an offset, clamped to 0..count. With cells of 1,
  // offset 1.2 gives index 1, whose centre is 1.5.
  const firstFrom = (at: number, count: number) => Math.min(count, Math.max(0, Math.ceil(at / cell - 0.5)));
  for (const polygon of polygons) {
    for (const [i, [ax, ay]] of polygon.entries()) {
      const [bx, by] = polygon[(i + 1) % polygon.length];
      const end = firstFrom(Math.max(ay, by) - y0, height);
      // The end row is left out, so a vertex shared by two edges counts once, and a level edge
      // covers no row and never divides by zero.
      for (let row = firstFrom(Math.min(ay, by) - y0, height); row < end; row++) {
        const x = ax + ((bx - ax) * (y0 + (row + 0.5) * cell - ay)) / (by - ay);
        if (!rows.has(row)) rows.set(row, []);
        rows.get(row)!.push([firstFrom(x - x0, width), by > ay ? 1 : -1]);
      }
    }
  }
  const fillAround = (row: number, from: number, to: number) => {
    for (let y = Math.max(0, row - reach); y <= Math.min(height - 1, row + reach); y++) {
      // The reach is a disc measured in cells: with reach 2, a row one away widens by 1 and a row
      // two away by 0.
      const side = Math.floor(Math.sqrt(reach ** 2 - (y - row) ** 2));
      cells.fill(value, y * width + Math.max(0, from - side), y * width + Math.min(width, to + side));
    }
  };
  for (const [row, crossings] of rows) {
    let winding = 0;
    for (const [i, [column, turn]] of crossings.sort((a, b) => a[0] - b[0]).entries()) {
      if (winding && crossings[i - 1][0] < column) fillAround(row, crossings[i - 1][0], column);
      winding += turn;
    }
  }
}
