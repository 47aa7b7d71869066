import { DIALOGUE_OPENING, replicateDialogueLine } from "../../models/dialogue";
import { escapeRegExp } from "../../names-in-text";
import { promptMarker, stripPromptMarkers } from "../../prompts/prompt-tokens";
import { hasField, isLaidOut, SHOT_MARK, soundOf } from "../../prompts/structured-prompt";
import { calledName, type Turn } from "../../prompts/turns";
import { cleanText, trimmedText } from "../../values";
import { peopleIn } from "./people";
import { isChangedText, longestKept, type Part, type Piece, partsOf } from "./places";
import type { LongVideoShotRecord, ShownText } from "./records";
import { CUES } from "./segment-prompt";
import { withoutDefinedLead } from "./segment-texts";
import { withBinding, withoutDirectives } from "./shot-prompts";
import { addedTo, describedIn, linesOf, quotedLines } from "./shot-reading";

/** What a segment's card tells now, as its record keeps it. */
export interface CardPieces {
  /** Of those who are there: 老周：白发，蓝布衫。 */
  looks: string;
  /** What happens. Of a text that is sent as it stands, all but what the program tells there of people and pictures. */
  text: string;
  /** The same before it was changed. */
  before: string;
  /** Who says what: 老周：外面下雨了。 Where its user has written the segment, these are quoted in its text. */
  line: string;
  /** What happens in each inner shot. */
  beats?: string[];
  /** Only where these are no longer as the film tells them. */
  style?: string;
  soundscape?: string;
  music?: string;
  /** Its user has laid it out, or changed what the program says around these pieces. */
  isAsWritten: boolean;
  /** Only where they have typed something around these pieces. */
  shown?: ShownText;
  /** The same for a text that is to be told anew, with what was typed. */
  anew?: CardPieces;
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

const hasFields = (text: string) =>
  hasField(text, "detailed_description", "integrated_multimodal_description");
const STYLE = /(?<=_description: ).+?(?=\s*\[Shot 1\])/s;
const SOUNDSCAPE = /(?<=overall_soundscape: ).+/;

const shownIn = ({ rawPrompt = "", shown, beats = [], cuts = [] }: LongVideoShotRecord) =>
  beats.length > 1 && cuts.length === beats.length - 1
    ? beats.map(({ prompt }) => prompt)
    : [shown?.among?.planned ?? rawPrompt];

/** What the planner has written on a card, in its order. A compile has put it into fields. */
function plannedPieces(written: string, record: LongVideoShotRecord, turns: Turn[]): Piece[] {
  const isCompiled = hasFields(written);
  const asTold = isCompiled ? cleanText : trimmedText;
  const ofFilm = (pattern: RegExp) => (isCompiled && pattern.exec(written)?.[0]) || "";
  return [
    { kind: "style", text: ofFilm(STYLE), opening: "_description: " },
    { kind: "looks", text: asTold(record.looks), isName: true },
    ...shownIn(record).map((text) => ({ kind: "shown", text: asTold(text) })),
    ...turns.flatMap(({ speaker = isCompiled ? "人物" : "", text }, at) => [
      { kind: `teller ${at}`, text: calledName(speaker), isName: true },
      { kind: `said ${at}`, text: asTold(text), opening: isCompiled ? "「" : "" },
    ]),
    { kind: "soundscape", text: ofFilm(SOUNDSCAPE), opening: "overall_soundscape: " },
    // What is typed behind it ends the whole text.
    { kind: "music", text: record.music || "N/A", opening: "non_diegetic_music: ", isName: true },
    ...(record.shown?.among?.typed ?? []).map((text) => ({ kind: "typed", text, isLoose: true })),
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

const isMostlyKept = (was: string, now: string) => longestKept(was, now).length * 2 >= was.length;

/** Of a card that was written anew, or got back an earlier text: of what was told there last, only the looks may stand. */
function partsAnew(prompt: string, looks: string): Part[] {
  const words = "\0";
  const told = looks && isMostlyKept(looks, prompt) ? looks : "";
  const line = prompt.includes(DIALOGUE_OPENING) ? replicateDialogueLine(words) : "";
  return partsOf([told, words, line].filter(Boolean).join(" "), prompt, [
    { kind: "looks", text: told, isName: true },
    { kind: "shown", text: words },
    { kind: "line", text: line && words },
  ]);
}

function lineNow(parts: Part[], sorted: Partial<Record<string, Part>>, turns: Turn[], line: string): string {
  if (sorted.line) return sorted.line.now;
  const spoken = parts.filter(({ kind = "" }) => /^(?:teller|said|quote)/.test(kind));
  if (turns.length === 0 || !spoken.some(isOther)) return line;
  const quotes = spoken.filter(({ kind }) => kind === "quote");
  const said = turns.flatMap(({ lead, text }, at) => {
    const [teller, own] = [changedTo(sorted[`teller ${at}`]), sorted[`said ${at}`]?.now];
    const words = own ?? quotes.reduce((told, { was, now }) => told.replace(was, () => now), text);
    return words.trim() ? (teller ? `${teller}：` : lead) + words : [];
  });
  return said.join("\n");
}

/** What happens, in each inner shot. What was typed among words that the program says anew is told there, too. */
function shownNow(parts: Part[], typedIn: (part: Part) => string): string[] {
  const shown: string[] = [];
  let typed = "";
  for (const part of parts) {
    if (part.kind === "shown") shown.push(typed + part.now);
    typed = part.kind === "shown" ? "" : typed + typedIn(part);
  }
  return [...shown.slice(0, -1), [shown.at(-1), typed].filter(Boolean).join(" ")];
}

const QUOTED = /([：:]?)\s*(<d>.*?<\/d>|「.*?」|“.*?”|".*?")/g;

/** Only its sound, and what is known of it behind a mark: 用 <Audio 1> 的音色， */
const VOICE = /[用按]? ?<Audio \d+> ?的音色(?:[与和]语气)?，?/g;
const CLAUSE = /[^，。；\n]+[，。；]?/g;

interface Drawn {
  /** The marks of the first frame itself, which shows nothing to whoever draws it. */
  marks?: string[];
  /** The film's look, which they are told anyway. */
  look?: string;
}

/** What a laid-out text shows first, for whoever draws it: without its marks, and without its line. */
export function openingOf(
  prompt: string,
  line: string,
  names: string[],
  { marks = [], look = "" }: Drawn = {},
): string {
  // What stands on a sign is quoted, too, but not behind a colon.
  const isSaid = (colon: string, quoted: string) =>
    colon !== "" ||
    quoted.startsWith("<d>") ||
    quotedLines(quoted).some((quote) => soundOf(line).includes(soundOf(quote)));
  const definitionOf = (tag: string) => linesOf(prompt).find((one) => one.startsWith(tag)) ?? "";
  function shownBy(tag: string): string {
    const defined = definitionOf(tag);
    const people = peopleIn(defined, names).map(calledName).join("、");
    return people || calledName(/@(?:<ref:[^>]+>|图\d+) ?的([^，。；]+)/.exec(defined)?.[1] ?? "");
  }
  const isOfFrame = (clause: string) =>
    clause.match(/<Subject \d+>/g)?.every((tag) => marks.some((mark) => definitionOf(tag).includes(mark)));
  const known = (look.match(CLAUSE) ?? []).map(soundOf);
  const [style, first = ""] = describedIn(prompt).replace(CUES, "").split(SHOT_MARK);
  const ownStyle = style.replace(CLAUSE, (clause) => (known.includes(soundOf(clause)) ? "" : clause));
  const told = `${ownStyle} ${first} ${addedTo(prompt)}`
    .replace(QUOTED, (all, colon, quoted) => (isSaid(colon, quoted) ? colon && "。" : all))
    .replace(CLAUSE, (clause) => (isOfFrame(clause) ? "" : clause))
    .replace(VOICE, "")
    .replace(/<(?:Subject|Audio) \d+>/g, shownBy);
  return cleanText(stripPromptMarkers(told));
}

/** What stands on a card in the place of each piece that the program has written there. */
export function piecesOnCard(
  prompt: string,
  record: LongVideoShotRecord,
  { turns = [], people = [], leadId = "", staysAsWritten = false }: Film,
): CardPieces {
  const { looks = "", dialogue = "" } = record;
  const isAmong = record.shown?.among !== undefined;
  const rawPrompt = (isAmong ? record.shown?.text : record.rawPrompt) ?? "";
  // Of a text that was changed in an older version only its hash is known.
  const written = record.written || prompt;
  const hasGotFields = hasFields(prompt) && !hasFields(written);
  const isOwn =
    staysAsWritten ||
    !record.written ||
    (isLaidOut(prompt) && ((record.structured && !isAmong) || hasGotFields));
  const pieces = isOwn ? piecesAmongOwn(written, record, leadId) : plannedPieces(written, record, turns);
  let parts = partsOf(written, prompt, isChangedText(written, prompt) ? pieces : []);
  // What the program had said around the pieces does not stand there any more.
  const isGone = !isOwn && parts.some(({ kind, was, now }) => !kind && !isMostlyKept(was.trim(), now));
  const isAnew = !isOwn && !hasFields(prompt) && (record.structured || isGone);
  if (isAnew) parts = partsAnew(withoutDirectives(prompt), looks);
  const sorted: Partial<Record<string, Part>> = Object.fromEntries(parts.map((part) => [part.kind, part]));
  // Whoever has written all of it anew tells of the looks only where they stand as they did.
  const isAnother = hasGotFields || (isGone && !isAnew);
  const isOfPeople = (part: Part) =>
    ["lead", "looks"].includes(part.kind ?? "") && !(isAnother && isOther(part));
  const ownText = (time: "was" | "now") => {
    const own = parts.filter((part) => !isOfPeople(part));
    return withoutDefinedLead(withBinding(own.map((part) => part[time]).join("")), leadId);
  };
  const asItStands = {
    looks: sorted.looks && isOfPeople(sorted.looks) ? sorted.looks.now : looks,
    text: ownText("now"),
    before: ownText("was"),
    line: lineNow(parts, sorted, turns, isAnew && turns.length > 0 ? "" : dialogue),
    isAsWritten: true,
  };
  if (isOwn) return asItStands;

  // Whoever exchanges somebody may do so wherever their name stands.
  const names = people.toSorted((a, b) => b.length - a.length).map(escapeRegExp);
  const nameless = (text: string) =>
    cleanText(text).replace(new RegExp(names.join("|") || "(?!)", "g"), "\0");
  const isTypedIn = ({ kind, was, now }: Part) => !kind && nameless(was) !== nameless(now);
  const isAround = (part: Part, at: number) => {
    // What is typed before the looks begins what happens.
    if (parts[at + 1]?.kind === "looks" && part.now.startsWith(part.was)) return false;
    // 爷爷笑着 tells how he speaks.
    const isStranger = part.kind?.startsWith("teller") && isOther(part) && !people.includes(part.now);
    return isStranger || isTypedIn(part);
  };
  const [planned, ...others] = parts.filter(({ kind }) => kind === "shown");
  const isAsWritten = hasFields(prompt) && (!planned || record.structured === true || parts.some(isAround));
  if (isAsWritten && (isAnother || !planned || others.length > 0)) return asItStands;

  const typedIn = (part: Part) => {
    const typed = part.kind === "typed" ? part.now : isTypedIn(part) ? part.typed : "";
    return /[\p{L}\p{N}]/u.test(typed) ? typed.trim() : "";
  };
  const typed = parts.map(typedIn).filter(Boolean);
  const shown = shownNow(parts, typedIn);
  const told = shown.join(" ");
  const text = cleanText(told) === cleanText(rawPrompt) ? rawPrompt : told;
  const [style, soundscape, music] = [sorted.style, sorted.soundscape, sorted.music].map(changedTo);
  const anew: CardPieces = {
    ...asItStands,
    text,
    before: rawPrompt,
    beats: shown.length > 1 ? shown : undefined,
    shown:
      (isAsWritten || typed.length > 0) && !isAnew && planned && others.length === 0
        ? { text, among: { planned: planned.now, typed } }
        : undefined,
    style,
    soundscape,
    music,
    isAsWritten: false,
  };
  return isAsWritten ? { ...asItStands, style, soundscape, music, shown: anew.shown, anew } : anew;
}
