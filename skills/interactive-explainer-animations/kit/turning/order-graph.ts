/**
 * "Is painted before" between the parts of one layer, and the order that follows from it. The lists are
 * kept from one render to the next.
 */
export class OrderGraph {
  /**
   * Also the index of the next edge. The edge lists are not cut back by clear; their old entries
   * are overwritten as this counts up again.
   */
  edges = 0;
  forced = 0;
  refined = 0;
  /** Each node's place in the previous order, which settles whatever the edges leave open. */
  readonly rank: Int32Array;
  /**
   * The latest edge that leaves a node, or -1. The node's other edges follow through `next`.
   */
  private readonly head: Int32Array;
  /**
   * How many live edges from unplaced nodes still hold a node back; at zero it goes on the heap.
   */
  private readonly waiting: Int32Array;
  private readonly placed: Uint8Array;
  private readonly heap: number[] = [];
  private readonly next: number[] = [];
  private readonly from: number[] = [];
  private readonly to: number[] = [];
  private readonly live: boolean[] = [];
  private readonly examined: boolean[] = [];

  constructor(private readonly size: number) {
    this.rank = new Int32Array(size);
    this.head = new Int32Array(size);
    this.waiting = new Int32Array(size);
    this.placed = new Uint8Array(size);
  }

  /**
   * Must run before the first edge is added, since a fresh `head` holds zeros and zero is a valid
   * edge. The ranks are left alone; the caller sets them.
   */
  clear() {
    this.edges = this.forced = this.refined = this.heap.length = 0;
    this.head.fill(-1);
    this.waiting.fill(0);
    this.placed.fill(0);
  }

  /**
   * The same pair may be added twice: it then counts twice in `waiting` and is released twice.
   */
  add(back: number, front: number) {
    const edge = this.edges++;
    this.next[edge] = this.head[back];
    this.head[back] = edge;
    this.from[edge] = back;
    this.to[edge] = front;
    this.live[edge] = true;
    this.examined[edge] = false;
    this.waiting[front]++;
  }

  /** The nodes back to front. A cycle loses the edges between nodes that are `apart`, or is forced open. */
  sorted(apart: (a: number, b: number) => boolean): Int32Array {
    const { size, heap, waiting, placed } = this;
    const order = new Int32Array(size);
    for (let node = 0; node < size; node++) if (!waiting[node]) this.push(node);
    for (let count = 0; count < size; ) {
      // An empty heap with nodes left means a cycle. It tries up to 64 cycles and stops early when
      // a node comes free or when a cycle gives up no edge; then one node is forced.
      for (let tries = 0; !heap.length && tries < 64 && this.breakCycle(apart); ) tries++;
      if (!heap.length) this.force();
      const node = this.pop();
      if (placed[node]) continue;
      placed[node] = 1;
      order[count++] = node;
      for (let edge = this.head[node]; edge >= 0; edge = this.next[edge]) {
        // An edge cut by breakCycle has already released its target, so counting it again here
        // would free the node too early.
        if (this.live[edge] && !placed[this.to[edge]]) this.release(this.to[edge]);
      }
    }
    return order;
  }

  private release(node: number) {
    if (--this.waiting[node] === 0) this.push(node);
  }

  private force() {
    const { waiting, rank } = this;
    let pick = -1;
    for (let node = 0; node < this.size; node++) {
      if (this.placed[node]) continue;
      // Takes the node with the fewest edges against it, and among equals the one that came first
      // in the previous order.
      if (pick < 0 || (waiting[node] - waiting[pick] || rank[node] - rank[pick]) < 0) pick = node;
    }
    this.forced++;
    waiting[pick] = 0;
    this.push(pick);
  }

  private breakCycle(apart: (a: number, b: number) => boolean): boolean {
    const before = this.refined;
    for (const edge of this.findCycle()) {
      // A pair is tested once per sort. A cycle whose edges have all been examined gives false,
      // which leads to a forced opening.
      if (this.examined[edge]) continue;
      this.examined[edge] = true;
      if (!apart(this.from[edge], this.to[edge])) continue;
      this.live[edge] = false;
      this.refined++;
      this.release(this.to[edge]);
    }
    return this.refined > before;
  }

  /** The edges of one cycle among the unplaced nodes, walked backwards. */
  private findCycle(): number[] {
    // DONE equals the mark in `placed`, so the copy below starts with the placed nodes already
    // closed.
    const [OPEN, DONE] = [2, 1];
    const state = this.placed.slice();
    // Remembers how far each node's edge list has been followed, so the search does not start a
    // list over when it returns to a node.
    const cursor = this.head.slice();
    const reachedBy = new Int32Array(this.size);
    for (let root = 0; root < this.size; root++) {
      if (state[root]) continue;
      const stack = [root];
      state[root] = OPEN;
      while (stack.length) {
        const node = stack[stack.length - 1];
        let edge = cursor[node];
        while (edge >= 0 && (!this.live[edge] || state[this.to[edge]] === DONE)) edge = this.next[edge];
        if (edge < 0) {
          state[stack.pop()!] = DONE;
          continue;
        }
        cursor[node] = this.next[edge];
        const target = this.to[edge];
        if (state[target] === OPEN) {
          // With A, B, C on the stack and an edge from C to A, the result is that edge, then B to
          // C, then A to B.
          const path = stack.slice(stack.indexOf(target) + 1).reverse();
          return [edge, ...path.map((passed) => reachedBy[passed])];
        }
        reachedBy[target] = edge;
        state[target] = OPEN;
        stack.push(target);
      }
    }
    return [];
  }

  /**
   * A binary heap with the lowest rank on top. Parents of higher rank move down until the node's
   * place is found.
   */
  private push(node: number) {
    const { heap, rank } = this;
    let at = heap.length;
    for (; at > 0 && rank[heap[(at - 1) >> 1]] > rank[node]; at = (at - 1) >> 1)
      heap[at] = heap[(at - 1) >> 1];
    heap[at] = node;
  }

  private pop(): number {
    const { heap, rank } = this;
    const first = heap[0];
    // The last node fills the gap at the top. If it was the only one, the heap is now empty and it
    // must not be put back.
    const last = heap.pop()!;
    let at = 0;
    for (let child = 1; child < heap.length; child = 2 * at + 1) {
      if (child + 1 < heap.length && rank[heap[child + 1]] < rank[heap[child]]) child++;
      if (rank[heap[child]] >= rank[last]) break;
      heap[at] = heap[child];
      at = child;
    }
    if (heap.length) heap[at] = last;
    return first;
  }
}

/** Marks a longest rising subsequence: the elements that can stay where they are. */
export function keptOf(values: ArrayLike<number>): Uint8Array {
  // Entry k is the index of the smallest value that ends a rising run of k + 1 elements, so the
  // values rise along the list and can be searched by halving.
  const tops: number[] = [];
  const before = new Int32Array(values.length);
  for (let i = 0; i < values.length; i++) {
    let [low, high] = [0, tops.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (values[tops[middle]] < values[i]) low = middle + 1;
      else high = middle;
    }
    tops[low] = i;
    before[i] = low ? tops[low - 1] : -1;
  }
  const kept = new Uint8Array(values.length);
  // Follows the links back from the end of the longest run. For 0 3 1 2 it marks the first, third
  // and fourth element; an empty input marks nothing.
  for (let i = tops.at(-1) ?? -1; i >= 0; i = before[i]) kept[i] = 1;
  return kept;
}
