/* Names and words in texts. Chinese has no blanks: 老板 is a piece of 老板娘, who is somebody else. */

export const escapeRegExp = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");

/** Latin letters and digits go on where a word does: Ann is not in Anna, 角色1 not in 角色10. */
const KINDS = ["\\p{Script=Latin}", "\\d"];
const borderOf = (end: string, look: "?<!" | "?!") => {
  const kind = KINDS.find((one) => new RegExp(one, "u").test(end));
  return kind ? `(${look}${kind})` : "";
};
export const wholeWord = (name: string) =>
  borderOf(name.slice(0, 1), "?<!") + escapeRegExp(name) + borderOf(name.slice(-1), "?!");

export interface FoundName {
  name: string;
  at: number;
}

/**
 * Which of the names stand where, in the order of the text. The longest at a place is meant, and nobody else there;
 * `others` are those who are not looked for, and whose names may hold one that is.
 */
export function findNames(text: string, names: string[], others: string[] = []): FoundName[] {
  const all = [...names, ...others].filter(Boolean).sort((a, b) => b.length - a.length);
  if (all.length === 0) return [];
  return [...text.matchAll(new RegExp(all.map(wholeWord).join("|"), "gu"))]
    .map(({ 0: name, index: at }) => ({ name, at }))
    .filter(({ name }) => names.includes(name));
}

const chineseWords = new Intl.Segmenter("zh", { granularity: "word" });
export const wordsIn = (text: string) => [...chineseWords.segment(text)].map(({ segment }) => segment);

/** Puts another word in place of a thing's name. One of a single sign is part of many words: 包 of 面包 and 包子. */
export const withThingCalled = (text: string, name: string, instead: string) =>
  name.length > 1
    ? text.replace(new RegExp(wholeWord(name), "gu"), () => instead)
    : wordsIn(text)
        .map((word) => (word === name ? instead : word))
        .join("");

/** 小林 in "产品体验官小林" and "小林 定妆", not in "小林家的厨房". */
export const standsAlone = (text: string, name: string) =>
  findNames(text, [name]).some(({ at }) => !/^\p{L}/u.test(text.slice(at + name.length)));

/** Latin letters make whole words, also in the plural: barefoot is not in a bar. Chinese has no borders. */
export const holdsWord = (text: string, word: string) =>
  /[a-z]/i.test(word)
    ? new RegExp(`(?<![a-z])${escapeRegExp(word).replace(/y$/i, "(?:y|ie)")}(?:e?s)?(?![a-z])`, "i").test(
        text,
      )
    : text.includes(word);

const QUOTED = [
  ...["“”", "「」", "『』", "《》", "‘’", '""'].map(([open, close]) => `${open}[^${close}\\n]*${close}`),
  // <d>[林夏] 外婆！</d> names its speaker.
  "(?<=<d>(?:\\s*\\[[^\\]]+\\])?)[^<[]+(?=</d>)",
].join("|");
/** Without what is said in a scene or written in a picture: none of that is meant for the reader. */
export const withoutQuoted = (text: string) => text.replace(new RegExp(QUOTED, "g"), "");
export const quotedIn = (text: string): string[] => text.match(new RegExp(QUOTED, "g")) ?? [];
/** Changes all but that. */
export const aroundQuoted = (text: string, change: (words: string) => string) =>
  text
    .split(new RegExp(`(${QUOTED})`))
    .map((part, at) => (at % 2 === 0 ? change(part) : part))
    .join("");
