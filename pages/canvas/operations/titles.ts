/** What a picture's title says about the numbered reference that it is. */

const SLOT = /^@?图0?([1-9])(?=$|[\s_·：:（(])/;
const BEHIND_SLOT = /^[\s_·：:（(]+/;
const KEYFRAME = /(?:clip|镜头|kf)\s*\d/i;

/** Old documents hold nodes without a title. */
type Title = string | undefined;
const textOf = (title: Title) => String(title ?? "").trim();

/** "@图3 夜景" names slot 3; 0 when the title names none. */
export const parseAtImageSlotNum = (title: Title): number => Number(SLOT.exec(textOf(title))?.[1] ?? 0);

function atImageSlotSuffix(title: Title): string {
  const text = textOf(title);
  const rest = SLOT.test(text) ? text.replace(SLOT, "").replace(BEHIND_SLOT, "") : text;
  return rest.trim().toLowerCase();
}

/** A new version of the same reference takes its place; two pictures of one slot for two purposes stay both. */
export const shouldReplaceSlotImageNode = (existing: Title, incoming: Title): boolean =>
  parseAtImageSlotNum(existing) > 0 &&
  parseAtImageSlotNum(existing) === parseAtImageSlotNum(incoming) &&
  atImageSlotSuffix(existing) === atImageSlotSuffix(incoming);

/** The slot in the grid of references; a keyframe that names one stands with its shot. */
export const gridSlot = (title: Title): number =>
  KEYFRAME.test(textOf(title)) ? 0 : parseAtImageSlotNum(title);
