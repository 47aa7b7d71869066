import { promptMarkers } from "../../../../common/prompts/prompt-tokens";
import { trimmedText } from "../../../../common/values";

/** What a video prompt is made of, as far as its faults can be told without a model. */

export interface ReferenceNode {
  id?: unknown;
  title?: unknown;
  name?: unknown;
  type?: unknown;
}

export type Role = "character" | "scene" | "product" | "unknown";

/** One picture of the call; the first is "@图1". */
export interface Slot {
  slot: string;
  id: string;
  title: string;
  role: Role;
}

export interface RefToken {
  raw: string;
  /** Counted from 1; 0 when it names no picture of the call. */
  slot: number;
  index: number;
  fromLabel: boolean;
}

export interface Quote {
  text: string;
  /** Where its opening mark stands. */
  index: number;
}

export interface Section {
  tag: string;
  start: number;
  end: number;
  kind: "scene" | "product" | "subject" | "audio" | "other";
  /** Of a subject. */
  number: number;
}

/** The first that matches wins; whatever cannot be told from a title is never taken for a fault. */
const ROLES: [Role, RegExp][] = [
  // A keyframe may show place, people and product at once.
  ["unknown", /(?:^|[\s｜|_])(?:(?:clip\s*\d+[\s_-]*)?kf[\s_-]*\d|段\s*\d+[\s_-]*关键帧)/i],
  ["product", /产品锚点|商品锚点|产品白底|产品图|包装锚点|product\s*(?:anchor|plate|shot)|^(?:产品|商品)/i],
  ["scene", /场景锚点|场景白底|空镜|环境锚点|scene\s*(?:anchor|plate)|^场景/i],
  ["character", /角色锚点|定妆照|人设图|角色白底|人物锚点|character\s*(?:anchor|sheet)|^(?:角色|人物)/i],
];

export function classifyRefRole({ title, name }: ReferenceNode): Role {
  const text = `${trimmedText(title)} ${trimmedText(name)}`.trim();
  return ROLES.find(([, pattern]) => pattern.test(text))?.[0] ?? "unknown";
}

/** Sounds and films have labels of their own. */
export const slotsOf = (references: ReferenceNode[]): Slot[] =>
  references
    .filter(({ type }) => !type || type === "image")
    .map((node, index) => ({
      slot: `@图${index + 1}`,
      id: trimmedText(node.id),
      title: trimmedText(node.title) || trimmedText(node.name),
      role: classifyRefRole(node),
    }));

const KINDS: [Section["kind"], RegExp][] = [
  ["scene", /^(?:scene|场景|环境)$/i],
  ["product", /^(?:product|产品|商品)$/i],
  ["subject", /^subject\s*\d+$/i],
  ["audio", /^(?:audio|soundscape|overall_soundscape|non_diegetic_music|music|音效|声音|配乐|声场)$/i],
];

/** A line that begins with "[Scene]" or "overall_soundscape:" opens a section, which lasts to the next such line. */
export function parseSections(prompt: string): Section[] {
  const tags = [...prompt.matchAll(/^[ \t]*(?:\[([^\]\r\n]{1,40})\]|([a-z_]\w{2,40})[ \t]*:)/gim)];
  return tags.map((match, place) => {
    const tag = (match[1] ?? match[2]).trim();
    return {
      tag,
      start: match.index,
      end: tags[place + 1]?.index ?? prompt.length,
      kind: KINDS.find(([, pattern]) => pattern.test(tag))?.[0] ?? "other",
      number: Number(/\d+$/.exec(tag)?.[0] ?? 0),
    };
  });
}

/** A line that says who a subject is. */
export interface Definition {
  number: number;
  body: string;
  /** Where its body stands. */
  start: number;
}

/** In their own field the colon may be missing; elsewhere it tells a definition from what a subject does. */
export function subjectDefinitions(prompt: string, sections: Section[]): Definition[] {
  const lines = prompt.matchAll(
    /^[ \t]*(?:subject_definitions[ \t]*:[ \t]*)?<Subject\s*(\d+)\s*>[ \t]*([:：])?(.*)$/gim,
  );
  const fields = sections.filter(({ tag }) => tag.toLowerCase() === "subject_definitions");
  return [...lines]
    .filter(({ index, 2: colon }) => colon || fields.some(({ start, end }) => index >= start && index < end))
    .map(({ index, 0: line, 1: number, 3: body }) => ({
      number: Number(number),
      body,
      start: index + line.length - body.length,
    }));
}

/** Labels first, then the tokens that name a node. */
export function extractRefTokens(prompt: string, slots: Slot[]): RefToken[] {
  const labels = [...prompt.matchAll(/@图\s*(\d+)/g)].map((match) => ({
    raw: match[0],
    slot: Number(match[1]),
    index: match.index,
    fromLabel: true,
  }));
  const markers = promptMarkers(prompt).map(({ from, to, refId }) => ({
    raw: prompt.slice(from, to),
    slot: slots.findIndex(({ id }) => id === refId) + 1,
    index: from,
    fromLabel: false,
  }));
  return [...labels, ...markers];
}

const QUOTED =
  /[“”]([^“”\r\n]{1,140})[“”]|"([^"\r\n]{1,140})"|「([^」\r\n]{1,140})」|『([^』\r\n]{1,140})』/g;

export const cjkCount = (text: string) => text.match(/[\u3400-\u9fff]/g)?.length ?? 0;

export const SPEAKING = /\b(?:speaks?|says?|shouts?|yells?|calls?\s+out|asks?|replies|mutters?|whispers?)\b/i;
const SPOKEN = new RegExp(
  `${SPEAKING.source}|in\\s+(?:chinese|mandarin)|(?<![小传据])说(?!明)|[问答喊叫笑骂应叹吼嚷]道|(?<!顾)问(?!题)|回答|喊|低语|耳语|喃喃|嘀咕|开口|念出|念道|台词|对白|旁白|独白|画外音`,
  "gi",
);
const WRITTEN =
  /[写印刻绣贴][着有]|招牌|牌匾|包装|标签|横幅|海报|字样|大字|\b(?:label(?:l?ed)?|signs?|signboard|banner|poster|written|printed|reads|reading)\b/gi;

/**
 * What is spoken: words in Chinese that somebody is said to speak, or that are among the lines of the clip. Others stand
 * on a sign, or are a name.
 */
export function spokenQuotes(prompt: string, lines: string[] = []): Quote[] {
  const quotes = [...prompt.matchAll(QUOTED)].map((match) => ({
    text: match.slice(1).find(Boolean)?.trim() ?? "",
    index: match.index,
  }));
  const declared = new Set(lines.map(normalizeForMatch));
  // What is quoted ends no sentence around it, and says nothing of the next quote.
  const around = prompt.replace(QUOTED, (quoted) => "_".repeat(quoted.length));
  const lastOf = (pattern: RegExp, text: string) => [...text.matchAll(pattern)].at(-1)?.index ?? -1;
  function isSpoken({ text, index }: Quote) {
    const sentence = around
      .slice(0, index)
      .split(/[。！？!?\r\n]|\.\s/)
      .at(-1)!;
    const clause = Math.max(sentence.lastIndexOf("，"), sentence.lastIndexOf(","));
    // "她说，“…”", but not "她说着话，桌上摆着“…”".
    const isIntroduced = /[，,：:][_\s]*$/.test(sentence);
    const written = lastOf(WRITTEN, sentence);
    const spoken = lastOf(SPOKEN, sentence);
    if (written < 0 && declared.has(normalizeForMatch(text))) return true;
    return spoken >= 0 && (isIntroduced || spoken > clause) && (written < spoken || written < clause);
  }
  return quotes.filter((quote) => cjkCount(quote.text) > 0 && isSpoken(quote));
}

/** Two texts that differ only in speaker, punctuation, spaces and case have the same key. */
export const normalizeForMatch = (text: string): string =>
  text
    .replace(/^\s*[^:：\r\n]{1,8}[:：]\s*/, "")
    .replace(/[\s，。！？、；：“”‘’「」『』《》〈〉…—·,.!?;:"'()（）[\]【】\-~～]+/g, "")
    .toLowerCase();
