/** Stored nodes may lack any of them. */
interface Card {
  id?: unknown;
  parentId?: unknown;
  x?: unknown;
  y?: unknown;
  width?: unknown;
  height?: unknown;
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

/**
 * Cards as people read them: row by row, and each row from left to right. Rows laid by hand are not level: whatever
 * stands beside one of its cards, and below none, belongs to a row. What a listed group holds is read with it: two films
 * that stand side by side would be mixed else.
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
  const read = rows.flatMap((row) => row.sort((a, b) => a.box.x - b.box.x).map(({ card }) => card));
  const places = new Map(read.map(({ id }, place) => [id, place]));
  const placeOf = ({ id, parentId }: Card) => places.get(parentId || id) ?? places.get(id) ?? 0;
  return read.sort((a, b) => placeOf(a) - placeOf(b));
}
