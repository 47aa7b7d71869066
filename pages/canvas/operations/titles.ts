/** What a picture's title says about where it belongs: a numbered reference slot, or a shot of a film. */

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

const SHOT_RULES: [RegExp, (word: string) => string][] = [
  [/(?:^|[^a-z0-9])(clip|shot|scene|sc)[\s._#-]*0*(\d{1,3})/i, latinWord],
  [/^(s)\s*0*(\d{1,3})(?=[_\-\s·:：]|$)/i, () => "Scene"],
  [/(镜头|分镜)\s*0*(\d{1,3})/, (word) => word],
  [/(第)\s*0*(\d{1,3})\s*[镜场幕]/, () => "镜头"],
];

function latinWord(word: string): string {
  const lower = word.toLowerCase();
  return lower === "sc" ? "Scene" : lower[0].toUpperCase() + lower.slice(1);
}

/** "S03_KF1" belongs to "Scene03"; empty when the title names no shot. */
export function stripGroupKey(title: Title): string {
  const text = textOf(title);
  for (const [pattern, name] of SHOT_RULES) {
    const match = pattern.exec(text);
    if (match) return name(match[1]) + String(Number(match[2])).padStart(2, "0");
  }
  return "";
}
