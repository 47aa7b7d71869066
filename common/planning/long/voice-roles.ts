import { findNames } from "../../names-in-text";
import { lastTagNumber } from "../../prompts/prompt-format";
import { promptMarker, promptMarkers } from "../../prompts/prompt-tokens";
import { quotedSpeech, taggedSpeech } from "../../prompts/speech";
import { extractStructuredSections, hasField } from "../../prompts/structured-prompt";
import { cleanSubjectRoleDesc } from "../../prompts/subject-map";
import { withoutProfessions } from "../../prompts/subject-words";
import { listedTurns } from "../../prompts/turns";
import { cutTo } from "../../values";
import { shortHash } from "../replicate/hashes";
import { linesOf, shotChunks } from "./shot-reading";
import { speakerLine, withEntries } from "./voice-lock";

/* Who speaks in a structured prompt, and how a voice that was cut from a finished shot is written into one. */

export interface Speaker {
  name: string;
  /** As the prompt calls them, and their picture. */
  rawAlias?: string;
  refNodeId?: string;
  /** By which a film that is made clip by clip knows them, and their number in the clip. */
  key?: string;
  subject?: string;
}

export interface VoiceRole extends Speaker {
  /** Something that they say, by which their stretch of the sound is found. */
  lineHint: string;
}

export interface LockedVoice extends Speaker {
  audioId: string;
}

interface Titled {
  id: string;
  title?: string;
  name?: string;
}

export const MOST_VOICES = 3;
export const isNumberedRole = (name: string) => /^角色\d+$/.test(name);

const A_THING =
  /^(?:Empty|Scene|Environment|Backdrop|Keyframe|Product|Featured product|场景|空镜|产品|商品|白底图|关键帧|切镜|道具)|product (?:identity )?reference/i;
const NO_PERSON = /empty\b.*\b(?:environment|plate|room)|Keyframe reference|Featured product/i;
const GENERIC =
  /^(?:|.{25,}|tall|about\s*\d+|protagonist|antagonist|(?:supporting )?character|(?:wo)?man|(?:fe)?male)$/i;

/** "@图2_角色_女主白底" is 女主, 角色_1_主角姚金凤 and 角色_3A_姚金凤 are 姚金凤; a file's name is nobody's. */
export const extractRoleTitleFromNode = (node: Omit<Titled, "id"> | undefined): string =>
  (node?.title || node?.name || "")
    .trim()
    .replace(/^[^\p{Script=Han}]*\.[a-z]\w{2,3}$|\.[a-z]\w{2,3}$/iu, "")
    .replace(/^@?图\s*\d+[_\s·:-]*/, "")
    .replace(/^(?:角色|人物)[_\s·:-]*(?:\d+(?:[A-Z](?=[_\s·:-]))?[_\s·:-]*)?/, "")
    .replace(/(?:白底|定妆|全身)$/, "")
    .replace(/^主角[_\s·:-]*(?=[^_\s·:-])/, "")
    .trim();

const VOICE_NOTE = "; locked voice reference: ";
const ONLY_TIMBRE = "：reference - 仅参考音色、共鸣与语速质感，严禁复制或复读参考音频原句。";

interface Defined {
  /** Its number. */
  subject: string;
  speaker: Speaker;
}

/** In a text without fields. */
export const DEFINITIONS = /^\s*<Subject\s*\d+>\s*[:：].*$/gim;
/** Those whom a prompt defines, in fields or in plain words, as it tells of them; things are no people. */
export const subjectsIn = (prompt: string) =>
  linesOf(
    extractStructuredSections(prompt).sections.subject_definitions ??
      (prompt.match(DEFINITIONS) ?? []).join("\n"),
  ).flatMap((line) => {
    const [own] = line.split(VOICE_NOTE);
    // The colon may be missing, and a picture's marker holds one of its own.
    const [, subject, told] = /^<Subject\s*(\d+)>(?:[^:：@，,。]*[:：])?\s*(.+)/i.exec(own) ?? [];
    if (!told) return [];
    // What it is stands behind the picture that it comes from.
    const [whole, shown] = [told, cleanSubjectRoleDesc(told)].map(withoutProfessions);
    return A_THING.test(whole) || A_THING.test(shown) || NO_PERSON.test(whole) ? [] : [{ subject, told }];
  });

function definedIn(prompt: string, nodes: Titled[]): Defined[] {
  if (!hasField(prompt, "subject_definitions")) return [];
  return subjectsIn(prompt).flatMap(({ subject, told }) => {
    const refNodeId = promptMarkers(told)[0]?.refId;
    const alias = cleanSubjectRoleDesc(told)
      .split(/[（(,，；;：:。]/)[0]
      .trim();
    // What is left of "Character from @图2." is a full stop.
    const rawAlias = GENERIC.test(alias) || !/\p{L}/u.test(alias) ? undefined : alias;
    const name = extractRoleTitleFromNode(nodes.find(({ id }) => id === refNodeId)) || rawAlias;
    return name || refNodeId
      ? { subject, speaker: { name: name || `角色${subject}`, rawAlias, refNodeId } }
      : [];
  });
}

/** Whoever was named last before a line speaks it. */
function speakerBefore(text: string, people: Defined[]): Speaker | undefined {
  const namesOf = ({ name, rawAlias = name }: Speaker) => [name, rawAlias];
  const named = findNames(
    text,
    people.flatMap(({ speaker }) => namesOf(speaker)),
  );
  const mentions = people.map(({ subject, speaker }) => {
    const tags = [...text.matchAll(new RegExp(`<Subject\\s*${subject}>`, "gi"))].map(({ index }) => index);
    const own = named.filter(({ name }) => namesOf(speaker).includes(name)).map(({ at }) => at);
    return Math.max(-1, ...tags, ...own);
  });
  const last = Math.max(-1, ...mentions);
  if (last >= 0) return people[mentions.lastIndexOf(last)].speaker;
  const numbered = /\(S(\d+)\)/.exec(text)?.[1];
  return people.find(({ subject }) => subject === numbered)?.speaker;
}

/** Those who are not named are known by the words before their lines. */
export const isSameSpeaker = (one: Speaker, other: Speaker) =>
  isNumberedRole(one.name) && one.key === undefined
    ? one.rawAlias !== undefined && one.rawAlias === other.rawAlias
    : one.name === other.name;

/** "老人说" of "[Shot 2] At 00:08.000, 老人说：「…」" */
const wordsBefore = (line: string) =>
  (line.split(/[\]。！!？?」”"\n]|<\/d>|\.\s|\d,\s/).at(-1) ?? "").replace(/[\s:：,，]+$/, "").trim();

/** Those who speak by the list of a shot's lines; its prompt only tells which of its subjects they are. */
export function rolesTold(said: string, people: string[], prompt: string, nodes: Titled[]): VoiceRole[] {
  const subjects = definedIn(prompt, nodes);
  const roles = listedTurns(said, people).map(({ speaker: teller, text }): VoiceRole => {
    const defined = subjects.find(({ subject, speaker: { name, rawAlias } }) =>
      [`<Subject ${subject}>`, name, rawAlias].includes(teller),
    )?.speaker;
    return { rawAlias: teller, ...defined, name: defined?.rawAlias ?? teller, lineHint: cutTo(text, 60) };
  });
  const isFirst = ({ name }: VoiceRole, at: number) => roles.findIndex((one) => one.name === name) === at;
  return roles.filter(isFirst).slice(0, MOST_VOICES);
}

/**
 * Where nobody has said who speaks. In the order in which they first do. Of those who are neither defined nor in the `cast`,
 * whoever has the same words before a line is the same.
 */
export function extractVoiceLockRolesFromPrompt(
  prompt: string,
  nodes: Titled[],
  cast: string[] = [],
): VoiceRole[] {
  const listed = cast.map((name): Defined => ({ subject: "", speaker: { name } }));
  const people = [...listed, ...definedIn(prompt, nodes)];
  const { detailed_description: told } = extractStructuredSections(prompt).sections;
  const lines = shotChunks(told || prompt).flatMap((chunk) =>
    [...taggedSpeech(chunk, 60), ...quotedSpeech(chunk, 40)]
      .sort((a, b) => a.at - b.at)
      .map(({ text, at }) => ({ text, before: chunk.slice(0, at) })),
  );
  const roles: VoiceRole[] = [];
  for (const { text, before } of lines) {
    const rawAlias = wordsBefore(before) || undefined;
    const known = rawAlias && roles.find((role) => role.rawAlias === rawAlias);
    const speaker = speakerBefore(before, people) || known || { name: `角色${roles.length + 1}`, rawAlias };
    if (!roles.some(({ name }) => name === speaker.name)) roles.push({ ...speaker, lineHint: text });
    if (roles.length === MOST_VOICES) break;
  }
  return roles;
}

const noted = (line: string, marker: string) => line.replace(/[;；.\s]+$/, "") + VOICE_NOTE + marker;

/** Numbered on from the prompt's own sounds: whose each voice is. */
function retainedIn(prompt: string, locked: { name: string; marker: string }[]): string[] {
  const first = lastTagNumber(prompt, "Audio") + 1;
  return locked.map(({ name, marker }, at) => `<Audio ${first + at}>（${name}对白 ${marker}）${ONLY_TIMBRE}`);
}

/** The prompt with the voices on their people's lines; the same when nobody is found, or it would get too long. */
export function bindLockedVoicesToPrompt(prompt: string, voices: LockedVoice[], maxChars: number): string {
  const locked: { name: string; marker: string }[] = [];
  const defined = withEntries(prompt, "subject_definitions", (lines) => {
    for (const { audioId, name, rawAlias, refNodeId } of voices) {
      const marker = promptMarker(audioId);
      const names = [isNumberedRole(name) ? "" : name, rawAlias ?? ""].filter(Boolean);
      const at = speakerLine(lines, { names, refNodeId }, (line) => NO_PERSON.test(line));
      // Not everybody who speaks is defined.
      if ((at < 0 && isNumberedRole(name)) || prompt.includes(marker)) continue;
      if (at >= 0) lines[at] = noted(lines[at], marker);
      locked.push({ name: names[0] ?? "角色", marker });
    }
    return lines;
  });
  if (!defined || locked.length === 0) return prompt;
  const retained = retainedIn(prompt, locked);
  const bound = withEntries(defined, "retention_analysis", (lines) => [...lines, ...retained]) ?? defined;
  return bound.length > maxChars ? prompt : bound;
}

/** The same in a film that knows who speaks in each clip, and by which number; a clip in plain words tells it at its end. */
export function withVoices(prompt: string, voices: LockedVoice[], maxChars: number): string {
  const locked = voices.map(({ audioId, name, subject }) => ({
    name,
    subject,
    marker: promptMarker(audioId),
  }));
  const defined = locked.reduce((text, { subject, marker }) => {
    const line = new RegExp(`^\\s*<Subject\\s*${subject}>.*`, "im");
    return subject ? text.replace(line, (own) => noted(own, marker)) : text;
  }, prompt);
  const retained = retainedIn(prompt, locked);
  const told = withEntries(defined, "retention_analysis", (lines) => [...lines, ...retained]);
  const isPlain = !hasField(prompt, "subject_definitions", "detailed_description");
  const others = retained.filter((_, at) => !locked[at].subject);
  const bound = told ?? (isPlain && others.length > 0 ? [defined, ...others].join("\n") : defined);
  return bound.length > maxChars ? prompt : bound;
}

const VOICE_MARKS = new RegExp(`${VOICE_NOTE}@<ref:[^>]+>`, "g");
const RETAINED = new RegExp(`^<Audio \\d+>（.*对白 @<ref:[^>]+>）${ONLY_TIMBRE}$`);
/** As it was before it was given its voices. */
export const unbound = (prompt: string) =>
  prompt
    .split("\n")
    .filter((line) => !RETAINED.test(line))
    .map((line) => line.replace(VOICE_MARKS, ""))
    .join("\n");
/** The same before and after a prompt was given its voices: by it a change of the user's is told from these. */
const withoutLockedVoices = (prompt: string) =>
  unbound(prompt)
    .split("\n")
    .map((line) => line.replace(/[;；.\s]+$/, ""))
    .join("\n");
/** The state of a prompt, whether its film has given it voices or not. Older projects have noted the second. */
export const statesOf = (prompt?: string) => [
  shortHash(withoutLockedVoices(prompt ?? "")),
  shortHash(prompt),
];
