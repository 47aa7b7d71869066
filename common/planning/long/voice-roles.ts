import { findNames, wordsIn } from "../../names-in-text";
import { lastTagNumber } from "../../prompts/prompt-format";
import { promptMarker, promptMarkers } from "../../prompts/prompt-tokens";
import { quotedSpeech, taggedSpeech } from "../../prompts/speech";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import { cleanSubjectRoleDesc } from "../../prompts/subject-map";
import { withoutProfessions } from "../../prompts/subject-words";
import { listedTurns } from "../../prompts/turns";
import { cutTo } from "../../values";
import { SOMEBODY } from "./people";
import { linesOf, shotChunks } from "./shot-reading";
import { speakerLine, withEntries } from "./voice-lock";

/* Who speaks in a structured prompt, and how a voice that was cut from a finished shot is written into one. */

export interface Speaker {
  name: string;
  /** As the prompt calls them, and their picture. */
  rawAlias?: string;
  refNodeId?: string;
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

/** "@图2_角色_女主白底" is 女主; a picture that has only its file's name is nobody. */
const extractRoleTitleFromNode = (node: Omit<Titled, "id"> | undefined): string =>
  (node?.title || node?.name || "")
    .trim()
    .replace(/^[^\p{Script=Han}]*\.[a-z]\w{2,3}$|\.[a-z]\w{2,3}$/iu, "")
    .replace(/^@?图\s*\d+[_\s·:-]*/, "")
    .replace(/^(?:角色|人物)[_\s·:-]*(?:\d+[_\s·:-]*)?/, "")
    .replace(/(?:白底|定妆|全身)$/, "")
    .trim();

function peopleOf(definitions: string | undefined, nodes: Titled[]) {
  return linesOf(definitions).flatMap((line) => {
    // The colon may be missing, and a picture's marker holds one of its own.
    const [, subject, told] = /<Subject\s*(\d+)>(?:[^:：@，,。]*[:：])?\s*(.+)/i.exec(line) ?? [];
    if (!told) return [];
    const cleaned = cleanSubjectRoleDesc(told);
    // What it is stands behind the picture that it comes from.
    const [whole, shown] = [told, cleaned].map(withoutProfessions);
    if (A_THING.test(whole) || A_THING.test(shown) || NO_PERSON.test(whole)) return [];
    const refNodeId = promptMarkers(told)[0]?.refId;
    const alias = cleaned.split(/[（(,，；;：:]/)[0].trim();
    const rawAlias = GENERIC.test(alias) ? undefined : alias;
    const name = extractRoleTitleFromNode(nodes.find(({ id }) => id === refNodeId)) || rawAlias;
    return name || refNodeId
      ? { subject, speaker: { name: name || `角色${subject}`, rawAlias, refNodeId } }
      : [];
  });
}

/** Whoever was named last before a line speaks it. */
function speakerBefore(text: string, people: ReturnType<typeof peopleOf>): Speaker | undefined {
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

/** "[Shot 2] At 00:08", or "0-12秒" as people write it. */
const SHOT_LEAD =
  /^\[Shot\s*\d+\]\s*(?:At\s+[\d:.]+|[\d:.]+\s*[s秒]?\s*[-–—~～至到]\s*[\d:.]+\s*[s秒]?(?![a-z]))?[\s,，:：]*/i;

/** Each line of a prompt with what stands before it in its shot. */
function spokenLines(prompt: string) {
  const { detailed_description: told } = extractStructuredSections(prompt).sections;
  return shotChunks(told || prompt).flatMap((chunk) =>
    [...taggedSpeech(chunk, 60), ...quotedSpeech(chunk, 40)]
      .sort((a, b) => a.at - b.at)
      .map(({ text, at }) => ({ text, before: chunk.slice(0, at).replace(SHOT_LEAD, "") })),
  );
}

const SAYS = /(?:说|问|喊|叫|答|讲|道|says?|said|asks?|asked|shouts?|whispers?)(?:道|着|了一?[句声])?$/i;
const ONLY_HOW = /^(?:.{0,2}[声着地]|又|再|然后|接着|继续)?$/;
const clausesOf = (sentence: string) => sentence.split(/[，,；;、:：]/).map((clause) => clause.trim());
const tellsOfSomebody = (clause: string) => SOMEBODY.test(wordsIn(clause)[0] ?? "");

/**
 * What a text tells of the speaker of the line that follows, where nobody is defined: "老人" in 老人说「…」. Only the first
 * clause of several may name them: 主播举起面霜，对着镜头说「…」.
 */
function toldBefore(before: string): string {
  const [, sentence, mark] = /([^。.！!？?」”"\n]*?)([\s:：,，]*)$/.exec(before) ?? ["", "", ""];
  if (!SAYS.test(sentence) && !/[:：]/.test(mark)) return "";
  const told = sentence.replace(SAYS, "").trim();
  const from = clausesOf(told).findLast(tellsOfSomebody);
  return from ? told.slice(told.lastIndexOf(from)) : told;
}

/** Such a clause goes on with whoever was told of before: 把面霜举到镜头前, 对着镜头, 抬头, 她笑了. */
const GOES_ON =
  /^(?:[把将对向朝在从用给跟又再还也]|[你我他她它]|.{1,2}[着了过起出到开上下进回头身]$|(?:then|and|looking|he|she|they|it)$)/i;
const namesNobody = (clause: string) => {
  const [first = "", second = ""] = wordsIn(clause);
  // 楼下的老人 and 她的女儿 are somebody.
  const goesOn = GOES_ON.test(first) && !first.endsWith("的") && second !== "的";
  return ONLY_HOW.test(clause) || goesOn || /^[着了过起]$/.test(second);
};

/** Where two clauses part so, they have begun to tell of two people: 短发女人 and 短发男人, 老人 and 老人的女儿. */
const TELLS_WHO = new RegExp(`^[的和与跟、甲乙丙丁]$|^[a-z\\d]+$|${SOMEBODY.source}`, "i");
/** "Anna picks" and "Anna rubs" */
const DOES = /^[a-z]+(?:[^s]s|ed|ing)$/;
/** 一个女孩 is called 女孩 from then on. */
const ARTICLE = /^一\p{Script=Han}(?=..)|\b(?:an?|the)\s+/giu;

function isSameClause(one: string, other: string): boolean {
  if (one === other) return true;
  const [words, others] = [one, other].map((clause) => wordsIn(clause.replace(ARTICLE, "")));
  const parting = words.findIndex((word, at) => word !== others[at]);
  const same = parting < 0 ? words.length : parting;
  const shared = words.slice(0, same).join("").trim();
  const isName = shared.length > 1 && words[same - 1] !== "的";
  const next = [words[same], others[same]].map((word) => word?.trim() ?? "");
  return isName && !next.some((word) => TELLS_WHO.test(word) && !DOES.test(word));
}

/** Each may be told with more words: 老人, 老人笑着; 阿梅站在门口, 阿梅一边擦桌子. */
function isSamePerson(one: string, other: string): boolean {
  if (one === other) return true;
  const [clauses, others] = [one, other].map((told) =>
    clausesOf(told).filter((clause) => !namesNobody(clause)),
  );
  return clauses.some((clause) => others.some((known) => isSameClause(clause, known)));
}

/** Whether a prompt lets somebody speak whom it calls so. */
export const letsSpeak = (prompt: string, name: string) =>
  spokenLines(prompt).some(({ before }) => isSamePerson(toldBefore(before), name));

/** Whether nothing tells two speakers of a film apart. */
export function hasOneSpeaker(prompts: string[]): boolean {
  const told = prompts.flatMap(spokenLines).map(({ before }) => toldBefore(before));
  const named = told.filter((one) => !clausesOf(one).every(namesNobody));
  return named.every((one) => isSamePerson(one, named[0]));
}

const definedIn = (prompt: string, nodes: Titled[]) =>
  peopleOf(extractStructuredSections(prompt).sections.subject_definitions, nodes);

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

/** Where nobody has said who speaks. In the order in which they first do. */
export function extractVoiceLockRolesFromPrompt(prompt: string, nodes: Titled[]): VoiceRole[] {
  const people = definedIn(prompt, nodes);
  const roles: VoiceRole[] = [];
  for (const { text, before } of spokenLines(prompt)) {
    const rawAlias = toldBefore(before);
    const known = rawAlias && roles.find((role) => isSamePerson(role.rawAlias ?? "", rawAlias));
    const speaker = speakerBefore(before, people) || known || { name: `角色${roles.length + 1}`, rawAlias };
    if (!roles.some(({ name }) => name === speaker.name)) roles.push({ ...speaker, lineHint: text });
    if (roles.length === MOST_VOICES) break;
  }
  return roles;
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
      if (at >= 0) lines[at] = `${lines[at].replace(/[;；.\s]+$/, "")}; locked voice reference: ${marker}`;
      locked.push({ name: names[0] ?? "角色", marker });
    }
    return lines;
  });
  if (!defined || locked.length === 0) return prompt;

  const first = lastTagNumber(prompt, "Audio") + 1;
  const retained = locked.map(
    ({ name, marker }, at) =>
      `<Audio ${first + at}>（${name}对白 ${marker}）：reference - 仅参考音色、共鸣与语速质感，严禁复制或复读参考音频原句。`,
  );
  const bound = withEntries(defined, "retention_analysis", (lines) => [...lines, ...retained]) ?? defined;
  return bound.length > maxChars ? prompt : bound;
}
