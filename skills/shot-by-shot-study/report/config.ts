// What the page's script is told besides the document.
import {
  castOf,
  type Lang,
  paramsOf,
  type ShotRecord,
  type ShotsDoc,
  type StudyContext,
  shotsOf,
  subjectsOf,
  textOf,
} from "../study/document";
import { entryOf } from "../study/markup";
import {
  CAMERA_MOVES,
  COLORS,
  columnOf,
  labelOf,
  RHYTHM_ROLES,
  SHOT_CATEGORIES,
  SHOT_SIZES,
  TRANSITIONS,
} from "../study/vocabularies";
import { type ReportWords, tOf } from "./words";

/** By shot id, the letters of the keyframes that are there. */
type KeyframeMap = Record<string, string>;

/** The shot that shows a member most alone and nearest. */
export function portraitOf(doc: ShotsDoc, id: string, frames: KeyframeMap): string | null {
  // A size that the vocabulary lacks counts as 0 and so ranks behind any size of positive depth.
  const depth = (shot: ShotRecord) => entryOf(SHOT_SIZES, shot.size)?.depth ?? 0;
  // A difference of 0 is falsy and passes the decision on: fewest subjects, then greatest depth,
  // then earliest start. A wide shot of one person thus beats a close one of two. Shots without an
  // "a" keyframe are left out.
  const [best] = shotsOf(doc)
    .filter((shot) => subjectsOf(shot).includes(id) && entryOf(frames, shot.id)?.includes("a"))
    .sort((a, b) => subjectsOf(a).length - subjectsOf(b).length || depth(b) - depth(a) || a.start - b.start);
  return best?.id ?? null;
}

const NAMED_FILTERS = 4;

/**
 * Lists "all", then the most frequent categories, then "other" if some remain. Six categories give
 * 1 + 4 + 1 = 6 entries, while four give 5 with no "other". The sort is stable, so equal counts
 * stay in order of first appearance.
 */
export function filterList(doc: ShotsDoc, lang: Lang, words: ReportWords): string[][] {
  const counts = new Map<string, number>();
  for (const { category } of shotsOf(doc))
    counts.set(textOf(category), (counts.get(textOf(category)) ?? 0) + 1);
  const named = [...counts].sort((one, other) => other[1] - one[1]).slice(0, NAMED_FILTERS);
  return [
    ["all", words.filterAll],
    ...named.map(([key]) => [key, labelOf(SHOT_CATEGORIES, key, lang)]),
    ...(counts.size > NAMED_FILTERS ? [["other", words.filterOther]] : []),
  ];
}

export type PageConfig = ReturnType<typeof pageConfig>;

/**
 * The result is written into the page as JSON by renderHtml, so it must stay plain data: a
 * function or a Map in it would not arrive.
 */
export function pageConfig(doc: ShotsDoc, context: StudyContext, lang: Lang) {
  const words = tOf(lang);
  // Gives "ab", "a", "b" or "". Without frameExists it gives "" for every shot, and then no member
  // gets a portrait.
  const lettersOf = (id: string) =>
    ["a", "b"].filter((letter) => context.frameExists?.[id + letter]).join("");
  const frames: KeyframeMap = Object.fromEntries(shotsOf(doc).map(({ id }) => [id, lettersOf(id)]));
  // A member for whom no shot qualifies is dropped here, so a reader of portraits must expect ids
  // that have no entry.
  const portraits = castOf(doc).flatMap(({ id }) => {
    const shot = portraitOf(doc, id, frames);
    return shot ? [[id, shot] as const] : [];
  });
  // The context's frame folder wins over the document's own. The export name loses only its last
  // extension: "a.b.mp4" becomes "a.b-shots.json".
  return {
    frameDir: context.frameRel ?? paramsOf(doc).frameDir,
    frames,
    portraits: Object.fromEntries(portraits),
    exportName: `${textOf(doc.source || "shots").replace(/\.[^.]*$/, "")}-shots.json`,
    labels: {
      sizes: columnOf(SHOT_SIZES, lang),
      cats: columnOf(SHOT_CATEGORIES, lang),
      cams: columnOf(CAMERA_MOVES, lang),
      trans: columnOf(TRANSITIONS, lang),
      rhythms: columnOf(RHYTHM_ROLES, lang),
    },
    ...COLORS,
    hasRhythm: shotsOf(doc).some((shot) => shot.rhythm),
    filters: filterList(doc, lang, words),
    words,
  };
}
