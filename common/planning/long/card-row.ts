import { DIALOGUE_OPENING } from "../../models/dialogue";
import { escapeRegExp } from "../../names-in-text";
import { promptMarker, stripPromptMarkers } from "../../prompts/prompt-tokens";
import { hasField, isLaidOut, SHOT_MARK } from "../../prompts/structured-prompt";
import { calledName, type Turn } from "../../prompts/turns";
import { cleanText, sum, trimmedText } from "../../values";
import { typedBetween } from "./changed-text";
import type { LongVideoShotRecord } from "./records";
import { CUES } from "./segment-prompt";
import { withoutDefinedLead } from "./segment-texts";
import { withBinding, withoutDirectives } from "./shot-prompts";
import { describedIn, quotedLines } from "./shot-reading";

/*
 * A segment's card is composed from its row, so what stands between the program's own sentences now is the row. Where these
 * were changed themselves, the card is sent as it stands.
 */

export interface CardRow {
  /** What happens in each inner shot, and whatever was changed of the rest. */
  told: Pick<LongVideoShotRecord, "looks" | "beats" | "style" | "soundscape" | "music">;
  /** What happens. Of a text that its user has laid out, all but what the program tells there of people and pictures. */
  text: string;
  /** The same before it was changed. */
  before: string;
  /** Who says what: 老周：外面下雨了。 Where its user has laid it out, these are quoted in its text. */
  line: string;
  /** Whoever stands now wherever one of the people stood: agents exchange a name in all of a text. */
  exchanged: Record<string, string>;
  /** Its user has laid it out. */
  isOwn?: boolean;
  /** What was typed into the program's own sentences, or nothing where they were only cut. */
  around?: string;
  /** The card that the program would compose from this, without that. */
  card: string;
}

interface Film {
  /** The segment's line as it was written. */
  turns?: Turn[];
  /** Also what else they are called. */
  people?: string[];
  /** The card of the lead, where that is drawn. */
  leadId?: string;
  /** It is sent as it stands, also in plain words. */
  staysAsWritten?: boolean;
}

/** A piece of the row, or one of the program's own sentences, which are of no kind. */
interface Part {
  kind?: string;
  /** Where it stood. */
  at: number;
  was: string;
  /** What stands there now; nothing for a sentence that was changed. */
  now: string;
}

const hasFields = (text: string) =>
  hasField(text, "detailed_description", "integrated_multimodal_description");
const STYLE = /(?<=_description: ).+?(?=\s*\[Shot 1\])/s;
const SOUNDSCAPE = /(?<=overall_soundscape: ).+/;
/** Up to the end of a sentence; the point of 0.5 秒 is none. */
const TO_END = String.raw`(?:[^。\n.“「]|\.(?! ))*[。.“「]?`;
const VOICE = /按 <Audio \d+> 的音色与语气，/;
const VOICED = new RegExp(`[^\\s。]+${VOICE.source}`, "g");
/** In a first text: 老周： */
const SPEAKER = /^[^\s：]+：$/;
const LINE_END = '[」”"]。?\\s*';
const AROUND_NAME = new RegExp(`^${LINE_END}|${VOICE.source}`, "g");
/** The end of a line belongs to what follows it. */
const SENTENCE = new RegExp(`(?:」。\\s*)?[^\\s。]${TO_END}`, "g");

/** A card as it was written: what the planner has taken from the row, in its order, and the program's own sentences. */
function partsOf(written: string, record: LongVideoShotRecord, turns: Turn[]): Part[] {
  const { looks, rawPrompt, beats = [], cuts = [], music = "N/A" } = record;
  const isCompiled = hasFields(written);
  const asTold = isCompiled ? cleanText : trimmedText;
  const isTimed = beats.length > 1 && cuts.length === beats.length - 1;
  const pieces = [
    ["style", isCompiled && STYLE.exec(written)?.[0]],
    ["looks", asTold(looks)],
    ...(isTimed ? beats.map(({ prompt }) => prompt) : [rawPrompt]).map((text) => ["shown", asTold(text)]),
    ...turns.map(({ text }) => ["said", asTold(text)]),
    ["soundscape", isCompiled && SOUNDSCAPE.exec(written)?.[0]],
    ["music", isCompiled && music],
  ] as [string, string | undefined][];
  const parts: Part[] = [];
  let last = 0;
  const addOwn = (to: number) => {
    for (const { 0: was, index } of written.slice(last, to).matchAll(SENTENCE))
      parts.push({ at: last + index, was: was.trim(), now: "" });
  };
  for (const [kind, was] of pieces) {
    const at = was ? written.indexOf(was, last) : -1;
    if (!was || at < 0) continue;
    addOwn(at);
    parts.push({ kind, at, was, now: "" });
    last = at + was.length;
  }
  addOwn(written.length);
  return parts;
}

const anyOf = (words: string[]) => `(?:${words.map(escapeRegExp).join("|")})`;

/** How they look, where what happens follows at once. Whoever writes a card anew does not tell it again. */
function looksIn(text: string, looks: string, shown = ""): string {
  if (text.includes(looks)) return looks;
  const known = anyOf(looks.split("。").filter(Boolean));
  const [now] = new RegExp(`^(?:(?:[^，。：「“]+：[^。「“]*|${known})。)+`).exec(text) ?? [];
  if (now) return now;
  if (shown && text.endsWith(shown)) return text.slice(0, -shown.length).trim();
  return typedBetween(shown, shown, text) === text ? looks : "";
}

/** What stands now in the place of some parts, between two of the program's own sentences. */
function changedTo(parts: Part[], given: string): Part[] {
  const [text, [first, ...others]] = [given.trim(), parts];
  if (first?.kind === "looks") {
    const now = looksIn(text, first.was, others[0]?.was);
    return [{ ...first, now }, ...changedTo(others, text.replace(now, ""))];
  }
  // What is typed behind the music ends the whole text.
  if (others.length === 0 && first?.kind && first.kind !== "music") return [{ ...first, now: text }];
  const left = parts.findIndex(({ kind, was }) => kind && text.includes(was));
  if (left >= 0) {
    const { was } = parts[left];
    const [before] = text.split(was);
    const rest = changedTo(parts.slice(left + 1), text.slice(before.length + was.length));
    // Nothing of the program's own stood before the first one.
    return left === 0
      ? [{ ...first, now: before + was }, ...rest]
      : [...changedTo(parts.slice(0, left), before), { ...parts[left], now: was }, ...rest];
  }
  // However it is said, a line begins behind its mark.
  const said = parts.findLastIndex(({ kind }) => kind === "said");
  const [, cue, line] = /^(.*「)([^」]+)$/s.exec(text) ?? [];
  if (said > 0 && cue)
    return [...changedTo(parts.slice(0, said), cue), { ...parts[said], now: line }, ...parts.slice(said + 1)];
  // A piece is known by the sentence before it; what happens also by that behind it.
  const at = first?.kind
    ? 0
    : parts.findIndex(({ kind }, place) => kind === "shown" && place === others.length);
  const own = parts.map(({ kind, was }) => (kind ? "" : was)).join("");
  const now = typedBetween(at === 0 ? "" : own, at > 0 ? "" : own, text).trim();
  if (at >= 0) return parts.with(at, { ...parts[at], now });
  const typed = { kind: own ? "around" : "typed", at: 0, was: "", now };
  // Its pictures and voices are told anew.
  const isDefinition = own.includes("来自 @<ref:");
  return /[\p{L}\p{N}]/u.test(now) && !isDefinition ? [...parts, typed] : parts;
}

/** A sentence with any of the `names`; its quotation marks may be others, and its voice may be left out. */
const patternOf = (was: string, names: RegExp) =>
  was
    .split(names)
    .map((text) => escapeRegExp(text).replace(VOICE, "(?:$&)?"))
    .join(names.source)
    .replace(/^(?:」。\s*|”)/, `(?:${LINE_END})?`)
    .replace(/[「“]$/, '[「“"]')
    .replace(/：$/, "[：:]");

/** The program's own sentences are looked for one after the other, whichever of the `names` stands there now. */
function readOn(card: string, written: Part[], names: RegExp): Part[] {
  const read: Part[] = [];
  let [open, last]: [Part[], number] = [[], 0];
  for (const part of written) {
    const { kind, was } = part;
    const find = (told: string) => Object.assign(new RegExp(told, "g"), { lastIndex: last }).exec(card)?.[0];
    // Behind a line another one's speaker is named.
    const whole = find((was.startsWith("」") ? "" : "(?<!」。)") + patternOf(was, names));
    // How somebody speaks may stand behind their name, the first of its line: in 老周：外婆说：“走吧。” she is quoted. Another
    // changed one still begins as it did, and not only with a name.
    const isSpeaker = SPEAKER.test(was);
    const named = isSpeaker
      ? find(`(?<=[\\n“"「][^：:\\n]*)${patternOf(was.slice(0, -1), names)}[^：:\\n]*[：:]`)
      : undefined;
    const [start] = new RegExp(`^${names.source}?.{12}`).exec(was) ?? [];
    const begun = () => (start ? find(escapeRegExp(start) + TO_END) : undefined);
    // Before the line that name alone only tells how somebody looks.
    const isBefore = isSpeaker && !open.every((one) => one.kind === "said" || SPEAKER.test(one.was));
    const found = kind || isBefore ? undefined : (named ?? whole ?? begun());
    if (found === undefined) {
      open.push(part);
      continue;
    }
    const at = card.indexOf(found, last);
    read.push(...changedTo(open, card.slice(last, at)));
    read.push(...(found === whole ? [{ ...part, now: found }] : changedTo([part], found)));
    [open, last] = [[], at + found.length];
  }
  return [...read, ...changedTo(open, card.slice(last))];
}

/** Who says what: a line stands behind the sentence that names its speaker. */
function lineNow(parts: Part[], turns: Turn[], dialogue: string, names: RegExp): string {
  const said = parts.flatMap((part, at) => (part.kind === "said" ? [[parts[at - 1], part]] : []));
  if (said.flat().every(({ was, now }) => was === now)) return dialogue;
  const told = said.flatMap(([cue, { now }], at) => {
    const name = calledName(turns[at].speaker ?? "人物");
    const [was, is] = [cue.was, cue.now].map((text) => text.replace(AROUND_NAME, ""));
    const from = was.lastIndexOf(name);
    const teller = is.slice(from, is.length - was.length + from + name.length);
    const isOther = from >= 0 && is && teller !== name;
    return now ? (isOther ? `${teller}：` : turns[at].lead) + now : [];
  });
  const added = new RegExp(`」。\\s*(${names.source})(?:${VOICE.source})?(?:清晰[^「\\n]*)?：「`, "g");
  return told.join("\n").replace(added, "\n$1：");
}

type Row = Omit<CardRow, "exchanged">;
type Exchanged = CardRow["exchanged"];

/** Of a card that was composed from its row; nothing where it was written anew. */
function rowBetween(
  card: string,
  record: LongVideoShotRecord,
  film: Film,
  exchanged: Exchanged,
): Row | undefined {
  const { turns = [], people = [] } = film;
  const { dialogue = "", rawPrompt = "", structured = false, written = "" } = record;
  const voiced = written.match(VOICED) ?? [];
  const names = new RegExp(anyOf([...people, "人物", ...voiced]));
  const others = Object.entries(exchanged);
  const renamed = (text: string) =>
    others.reduce((rest, [name, other]) => rest.replaceAll(name, other), text);
  // It is read with the former names, which stand in the program's own sentences, too.
  const former = others.reduce((rest, [name, other]) => rest.replaceAll(other, name), card);
  const read = readOn(former, partsOf(written, record, turns), names);
  const parts = read.flatMap((part): Part[] => {
    // Behind a line may stand what happens then.
    const isOpen = part.kind !== "said" || /[「“]/.test(part.now);
    const [now, then] = isOpen ? [part.now] : part.now.split(/[」”]。?\s*/);
    const typed = then ? [{ kind: "around", at: 0, was: "", now: renamed(then.replace(/。$/, "")) }] : [];
    return [{ ...part, now: renamed(now) }, ...typed];
  });
  const own = parts.filter(({ kind }) => !kind);
  const lost = own.filter(({ now }) => !now);
  const [all, gone] = [own, lost].map((some) => sum(some.map(({ was }) => was.length)));
  // An older version has not always noted what happens as it stands there.
  const isKnown = !rawPrompt || parts.some(({ kind }) => kind === "shown");
  if (!isKnown || gone * 2 > all) return undefined;

  const nowIn = (name: string) => parts.flatMap(({ kind, now }) => (kind === name ? now : []));
  const [shown, typed, around] = ["shown", "typed", "around"].map(nowIn);
  const isLeft =
    hasFields(card) && (structured || lost.length > 0 || /<(?:Subject|Audio) \d+>/.test(typed.join()));
  shown.push([shown.pop(), ...typed, ...(isLeft ? [] : around)].filter(Boolean).join(" "));
  const text = shown.join(" ");
  const beats = shown.map((prompt, at) => ({ line: "", ...record.beats?.[at], prompt }));
  const changed = parts.filter(
    ({ kind = "", was, now }) => /style|looks|soundscape|music/.test(kind) && was !== now,
  );
  const composed = parts.reduceRight((rest, { kind, at, was, now }) => {
    const instead = kind === "shown" ? shown.pop() : kind ? now : now || was;
    return was ? rest.slice(0, at) + instead + rest.slice(at + was.length) : rest;
  }, written);
  return {
    text,
    before: rawPrompt,
    line: renamed(lineNow(parts, turns, dialogue, names)),
    told: {
      ...Object.fromEntries(changed.map(({ kind, now }) => [kind, now])),
      beats: beats.length > 1 ? beats : [],
    },
    around: isLeft ? around.join(" ") : undefined,
    card: hasFields(card) || lost.length === 0 ? renamed(composed) : card,
  };
}

/** Of a card that its user has laid out, or written anew: its people look as before. */
function rowAnew(card: string, record: LongVideoShotRecord, film: Film): Row {
  const { looks = "", rawPrompt = "", structured, dialogue = "" } = record;
  const { turns = [], leadId = "", staysAsWritten } = film;
  const written = record.written || card;
  if (!staysAsWritten && !isLaidOut(card)) {
    const words = withoutDirectives(card);
    const said = new RegExp(`${DIALOGUE_OPENING} [“"「](.*)[”"」]`, "s");
    const [spoken = "", line = ""] = said.exec(words) ?? [];
    const text = cleanText(words.replace(spoken, "").replace(looks, ""));
    return { told: { looks }, text, before: rawPrompt, line, card };
  }
  const lead = new RegExp(`${escapeRegExp(promptMarker(leadId))} 是[^。]+。`);
  const [first, text] = [written.split(looks)[0], card].map((all) => describedIn(all).replace(lead, ""));
  // An older version has told of them behind other sentences.
  const now = looksIn(typedBetween(first, "", text), looks).trim();
  const ownText = (text: string, shown: string) =>
    withoutDefinedLead(withBinding(text.replace(lead, "").replace(shown, "")), leadId);
  const [had, has] = [written, card].map(quotedLines);
  const isOneEach = structured && had.length === has.length;
  const said = turns.flatMap(({ lead: who, text }) => {
    const words = had.reduce(
      (rest, was, at) => (has.includes(was) ? rest : rest.replace(was, isOneEach ? has[at] : "")),
      text,
    );
    return words.trim() && (structured || card.includes(words)) ? who + words : [];
  });
  return {
    told: { looks: now || looks },
    text: ownText(card, now),
    before: structured || !record.written ? ownText(written, looks) : rawPrompt,
    line: had.join() === has.join() ? dialogue : said.join("\n"),
    isOwn: true,
    card,
  };
}

function exchangedOn(card: string, written: string, people: string[]): Exchanged {
  const heirOf = (name: string) => {
    // The definitions of pictures and voices end alike: 语气参考（老周）
    const around = [...written.matchAll(new RegExp(`(..参考（|.{0,2})${escapeRegExp(name)}(.)`, "gs"))];
    const others = around.flatMap((one) => {
      const [, lead, end] = one.map(escapeRegExp);
      const anybody = new RegExp(`${lead}(${anyOf(people)}|[^，。：\\s]{1,14}?)${end}`, "g");
      return [...new Set(Array.from(card.matchAll(anybody), ([, other]) => other))];
    });
    const isUsual = (other: string) => others.filter((one) => one === other).length * 2 >= around.length;
    return others.find(isUsual) ?? name;
  };
  const gone = people.filter((name) => written.includes(name) && !card.includes(name));
  return Object.fromEntries(gone.map((name) => [name, heirOf(name)]));
}

export function rowOnCard(card: string, record: LongVideoShotRecord, film: Film): CardRow {
  const { written = "", rawPrompt = "", structured = false } = record;
  // 晓雨妈妈 is not 晓雨.
  const people = (film.people ?? []).toSorted((one, other) => other.length - one.length);
  const exchanged = exchangedOn(card, written, people);
  // Of a text that was changed in an older version only its hash is known.
  const isOwn = film.staysAsWritten || !written || (structured && isLaidOut(rawPrompt));
  const isComposed = !isOwn && hasFields(card) === hasFields(written);
  const row =
    (isComposed && rowBetween(card, record, { ...film, people }, exchanged)) || rowAnew(card, record, film);
  // What is read out over the film never stood here.
  const line = (film.turns?.length === 0 && record.dialogue) || row.line;
  return { ...row, line, exchanged };
}

const SAID = /[：:]\s*(?:「.*?」|“.*?”|".*?")|<d>.*?<\/d>/g;

/** What a laid-out text shows first, for whoever draws it. */
export function openingIn(prompt: string): string {
  if (!isLaidOut(prompt)) return prompt;
  const [style, first = ""] = describedIn(prompt).replace(CUES, "").split(SHOT_MARK);
  return cleanText(stripPromptMarkers(`${style} ${first}`.replace(SAID, "")));
}
