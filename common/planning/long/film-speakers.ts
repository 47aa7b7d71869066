import { objectWithList } from "../../lenient-json";
import { findNames } from "../../names-in-text";
import { promptMarker, promptMarkers } from "../../prompts/prompt-tokens";
import { quotedSpeech, taggedSpeech } from "../../prompts/speech";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import { cutTo, isRecord } from "../../values";
import { ownerOf } from "./people";
import { shotChunks } from "./shot-reading";
import { extractRoleTitleFromNode, subjectsIn, unbound } from "./voice-roles";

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
  told: string;
  picture?: string;
  /** Its number in the clip, where it is defined there. */
  subject?: string;
  lines: string[];
}
type Defined = Omit<Telling, "lines">;

export interface FilmSpeaker extends Telling {
  /** By a name that nobody else has in the film. */
  person: string;
}

export interface FilmTalk {
  clips: { id: string; prompt: string }[];
  voices: { id: string; label: string; heard: string }[];
  titleOf: (picture: string) => string;
  called?: CalledSpeakers;
}

const voiceKey = (id: string) => `声音${promptMarker(id)}`;
export const voiceOwner = (called: CalledSpeakers = {}, id: string) => called[voiceKey(id)];
export const withVoiceOf = (called: CalledSpeakers = {}, id: string, key: string): CalledSpeakers => ({
  ...called,
  [voiceKey(id)]: key,
});

/** 新娘，甜美的女声 of "@图1 里的新娘，甜美的女声"; 中间的小林 stays whole. */
const withoutPicture = (told: string) =>
  told
    .replace(/\s*(?:来自|from)?\s*@<ref:[^>]+>\s*(?:里面?|中(?!间)|上(?!面))?的?\s*/gi, " ")
    .replace(/^[\s,，、:：;；.-]+|[\s,，、:：;；.。]+$/g, "")
    .replace(/\s+([,，])/g, "$1");
const nameIn = (told: string) => told.split(/[，,（(；;。：:]/)[0].trim();

function definedIn(prompt: string, voices: string[]): (Defined & { voices: string[] })[] {
  return subjectsIn(prompt).map(({ subject, told }) => {
    const named = promptMarkers(told).map(({ refId }) => refId);
    const picture = named.find((id) => !voices.includes(id));
    const words = withoutPicture(told);
    const name = /^(?:character|角色|人物)?$/i.test(nameIn(words)) ? "" : nameIn(words);
    const key = picture ? name + promptMarker(picture) : words;
    return { subject, picture, name, told: words, key, voices: named.filter((id) => voices.includes(id)) };
  });
}

/** The clause in which a line is led up to, and all that stands before it. */
const clausesBefore = (text: string) =>
  text
    .split(/[“"「][^”"」\n]*[”"」]|<d>.*?<\/d>|[，,。！？!?；;\n]|\.\s/)
    .filter((clause) => clause.trim())
    .toReversed();

/** Who speaks in a clip, and what. `known` are those whom the film's clips define, and `only` its one speaker, if any. */
function tellingsIn(prompt: string, defined: Defined[], known: Defined[], only?: Defined): Telling[] {
  const { detailed_description: described } = extractStructuredSections(prompt).sections;
  const scene = described ?? prompt.replace(/^\s*<Subject\s*\d+>\s*[:：].*$/gim, "");
  const tellings: Telling[] = [];
  for (const chunk of shotChunks(scene)) {
    const quotes = [...taggedSpeech(chunk), ...quotedSpeech(chunk)].sort((a, b) => a.at - b.at);
    for (const { text, at } of quotes) {
      const clauses = clausesBefore(chunk.slice(0, at));
      const tellerIn = (people: Defined[], clause: string) => {
        const tags = people.map(({ subject }) => `<Subject ${subject}>`);
        const names = people.map(({ name }) => name);
        const [found] = findNames(clause.replace(/<Subject\s+(\d+)>/gi, "<Subject $1>"), [...tags, ...names]);
        return found && people.find((_, place) => [tags[place], names[place]].includes(found.name));
      };
      const own = clauses.map((clause) => tellerIn(defined, clause)).find(Boolean);
      const words = (clauses[0] ?? "").replace(/^\[Shot\s*\d+\]\s*|[\s:：]+$/gi, "").trim();
      const other = tellerIn(known, words) ?? (defined.length === 0 ? only : undefined);
      const { key, name, told, picture } = own ?? other ?? { key: words, name: words, told: words };
      const before = tellings.find((one) => one.key === key);
      if (before) before.lines.push(text);
      else tellings.push({ key, name, told, picture, subject: own?.subject, lines: [text] });
    }
  }
  return tellings;
}

/** In a text that defines nobody: 苏禾对顾北说 is 苏禾. Nothing where somebody else speaks there, too. */
export function tellersIn(prompt: string, names: string[]): Pick<Telling, "name" | "lines">[] {
  const known = names.map((name) => ({ key: name, name, told: name }));
  const tellings = tellingsIn(prompt, [], known);
  return tellings.every(({ name }) => names.includes(name)) ? tellings : [];
}

/** Everybody who speaks in the film, clip by clip, and whose its voices are. */
export function speakersOf({ clips, voices, titleOf, called = {} }: FilmTalk) {
  const prompts = clips.map(({ prompt }) => unbound(prompt));
  const defined = prompts.map((prompt) =>
    definedIn(
      prompt,
      voices.map(({ id }) => id),
    ),
  );
  const known = defined.flat();
  const speaking = prompts.flatMap((prompt, at) => tellingsIn(prompt, defined[at], []));
  const [only, ...more] = known.filter((one, at) => {
    const isFirst = known.findIndex(({ key }) => key === one.key) === at;
    return isFirst && speaking.some(({ key }) => key === one.key);
  });
  const told = prompts.map((prompt, at) =>
    tellingsIn(prompt, defined[at], known, more.length === 0 ? only : undefined),
  );
  const labelOf = ({ name, picture }: Defined) =>
    name || extractRoleTitleFromNode({ title: titleOf(picture ?? "") });
  /** Nobody was asked: the same name means the same person, unless another picture bears it. */
  const asWritten = (one: Telling) =>
    [labelOf(one), one.picture ? extractRoleTitleFromNode({ title: titleOf(one.picture) }) : ""].join("@");

  const roots = new Map<string, string>();
  const rootOf = (key: string): string => {
    const next = called[key];
    return next === undefined || next === key ? (roots.get(key) ?? key) : rootOf(next);
  };
  const all = told.flat();
  const first = new Map<string, string>();
  for (const clip of told)
    for (const one of clip) {
      if (called[one.key] !== undefined || roots.has(one.key)) continue;
      const root = first.get(asWritten(one));
      const isBeside = clip.some(
        (other) => other !== one && root !== undefined && rootOf(other.key) === root,
      );
      roots.set(one.key, isBeside || root === undefined ? one.key : root);
      if (root === undefined) first.set(asWritten(one), rootOf(one.key));
    }

  const names = new Map<string, string>();
  for (const one of all) {
    const root = rootOf(one.key);
    if (names.has(root)) continue;
    const name = labelOf(one) || `角色${names.size + 1}`;
    const isTaken = [...names.values()].includes(name);
    const shown = one.picture && titleOf(one.picture);
    names.set(root, isTaken ? `${name}（${shown || names.size + 1}）` : name);
  }
  const personOf = (key: string) => names.get(rootOf(key));
  const people = [...new Set(names.values())];
  const owned = voices.map(({ id, label }) => {
    const owner = voiceOwner(called, id) ?? known.find((one) => one.voices.includes(id))?.key;
    return [id, owner === undefined ? ownerOf(label, people) : (personOf(owner) ?? rootOf(owner))] as const;
  });
  return {
    people,
    clips: new Map(
      clips.map(({ id }, at) => [
        id,
        told[at].map((one): FilmSpeaker => ({ ...one, person: personOf(one.key) ?? one.name })),
      ]),
    ),
    voices: new Map(owned),
    /** Also those who are only seen in a clip, by their numbers there. */
    defined: new Map(
      clips.map(({ id }, at) => [
        id,
        defined[at].map((one) => ({
          name: personOf(one.key) ?? labelOf(one),
          subject: one.subject,
          key: one.key,
        })),
      ]),
    ),
    rootOf,
  };
}

export const WHO_SPEAKS = "只判断一部片子里哪些称呼是同一个人，不改写它们，只输出一个 JSON 对象。";

const FORM = `输出 {"same":{"4":1}}，意思是 4 号和 1 号是同一个人：只是换了称呼、衣服、神态或语气，或者那个声音是他的。称呼可能只剩名字、身份或外貌，也可能在一句话里，例如「女儿对爸爸说」是女儿。
同一段里的几个人不是同一个人，把别人换掉的人和被换掉的人也不是。片子里只有一个人说话，录好的人声就是他的；配乐、音效不是谁的。没有就写 {"same":{}}`;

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
  const told = clips.map(({ id }) => film.clips.get(id) ?? []);
  const rows: Row[] = [];
  for (const [at, clip] of told.entries())
    for (const { key, told: words, picture, lines } of clip) {
      const isOpen = called[key] === undefined;
      const known = rows.find((row) =>
        isOpen ? row.key === key : film.rootOf(row.key) === film.rootOf(key),
      );
      if (known) known.in.push(at);
      if (known) continue;
      const shown = extractRoleTitleFromNode({ title: picture && titleOf(picture) });
      const title = shown && !words.includes(shown) ? `（照片「${shown}」）` : "";
      const text = `第 ${at + 1} 段的${cutTo(words, 80)}${title}：「${cutTo(lines[0], 40)}」`;
      rows.push({ key, text, in: [at], isOpen });
    }
  for (const { id, label, heard } of voices) {
    const owner = voiceOwner(called, id);
    const isKnown = owner !== undefined && rows.some(({ key }) => film.rootOf(key) === film.rootOf(owner));
    if (isKnown || (owner === undefined && film.people.includes(label))) continue;
    const text = `声音「${label}」：念的是「${cutTo(heard, 40)}」`;
    rows.push({ key: owner ?? voiceKey(id), text, in: [], isOpen: owner === undefined });
  }
  const areTwo = (one: Row, other: Row) => one.in.some((at) => other.in.includes(at));
  const isUnsure = (one: Row) => one.isOpen && rows.some((other) => other !== one && !areTwo(one, other));
  if (!rows.some(isUnsure)) return undefined;
  const listed = rows.map(({ text }, at) => `${at + 1}. ${text}`).join("\n");
  return {
    message: `一部片子里说话的人，和录好的声音：\n${listed}\n\n${FORM}`,
    read(answer: string): CalledSpeakers | undefined {
      const same = objectWithList(answer, "same")?.same;
      if (!isRecord(same)) return undefined;
      const now: CalledSpeakers = { ...called };
      const rootNow = (key: string): string =>
        now[key] === undefined || now[key] === key ? key : rootNow(now[key]);
      const isIn = (root: string) => rows.filter(({ key }) => rootNow(key) === root).flatMap((row) => row.in);
      for (const { key, isOpen } of rows) if (isOpen) now[key] = key;
      for (const [number, other] of Object.entries(same)) {
        const [one, two] = [rows[Number(number) - 1], rows[Number(other) - 1]];
        if (!one || !two) continue;
        const [a, b] = [rootNow(one.key), rootNow(two.key)];
        // Two who speak in one clip are two, whatever anybody answers.
        if (a === b || isIn(a).some((at) => isIn(b).includes(at))) continue;
        if (one.isOpen) now[a] = b;
        else if (two.isOpen) now[b] = a;
      }
      return now;
    },
  };
}
