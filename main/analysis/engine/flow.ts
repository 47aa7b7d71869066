/** How one small grey picture has become the next. */

export interface Grey {
  width: number;
  height: number;
  pixels: Uint8Array;
}

/** In shares of the picture. */
export type Point = [x: number, y: number];

export interface Flow {
  /** Of the whole picture about its middle: pixels, a share of its size, and radians clockwise. */
  shiftX: number;
  shiftY: number;
  growth: number;
  turn: number;
  /** By how many pixels the blocks that follow it usually miss it. */
  residue: number;
  /** The middles of what moves otherwise, the largest first. */
  movers: Point[];
  /** Shares of all blocks. */
  stray: number;
  flat: number;
  frozen: number;
  changed: number;
}

interface Block {
  column: number;
  row: number;
  /** From the middle of the picture. */
  x: number;
  y: number;
  u: number;
  v: number;
  /** Nothing like it was found in the next picture. */
  lost: boolean;
}

const BLOCK = 12;
/** Pixels around where a block is expected. */
const REACH = 6;
/** The whole picture is followed on copies that are this many times smaller, and so many of their pixels far. */
const SMALLER = 4;
const FAR = 12;
/** What a long way must leave of the difference that the picture has without it. */
const CLEARLY = 0.6;
const AREA = BLOCK * BLOCK;
/** In grey levels a pixel. */
const FLAT = 0.6;
const FROZEN = 0.15;
const CHANGED = 2;
const LOST = 14;
/** Squared slope a pixel, in the direction in which there is least: less cannot tell where a block has gone. */
const TEXTURED = 1.5;
/** Pixels by which a block leaves the whole picture's way before it counts as something else. */
const STRAY = 0.8;
/** With fewer blocks to go by, what moves is a thing before a plain wall and not the camera. */
const ENOUGH = 0.15;

export const median = (values: number[]) => [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** Gives up as soon as it is past `most`. */
function difference(one: Grey, other: Grey, at: number, to: number, most: number): number {
  const { width, pixels: a } = one;
  const b = other.pixels;
  let sum = 0;
  for (let row = 0; row < BLOCK && sum < most; row += 1) {
    const [from, onto] = [at + row * width, to + row * width];
    for (let column = 0; column < BLOCK; column += 1) sum += Math.abs(a[from + column] - b[onto + column]);
  }
  return sum;
}

/** The sums from which a block's texture, and the rest of its way below one pixel, are worked out. */
function slopes({ width, pixels }: Grey, other: Grey, at: number, to: number) {
  let [xx, xy, yy, xt, yt] = [0, 0, 0, 0, 0];
  for (let row = 0; row < BLOCK; row += 1) {
    for (let column = 0; column < BLOCK; column += 1) {
      const here = at + row * width + column;
      const x = (pixels[here + 1] - pixels[here - 1]) / 2;
      const y = (pixels[here + width] - pixels[here - width]) / 2;
      const t = pixels[here] - other.pixels[here - at + to];
      xx += x * x;
      xy += x * y;
      yy += y * y;
      xt += x * t;
      yt += y * t;
    }
  }
  return { xx, xy, yy, xt, yt };
}

function shrunk({ width, height, pixels }: Grey): Grey {
  const small = { width: Math.floor(width / SMALLER), height: Math.floor(height / SMALLER) };
  const means = new Uint8Array(small.width * small.height);
  for (let at = 0; at < means.length; at += 1) {
    const corner = Math.floor(at / small.width) * SMALLER * width + (at % small.width) * SMALLER;
    let light = 0;
    for (let row = 0; row < SMALLER; row += 1) {
      for (let column = 0; column < SMALLER; column += 1) light += pixels[corner + row * width + column];
    }
    means[at] = light / SMALLER ** 2;
  }
  return { ...small, pixels: means };
}

/** Where the whole picture has gone when that is further than its blocks are sought, to the nearest few pixels. */
function longWay(before: Grey, after: Grey): Point {
  const [one, other] = [shrunk(before), shrunk(after)];
  const { width, height } = one;
  function differenceAt(x: number, y: number, most: number): number {
    const [columns, rows] = [width - Math.abs(x), height - Math.abs(y)];
    const [left, top] = [Math.max(0, -x), Math.max(0, -y)];
    let sum = 0;
    for (let row = top; row < top + rows && sum < most * columns * rows; row += 1) {
      const [from, onto] = [row * width, (row + y) * width + x];
      for (let column = left; column < left + columns; column += 1)
        sum += Math.abs(one.pixels[from + column] - other.pixels[onto + column]);
    }
    return sum / (columns * rows);
  }
  let near = Number.POSITIVE_INFINITY;
  for (let y = -1; y <= 1; y += 1) {
    for (let x = -1; x <= 1; x += 1) near = Math.min(near, differenceAt(x, y, near));
  }
  let [least, way] = [near * CLEARLY, [0, 0] as Point];
  const [right, down] = [width, height].map((side) => Math.min(FAR, side >> 1));
  for (let y = -down; y <= down && near > CHANGED; y += 1) {
    for (let x = -right; x <= right; x += 1) {
      const found = differenceAt(x, y, least);
      if (found < least) [least, way] = [found, [x * SMALLER, y * SMALLER]];
    }
  }
  return way;
}

function follow(one: Grey, other: Grey, at: number, unmoved: number, guess: Point, far: Point) {
  let [u, v, least] = [0, 0, unmoved];
  function tryOut(x: number, y: number) {
    const found = difference(one, other, at, at + y * one.width + x, least);
    if (found < least) [u, v, least] = [x, y, found];
  }
  // The neighbour's way first: it is mostly right, and then nearly all others are given up early.
  tryOut(...guess);
  // What the camera follows stays where it is, however far the rest goes.
  for (const [right, down] of far[0] || far[1] ? [far, [0, 0]] : [far]) {
    for (let y = down - REACH; y <= down + REACH && least > AREA * FROZEN; y += 1) {
      for (let x = right - REACH; x <= right + REACH; x += 1) tryOut(x, y);
    }
  }
  const { xx, xy, yy, xt, yt } = slopes(one, other, at, at + v * one.width + u);
  const determinant = xx * yy - xy * xy;
  const rest = [yy * xt - xy * yt, xx * yt - xy * xt].map((sum) =>
    Math.max(-1, Math.min(1, sum / determinant)),
  );
  return { whole: [u, v] as Point, u: u + rest[0], v: v + rest[1], lost: least > AREA * LOST };
}

type Move = Pick<Flow, "shiftX" | "shiftY" | "growth" | "turn">;
const STILL: Move = { shiftX: 0, shiftY: 0, growth: 0, turn: 0 };

const miss = ({ x, y, u, v }: Block, { shiftX, shiftY, growth, turn }: Move) =>
  Math.hypot(u - (shiftX + growth * x - turn * y), v - (shiftY + turn * x + growth * y));

function leastSquares(blocks: Block[]): Move {
  const mean = (of: (block: Block) => number) =>
    blocks.reduce((sum, block) => sum + of(block), 0) / blocks.length;
  const [x, y, u, v] = (["x", "y", "u", "v"] as const).map((name) => mean((block) => block[name]));
  const spread = mean((one) => (one.x - x) ** 2 + (one.y - y) ** 2) || 1;
  const growth = mean((one) => (one.x - x) * (one.u - u) + (one.y - y) * (one.v - v)) / spread;
  const turn = mean((one) => (one.x - x) * (one.v - v) - (one.y - y) * (one.u - u)) / spread;
  return { shiftX: u - growth * x + turn * y, shiftY: v - turn * x - growth * y, growth, turn };
}

/** The move that most blocks agree on. */
function agreed(blocks: Block[]): Move {
  let move = { ...STILL, shiftX: median(blocks.map(({ u }) => u)), shiftY: median(blocks.map(({ v }) => v)) };
  for (let round = 0; round < 3; round += 1) {
    const misses = blocks.map((block) => miss(block, move));
    const allowed = Math.max(0.3, 2.5 * median(misses));
    move = leastSquares(blocks.filter((_, index) => misses[index] <= allowed));
  }
  return move;
}

/** Blocks with at most one between them belong together: of a plain thing only the edges are seen to move. */
function groupsOf(blocks: Block[]): Block[][] {
  const left = new Set(blocks);
  const groups: Block[][] = [];
  for (const first of left) {
    const group = [first];
    left.delete(first);
    for (const { column, row } of group) {
      for (const other of left) {
        if (Math.abs(other.column - column) > 2 || Math.abs(other.row - row) > 2) continue;
        left.delete(other);
        group.push(other);
      }
    }
    groups.push(group);
  }
  return groups.filter((group) => group.length > 1).sort((a, b) => b.length - a.length);
}

export function flowBetween(one: Grey, other: Grey): Flow {
  const { width, height } = one;
  const [columns, rows] = [width, height].map((side) => Math.max(0, Math.floor((side - 2 * REACH) / BLOCK)));
  const [left, top] = [(width - columns * BLOCK) >> 1, (height - rows * BLOCK) >> 1];
  const counts = { flat: 0, frozen: 0, changed: 0 };
  const blocks: Block[] = [];
  const far = longWay(one, other);
  let guess = far;
  const isInside = (start: number, size: number) => start >= REACH && start + BLOCK + REACH <= size;
  for (let row = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      const [x, y] = [left + column * BLOCK, top + row * BLOCK];
      const at = y * width + x;
      const unmoved = difference(one, other, at, at, Number.POSITIVE_INFINITY);
      const { xx, xy, yy } = slopes(one, one, at, at);
      if (Math.sqrt((xx + yy) / AREA) < FLAT) counts.flat += 1;
      if (unmoved < AREA * FROZEN) counts.frozen += 1;
      if (unmoved > AREA * CHANGED) counts.changed += 1;
      const place = { column, row, x: x + (BLOCK - width) / 2, y: y + (BLOCK - height) / 2 };
      if (((xx + yy) / 2 - Math.hypot((xx - yy) / 2, xy)) / AREA < TEXTURED) {
        if (unmoved > AREA * LOST * 2) blocks.push({ ...place, u: 0, v: 0, lost: true });
        continue;
      }
      // It has left the picture.
      if (!isInside(x + far[0], width) || !isInside(y + far[1], height)) continue;
      const { whole, ...way } = follow(one, other, at, unmoved, guess, far);
      guess = whole;
      blocks.push({ ...place, ...way });
    }
  }

  const all = columns * rows || 1;
  const found = blocks.filter(({ lost }) => !lost);
  const move = found.length >= Math.max(4, all * ENOUGH) ? agreed(found) : STILL;
  const isShifted = Math.hypot(move.shiftX, move.shiftY) > STRAY;
  // A sharp edge that moves with the picture is lost too, and is nothing else for that.
  const strays = blocks.filter((block) => (block.lost ? !isShifted : miss(block, move) > STRAY));
  const middle = (group: Block[], side: "x" | "y", size: number) =>
    group.reduce((sum, block) => sum + block[side], 0) / group.length / size + 0.5;
  return {
    ...move,
    residue: median(found.map((block) => miss(block, move))),
    // What most of the picture does is no thing in it: it went too far to be followed.
    movers: groupsOf(strays.length > all / 2 ? [] : strays)
      .slice(0, 3)
      .map((group) => [middle(group, "x", width), middle(group, "y", height)]),
    stray: strays.length / all,
    flat: counts.flat / all,
    frozen: counts.frozen / all,
    changed: counts.changed / all,
  };
}
