/** A set of the cells of a grid, one bit each: a figure that comes apart has millions of them to clean. */
export class Cells {
  /** Words a row. A frame of one cell lies around the grid, which spares every test for its border. */
  private readonly row: number;
  private readonly bits: Int32Array;

  constructor(
    private readonly w: number,
    private readonly h: number,
  ) {
    this.row = (w + 33) >> 5;
    this.bits = new Int32Array(this.row * (h + 2));
  }

  add(x: number, y: number): void {
    this.bits[(y + 1) * this.row + ((x + 1) >> 5)] |= 1 << (x + 1);
  }

  /**
   * How many cells the largest patch has, once gaps of one cell are closed and slivers of up to two are dropped:
   * where two outlines merely meet, neither is in front.
   */
  largestPatch(): number {
    const grown = this.pass(this.bits, "any", -1);
    return largestOf(this.pass(this.pass(grown, "all", 0), "all", 0), this.row);
  }

  /** Sets a cell when any, or all, of itself and its four neighbours are set. `frame` is what the next pass finds outside. */
  private pass(from: Int32Array, of: "any" | "all", frame: number): Int32Array {
    const { row, w, h } = this;
    const to = new Int32Array(from.length).fill(frame);
    for (let word = 0; word < row; word++) {
      const used = w + 1 - word * 32;
      const inner = (used >= 32 ? -1 : ~(-1 << used)) & (word ? -1 : ~1);
      for (let y = 1, i = row + word; y <= h; y++, i += row) {
        const left = (from[i] << 1) | (from[i - 1] >>> 31);
        const right = (from[i] >>> 1) | (from[i + 1] << 31);
        const set =
          of === "any"
            ? from[i] | left | right | from[i - row] | from[i + row]
            : from[i] & left & right & from[i - row] & from[i + row];
        to[i] = (set & inner) | (frame & ~inner);
      }
    }
    return to;
  }
}

/** Joins each run of set bits with those that it touches in the row above. */
function largestOf(bits: Int32Array, row: number): number {
  const edges: number[] = [];
  for (let i = 0, carry = 0; i < bits.length; carry = bits[i++] >>> 31) {
    for (let changes = bits[i] ^ ((bits[i] << 1) | carry); changes; changes &= changes - 1) {
      edges.push(i * 32 + 31 - Math.clz32(changes & -changes));
    }
  }
  const parent: number[] = [];
  const size: number[] = [];
  let largest = 0;
  for (let run = 0, above = 0; run < edges.length / 2; run++) {
    const [from, to] = [edges[2 * run] - row * 32, edges[2 * run + 1] - row * 32];
    parent.push(run);
    size.push(to - from);
    while (edges[2 * above + 1] <= from) above++;
    for (let other = above; edges[2 * other] < to; other++) {
      let root = other;
      for (; parent[root] !== root; root = parent[root]) parent[root] = parent[parent[root]];
      if (root === run) continue;
      parent[root] = run;
      size[run] += size[root];
    }
    largest = Math.max(largest, size[run]);
  }
  return largest;
}
