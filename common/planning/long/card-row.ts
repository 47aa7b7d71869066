import { DIALOGUE_OPENING } from "../../models/dialogue";
import { escapeRegExp } from "../../names-in-text";
import { promptMarker, stripPromptMarkers } from "../../prompts/prompt-tokens";
import { hasField, isLaidOut, SHOT_MARK } from "../../prompts/structured-prompt";
import { calledName, type Turn } from "../../prompts/turns";
import { cleanText, sum, trimmedText } from "../../values";
import { isChangedText, longestKept, type Part, type Piece, partsOf } from "./places";
import type { LongVideoShotRecord } from "./records";
import { CUES } from "./segment-prompt";
import { withoutDefinedLead } from "./segment-texts";
import { withBinding, withoutDirectives } from "./shot-prompts";
import { describedIn, linesOf, quotedLines } from "./shot-reading";

/*
 * A segment's card is composed from its row, so what stands between the program's own sentences now is the row. Where these
 * were changed themselves, the card is sent as it stands.
 */

export interface CardRow {
  /** How those look who are there, and what happens in each inner shot; what the film says of the rest, if that was changed. */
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

type Row = Omit<CardRow, "exchanged">;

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

const hasFields = (text: string) =>
  hasField(text, "detailed_description", "integrated_multimodal_description");
const STYLE = /(?<=_description: ).+?(?=\s*\[Shot 1\])/s;
const SOUNDSCAPE = /(?<=overall_soundscape: ).+/;

/** What the planner has taken from the row, in its order. A compile has put it into fields. */
function piecesOfRow(written: string, record: LongVideoShotRecord, turns: Turn[]): Piece[] {
  const { looks, rawPrompt, beats = [], cuts = [], music = "N/A" } = record;
  const isCompiled = hasFields(written);
  const asTold = isCompiled ? cleanText : trimmedText;
  const ofFilm = (pattern: RegExp) => (isCompiled && pattern.exec(written)?.[0]) || "";
  const shown =
    beats.length > 1 && cuts.length === beats.length - 1 ? beats.map(({ prompt }) => prompt) : [rawPrompt];
  return [
    { kind: "style", text: ofFilm(STYLE), opening: "_description: " },
    { kind: "looks", text: asTold(looks), isName: true },
    ...shown.map((text) => ({ kind: "shown", text: asTold(text) })),
    ...turns.flatMap(({ speaker = isCompiled ? "人物" : "", text }, at) => [
      { kind: `teller ${at}`, text: calledName(speaker), isName: true },
      { kind: `said ${at}`, text: asTold(text), opening: isCompiled ? "「" : "" },
    ]),
    { kind: "soundscape", text: ofFilm(SOUNDSCAPE), opening: "overall_soundscape: " },
    // What is typed behind it ends the whole text.
    { kind: "music", text: music, opening: "non_diegetic_music: ", isName: true },
  ];
}

/** What the planner has put into a text that its user has laid out, and what is said there. */
function piecesAmongOwn(written: string, { looks = "" }: LongVideoShotRecord, leadId: string): Piece[] {
  const [lead = ""] = new RegExp(`${escapeRegExp(promptMarker(leadId))} 是[^。]+。`).exec(written) ?? [];
  return [
    { kind: "lead", text: lead },
    { kind: "looks", text: looks, isName: true },
    ...quotedLines(written).map((text) => ({ kind: "quote", text })),
  ];
}

const isOther = ({ was, now }: Part) => was !== now;
const changedTo = (part?: Part) => (part && isOther(part) ? part.now : undefined);

function lineNow(parts: Part[], turns: Turn[], line: string): string {
  const spoken = parts.filter(({ kind = "" }) => /^(?:teller|said|quote)/.test(kind));
  if (!spoken.some(isOther)) return line;
  const partOf = (kind: string) => parts.find((part) => part.kind === kind);
  const quotes = spoken.filter(({ kind }) => kind === "quote");
  const said = turns.flatMap(({ lead, text }, at) => {
    const [teller, own] = [changedTo(partOf(`teller ${at}`)), partOf(`said ${at}`)?.now];
    const words = own ?? quotes.reduce((told, { was, now }) => told.replace(was, () => now), text);
    return words.trim() ? (teller ? `${teller}：` : lead) + words : [];
  });
  return said.join("\n");
}

/**
 * What was typed between the program's own sentences, which are looked for one after the other; nothing where one of them was
 * changed itself, or a picture was defined. Whichever of the `names` stands there, it is still the program's own.
 */
function typedAmong(own: string, text: string, names: string[]): string | undefined {
  const anybody = `(?:${names.map(escapeRegExp).join("|") || "(?!)"})`;
  let [typed, rest] = ["", text];
  for (const line of own.match(/[^。\n]+。?/g) ?? []) {
    const told = line.trim().split(new RegExp(anybody)).map(escapeRegExp).join(anybody);
    const found = new RegExp(told).exec(rest);
    if (!found) return undefined;
    typed += rest.slice(0, found.index);
    rest = rest.slice(found.index + found[0].length);
  }
  return /<(?:Subject|Audio) \d+>/.test(typed + rest) ? undefined : typed + rest;
}

function exchangedOn(card: string, written: string, people: string[]): Record<string, string> {
  const gone = people.filter((name) => written.includes(name) && !card.includes(name));
  const others = gone.flatMap((text) => {
    const [, { now }] = partsOf(written, card, [{ kind: "name", text, isName: true }], people);
    return now ? [[text, now]] : [];
  });
  return Object.fromEntries(others);
}

/** Of a card that was written anew: its people look as before. */
function rowAnew(card: string, { looks = "", rawPrompt = "" }: LongVideoShotRecord, turns: Turn[]): Row {
  const row = { told: { looks }, before: rawPrompt, card };
  if (isLaidOut(card)) {
    const said = turns.filter(({ text }) => card.includes(text)).map(({ lead, text }) => lead + text);
    return { ...row, text: card.replace(looks, ""), line: said.join("\n"), isOwn: true };
  }
  const words = withoutDirectives(card);
  const [spoken = "", line = ""] = new RegExp(`${DIALOGUE_OPENING} “(.*)”`, "s").exec(words) ?? [];
  return { ...row, text: cleanText(words.replace(spoken, "").replace(looks, "")), line };
}

/** Of a card that its user has laid out. */
function rowAmongOwn(parts: Part[], card: string, record: LongVideoShotRecord, film: Film): Row {
  const { looks = "", dialogue = "" } = record;
  const ownText = (time: "was" | "now") => {
    const own = parts.filter(({ kind = "" }) => !["lead", "looks"].includes(kind));
    return withoutDefinedLead(withBinding(own.map((part) => part[time]).join("")), film.leadId ?? "");
  };
  return {
    told: { looks: parts.find(({ kind }) => kind === "looks")?.now ?? looks },
    text: ownText("now"),
    before: ownText("was"),
    line: lineNow(parts, film.turns ?? [], dialogue),
    isOwn: true,
    card,
  };
}

export function rowOnCard(card: string, record: LongVideoShotRecord, film: Film): CardRow {
  const { turns = [], people = [], leadId = "", staysAsWritten = false } = film;
  const { looks = "", dialogue = "", rawPrompt = "", structured = false } = record;
  // Of a text that was changed in an older version only its hash is known.
  const written = record.written || card;
  const exchanged = exchangedOn(card, written, people);
  const isOwn = staysAsWritten || !record.written || (structured && isLaidOut(rawPrompt));
  const pieces = isOwn ? piecesAmongOwn(written, record, leadId) : piecesOfRow(written, record, turns);
  const parts = partsOf(written, card, isChangedText(written, card) ? pieces : [], people);
  const isSameForm = hasFields(card) === hasFields(written);
  if (isOwn && (staysAsWritten || (isSameForm && isLaidOut(card))))
    return { ...rowAmongOwn(parts, card, record, film), exchanged };
  // What the program had said around the pieces does not stand there any more.
  const isLost = ({ was, now }: Part) => longestKept(was.trim(), now).length * 2 < was.trim().length;
  const own = parts.filter(({ kind }) => !kind);
  const sizeOf = (some: Part[]) => sum(some.map(({ was }) => was.length));
  const isGone = hasFields(card) ? sizeOf(own.filter(isLost)) * 2 > sizeOf(own) : own.some(isLost);
  // An older version has not always noted what happens as it stands there.
  const isKnown = !rawPrompt || parts.some(({ kind }) => kind === "shown");
  if (isOwn || isGone || !isKnown || !isSameForm) return { ...rowAnew(card, record, turns), exchanged };

  const renamed = (text: string) =>
    Object.keys(exchanged).reduce((rest, name) => rest.replaceAll(name, () => exchanged[name]), text);
  const [shown, around]: string[][] = [[], []];
  let typed = "";
  for (const [at, { kind, was, now, typed: signs }] of parts.entries()) {
    if (kind === "shown") {
      shown.push(typed + now);
      typed = "";
      continue;
    }
    const isTeller = (part?: Part) => part?.kind?.startsWith("teller") === true;
    if (kind && (!isTeller(parts[at]) || [...people, renamed(was)].includes(now))) continue;
    const between = kind ? undefined : typedAmong(renamed(was), now, people);
    // 爷爷笑着 tells how he speaks.
    const isHow = between && isTeller(parts[at - 1]) && now.startsWith(between);
    const isBetween = between !== undefined && !isHow;
    const words = isBetween ? between : signs;
    const told = /[\p{L}\p{N}]/u.test(words) ? words.trim() : "";
    if (isBetween || !hasFields(card)) typed += told;
    else around.push(told);
  }
  shown.push([shown.pop(), typed].filter(Boolean).join(" "));
  const text = shown.join(" ");
  const partOf = (name: string) => parts.find(({ kind }) => kind === name);
  let next = 0;
  const composed = parts.map(({ kind, was, now }) =>
    kind === "shown" ? shown[next++] : kind ? now : renamed(was),
  );
  const beats = shown.map((prompt, at) => ({ line: "", ...record.beats?.[at], prompt }));
  return {
    text: cleanText(text) === cleanText(rawPrompt) ? rawPrompt : text,
    before: rawPrompt,
    line: lineNow(parts, turns, dialogue),
    told: {
      looks: partOf("looks")?.now ?? looks,
      beats: beats.length > 1 ? beats : [],
      style: changedTo(partOf("style")) ?? record.style,
      soundscape: changedTo(partOf("soundscape")) ?? record.soundscape,
      music: changedTo(partOf("music")) ?? record.music,
    },
    exchanged,
    around: structured || around.length > 0 ? around.filter(Boolean).join(" ") : undefined,
    card: composed.join(""),
  };
}

const SAID = /[：:]\s*(?:「.*?」|“.*?”|".*?")|<d>.*?<\/d>/g;

/** What a laid-out text shows first, for whoever draws it: without its marks, and without its line. */
export function openingIn(prompt: string): string {
  if (!isLaidOut(prompt)) return prompt;
  const definitionOf = (tag: string) => linesOf(prompt).find((line) => line.startsWith(tag)) ?? "";
  const shownBy = (tag: string) =>
    /(?<=（)[^）]+|(?<=> ?的|@图\d+ ?的)[^，。；（]+/.exec(definitionOf(tag))?.[0] ?? "";
  const [style, first = ""] = describedIn(prompt).replace(CUES, "").split(SHOT_MARK);
  const told = `${style} ${first}`.replace(SAID, "").replace(/<Subject \d+>/g, shownBy);
  return cleanText(stripPromptMarkers(told));
}
