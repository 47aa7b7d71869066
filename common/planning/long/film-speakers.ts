import { findNames } from "../../names-in-text";
import { promptMarker, promptMarkers } from "../../prompts/prompt-tokens";
import { quotedSpeech, taggedSpeech } from "../../prompts/speech";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import { cutTo } from "../../values";
import { shortHash } from "../replicate/hashes";
import { ownerOf } from "./people";
import { shotChunks } from "./shot-reading";
import {
  DEFINITIONS,
  extractRoleTitleFromNode,
  type Speaker,
  subjectsIn,
  unbound,
  type VoiceRole,
} from "./voice-roles";

/*
 * Who speaks in a film that is made clip by clip. Each clip is written by itself, and calls its people as it likes. The film has
 * one list of who is `called` how: who speaks on, and whose a voice is, follows from that.
 */

/** For each name, another one of the same person, or itself; one that is missing was never asked about. */
export type CalledSpeakers = Record<string, string>;

/** Whoever a clip tells of, as it does. */
interface Told extends Speaker {
  /** The name with its picture, or all that is told of whoever has none. */
  key: string;
  label?: string;
  rawAlias: string;
  /** Only a reader of the sentence can tell who it is. */
  isUnclear?: true;
}
interface Telling extends Told {
  lines: string[];
}

/** By a name that nobody else has in the film. */
export type FilmSpeaker = VoiceRole & Telling;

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

export const voiceKey = (id: string) => `声音${promptMarker(id)}`;
export const voiceOwner = (called: CalledSpeakers = {}, id: string) => called[voiceKey(id)];
/** What a sign or a subtitle quotes. */
export const UNSAID = "";
/** How somebody is called of whom only sentences tell. */
export const nameKey = (root: string) => `称呼：${root}`;
/** As it was noted. */
export const rootIn = (called: CalledSpeakers, key: string): string =>
  called[key] === undefined || called[key] === key ? key : rootIn(called, called[key]);
/** A voice points at its person, never the other way round. Older lists may do that. */
export const withVoiceOf = (called: CalledSpeakers = {}, id: string, key: string): CalledSpeakers =>
  rootIn(called, key) === voiceKey(id) ? called : { ...called, [voiceKey(id)]: key };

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
): (Told & { voices: string[] })[] {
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
    return { subject, refNodeId: picture, name, label, rawAlias: words, key, voices: named.filter(isVoice) };
  });
}

const SHOT_HEAD = /^\s*(?:\[Shot\s*\d+\]\s*)?(?:At [\d:.]+,?\s*)?/i;
const QUOTE = /[“"「][^”"」\n]*[”"」]|<d>.*?<\/d>/i;
/** Of whoever stands directly before "speaks" nothing else in the sentence matters. */
const SENTENCE_END = new RegExp(
  `${QUOTE.source}|[。！？!?\\n]|\\.\\s|[,，;；:：—](?=\\s*<Subject\\s*\\d+>\\s*speaks)`,
);
const CLAUSE_END = new RegExp(
  `${SENTENCE_END.source}|[，,；;](?!\\s*speaks)|(?<=\\p{Script=Han})\\s(?!<)`,
  "u",
);
/** <Subject 2>, hoarse older voice, speaks in Chinese: how somebody sounds divides no sentence. */
const TONE =
  /(?<=<Subject\s*\d+>)\s*(?:[,，][^<。！？!?\n"“「]*[,，]|[（(][^<)）\n]*[)）][,，]?)\s*(?=speaks)/gi;

const trimmed = (text: string) => text.replace(SHOT_HEAD, "").replace(EDGES, "");

/** Those of the people whom a text names, by name or number. */
function namedIn(people: Told[], text: string): Told[] {
  const tags = people.map(({ subject }) => `<Subject ${subject}>`);
  const names = people.map(({ name }) => name);
  const found = findNames(text.replace(/<Subject\s+(\d+)>/gi, "<Subject $1>"), [...tags, ...names]);
  const told = found.map(({ name }) => people.find((_, at) => [tags[at], names[at]].includes(name))!);
  return told.filter(({ key }, at) => told.findIndex((one) => one.key === key) === at);
}

const begins = ({ subject, name }: Told, clause: string) =>
  [`<Subject ${subject}>`, name].some((called) => called && clause.startsWith(called));

/**
 * Who speaks in a clip, and what. Whoever alone is named in a line's sentence, and begins its last clause, says the line; of all
 * others a reader tells. `known` are those whom the film's clips define.
 */
function tellingsIn(
  prompt: string,
  defined: Told[],
  known: Told[],
  titleOf: FilmTalk["titleOf"] = String,
): Telling[] {
  const { detailed_description: described } = extractStructuredSections(prompt).sections;
  const scene = described ?? prompt.replace(DEFINITIONS, "");
  const people = [...defined, ...known.map((one) => ({ ...one, subject: undefined }))];
  // A reader knows nobody by a number, and sees no picture.
  const readable = (text: string) =>
    defined
      .reduce((all, one) => all.replaceAll(`<Subject ${one.subject}>`, one.label || one.rawAlias), text)
      .replace(/@<ref:([^>]+)>/g, (_, id) => `照片「${titleOf(id)}」`);
  const speechIn = taggedSpeech(scene).length > 0 ? taggedSpeech : quotedSpeech;
  const tellings: Telling[] = [];
  for (const chunk of shotChunks(scene)) {
    let speaker: Told | undefined;
    for (const { text, at } of speechIn(chunk)) {
      const [quote] = QUOTE.exec(chunk.slice(at)) ?? [text];
      // <d>[林夏] 外婆！</d> names its speaker.
      const before = chunk.slice(0, at) + (/^<d>\s*\[([^\]]+)/i.exec(quote)?.[1] ?? "");
      const since = before.split(QUOTE).at(-1) ?? "";
      const told = before.replace(TONE, " ").trimEnd();
      const clause = trimmed(told.split(CLAUSE_END).at(-1) ?? "");
      if (trimmed(since) || !speaker) {
        // The words behind a line may tell it, too.
        const [behind = ""] = /^[^“"「<。！？!?\n]*[。！？!?]/.exec(chunk.slice(at + quote.length)) ?? [];
        const words = trimmed(readable(since).slice(-160) + `「${cutTo(text, 40)}」` + readable(behind));
        const name = cutTo(nameIn(readable(clause)), 12);
        const named = namedIn(people, told.split(SENTENCE_END).at(-1) ?? "");
        const isTold = named.length === 1 && begins(named[0], clause);
        speaker = isTold ? named[0] : { key: words, name, rawAlias: words, isUnclear: true };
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
  const people = names.map((name) => ({ key: name, name, rawAlias: name }));
  const tellers = tellingsIn(prompt, [], people).map(({ name, lines }) => ({
    name: findNames(name, names).find(({ at }) => at === 0)?.name ?? "",
    lines,
  }));
  return tellers.every(({ name }) => name) ? tellers : [];
}

/** Those who speak in each clip, and whom it defines. */
interface ToldClip {
  speaking: Telling[];
  defined: (Told & { voices: string[] })[];
}

const labelOf = ({ name, label = name }: Told) => label;

/** For each name one of the same person's: as it was answered, and else as the film is written. */
function rootsIn(clips: ToldClip[], titleOf: FilmTalk["titleOf"], called: CalledSpeakers) {
  const roots = new Map<string, string>();
  const rootOf = (key: string): string => {
    const next = called[key];
    if (next === undefined) return roots.get(onCard(key)) ?? key;
    return next === key ? key : rootOf(next);
  };
  for (const key of Object.keys(called)) roots.set(onCard(key), rootOf(key));

  const clear = clips.flatMap(({ speaking }) => speaking.flatMap((one) => (one.isUnclear ? [] : one.key)));
  const [lead, ...more] = new Set(clear);
  // Where nobody is defined, and one speaks in each clip, it is one who speaks in the film.
  const isOne = clips.every(({ speaking, defined }) => defined.length === 0 && speaking.length < 2);
  /** Nobody was asked: the same name means the same person, unless another picture bears it. */
  const asWritten = (one: Telling) =>
    isOne
      ? ""
      : `${labelOf(one)}@${one.refNodeId ? extractRoleTitleFromNode({ title: titleOf(one.refNodeId) }) : ""}`;
  const first = new Map<string, string>();
  for (const { speaking, defined } of clips)
    for (const one of speaking) {
      // A clip that defines nobody tells of the one who speaks in the others.
      const isLead = one.isUnclear && defined.length === 0 && more.length === 0;
      const root = isLead && lead ? rootOf(lead) : first.get(asWritten(one));
      const isBeside = speaking.some((other) => other !== one && rootOf(other.key) === root);
      if (!roots.has(onCard(one.key))) roots.set(onCard(one.key), isBeside || !root ? one.key : root);
      if (!first.has(asWritten(one))) first.set(asWritten(one), rootOf(one.key));
    }
  return rootOf;
}

/** Everybody who speaks in the film, clip by clip, and whose its voices are. */
export function speakersOf({ clips, voices, titleOf, srcOf, called = {} }: FilmTalk) {
  const prompts = clips.map(({ prompt }) => unbound(prompt));
  const defined = prompts.map((prompt) => definedIn(prompt, { voices, titleOf, srcOf }));
  const known = defined.flat();
  const told = prompts.map((prompt, at) => ({
    defined: defined[at],
    speaking: tellingsIn(prompt, defined[at], known, titleOf).filter(({ key }) => called[key] !== UNSAID),
  }));
  const rootOf = rootsIn(told, titleOf, called);

  /** Whoever speaks in a sentence that only a reader understands is one of those who are defined, as a rule. */
  const definedAs = ({ isUnclear, key }: Telling, people: Told[]) =>
    isUnclear && people.find((one) => rootOf(one.key) === rootOf(key));
  const all = told.flatMap(({ speaking }) => speaking);
  const names = new Map<string, string>();
  for (const telling of all) {
    const root = rootOf(telling.key);
    if (names.has(root)) continue;
    const one = definedAs(telling, known) ?? telling;
    const name = (one.isUnclear && called[nameKey(root)]) || labelOf(one) || `角色${names.size + 1}`;
    const shown = one.refNodeId && titleOf(one.refNodeId);
    const numbered = `${name}（${names.size + 1}）`;
    const free = [name, shown ? `${name}（${shown}）` : numbered].find(
      (called) => ![...names.values()].includes(called),
    );
    names.set(root, free ?? numbered);
  }
  const personOf = (key: string) => names.get(rootOf(key));
  const people = [...new Set(names.values())];

  function ownerNow({ id, label }: FilmTalk["voices"][number]): string | undefined {
    const noted = voiceOwner(called, id);
    const isCalled = ({ name, refNodeId = "" }: Told) =>
      name === label || ownerOf(label, [extractRoleTitleFromNode({ title: titleOf(refNodeId) })]);
    const cutFor = noted === voiceKey(id) ? undefined : noted;
    const key = cutFor ?? known.find((one) => one.voices.includes(id))?.key;
    const owner = key ?? [...all, ...known].find(isCalled)?.key;
    return owner ? (personOf(owner) ?? rootOf(owner)) : ownerOf(label, people);
  }
  const owners = new Map(voices.map((voice) => [voice.id, ownerNow(voice)]));

  const speakersIn = ({ speaking, defined: own }: ToldClip) => {
    const speakers: FilmSpeaker[] = [];
    for (const one of speaking) {
      const name = personOf(one.key) ?? one.name;
      const again = speakers.find((other) => other.name === name);
      if (again) again.lines.push(...one.lines);
      else {
        const lines = [...one.lines];
        speakers.push({ ...one, ...definedAs(one, own), lines, lineHint: cutTo(lines[0], 60), name });
      }
    }
    return speakers;
  };
  return {
    people,
    told,
    clips: new Map(clips.map(({ id }, at) => [id, speakersIn(told[at])])),
    /** Whose each is; nothing while nobody knows. */
    voices: owners,
    /** Music and sounds: these are nobody's. */
    isNobodys: (id: string) => voiceOwner(called, id) === voiceKey(id) && !owners.get(id),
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
