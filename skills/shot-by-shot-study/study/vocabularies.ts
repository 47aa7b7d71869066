/*
 * Holds the fixed vocabularies for a shot's size, category, camera move, rhythm role and incoming
 * transition, and turns stored keys into names and colours. Each table maps a key to a Chinese and
 * an English name, and some rows carry further traits, such as depth or motion. A single lookup
 * falls back to the key itself, and a map from shot fields to tables applies that lookup to a
 * whole shot. The tables are shared constants that nothing here changes.
 */
import { entryOf } from "./markup";

// Documents store the keys. The order of the rows is the order in which they are listed everywhere.

export interface Term {
  zh: string;
  en: string;
}
/**
 * `More` adds the traits of one table to the two names. Keys are typed as plain strings, so the
 * compiler accepts a misspelt one and it has to be noticed at run time.
 */
type Vocabulary<More = object> = Record<string, Term & More>;
/**
 * "no-subjects" is the reverse of the others: an empty shot fails its gate when it does name a
 * subject.
 */
export type Evidence = "audio" | "onscreenText" | "subjects" | "no-subjects";

/** `depth`: how near the framing is. */
export const SHOT_SIZES: Vocabulary<{ depth: number; color: string }> = {
  none: { zh: "无景别", en: "n/a", depth: 0.08, color: "#e4e8d9" },
  "extreme-wide": { zh: "大远景", en: "extreme wide", depth: 0.22, color: "#dae0c8" },
  wide: { zh: "全景", en: "wide", depth: 0.34, color: "#c4cfaa" },
  "medium-wide": { zh: "中远景", en: "medium wide", depth: 0.46, color: "#b0c091" },
  medium: { zh: "中景", en: "medium", depth: 0.58, color: "#94aa74" },
  "medium-close": { zh: "中近景", en: "medium close", depth: 0.7, color: "#788f58" },
  close: { zh: "特写", en: "close-up", depth: 0.85, color: "#526f45" },
  "extreme-close": { zh: "大特写", en: "extreme close-up", depth: 1, color: "#345136" },
};

/** `evidence`: what a shot of this category must show. */
export const SHOT_CATEGORIES: Vocabulary<{ evidence?: Evidence }> = {
  establishing: { zh: "定场", en: "establishing" },
  subject: { zh: "主体", en: "subject" },
  dialogue: { zh: "对话", en: "dialogue", evidence: "audio" },
  reaction: { zh: "反应", en: "reaction", evidence: "subjects" },
  insert: { zh: "插入特写", en: "insert" },
  pov: { zh: "主观", en: "POV" },
  empty: { zh: "空镜", en: "empty", evidence: "no-subjects" },
  product: { zh: "产品展示", en: "product" },
  "text-card": { zh: "字卡", en: "text card", evidence: "onscreenText" },
  transition: { zh: "转场镜头", en: "transition" },
  archive: { zh: "引用素材", en: "archive" },
};

/** A "strong" move shifts the whole picture, so it can be measured; a "subtle" one cannot. */
export const CAMERA_MOVES: Vocabulary<{ motion: "still" | "strong" | "subtle" }> = {
  static: { zh: "固定", en: "static", motion: "still" },
  "push-in": { zh: "推", en: "push in", motion: "strong" },
  "pull-out": { zh: "拉", en: "pull out", motion: "strong" },
  "zoom-in": { zh: "变焦推", en: "zoom in", motion: "strong" },
  "zoom-out": { zh: "变焦拉", en: "zoom out", motion: "strong" },
  "pan-left": { zh: "左摇", en: "pan left", motion: "strong" },
  "pan-right": { zh: "右摇", en: "pan right", motion: "strong" },
  "tilt-up": { zh: "上摇", en: "tilt up", motion: "strong" },
  "tilt-down": { zh: "下摇", en: "tilt down", motion: "strong" },
  "truck-left": { zh: "左移", en: "truck left", motion: "strong" },
  "truck-right": { zh: "右移", en: "truck right", motion: "strong" },
  "pedestal-up": { zh: "升", en: "pedestal up", motion: "strong" },
  "pedestal-down": { zh: "降", en: "pedestal down", motion: "strong" },
  tracking: { zh: "跟拍", en: "tracking", motion: "strong" },
  arc: { zh: "环绕", en: "arc", motion: "strong" },
  "whip-pan": { zh: "甩镜", en: "whip pan", motion: "strong" },
  handheld: { zh: "手持微晃", en: "handheld", motion: "subtle" },
  shake: { zh: "剧烈晃动", en: "shake", motion: "strong" },
  "rack-focus": { zh: "变焦点", en: "rack focus", motion: "subtle" },
  "micro-push": { zh: "微推", en: "micro push", motion: "subtle" },
  roll: { zh: "旋转", en: "roll", motion: "strong" },
  drone: { zh: "航拍移动", en: "drone", motion: "strong" },
};

/**
 * The rhythm hints look for hook, setup, build and payoff by these very keys, so renaming one here
 * would quietly change what they find. The key "close" also stands in SHOT_SIZES with another
 * meaning, so a key says nothing without its table.
 */
export const RHYTHM_ROLES: Vocabulary<{ color: string }> = {
  hook: { zh: "钩子", en: "hook", color: "#d8e07a" },
  setup: { zh: "铺垫", en: "setup", color: "#9fb488" },
  build: { zh: "递进", en: "build", color: "#8fb0a0" },
  beat: { zh: "重音", en: "beat", color: "#c9a15e" },
  turn: { zh: "转折", en: "turn", color: "#d98060" },
  payoff: { zh: "兑现", en: "payoff", color: "#c56a4e" },
  breath: { zh: "换气", en: "breath", color: "#7f8f9c" },
  close: { zh: "收口", en: "close", color: "#8a7fa0" },
};

/**
 * Looked up through a shot's transitionIn field. The names are all a row has, so `More` keeps its
 * default.
 */
export const TRANSITIONS: Vocabulary = {
  cut: { zh: "硬切", en: "cut" },
  dissolve: { zh: "叠化", en: "dissolve" },
  "fade-in": { zh: "淡入", en: "fade in" },
  "fade-out": { zh: "淡出", en: "fade out" },
  whip: { zh: "甩切", en: "whip" },
  "match-cut": { zh: "匹配剪辑", en: "match cut" },
  wipe: { zh: "划像", en: "wipe" },
  morph: { zh: "特效转场", en: "morph" },
};

/**
 * Falls back in steps: the name in the language asked for, then the key as text, then a dash for
 * null, undefined or an empty key. Any language but "en" gives Chinese. So "close" among the sizes
 * is 特写, or close-up in English, while "melt", which has no row, comes back as "melt" and can
 * still be shown in a message.
 */
export const labelOf = (table: Vocabulary, key: unknown, lang?: string | null): string =>
  entryOf(table, key)?.[lang === "en" ? "en" : "zh"] ?? (String(key ?? "") || "—");

/** One field of every row, by key. */
export const columnOf = <Row, Field extends keyof Row>(table: Record<string, Row>, field: Field) =>
  Object.fromEntries(Object.entries(table).map(([key, row]) => [key, row[field]]));

/**
 * The keys are the names of the shot's own fields, which is why transitions stand under
 * transitionIn. `Field` and the result of labelsOf both follow from this map, so a table added
 * here reaches them without further edits.
 */
const TABLES = {
  size: SHOT_SIZES,
  category: SHOT_CATEGORIES,
  camera: CAMERA_MOVES,
  transitionIn: TRANSITIONS,
  rhythm: RHYTHM_ROLES,
};
type Field = keyof typeof TABLES;

/** What the keys of one shot are called. */
export const labelsOf = (shot: Partial<Record<Field, string>>, lang?: string | null) =>
  Object.fromEntries(
    Object.entries(TABLES).map(([field, table]) => [field, labelOf(table, shot[field as Field], lang)]),
  ) as Record<Field, string>;

/** In which both pages draw a shot, by its size and its rhythm role. */
export const COLORS = {
  colors: columnOf(SHOT_SIZES, "color"),
  rhythmColors: columnOf(RHYTHM_ROLES, "color"),
};
