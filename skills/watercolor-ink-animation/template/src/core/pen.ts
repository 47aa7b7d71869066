import { PAL } from "./colour";
import type { Point } from "./numbers";
import { inkLine, paint, type Style } from "./paint";
import { ellPts, pairs, rectPts, rrPts, starPts } from "./points";

export type Pen = ReturnType<typeof penOf>;

/** Short calls for a thing that is measured in a unit u of its own. Weights are multiples of sw; lists are x, y, x, y, … */
export function penOf(u = 1, sw = 1) {
  const put = (pts: Point[], style: Style) => paint(pts, { ...style, sw: (style.sw ?? 1) * sw });
  return {
    shape: (flat: number[], style: Style) => put(pairs(flat, u), style),
    box: (x: number, y: number, w: number, h: number, style: Style, j = 0) =>
      put(rectPts(x * u, y * u, w * u, h * u, j * u), style),
    rounded: (x: number, y: number, w: number, h: number, r: number, style: Style, j = 0) =>
      put(rrPts(x * u, y * u, w * u, h * u, r * u, j * u), style),
    oval: (x: number, y: number, rx: number, ry: number, style: Style, n = 18, j = 0, rot = 0) =>
      put(ellPts(x * u, y * u, rx * u, ry * u, n, j * u, rot), style),
    star: (x: number, y: number, r: number, style: Style, inner?: number, n?: number, rot?: number) =>
      put(starPts(x * u, y * u, r * u, inner, n, rot), style),
    line: (flat: number[], w = 1, curv = 0, col = PAL.ink, brush = "ink") =>
      inkLine(pairs(flat, u), w * sw, col, brush, curv),
    fine: (flat: number[], w = 1, curv = 0, col = PAL.ink) =>
      inkLine(pairs(flat, u), w * sw, col, "inkfine", curv),
  };
}

/** The pen that measures in pixels. */
export const PEN = penOf();
