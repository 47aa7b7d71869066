/*
 * Measures shot descriptions and finds vague phrases and filler openings in them. Each check first
 * asks whether the text holds a Chinese, Japanese or Korean character and picks its unit or word
 * list by that, so one such character moves an English sentence to the Chinese lists.
 */
import type { Length } from "./messages";

// Words that fill a description without showing anything.
export const VAGUE_WORDS = [
  "氛围感",
  "高级感",
  "视觉冲击",
  "令人",
  "唯美",
  "美不胜收",
  "大气磅礴",
  "震撼人心",
  "画面感十足",
  "很美",
  "非常美",
  "精美绝伦",
  "赏心悦目",
  "引人入胜",
];
/**
 * Entries must be in lower case, because the text is lowered before the search and they are not.
 */
export const VAGUE_WORDS_EN = [
  "atmospheric",
  "atmosphere is",
  "cinematic vibe",
  "visually stunning",
  "visually striking",
  "breathtaking",
  "gorgeous",
  "mesmerizing",
  "captivating",
  "evocative",
  "aesthetically",
  "beautifully shot",
  "stunning",
  "epic feel",
  "moody vibe",
];
export const FILLER_OPENERS = [/^这一?个?镜头/, /^本镜/, /^该镜头/, /^此镜头/];
export const FILLER_OPENERS_EN = [
  "this shot",
  "the shot",
  "in this shot",
  "this scene",
  "in this scene",
  "we see",
  "the camera shows",
  "the (?:image|frame) shows",
  "here we",
].map((opening) => new RegExp(`^${opening}\\b`, "i"));

const isCjk = (text: string) => /[\u3400-\u9fff\u3040-\u30ff\uac00-\ud7af]/.test(text);

/**
 * "一 条 街" is 3 characters, as spaces do not count; "nine red cars" is 3 words.
 */
export const measure = (text: string): Length =>
  isCjk(text)
    ? { count: text.replace(/\s/g, "").length, unit: "characters" }
    : { count: text.split(/\s+/).filter(Boolean).length, unit: "words" };

/** A phrase that lies within another one that was found is not named again. */
export function vagueWordsIn(text: string): string[] {
  const hits = (isCjk(text) ? VAGUE_WORDS : VAGUE_WORDS_EN).filter((word) =>
    text.toLowerCase().includes(word),
  );
  // "visually stunning" also hits "stunning"; the shorter one is dropped here.
  return hits.filter((hit) => !hits.some((other) => other !== hit && other.includes(hit)));
}

export const opensWithFiller = (text: string) =>
  (isCjk(text) ? FILLER_OPENERS : FILLER_OPENERS_EN).some((opening) => opening.test(text));
