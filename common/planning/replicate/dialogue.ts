import { findNames } from "../../names-in-text";
import { soundOf, spokenLength } from "../../prompts/structured-prompt";
import { COLON, isLine, lineReader, type Turn } from "../../prompts/turns";
import { sum } from "../../values";

/* Lines as users write them: one turn a line, perhaps with the speaker in front. */

export interface DialogueSpeakers {
  isMultiSpeaker: boolean;
  allMatched: boolean;
  entries: { speaker: string; line: string }[];
}

const linesOf = (dialogue: string | undefined) =>
  (dialogue ?? "")
    .split(/\r\n?|\n/)
    .map((line) => line.replace(/[ \t]+/g, " ").trim())
    .filter(Boolean);

/** Nobody is called "今晚8", who says "30见". */
const TURN = new RegExp(`^([^:：]{1,14})${COLON}\\s*(.+)$`);

export function parseDialogueSpeakers(dialogue: string | undefined): DialogueSpeakers {
  const lines = linesOf(dialogue);
  const entries = lines.flatMap((written) => {
    const [, speaker, line] = TURN.exec(written) ?? [];
    return speaker ? [{ speaker: speaker.trim(), line }] : [];
  });
  const allMatched = lines.length > 0 && entries.length === lines.length;
  return { isMultiSpeaker: allMatched && entries.length > 1, allMatched, entries };
}

/** What a person says first. The lines may call them by more or fewer words, but not by another person's name. */
export function turnOf(name: string, entries: DialogueSpeakers["entries"], people: string[]) {
  const isMeant = (speaker: string) =>
    !people.includes(speaker) &&
    findNames(speaker, [name], people).length + findNames(name, [speaker]).length > 0;
  return entries.find(({ speaker }) => speaker === name) ?? entries.find(({ speaker }) => isMeant(speaker));
}

/** Whom a model has set before its lines. What it has only parted with a colon was heard like the rest: 重点来了：… */
export function toldSpeakers(told: string[] = [], heard: string): string[] {
  const source = soundOf(heard);
  const isHeard = (speaker: string, line: string) =>
    source.includes(soundOf(speaker) + soundOf(line).slice(0, 2));
  const { entries } = parseDialogueSpeakers(told.join("\n"));
  return [...new Set(entries.flatMap(({ speaker, line }) => (isHeard(speaker, line) ? [] : speaker)))];
}

/** Where each letter that is heard of a text stands. */
const placesIn = (text: string) =>
  [...text.matchAll(/[^\s\p{P}\p{S}]/gu)].flatMap(({ 0: letter, index }) =>
    letter.split("").map(() => index),
  );

/** Of the ways with as few changes the one in which most letters are the same: 我以前 is told as 我家以前, and not as 家以前. */
const [SAME, CHANGED] = [-1, 1000];

/** Where each letter that was heard stands in what a model has told, if as few as possible are changed. */
function placesTold(heard: string, told: string): { place: number; isDropped?: boolean }[] {
  const isSame = (at: number, place: number) => heard[at - 1] === told[place - 1];
  const price = (at: number, place: number) => (isSame(at, place) ? SAME : CHANGED);
  const changes = [Array<number>(told.length + 1).fill(0)];
  for (let at = 1; at <= heard.length; at++) {
    const [before, row] = [changes[at - 1], [at * CHANGED]];
    for (let place = 1; place <= told.length; place++) {
      const changed = before[place - 1] + price(at, place);
      row.push(Math.min(changed, before[place] + CHANGED, row[place - 1] + CHANGED));
    }
    changes.push(row);
  }
  const least = Math.min(...changes[heard.length]);
  // Of several ends the last, or a last letter that was misheard would have no place.
  let [place, isChanged] = [changes[heard.length].lastIndexOf(least), false];
  const places: { place: number; isDropped?: boolean }[] = [];
  for (let at = heard.length; at > 0; ) {
    const [before, now] = [changes[at - 1], changes[at][place]];
    if (place > 0 && now === before[place - 1] + price(at, place)) {
      isChanged = !isSame(at, place);
      places[--at] = { place: --place };
    } else if (now === before[place] + CHANGED) {
      // 三十九 is told as 39.
      places[--at] = { place: isChanged ? place : Math.max(0, place - 1), isDropped: true };
    } else place--;
  }
  return places;
}

/** What a model has told from one letter to another. */
function toldBetween(turns: Turn[], from: number, to: number): string {
  let before = 0;
  const parts = turns.flatMap(({ lead, text }) => {
    const places = placesIn(text);
    const [start, end] = [from - before, to - before];
    before += places.length;
    if (end <= 0 || start >= places.length) return [];
    return lead + text.slice(start > 0 ? places[start] : 0, places[end]).replace(/[\s“「『（(]+$/, "");
  });
  return parts.join("\n");
}

/** A model that agrees with less has written something else. */
const CORRECTED = 0.7;

/** Of a word that is written with blanks around it. */
const LETTER = /[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Arabic}\p{M}'’]/u;

/**
 * The words of a shot as a model has corrected them; where it has written other ones, those that were heard, with its
 * speakers. What was heard before and behind it tells where it begins and ends.
 */
function correctedLine([before, line, after]: string[], turns: Turn[]): string {
  const text = turns.map((turn) => turn.text).join("\n");
  const leads = turns.flatMap((turn) => Array<string>(soundOf(turn.text).length).fill(turn.lead));
  const [heard, told] = [before + line + after, text].map((said) => soundOf(said).toLowerCase());
  const start = soundOf(before).length;
  const places = placesTold(heard, told).slice(start, start + soundOf(line).length);
  const [first, last] = [places[0], places.at(-1)!];
  const [from, to] = [first.place, last.place + 1];
  const same = places.filter(({ place }, at) => told[place] === heard[start + at]).length;
  const written = placesIn(text);
  const isInWord = [from, to].some((cut) =>
    [written[cut] - 1, written[cut]].every((at) => LETTER.test(text[at] ?? "")),
  );
  const isCorrected =
    same >= CORRECTED * places.length &&
    Math.abs(to - from - places.length) <= 1 &&
    !first.isDropped &&
    !last.isDropped &&
    !isInWord;
  if (isCorrected) return toldBetween(turns, from, to);
  const spots = placesIn(line);
  const begun = places
    .map(({ place }, at) => ({ lead: leads[place] ?? "", from: at > 0 ? spots[at] : 0 }))
    .filter(({ lead }, at, all) => lead !== all[at - 1]?.lead);
  return begun.map(({ lead, from }, at) => lead + line.slice(from, begun[at + 1]?.from).trim()).join("\n");
}

/**
 * What was heard in each shot, with the speakers and marks that a model has told. It writes whole sentences, also where
 * the picture changes inside of one; it may correct a word, but neither move nor drop any.
 */
export function heardLines(heard: string[], told: string[] = [], speakers: string[] = []): string[] {
  if (!heard.some(soundOf)) return heard.map((line, at) => told[at] || line);
  const read = lineReader(speakers, { lines: told });
  const turns = told.map((line) => linesOf(line).flatMap(read));
  return heard.map((line, at) => {
    const own = soundOf(line).toLowerCase();
    if (!own) return line;
    const around = turns.slice(Math.max(0, at - 1), at + 2).flat();
    for (const near of [turns[at] ?? [], around]) {
      const from = soundOf(near.map(({ text }) => text).join(""))
        .toLowerCase()
        .indexOf(own);
      if (from >= 0) return toldBetween(near, from, from + own.length);
    }
    return correctedLine(
      [heard[at - 1] ?? "", line, heard[at + 1] ?? ""],
      turns.slice(Math.max(0, at - 2), at + 3).flat(),
    );
  });
}

/** Shorter ones are said in any film. */
const OWN_WORDS = 5;

/** Whether a line is still the source's: all its sentences were heard there as they stand. */
export function repeatsSource(dialogue: string | undefined, heard: string | undefined): boolean {
  const source = soundOf(heard);
  const own = linesOf(dialogue)
    .flatMap((line) => line.replace(TURN, "$2").split(/[。！？!?；;…]|\.\s/))
    .map(soundOf)
    .filter((sentence) => sentence.length >= OWN_WORDS);
  return own.length > 0 && own.every((sentence) => source.includes(sentence));
}

/** Chinese, or in plain letters like English; of others nobody knows here whether they are to be translated. */
function languageIn(text: string): string {
  const [characters, words] = [/\p{Script=Han}/gu, /[a-z]+/gi].map((unit) => text.match(unit)?.length ?? 0);
  if (characters > words) return /[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text) ? "" : "zh";
  return /[^\P{L}a-z]/iu.test(text) ? "" : "en";
}

/** （叹气）, and whoever speaks without being known: 妈妈：… */
const UNSAID = /[（(【[][^）)】\]]*[）)】\]]|[^\s\p{P}]+[:：]/gu;

/**
 * Whether a prompt says a line otherwise than its draft, or not at all, though it needs no translation. Somebody may act
 * between its words, and numbers may be spelt out; a line that quotes may be a sign.
 */
export function rewordsLine(prompt: string, draft: string, language: string, heard = ""): boolean {
  const lines = [...draft.matchAll(/(?:speaks|dialogue)[^"\n]*: "([^"]*)"/g)]
    .map(([, line]) => line)
    .filter((line) => isLine(line) && !/[“「『]/.test(line));
  const wanted = language === "original" ? languageIn(heard || lines.join("\n")) : language;
  if (!wanted || languageIn(lines.join("\n")) !== wanted) return false;
  const quotes = prompt.match(/["“「『][^"”」』]+["”」』]/g) ?? [];
  const said = soundOf(`${prompt} ${quotes.join("")}`).toLowerCase();
  return lines
    .flatMap((line) => line.replace(UNSAID, "。").split(/[^\p{L}\p{N}\s]/u))
    .map((words) => soundOf(words).toLowerCase())
    .some((words) => !/\d/.test(words) && !said.includes(words));
}

/** A part of a line, with the speaker as written before it. */
interface Piece {
  line: number;
  lead: string;
  text: string;
}

/** Each piece goes to the share in which its middle is spoken, but no share is left out while pieces remain. */
function shareOut(pieces: Piece[], count: number): Piece[][] {
  const shares = Array.from({ length: count }, (): Piece[] => []);
  const lengths = pieces.map(({ text }) => Math.max(1, spokenLength(text)));
  const total = sum(lengths);
  let [before, last] = [0, -1];
  pieces.forEach((piece, at) => {
    const byTime = Math.floor(((before + lengths[at] / 2) / total) * count);
    last = Math.min(last + 1, Math.max(byTime, count - (pieces.length - at)));
    shares[last].push(piece);
    before += lengths[at];
  });
  return shares;
}

/** "1. 轻。" is one. */
export const SENTENCES =
  /(?<=[。！？!?；;…][”」』"']?)(?![。！？!?；;…”」』"'])|(?<=\.)(?<!^\d{1,2}\.)(?=\s)/;
const CLAUSES = new RegExp(`${SENTENCES.source}|(?<=，)|(?<=,)(?!\\d)`);

/** Each share with its speakers. Those at the end are empty where there are too few `units`. */
export function splitDialogueEvenly(
  dialogue: string,
  count: number,
  read = (line: string): Pick<Turn, "lead" | "text">[] => [{ lead: "", text: line }],
  units = CLAUSES,
): string[] {
  const turns = linesOf(dialogue).flatMap((written) => read(written));
  const pieces = turns.flatMap(({ lead, text: said }, line) =>
    said.split(units).map((text): Piece => ({ line, lead, text })),
  );
  return shareOut(pieces, count).map((share) =>
    share
      .map(({ line, lead, text }, at) => {
        if (line === share[at - 1]?.line) return text;
        return (at > 0 ? "\n" : "") + lead + text.trimStart();
      })
      .join(""),
  );
}
