import { findNames, standsAlone } from "../../names-in-text";
import { lastTagNumber } from "../../prompts/prompt-format";
import { promptMarker, promptMarkers } from "../../prompts/prompt-tokens";
import { quotedSpeech, taggedSpeech } from "../../prompts/speech";
import { extractStructuredSections } from "../../prompts/structured-prompt";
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
  /** That is somebody else's, too: only their own words tell who they are. */
  sharesPicture?: boolean;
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
  /** Those who are told apart on this picture. */
  people?: string[];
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
  /** The sounds that its line names. */
  voices: string[];
  /** How its line describes their voice: 低沉的男声. */
  timbre?: string;
}

/** Who comes in as 面馆老板娘 is 老板娘 from then on. */
const isCalledAlike = (one: string, other: string) => standsAlone(one, other) || standsAlone(other, one);

/** "@图1 里的新娘" is 新娘. */
const unplaced = (words: string) => words.replace(/^(?:里面?|中|上)的/, "");

/** Whom of those who are told apart on a picture these words mean: 黑西装的新郎 is 新郎. One alone may be called anything. */
export const personOn = ({ people = [] }: Partial<Titled> = {}, words = "") =>
  people.length === 1 ? people[0] : people.find((name) => isCalledAlike(unplaced(words), name));

function peopleOf(definitions: string | undefined, nodes: Titled[]): Defined[] {
  return linesOf(definitions).flatMap((line) => {
    const [own, ...notes] = line.split(VOICE_NOTE);
    // The colon may be missing, and a picture's marker holds one of its own.
    const [, subject, told] = /<Subject\s*(\d+)>(?:[^:：@，,。]*[:：])?\s*(.+)/i.exec(own) ?? [];
    if (!told) return [];
    const cleaned = cleanSubjectRoleDesc(told);
    // What it is stands behind the picture that it comes from.
    const [whole, shown] = [told, cleaned].map(withoutProfessions);
    if (A_THING.test(whole) || A_THING.test(shown) || NO_PERSON.test(whole)) return [];
    const refNodeId = promptMarkers(told)[0]?.refId;
    const alias = cleaned.split(/[（(,，；;：:。]/)[0].trim();
    // What is left of "Character from @图2." is a full stop.
    const rawAlias = GENERIC.test(alias) || !/\p{L}/u.test(alias) ? undefined : alias;
    const voices = promptMarkers(notes.join()).map(({ refId }) => refId);
    const picture = nodes.find(({ id }) => id === refNodeId);
    const name = personOn(picture, rawAlias) || extractRoleTitleFromNode(picture) || rawAlias;
    const [, ...described] = told.split(/[（(）)，,、；;。]/);
    const timbre = described.filter((words) => /[声嗓音]|voice/i.test(words)).join();
    return name || refNodeId
      ? { subject, speaker: { name: name || `角色${subject}`, rawAlias, refNodeId }, voices, timbre }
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
  isNumberedRole(one.name)
    ? one.rawAlias !== undefined && one.rawAlias === other.rawAlias
    : one.name === other.name;

/** "老人说" of "[Shot 2] At 00:08.000, 老人说：「…」" */
const wordsBefore = (line: string) =>
  (line.split(/[\]。！!？?」”"\n]|<\/d>|\.\s|\d,\s/).at(-1) ?? "").replace(/[\s:：,，]+$/, "").trim();

const DEFINITION = /^<Subject\s*\d+>\s*[:：]/i;
/** They may stand in plain words, without a header. */
function definitionsIn(prompt: string) {
  const { subject_definitions: listed } = extractStructuredSections(prompt).sections;
  if (listed !== undefined) return { isPlain: false, text: listed };
  // A line that names no picture tells of the prompt's.
  const [picture] = promptMarkers(unbound(prompt));
  const pictured = (line: string) =>
    picture && promptMarkers(unbound(line)).length === 0
      ? line.replace(DEFINITION, (head) => head + promptMarker(picture.refId))
      : line;
  const lines = linesOf(prompt).filter((line) => DEFINITION.test(line));
  return { isPlain: true, text: lines.map(pictured).join("\n") };
}

/** In plain words only those are known who are told apart: anybody else may be called otherwise in the next prompt. */
function definedIn(prompt: string, nodes: Titled[]) {
  const { isPlain, text } = definitionsIn(prompt);
  const isApart = ({ speaker }: Defined) => nodes.some(({ people }) => people?.includes(speaker.name));
  return peopleOf(text, nodes).filter((one) => !isPlain || isApart(one));
}

/**
 * In plain words one person may be 阿杰 on one picture and 男教练 on the next, or in the next clip. Whoever has another name
 * and another voice there is somebody else; each is called as they were first.
 */
function voicedApart(voiced: { id: string; words: string; timbre?: string }[]): Titled[] {
  const known = voiced.map(({ id, words, timbre }) => {
    const [first] = voiced.filter((one) => one.timbre === timbre || isCalledAlike(words, one.words));
    return { id, name: first.words };
  });
  if (new Set(known.map(({ name }) => name)).size < 2) return [];
  return [...new Set(known.map(({ id }) => id))].map((id) => ({
    id,
    people: [...new Set(known.flatMap((one) => (one.id === id ? one.name : [])))],
  }));
}

/**
 * The pictures of several people who speak in these prompts, with what each is called there: 新郎 and 新娘. One person may
 * hold a cat, and be called otherwise in each prompt. So two are only those who are defined side by side, or of whom each
 * speaks where the other is told of.
 */
export function sharedPictures(prompts: string[]): Titled[] {
  const defined = prompts.flatMap((prompt) => {
    const { isPlain, text } = definitionsIn(prompt);
    return peopleOf(text, []).flatMap(({ speaker: { refNodeId: id, rawAlias }, timbre }) =>
      id && rawAlias ? { prompt, isPlain, id, words: unplaced(rawAlias), timbre } : [],
    );
  });
  const shared = [...new Set(defined.map(({ id }) => id))].flatMap((id) => {
    const own = defined.filter((one) => one.id === id);
    const all = [...new Set(own.map(({ words }) => words))];
    const people = all.filter((one) => !all.some((other) => other !== one && standsAlone(one, other)));
    if (people.length < 2) return [];
    const clips = prompts.map((prompt) => ({
      speaking: extractVoiceLockRolesFromPrompt(prompt, [{ id, people }]).map(({ name }) => name),
      defined: own.flatMap((one) => (one.prompt === prompt ? (personOn({ people }, one.words) ?? []) : [])),
      told: findNames(prompt, people).map(({ name }) => name),
    }));
    const speaks = (one: string) => clips.some(({ speaking }) => speaking.includes(one));
    const meets = (one: string, other: string) =>
      clips.some(({ speaking, told }) => speaking.includes(one) && told.includes(other));
    const areTwo = (one: string, other: string) =>
      clips.some(({ defined }) => defined.includes(one) && defined.includes(other)) ||
      (meets(one, other) && meets(other, one));
    const speakers = people.filter(speaks);
    const apart = speakers.filter((one) => speakers.some((other) => other !== one && areTwo(one, other)));
    return apart.length > 0 ? { id, people: apart } : [];
  });
  return [...shared, ...voicedApart(defined.filter(({ isPlain, timbre }) => isPlain && timbre))];
}

/** Those whom a prompt defines, with the voices that it was given. */
export const peopleDefined = (prompt: string, nodes: Titled[]) =>
  definedIn(prompt, nodes).map(({ speaker, voices }) => ({ ...speaker, voices }));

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
  const listed = cast.map((name): Defined => ({ subject: "", speaker: { name }, voices: [] }));
  const people = [...listed, ...definedIn(prompt, nodes)];
  const { detailed_description: told } = extractStructuredSections(prompt).sections;
  const lines = shotChunks(told || prompt).flatMap((chunk) =>
    [...taggedSpeech(chunk, 60), ...quotedSpeech(chunk, 40)]
      .sort((a, b) => a.at - b.at)
      .map(({ text, at }) => ({ text, before: chunk.slice(0, at) })),
  );
  const apart = nodes.flatMap((node) => node.people ?? []);
  const roles: VoiceRole[] = [];
  for (const { text, before } of lines) {
    const rawAlias = wordsBefore(before) || undefined;
    const known = rawAlias && roles.find((role) => role.rawAlias === rawAlias);
    // 新娘对新郎说 needs no definition.
    const [teller] = findNames(rawAlias?.split(/[，,]/).at(-1) ?? "", apart);
    const name = teller?.name ?? `角色${roles.length + 1}`;
    const speaker = speakerBefore(before, people) || known || { name, rawAlias };
    if (!roles.some(({ name }) => name === speaker.name)) roles.push({ ...speaker, lineHint: text });
    if (roles.length === MOST_VOICES) break;
  }
  return roles;
}

/** The prompt with the voices on their people's lines; the same when nobody is found, or it would get too long. */
export function bindLockedVoicesToPrompt(prompt: string, voices: LockedVoice[], maxChars: number): string {
  const locked: { name: string; marker: string }[] = [];
  const { isPlain } = definitionsIn(prompt);
  // In plain words one voice needs no name, but a couple's two do.
  const named = isPlain ? voices.filter(({ sharesPicture }) => sharesPicture) : voices;
  const isThing = (line: string) => NO_PERSON.test(line) || (isPlain && !DEFINITION.test(line));
  const write = (lines: string[]) => {
    for (const { audioId, name, rawAlias, refNodeId } of named) {
      const marker = promptMarker(audioId);
      const names = [isNumberedRole(name) ? "" : name, rawAlias ?? ""].filter(Boolean);
      const at = speakerLine(lines, { names, refNodeId }, isThing);
      // Not everybody who speaks is defined.
      if ((at < 0 && isNumberedRole(name)) || prompt.includes(marker)) continue;
      if (at >= 0) lines[at] = lines[at].replace(/[;；.\s]+$/, "") + VOICE_NOTE + marker;
      locked.push({ name: names[0] ?? "角色", marker });
    }
    return lines;
  };
  const defined = isPlain
    ? write(prompt.split("\n")).join("\n")
    : withEntries(prompt, "subject_definitions", write);
  if (!defined || locked.length === 0) return prompt;

  const first = lastTagNumber(prompt, "Audio") + 1;
  const retained = locked.map(
    ({ name, marker }, at) => `<Audio ${first + at}>（${name}对白 ${marker}）${ONLY_TIMBRE}`,
  );
  const bound = withEntries(defined, "retention_analysis", (lines) => [...lines, ...retained]) ?? defined;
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
