import { DIALOGUE_OPENING } from "../../models/dialogue";
import { escapeRegExp, findNames } from "../../names-in-text";
import { promptMarker, stripPromptMarkers } from "../../prompts/prompt-tokens";
import { isLaidOut, SHOT_MARK } from "../../prompts/structured-prompt";
import { calledName, isNarrator, type Turn } from "../../prompts/turns";
import { cleanText } from "../../values";
import { findSentence, typedBetween, withoutSentence } from "./changed-text";
import { cuesIn, hasFields, isComposed, isOwnCue, typedInHead, withEdgesInside } from "./composed-card";
import type { LongVideoShotRecord } from "./records";
import { CUES, FIXED_CLAUSES } from "./segment-prompt";
import { withoutDefinedLead } from "./segment-texts";
import { DIRECTIVES, withBinding, withoutDirectives } from "./shot-prompts";
import { describedIn, quotedLines } from "./shot-reading";

/*
 * What a segment's card tells by now, for the film's table, its first frame and its voices: what happens, how its people look,
 * and who says what. That is read roughly; a composed card is sent as it stands (composed-card.ts).
 */

export interface CardRow {
  /** What happens. Of a text that its user has laid out, all but what the program tells there of people and pictures. */
  text: string;
  /** The same before it was changed. */
  before: string;
  /** Who says what: 老周：外面下雨了。 Where its user has laid it out, these are quoted in its text. */
  line: string;
  looks: string;
  /** What was typed behind the lines of a card that was never sent. */
  ending?: string;
  /** What happens in each inner shot. */
  beats?: LongVideoShotRecord["beats"];
  /** Whoever stands now wherever one of the people stood: agents exchange a name in all of a text. */
  exchanged: Record<string, string>;
  /** Its user has laid it out. */
  isOwn?: boolean;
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

const anyOf = (words: string[]) => `(?:${words.map(escapeRegExp).join("|") || "(?!)"})`;

/** How they look, which stands before anything happens; behind that 沈岚：又是忙碌的一天。 is said. */
function looksIn(text: string, looks: string, names: string[]): string {
  if (text.includes(looks)) return looks;
  const known = anyOf(looks.split("。").filter(Boolean));
  return new RegExp(`^(?:(?:${anyOf(names)}：[^。「“]*|${known})。)+`).exec(text)?.[0] ?? "";
}

/** Behind what happens many type 大爷：面凉了！ without quotation marks; before it that is how somebody looks. */
const unquotedLines = (names: string[]) =>
  new RegExp(
    `(?<=\\S.*[\\s。！？!?”」])(${anyOf(names)})(?:（[^）]*）)?[：:]([^“"「<。！？!?\\n]+[。！？!?]*)`,
    "gs",
  );

interface Told {
  text: string;
  looks: string;
  said: { teller: string; words: string }[];
}

/** What a composed card shows: behind its style, and up to its sounds. */
const SCENE =
  /_description:(?:[\s\S]*?\[Shot 1\])?([\s\S]*?)(?=\n\s*(?:overall_soundscape|non_diegetic_music)\s*:|$(?![\s\S]))/;
const ABOUT_PICTURES = /^(?:\s*(?:紧接|从|起幅严格对齐|沿用|主体人物保持|置于) <[^。\n]*。)+/;

function composedRow(
  card: string,
  { looks = "", written = "", rawPrompt = "" }: LongVideoShotRecord,
  names: string[],
  turns: Turn[],
): Told {
  const [, scene = ""] = SCENE.exec(withEdgesInside(card)) ?? [];
  const shown = scene.replace(ABOUT_PICTURES, "").trim();
  const looksNow = looksIn(shown, looks, names);
  const happens = shown.replace(looksNow, "").replace(unquotedLines(names), "$1：「$2」");
  const said: Told["said"] = [];
  const cues = [...happens.matchAll(cuesIn(names))];
  // Where no planned line is left, its text tells who speaks; what that has quoted before happens there.
  const hasLines = cues.some(
    ([, , voice, how, words]) => isOwnCue(voice, how) || turns.some(({ text }) => text === words),
  );
  const quoted = quotedLines(rawPrompt);
  const text = happens.replace(cuesIn(names), (cue, teller, voice, how, words) => {
    if (!hasLines || (quoted.includes(words) && !isOwnCue(voice, how))) return cue;
    if (words.trim()) said.push({ teller: teller.replace("的画外音", "（画外音）"), words });
    return " ";
  });
  // Whoever was to say it still does where only the words around a line are others, unless another is named there.
  const around = quotedLines(text).filter((words) => !quoted.includes(words));
  for (const { speaker, text: words } of turns) {
    const [, teller = speaker ? calledName(speaker) : "人物"] = cues.find((cue) => cue[4] === words) ?? [];
    if (around.includes(words)) said.push({ teller, words });
  }
  said.sort((one, other) => happens.indexOf(one.words) - happens.indexOf(other.words));
  const told = [typedInHead(card, written), text].filter(Boolean).join(" ");
  return { text: cleanText(FIXED_CLAUSES.reduce(withoutSentence, told)), looks: looksNow, said };
}

/** Of a card that was never sent, or written anew in plain words. */
function firstRow(card: string, { looks = "" }: LongVideoShotRecord, names: string[], turns: Turn[]) {
  const { from = card.length, to = from, typed = "" } = findSentence(card, DIALOGUE_OPENING) ?? {};
  const [quoted] = card.slice(to).split(DIRECTIVES.natural);
  const [spoken = "", behind = "", said = ""] =
    /^([^“"「]*)[“"「]((?:[^“”]|“[^“”]*”)*)[”"」]/s.exec(quoted) ?? [];
  const words = [[card.slice(0, from), typed, behind].join(" "), card.slice(to + spoken.length)];
  const [first, last] = words.map(withoutDirectives);
  // The program's first words are told behind that mark, too.
  const text = first.replace(/^\[Shot 1\](?! ?[\d.]+s)\s*/i, "");
  const looksNow = looksIn(text, looks, names);
  // A text that is written anew does not tell how they look.
  const isFirst = card.includes(DIRECTIVES.natural);
  // How somebody speaks is typed around their name; whoever types the whole line anew may leave that out.
  const how: string[] = [];
  const answers: string[] = [];
  // Somebody may tell it as a sentence: 老周笑了。「来了。」
  const sentence = /^([^“"「：:]*[：:]?)\s*[“"「]([^“”"「」]*)[”"」]([^“”"「」：:]*)$/;
  const asLine = (told: string, before: string, words: string, behind: string) =>
    /(?:^|[。！？!?，,：:])$/.test(before) || findNames(before + behind, names).length > 0
      ? `${before.replace(/[：:]$/, "")}${behind}：${words}`
      : told;
  const lines = said
    .split("\n")
    .filter(Boolean)
    .map((one) =>
      turns.some(({ lead, text }) => lead + text === one) ? one : one.replace(sentence, asLine),
    );
  const label = new RegExp(`^([^：:]*?)(${anyOf(names)})([^：:]*)[：:]`);
  const line = lines.map((one, at) => {
    const planned = lines.length === turns.length ? turns[at].lead : "";
    if (planned && one.startsWith(planned)) return one;
    const [lead = "", before, name, behind] = label.exec(one) ?? [];
    const [other = "", stranger = ""] = lead ? [] : (/^([^：:，,。！？!?\s]{1,10})[：:]/.exec(one) ?? []);
    if (!lead && (!other || isNarrator(stranger))) return other ? one : planned + one;
    // What a stranger says stands among what happens.
    if (before) how.push(before);
    if (behind) how.push(`${name}${behind}。`);
    if (!lead) (at > 0 ? answers : how).push(`${other}「${one.slice(other.length).trim()}」`);
    return lead ? `${name}：${one.slice(lead.length)}` : "";
  });
  const ending = cleanText([...answers, last].join(" "));
  return {
    text: cleanText([text.replace(looksNow, ""), ...how, ending].join(" ")),
    ending,
    looks: looksNow || (isFirst ? "" : looks),
    line: line.filter(Boolean).join("\n"),
  };
}

/** A text that its user has laid out: its people look as before. */
function ownRow(
  card: string,
  record: LongVideoShotRecord,
  { leadId = "", turns = [] }: Film,
  names: string[],
): Omit<CardRow, "exchanged"> {
  const { looks = "", rawPrompt = "", structured, dialogue = "" } = record;
  const written = record.written || card;
  const lead = new RegExp(`${escapeRegExp(promptMarker(leadId))} 是[^。]+。`);
  const [first, text] = [written.split(looks)[0], card].map((all) => describedIn(all).replace(lead, ""));
  // An older version has told of them behind other sentences.
  const now = looksIn(typedBetween(first, "", text).trim(), looks, names);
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
    looks: now || looks,
    text: ownText(card, now),
    before: structured || !record.written ? ownText(written, looks) : rawPrompt,
    line: had.join() === has.join() ? dialogue : said.join("\n"),
    isOwn: true,
  };
}

function exchangedOn(card: string, written: string, people: string[]): CardRow["exchanged"] {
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

/** A mark with its time; before a cut stands another. */
const INNER_SHOT = /\s*(?:Hard cut at [\d.]+s\s*)?\[Shot \d+\] (?:At [\d:.]+, |[\d.]+s–[\d.]+s: )/;

export function rowOnCard(card: string, record: LongVideoShotRecord, film: Film): CardRow {
  const { written = "", readAs = written, rawPrompt = "", dialogue = "", structured = false } = record;
  const { turns = [] } = film;
  // 晓雨妈妈 is not 晓雨.
  const people = (film.people ?? []).toSorted((one, other) => other.length - one.length);
  const exchanged = exchangedOn(card, readAs, people);
  const names = [...people, ...Object.values(exchanged)];
  const row = (): Omit<CardRow, "exchanged"> => {
    const isKept = isComposed(card, written);
    const isWritten = structured && isLaidOut(rawPrompt) ? isLaidOut(card) : hasFields(card) && !isKept;
    if (film.staysAsWritten || isWritten) return ownRow(card, record, film, names);
    if (!isKept) return { before: rawPrompt, ...firstRow(card, record, names, turns) };
    const [was, is] = [readAs, card].map((text) => composedRow(text, record, names, turns));
    /** As it was planned, unless it says something else by now. */
    const line = is.said.map(({ teller, words }, at) => {
      const known = was.said.findIndex((one) => one.words === words);
      const place = known < 0 && was.said.length === is.said.length ? at : known;
      const isSame = was.said[place]?.teller === teller && was.said.length === turns.length;
      return (isSame ? turns[place].lead : teller === "人物" ? "" : `${teller}：`) + words;
    });
    const isSameTalk = JSON.stringify(was.said) === JSON.stringify(is.said);
    return {
      looks: is.looks,
      before: rawPrompt,
      text: is.text === was.text ? rawPrompt : is.text,
      line: isSameTalk ? dialogue : line.join("\n"),
    };
  };
  const { line, ...told } = row();
  const beats = told.text.split(INNER_SHOT).filter(Boolean);
  const isTimed = beats.length > 1 && beats.length === record.beats?.length;
  // What is read out over the film never stood here.
  const said = (film.turns?.length === 0 && dialogue) || line;
  const timed = isTimed && {
    text: beats.join(" "),
    beats: beats.map((prompt, at) => ({ line: "", ...record.beats?.[at], prompt })),
  };
  return { ...told, ...timed, line: said, exchanged };
}

const SAID = /[：:]\s*(?:「.*?」|“.*?”|".*?")|<d>.*?<\/d>/g;

/** What a laid-out text shows first, for whoever draws it. */
export function openingIn(prompt: string): string {
  if (!isLaidOut(prompt)) return prompt;
  const [style, first = ""] = describedIn(prompt).replace(CUES, "").split(SHOT_MARK);
  return cleanText(stripPromptMarkers(`${style} ${first}`.replace(SAID, "")));
}
