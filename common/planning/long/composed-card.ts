import { escapeRegExp } from "../../names-in-text";
import { hasField } from "../../prompts/structured-prompt";
import { findSentence } from "./changed-text";
import { DEFINES, FIXED_CLAUSES } from "./segment-prompt";

/*
 * What somebody has changed on a composed card is sent as it stands there. Only what the program says there of its people
 * follows who is there now: whose each picture and voice is, and who says a line.
 */

export const hasFields = (text: string) =>
  hasField(text, "detailed_description", "integrated_multimodal_description");

/** Before this the program tells whose its pictures and voices are. */
const SCENE = /(?:detailed|integrated_multimodal)_description:/;
const halvesOf = (card: string) => {
  const at = Math.max(0, card.search(SCENE));
  return [card.slice(0, at), card.slice(at)];
};
const headOf = (card: string) => halvesOf(card)[0];
/** What it says of them where the segment begins. */
const OPENING = /\[Shot 1\](?: (?:紧接|从|起幅严格对齐|沿用|主体人物保持|置于) <[^。\n]*。)*/;
const openingOf = (card: string) => OPENING.exec(halvesOf(card)[1])?.[0] ?? "";
const TAG = /<(?:Subject|Audio) \d+>/g;

/**
 * Who says what there. The program's own cue begins with whoever says it, and reaches to its quotation, whatever was typed
 * into it; one that somebody has typed does so in one clause: 老周笑着说：「来了。」 Of each the teller, their voice, how it is said,
 * the words, and the end.
 */
export function cuesIn(names: string[]): RegExp {
  const voice = "按 (?:<Audio \\d+>)? 的音色与语气，";
  const known = `(?:${[...names, "人物", "画外旁白"].map(escapeRegExp).join("|")})(?:的画外音|(?!的))`;
  const begins = "(?<![^\\s。」”])";
  // Whoever begins the sentence says the line, if nobody else begins a clause before it; else who stands in its last one.
  const [sentence, clause] = [
    `(?:(?!(?<=[\\s，,])${known})[^。「“"\\n])*`,
    '(?:[^，,。「“"\\s]|(?<=\\w) (?=\\w))*',
  ];
  const stranger = `${begins}(?:(?!${known})[^\\s，。」”])+?(?=${voice})`;
  const cue = "(?:按 (?:<Audio| 的)|(?:说出台词|念出)一遍)";
  const own = `${stranger}|${known}(?=${clause}${cue})|${begins}${known}(?=${sentence}${cue})`;
  const typed = `${begins}${known}(?=${sentence}(?:[：:]|说)\\s*[「“"])`;
  const how = `(?:(?!${own})[^。「“"\\n])*(?:[：:][^：:。「“"\\n]*|说\\s*)[「“"]`;
  const words = '(?:[^「」“”"]|「[^「」]*」|“[^“”]*”)*';
  return new RegExp(`(${own}|${typed})((?:${voice})?)(${how})(${words})([」”"]。?)`, "g");
}

/** One in the program's words, which may have others between them by now. */
export const isOwnCue = (voice: string, how: string) => voice !== "" || /(?:说出台词|念出)一遍/.test(how);

/** A card on which its people look otherwise. */
export function withLooks(card: string, before: string, looks: string): string {
  if (before) return card.replace(before, () => looks);
  const [head, scene] = halvesOf(card);
  return hasFields(card)
    ? head + scene.replace(new RegExp(`(${OPENING.source}) ?`), (_, opening) => `${opening} ${looks}`)
    : looks + card;
}

/** The head without whom, and which picture, it tells of. */
const plainHead = (card: string) =>
  headOf(card).replace(/(?<=形象参考|语气参考|场景空镜|实物参考|参考图)（[^（）\n]*）|@<ref:[^>]+>/g, "");

/** Whether the program's own words stand around what was changed; else the whole text is its writer's own. */
export function isComposed(card: string, written: string): boolean {
  if (!hasFields(card) || !hasFields(written)) return false;
  const own = plainHead(written).match(/：来自 .+/g);
  const now = own ? plainHead(card) : card;
  return (own ?? FIXED_CLAUSES).some((one) => findSentence(now, one));
}

const EDGES =
  /^([\s\S]*?)((?:subject_definitions|integrated_multimodal_description):[\s\S]*\nnon_diegetic_music: N\/A)([\s\S]*)$/;
/** What was typed before the first field would hide it, and what stands behind the last is no music: both happen. */
export function withEdgesInside(card: string): string {
  const [, before = "", fields = card, behind = ""] = EDGES.exec(card) ?? [];
  const [head, scene] = halvesOf(fields);
  const words = [before, behind].map((text) => text.trim());
  const opened = scene.replace(OPENING, (all) => [all, words[0]].filter(Boolean).join(" "));
  return (
    head +
    opened.replace(/(?=\s*\n\s*(?:overall_soundscape|non_diegetic_music)\s*:)/, () =>
      words[1] ? ` ${words[1]}` : "",
    )
  );
}

/** What was typed among the definitions, where else only people and pictures are others there. */
export function typedInHead(card: string, written: string): string {
  const [now, was] = [card, written].map(plainHead);
  return (was && findSentence(now, was)?.typed) || "";
}

/** Which picture or voice each tag stands for, and whose that is. */
const definedIn = (card: string) =>
  [...headOf(card).matchAll(/^(<(?:Subject|Audio) \d+>).*?(@<ref:[^>]+>)[^（\n]*(.*?）|)/gm)].map(
    ([, tag, id, name]) => ({ tag, id, is: id + name }),
  );

type Defined = ReturnType<typeof definedIn>;

/** Those whom somebody has defined there in words alone, and nobody whose picture was taken out of the program's own words. */
const TOLD = new RegExp(`^(<Subject \\d+>)${DEFINES}(?!来自 |.*@<ref:)\\s*([^\\s，,。（(]+).*\\n`, "gm");
const toldIn = (card: string) =>
  [...headOf(card).matchAll(TOLD)].map(([line, tag, name]) => ({ tag, name, id: line, is: line }));

/** A part of a card with the numbers that its pictures and voices have elsewhere; those that have gone leave none. */
const renumbered = (part: string, from: Defined, to: Defined) =>
  part.replace(TAG, (tag) => {
    const own = from.find((one) => one.tag === tag);
    return own ? (to.find(({ id }) => id === own.id)?.tag ?? "") : tag;
  });

/**
 * A changed card with what the program says of its people by now. `written`: what it would have said before; `composed`: what
 * it would say now, which comes back with the numbers that pictures and voices have on the card.
 */
export function retold(changed: string, written: string, composed: string, names: string[]) {
  const card = withEdgesInside(changed);
  const [last, had, now] = [written, card, composed].map(definedIn);
  const known = [...had, ...last.filter(({ tag }) => !had.some((one) => one.tag === tag))];
  const isIn = (all: Defined) => (one: Defined[number]) => all.some(({ is }) => is === one.is);
  // The same pictures and voices of the same people keep their numbers, and what was deleted of them stays away.
  const isSame = had.every(isIn(now)) && now.every(isIn(known));
  const next = isSame ? renumbered(composed, now, known) : composed;
  const opening = openingOf(written);
  const told = isSame ? [] : toldIn(card);
  // Their numbers come behind those of the pictures, unless one of these shows them.
  const pictures = now.filter(({ tag }) => tag.startsWith("<Subject"));
  const toldNow = told.map(({ name, ...one }, at) => {
    const own = pictures.find(({ is }) => new RegExp(`（${escapeRegExp(name)}[.）]`).test(is));
    return { ...one, tag: own?.tag ?? `<Subject ${pictures.length + at + 1}>` };
  });
  const head = headOf(isSame ? card : next).replace(
    /^subject_definitions:\n(?:<.*\n)*/,
    (all) => all + toldNow.map(({ tag, id }) => id.replace(TAG, tag)).join(""),
  );
  const typed = isSame
    ? ""
    : typedInHead(
        told.reduce((text, { id }) => text.replace(id, ""), card),
        written,
      );
  const scene = halvesOf(card)[1].replace(SCENE, SCENE.exec(next)?.[0] ?? "");
  const happens = (opening && scene.includes(opening) ? scene.split(opening) : [scene])
    .map((part) => (isSame ? part : renumbered(part, [...told, ...known], [...toldNow, ...now])))
    .join(openingOf(next))
    .replace(OPENING, (all) => (typed ? `${all} ${typed}` : all));
  const cues = [...next.matchAll(cuesIn(names))];
  const spoken = happens.replace(cuesIn(names), (all, _teller, had, how, words, end) => {
    // Whoever has nothing to say would say anything.
    if (!words.trim()) return "";
    const at = cues.findIndex((one) => one[4] === words);
    const [[, teller, voice] = []] = at < 0 ? [] : cues.splice(at, 1);
    const isTold = isOwnCue(had, how) && !how.includes("<Audio");
    return teller ? teller + (isTold ? voice : "") + how + words + end : all;
  });
  return { written: next, prompt: head + spoken };
}
