import { STRIP_MAX, stripGroupKey } from "./strips";

/** Stored nodes may lack any of them. */
interface Card {
  id?: unknown;
  parentId?: unknown;
  x?: unknown;
  y?: unknown;
  width?: unknown;
  height?: unknown;
  type?: unknown;
  title?: unknown;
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
  if (stacked.length === 0 || own.length === 1) return stacked.flat();
  const standing = own.flat();
  // A grid has columns, too. Which way it goes tells the order in which they were made, or that the columns are full.
  const isAsMade = (cards: Item[]) =>
    cards.every((card, at) => at === 0 || strip.indexOf(cards[at - 1]) < strip.indexOf(card));
  const isFull = own.slice(0, -1).every(({ length }) => length >= STRIP_MAX);
  const isInRows = isAsMade(read.filter((card) => standing.includes(card)));
  return isAsMade(standing) || (isFull && !isInRows) ? standing : [];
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
    // The first picture beside a script has no mark, but mostly its shot's name.
    const name = card.type === "image" && (card.stripKey || stripGroupKey(card.title));
    if (!name) continue;
    const key = `${card.parentId ?? ""} ${name}`;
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
