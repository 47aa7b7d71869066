import { outermostObject } from "../../lenient-json";
import { findNames } from "../../names-in-text";
import { promptMarker, promptMarkers } from "../../prompts/prompt-tokens";
import { quotedSpeech, taggedSpeech } from "../../prompts/speech";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import { cutTo, isRecord } from "../../values";
import { shortHash } from "../replicate/hashes";
import { ownerOf } from "./people";
import { shotChunks } from "./shot-reading";
import { DEFINITIONS, extractRoleTitleFromNode, subjectsIn, unbound } from "./voice-roles";

/*
 * Who speaks in a film that is made clip by clip. Each clip is written by itself, and calls its people as it likes. The film has
 * one list of who is `called` how: who speaks on, and whose a voice is, follows from that.
 */

/** For each name, another one of the same person, or itself; one that is missing was never asked about. */
export type CalledSpeakers = Record<string, string>;

interface Telling {
  /** The name with its picture, or all that is told of whoever has none. */
  key: string;
  name: string;
  label?: string;
  told: string;
  picture?: string;
  /** Its number in the clip, where it is defined there. */
  subject?: string;
  /** Only a reader of the sentence can tell who it is. */
  isUnclear?: true;
  lines: string[];
}
type Defined = Omit<Telling, "lines"> & { lines?: string[] };

export interface FilmSpeaker extends Telling {
  /** By a name that nobody else has in the film. */
  person: string;
}

export interface FilmTalk {
  clips: { id: string; prompt: string }[];
  /** `of`: whose it was when it was made. */
  voices: { id: string; label: string; of?: string; heard: string }[];
  titleOf: (picture: string) => string;
  /** Whoever is drawn anew on their card may be somebody else. */
  srcOf?: (picture: string) => string;
  called?: CalledSpeakers;
}

/** The same name on a picture that was drawn anew. */
const onCard = (key: string) => key.replace(/(?<=>)\w+$/, "");

const voiceKey = (id: string) => `声音${promptMarker(id)}`;
const voiceOwner = (called: CalledSpeakers = {}, id: string) => called[voiceKey(id)];
/** What a sign or a subtitle quotes. */
const UNSAID = "";
/** How somebody is called of whom only sentences tell. */
const nameKey = (root: string) => `称呼：${root}`;
export const withVoiceOf = (called: CalledSpeakers = {}, id: string, key: string): CalledSpeakers => ({
  ...called,
  [voiceKey(id)]: key,
});

/** What divides the words of a sentence, where it stands around them. */
const EDGES = /^[\s,，、:：;；.-]+|[\s,，、:：;；.。]+$/g;

/** 新娘，甜美的女声 of "@图1 里的新娘，甜美的女声"; 中间的小林 stays whole. */
const withoutPictures = (told: string) =>
  told
    .replace(/\s*(?:来自|from)?\s*@<ref:[^>]+>\s*(?:里面?|中(?!间)|上(?!面))?的?\s*/gi, " ")
    .replace(/\s*([,，])[\s,，]*/g, "$1")
    .replace(EDGES, "");
const nameIn = (told: string) => told.split(/[，,（(；;。：:]/)[0].trim();

type Talk = Pick<FilmTalk, "voices" | "srcOf" | "titleOf">;

function definedIn(
  prompt: string,
  { voices, titleOf, srcOf = () => "" }: Talk,
): (Defined & { voices: string[] })[] {
  const isVoice = (id: string) => voices.some((voice) => voice.id === id);
  return subjectsIn(prompt).map(({ subject, told }) => {
    const named = promptMarkers(told).map(({ refId }) => refId);
    const picture = named.find((id) => !isVoice(id));
    const words = withoutPictures(told);
    const name = /^(?:character|角色|人物)?$/i.test(nameIn(words)) ? "" : nameIn(words);
    const src = picture && srcOf(picture);
    const key = picture ? name + promptMarker(picture) + (src && shortHash(src)) : words;
    // Without a name of their own they are called after their picture.
    const label = name || extractRoleTitleFromNode({ title: picture && titleOf(picture) });
    return { subject, picture, name, label, told: words, key, voices: named.filter(isVoice) };
  });
}

const SHOT_HEAD = /^\s*(?:\[Shot\s*\d+\]\s*)?(?:At [\d:.]+,\s*)?/i;
const QUOTE = /[“"「][^”"」\n]*[”"」]|<d>.*?<\/d>/i;
const SENTENCE_END = new RegExp(`${QUOTE.source}|[。！？!?\\n]|\\.\\s`);
const CLAUSE_END = new RegExp(`${SENTENCE_END.source}|[，,；;]|(?<=\\p{Script=Han})\\s(?!<)`, "u");

const trimmed = (text: string) => text.replace(SHOT_HEAD, "").replace(EDGES, "");

/** Those of the people whom a text names, by name or number. */
function namedIn(people: Defined[], text: string): Defined[] {
  const tags = people.map(({ subject }) => `<Subject ${subject}>`);
  const names = people.map(({ name }) => name);
  const found = findNames(text.replace(/<Subject\s+(\d+)>/gi, "<Subject $1>"), [...tags, ...names]);
  const told = found.map(({ name }) => people.find((_, at) => [tags[at], names[at]].includes(name))!);
  return told.filter(({ key }, at) => told.findIndex((one) => one.key === key) === at);
}

const begins = ({ subject, name }: Defined, clause: string) =>
  [`<Subject ${subject}>`, name].some((called) => called && clause.startsWith(called));

/**
 * Who speaks in a clip, and what. Whoever alone is named in a line's sentence, and begins its last clause, says the line; of all
 * others a reader tells. `known` are those whom the film's clips define.
 */
function tellingsIn(
  prompt: string,
  defined: Defined[],
  known: Defined[],
  titleOf: FilmTalk["titleOf"] = String,
): Telling[] {
  const { detailed_description: described } = extractStructuredSections(prompt).sections;
  const scene = described ?? prompt.replace(DEFINITIONS, "");
  const people = [...defined, ...known.map((one) => ({ ...one, subject: undefined }))];
  // A reader knows nobody by a number, and sees no picture.
  const readable = (text: string) =>
    defined
      .reduce((all, one) => all.replaceAll(`<Subject ${one.subject}>`, one.label || one.told), text)
      .replace(/@<ref:([^>]+)>/g, (_, id) => `照片「${titleOf(id)}」`);
  const speechIn = taggedSpeech(scene).length > 0 ? taggedSpeech : quotedSpeech;
  const tellings: Telling[] = [];
  for (const chunk of shotChunks(scene)) {
    let speaker: Defined | undefined;
    for (const { text, at } of speechIn(chunk)) {
      const [quote] = QUOTE.exec(chunk.slice(at)) ?? [text];
      // <d>[林夏] 外婆！</d> names its speaker.
      const before = chunk.slice(0, at) + (/^<d>\s*\[([^\]]+)/i.exec(quote)?.[1] ?? "");
      const since = before.split(QUOTE).at(-1) ?? "";
      const clause = trimmed(before.trimEnd().split(CLAUSE_END).at(-1) ?? "");
      if (trimmed(since) || !speaker) {
        // The words behind a line may tell it, too.
        const [behind = ""] = /^[^“"「<。！？!?\n]*[。！？!?]/.exec(chunk.slice(at + quote.length)) ?? [];
        const told = trimmed(readable(since).slice(-160) + `「${cutTo(text, 40)}」` + readable(behind));
        const name = cutTo(nameIn(readable(clause)), 12);
        const named = namedIn(people, before.trimEnd().split(SENTENCE_END).at(-1) ?? "");
        const isTold = named.length === 1 && begins(named[0], clause);
        speaker = isTold ? named[0] : { key: told, name, told, isUnclear: true };
      }
      const again = tellings.find(({ key }) => key === speaker?.key);
      if (again) again.lines.push(text);
      else tellings.push({ ...speaker, lines: [text] });
    }
  }
  return tellings;
}

/** In a text that defines nobody: 苏禾对顾北说 is 苏禾. Nothing where it does not tell of each line who says it. */
export function tellersIn(prompt: string, names: string[]): Pick<Telling, "name" | "lines">[] {
  const people = names.map((name) => ({ key: name, name, told: name }));
  const tellers = tellingsIn(prompt, [], people).map(({ name, lines }) => ({
    name: findNames(name, names).find(({ at }) => at === 0)?.name ?? "",
    lines,
  }));
  return tellers.every(({ name }) => name) ? tellers : [];
}

/** Everybody who speaks in the film, clip by clip, and whose its voices are. */
export function speakersOf({ clips, voices, titleOf, srcOf, called = {} }: FilmTalk) {
  const prompts = clips.map(({ prompt }) => unbound(prompt));
  const defined = prompts.map((prompt) => definedIn(prompt, { voices, titleOf, srcOf }));
  const known = defined.flat();
  const told = prompts.map((prompt, at) =>
    tellingsIn(prompt, defined[at], known, titleOf).filter(({ key }) => called[key] !== UNSAID),
  );
  const [lead, ...more] = new Set(told.flat().flatMap(({ key, isUnclear }) => (isUnclear ? [] : key)));
  // Where nobody is defined, and one speaks in each clip, it is one who speaks in the film.
  const isOne = known.length === 0 && told.every(({ length }) => length < 2);
  const labelOf = ({ name, label = name }: Defined) => label;
  /** Nobody was asked: the same name means the same person, unless another picture bears it. */
  const asWritten = (one: Telling) =>
    isOne
      ? ""
      : [labelOf(one), one.picture ? extractRoleTitleFromNode({ title: titleOf(one.picture) }) : ""].join(
          "@",
        );

  const roots = new Map<string, string>();
  const rootOf = (key: string): string => {
    const next = called[key];
    if (next === undefined) return roots.get(onCard(key)) ?? key;
    return next === key ? key : rootOf(next);
  };
  for (const key of Object.keys(called)) roots.set(onCard(key), rootOf(key));
  const all = told.flat();
  const first = new Map<string, string>();
  for (const [at, clip] of told.entries())
    for (const one of clip) {
      // A clip that defines nobody tells of the one who speaks in the others.
      const isLead = one.isUnclear && defined[at].length === 0 && more.length === 0;
      const root = isLead && lead ? rootOf(lead) : first.get(asWritten(one));
      const isBeside = clip.some((other) => other !== one && rootOf(other.key) === root);
      if (!roots.has(onCard(one.key))) roots.set(onCard(one.key), isBeside || !root ? one.key : root);
      if (!first.has(asWritten(one))) first.set(asWritten(one), rootOf(one.key));
    }

  /** Whoever speaks in a sentence that only a reader understands is one of those who are defined, as a rule. */
  const definedAs = ({ isUnclear, key }: Telling, people: Defined[]) =>
    isUnclear && people.find((one) => rootOf(one.key) === rootOf(key));
  const names = new Map<string, string>();
  for (const telling of all) {
    const root = rootOf(telling.key);
    if (names.has(root)) continue;
    const one = definedAs(telling, known) ?? telling;
    const name = (one.isUnclear && called[nameKey(root)]) || labelOf(one) || `角色${names.size + 1}`;
    const isTaken = [...names.values()].includes(name);
    const shown = one.picture && titleOf(one.picture);
    names.set(root, isTaken ? `${name}（${shown || names.size + 1}）` : name);
  }
  const personOf = (key: string) => names.get(rootOf(key));
  const people = [...new Set(names.values())];
  /** Whose a voice is; nothing while nobody knows. */
  const ownerNow = ({ id, label }: FilmTalk["voices"][number]) => {
    const noted = voiceOwner(called, id);
    const isCalled = ({ name, picture }: Defined) =>
      name === label || ownerOf(label, [extractRoleTitleFromNode({ title: titleOf(picture ?? "") })]);
    const key =
      noted === voiceKey(id) ? undefined : (noted ?? known.find((one) => one.voices.includes(id))?.key);
    const owner = key ?? [...all, ...known].find(isCalled)?.key;
    return owner ? (personOf(owner) ?? rootOf(owner)) : ownerOf(label, people);
  };
  const owned = voices.map((voice) => [voice.id, ownerNow(voice)] as const);
  const speakersIn = (at: number) => {
    const speakers: FilmSpeaker[] = [];
    for (const one of told[at]) {
      const person = personOf(one.key) ?? one.name;
      const again = speakers.find((other) => other.person === person);
      if (again) again.lines.push(...one.lines);
      else speakers.push({ ...one, ...definedAs(one, defined[at]), lines: [...one.lines], person });
    }
    return speakers;
  };
  return {
    people,
    told,
    clips: new Map(clips.map(({ id }, at) => [id, speakersIn(at)])),
    voices: new Map(owned),
    /** Music and sounds. */
    isNobodys: (id: string) =>
      voiceOwner(called, id) === voiceKey(id) && owned.every(([voice, owner]) => voice !== id || !owner),
    /** Also those who are only seen in a clip, by their numbers there. */
    defined: new Map(
      clips.map(({ id }, at) => [
        id,
        defined[at].map((one) => ({ ...one, name: personOf(one.key) ?? labelOf(one) })),
      ]),
    ),
    rootOf,
  };
}

export const WHO_SPEAKS = "只判断一部片子里哪些称呼是同一个人，不改写它们，只输出一个 JSON 对象。";

const FORM = `输出 {"same":{"4":1},"names":{"3":"新娘"},"written":[]}。same 的意思是 4 号和 1 号是同一个人：只是换了称呼、衣服、神态或语气，或者那个声音是他的。称呼可能只剩名字、身份或外貌，也可能在一句话里，例如「女儿对爸爸说」是女儿。
同一段里的几句话可以是一个人说的，同时在场的两个人不是同一个人，把别人换掉的人和被换掉的人也不是。几个人一起说的，算第一个人的。片子里只有一个人说话，录好的人声就是他的；配乐、音效不是谁的。没有就写 {"same":{}}
names 给每个说话人一个短称呼，每人写一次；written 列出没有人说的：招牌、屏幕、字幕上的字和声响。`;

interface Row {
  key: string;
  text: string;
  /** The clips in which they speak. */
  in: number[];
  isOpen: boolean;
}

/** What only a reader can tell of the film's names, and how their answer is noted; nothing where facts tell all. */
export function whoSpeaksIn(talk: FilmTalk) {
  const { clips, voices, titleOf, called = {} } = talk;
  const film = speakersOf(talk);
  const { told } = film;
  const rows: Row[] = [];
  const notedAs = (key: string): string =>
    called[key] === undefined || called[key] === key ? key : notedAs(called[key]);
  for (const [at, clip] of told.entries()) {
    // Whoever says a line in a sentence that only a reader understands may be told of nowhere else.
    const isUnclear = clip.some((one) => one.isUnclear);
    const others = isUnclear ? (film.defined.get(clips[at].id) ?? []) : [];
    const silent = others.filter((one) => clip.every(({ key }) => key !== one.key));
    for (const { key, told: words, picture, subject, isUnclear, lines = [] } of [...clip, ...silent]) {
      const isOpen = called[key] === undefined;
      const known = rows.find((row) =>
        isOpen ? row.key === key : film.rootOf(row.key) === film.rootOf(key),
      );
      // Whoever is only told of in a sentence may be one of those who are defined there.
      const places = subject ? [at] : [];
      if (known) known.in.push(...places);
      if (known) continue;
      const shown = extractRoleTitleFromNode({ title: picture && titleOf(picture) });
      const title = shown && !words.includes(shown) ? `（照片「${shown}」）` : "";
      const says = lines[0] ? `：「${cutTo(lines[0], 40)}」` : "";
      const text = isUnclear ? words : `${cutTo(words, 80)}${title}${says}`;
      rows.push({ key, text: `第 ${at + 1} 段的${text}`, in: places, isOpen });
    }
  }
  for (const { id, label, of, heard } of voices) {
    const owner = voiceOwner(called, id);
    const isKnown = owner !== undefined && rows.some(({ key }) => notedAs(key) === notedAs(owner));
    if (isKnown || (owner === undefined && told.flat().some(({ name }) => name === label))) continue;
    const text = `声音「${label}」${of ? `（${cutTo(of, 80)}）` : ""}：念的是「${cutTo(heard, 40)}」`;
    rows.push({ key: owner ?? voiceKey(id), text, in: [], isOpen: owner === undefined });
  }
  const areTwo = (one: Row, other: Row) => one.in.some((at) => other.in.includes(at));
  const isUnsure = (one: Row) => one.isOpen && rows.some((other) => other !== one && !areTwo(one, other));
  if (!rows.some(isUnsure)) return undefined;
  const listed = rows.map(({ text }, at) => `${at + 1}. ${text}`).join("\n");
  return {
    message: `一部片子里说话的人，和录好的声音：\n${listed}\n\n${FORM}`,
    read(answer: string): CalledSpeakers | undefined {
      const { same, names, written } = outermostObject(answer) ?? {};
      if (!isRecord(same)) return undefined;
      const now: CalledSpeakers = { ...called };
      const rootNow = (key: string): string =>
        now[key] === undefined || now[key] === key ? key : rootNow(now[key]);
      const isIn = (root: string) => rows.filter(({ key }) => rootNow(key) === root).flatMap((row) => row.in);
      for (const { key, isOpen } of rows) if (isOpen) now[key] = key;
      for (const pair of Object.entries(same)) {
        // A voice is somebody's, and nobody a voice's.
        const [two, one] = pair
          .map(Number)
          .toSorted((a, b) => a - b)
          .map((number) => rows[number - 1]);
        if (!one || !two) continue;
        const [a, b] = [rootNow(one.key), rootNow(two.key)];
        // Two who speak in one clip are two, whatever anybody answers.
        if (a === b || isIn(a).some((at) => isIn(b).includes(at))) continue;
        if (called[a] === undefined) now[a] = b;
        else if (called[b] === undefined) now[b] = a;
      }
      for (const number of Array.isArray(written) ? written : []) {
        const row = rows[Number(number) - 1];
        if (row?.isOpen && told.flat().some(({ key }) => key === row.key)) now[row.key] = UNSAID;
      }
      for (const [number, name] of Object.entries(isRecord(names) ? names : {})) {
        const key = rows[Number(number) - 1]?.key;
        if (key !== undefined && name) now[nameKey(rootNow(key))] ??= cutTo(`${name}`, 12);
      }
      return now;
    },
  };
}
