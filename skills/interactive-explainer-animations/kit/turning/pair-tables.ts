// A pair record is a row of big-endian 16-bit numbers: part i, part j, in a framed table the normal's group
// plus one, and the normal (from i toward j) folded onto an octahedron. A table is their bytes in base64.
import { type Point3, unit3 } from "../geometry/vectors";

export const MOST_INDEX = 65535;

const sign = (value: number) => (value < 0 ? -1 : 1);
const folded = (x: number, y: number) => [(1 - Math.abs(y)) * sign(x), (1 - Math.abs(x)) * sign(y)];

export function octOf([nx, ny, nz]: number[]): number[] {
  const size = Math.abs(nx) + Math.abs(ny) + Math.abs(nz) || 1;
  const square = nz < 0 ? folded(nx / size, ny / size) : [nx / size, ny / size];
  return square.map((value) => Math.round((value / 2 + 0.5) * 65535));
}

function normalOf(u: number, v: number): Point3 {
  const square = [(u / 65535) * 2 - 1, (v / 65535) * 2 - 1];
  const z = 1 - Math.abs(square[0]) - Math.abs(square[1]);
  const [x, y] = z < 0 ? folded(square[0], square[1]) : square;
  return unit3([x, y, z]);
}

/** Five numbers a pair in, six when `framed`. */
export function packPairs(pairs: number[], framed: boolean): string {
  const stride = framed ? 6 : 5;
  let bytes = "";
  for (let at = 0; at < pairs.length; at += stride) {
    const fields = [pairs[at], pairs[at + 1], ...(framed ? [pairs[at + 2] + 1] : [])];
    for (const field of [...fields, ...octOf(pairs.slice(at + stride - 3, at + stride))]) {
      bytes += String.fromCharCode(field >> 8, field & 255);
    }
  }
  return btoa(bytes);
}

/** Null for a text that is no table. */
export function unpackPairs(
  table: string | number[] | null | undefined,
  framed: boolean,
): Float64Array | null {
  const stride = framed ? 6 : 5;
  if (typeof table !== "string") return (table?.length ?? 0) % stride ? null : Float64Array.from(table ?? []);
  let bytes: string;
  try {
    bytes = atob(table);
  } catch {
    return null;
  }
  const size = framed ? 10 : 8;
  if (bytes.length % size) return null;
  const field = (at: number) => (bytes.charCodeAt(at) << 8) | bytes.charCodeAt(at + 1);
  const pairs = new Float64Array((bytes.length / size) * stride);
  for (let at = 0, to = 0; at < bytes.length; at += size, to += stride) {
    const normal = normalOf(field(at + size - 4), field(at + size - 2));
    pairs.set([field(at), field(at + 2), ...(framed ? [field(at + 4) - 1] : []), ...normal], to);
  }
  return pairs;
}
