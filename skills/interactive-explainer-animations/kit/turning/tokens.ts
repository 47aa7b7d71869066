// For canvas layers no path text is built or parsed. The points go into the frame's arena, and the path
// field holds five code units a subpath: 1, the first point's index (low, high), the count, closed.

/** In a transform field: the six numbers stand in the frame's `tm`. */
export const MATRIX_TOKEN = "\u0002";

export const pathToken = (at: number, count: number, closed: boolean) =>
  String.fromCharCode(1, at & 0xffff, at >>> 16, count, closed ? 1 : 0);

export const isPathToken = (d: string) => d.charCodeAt(0) === 1;

export function traceTokens(
  path: Pick<CanvasPath, "moveTo" | "lineTo" | "closePath">,
  d: string,
  arena: Float64Array,
) {
  for (let i = 0; i + 5 <= d.length; i += 5) {
    const first = 2 * (d.charCodeAt(i + 1) + 65536 * d.charCodeAt(i + 2));
    const end = first + 2 * d.charCodeAt(i + 3);
    path.moveTo(arena[first], arena[first + 1]);
    for (let at = first + 2; at < end; at += 2) path.lineTo(arena[at], arena[at + 1]);
    if (d.charCodeAt(i + 4)) path.closePath();
  }
}
