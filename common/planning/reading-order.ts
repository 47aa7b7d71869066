/** Stored nodes may lack any of them. */
interface Card {
  id?: unknown;
  parentId?: unknown;
  x?: unknown;
  y?: unknown;
  width?: unknown;
  height?: unknown;
  type?: unknown;
  /** The strip in whose columns the program has placed a picture. */
  stripKey?: unknown;
}

/** Whether two stretches share at least half of the shorter one. */
function isAlongside(start: number, length: number, otherStart: number, otherLength: number): boolean {
  const shared = Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart);
  return shared > 0 && shared * 2 >= Math.min(length, otherLength);
}

const boxOf = ({ x, y, width, height }: Card) => ({
  x: Number(x) || 0,
  y: Number(y) || 0,
  width: Math.max(1, Number(width) || 0),
  height: Math.max(1, Number(height) || 0),
});

const SAME_COLUMN = 4;
const SAME_TOP = 4;

/** How often a later card is read before an earlier one. */
const swapsIn = (places: number[]) =>
  places.reduce((sum, place, at) => sum + places.slice(at + 1).filter((later) => later < place).length, 0);

/** The pictures of a strip that stand in its columns, one column after the other; none when they have been laid in rows. */
function columnsOf<Item extends Card>(strip: Item[], read: Item[]): Item[] {
  const columns: Item[][] = [];
  for (const card of strip.toSorted((a, b) => boxOf(a).x - boxOf(b).x)) {
    const column = columns.at(-1);
    if (column && boxOf(card).x - boxOf(column[0]).x < SAME_COLUMN) column.push(card);
    else columns.push([card]);
  }
  for (const column of columns) column.sort((a, b) => boxOf(a).y - boxOf(b).y);
  const stacked = columns.filter(({ length }) => length > 1);
  const top = Math.min(...stacked.map(([first]) => boxOf(first).y));
  // The last column may have only begun; a picture that was dragged away is read where it is.
  const own = columns.filter((column) => column.length > 1 || Math.abs(boxOf(column[0]).y - top) < SAME_TOP);
  const standing = own.flat();
  // A grid has columns, too. Which way it goes tells the order in which they were made.
  const swaps = (cards: Item[]) => swapsIn(cards.map((card) => strip.indexOf(card)));
  const inRows = read.filter((card) => standing.includes(card));
  return stacked.length > 0 && swaps(standing) <= swaps(inRows) ? standing : [];
}

/**
 * Cards as people read them: row by row, and each row from left to right. Rows laid by hand are not level: whatever
 * stands beside one of its cards, and below none, belongs to a row. What a listed group holds is read with it: two films
 * that stand side by side would be mixed else. So is a strip of pictures, column by column.
 */
export function inReadingOrder<Item extends Card>(cards: readonly Item[]): Item[] {
  const rows: { card: Item; box: ReturnType<typeof boxOf> }[][] = [];
  const placed = cards.map((card) => ({ card, box: boxOf(card) }));
  for (const one of placed.sort((a, b) => a.box.y - b.box.y || a.box.x - b.box.x)) {
    const { x, y, width, height } = one.box;
    const row = rows.at(-1) ?? [];
    const isBeside = row.some(({ box }) => isAlongside(y, height, box.y, box.height));
    const isBelow = row.some(({ box }) => isAlongside(x, width, box.x, box.width));
    if (isBeside && !isBelow) row.push(one);
    else rows.push([one]);
  }
  const inRows = rows.flatMap((row) => row.sort((a, b) => a.box.x - b.box.x).map(({ card }) => card));
  const read = withStrips(cards, inRows);
  const places = new Map(read.map(({ id }, place) => [id, place]));
  const placeOf = ({ id, parentId }: Card) => places.get(parentId || id) ?? places.get(id) ?? 0;
  return read.sort((a, b) => placeOf(a) - placeOf(b));
}

/** Each strip in the place of the first of its pictures. */
function withStrips<Item extends Card>(cards: readonly Item[], inRows: Item[]): Item[] {
  const strips = new Map<string, Item[]>();
  for (const card of cards) {
    if (card.type !== "image" || !card.stripKey) continue;
    const key = `${card.parentId ?? ""} ${card.stripKey}`;
    strips.set(key, [...(strips.get(key) ?? []), card]);
  }
  let read = inRows;
  for (const strip of strips.values()) {
    const columns = new Set(columnsOf(strip, inRows));
    const first = read.find((card) => columns.has(card));
    read = read.flatMap((card) => (card === first ? [...columns] : columns.has(card) ? [] : card));
  }
  return read;
}
