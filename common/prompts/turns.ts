import { unlessNothing } from "../lenient-json";
import { findNames, wholeWord } from "../names-in-text";
import { tellsTopic } from "./speech";

/* Who says what in a line that names its speakers. */

/** "林夏（女主，25岁）" is called 林夏. */
export const calledName = (name: string) => name.replace(/[（(].*$/s, "").trim() || name.trim();

/** How somebody acts: （沉默）, （叹气）. */
const DIRECTION = /（[^（）]*）|\([^()]*\)/g;
/** Behind a name; that of 8:30 is none. */
export const COLON = "(?!(?<=\\d):[0-5]\\d(?!\\d))[:：]";
/** Whoever stands before a colon; "听我说：" ends a line. */
const LABEL = /^\s*([^:：，,。；;！!？?“「『"]{1,14})[:：](?!$)/;
const QUOTE = /[“「『"][^”」』"]*[”」』"]/g;
/** A quotation that ends its clause is said, also 两人异口同声「…」 with its seconds behind it; “咚咚”的敲门声 is none. */
const CLOSING_QUOTE =
  /[“「『"][^”」』"]*[\p{L}\p{N}][^”」』"]*[”」』"]\s*(?:$|\d+(?:\.\d+)?\s*[s秒]|[，,。；;“「『"])/u;
/** "字幕：三年后" is read, and "音效：门铃响" is heard. */
const CAPTION = "(?:画面|背景)?(?:字幕|字卡|文字|音效|音乐|配乐|bgm|sfx|环境[音声])";
const READ_OR_HEARD = new RegExp(`^${CAPTION}$`, "i");
const QUOTED_CAPTION = new RegExp(`${CAPTION}\\s*[:：]?\\s*${QUOTE.source}`, "gi");

const QUIET = "静[音默]|[沉静]默|寂静|停顿|消音|无[声言]|不语|空镜|留白|(?:纯|[只仅]有?)(?:动作|反应|画面)";
/** 大声 and 说一声 are no sounds, and a 女声 speaks. */
const SOUND = [
  "(?:背景|环境|[轻纯])?音(?:乐声?|效)|(?:环境|背景|白噪|同期)[音声]|底噪|配乐|bgm|原声",
  QUIET,
  String.raw`(?:(?![你我他她它您请给来听别这那再不没无只仅有和与的])\p{Script=Han}){0,3}(?![大小出吭吱作做心男女童人一两几])\p{Script=Han}声(?!音)`,
  String.raw`\b(?:ambien(?:t|ce)|sounds?|effects?|sfx|music|instrumental|silen(?:ce|t)|muted?|laughter)\b`,
].join("|");
const SPEECH = [
  "[台对]词|对[白话]|[旁独]白|口播|解说|配音|画外音|人声|语[音言]|声音?|说话|讲话|发言|交谈|开口|[出发]声",
  String.raw`\b(?:dialog(?:ue)?|lines?|speech|speaks?|speaking|talks?|talking|spoken|voice-?overs?|voices?|narration)\b`,
].join("|");
/** 别说话 and 不要说话 are said to somebody. */
const ABSENCE = String.raw`暂?无需?|没有?|未|不(?:需要|[要用](?![说讲发交开出]))?|\b(?:no[ -]?one|nobody|none|not?|without)\b`;
const BESIDE = [
  "只[有留剩]?|仅[有留]?|纯|全[程段镜]|本段|[此该]处|[本此该]?镜头?|任何|[两二三众]?人|人物|都|动作|画面|有|保留|现场|远处|自然|轻[快柔]?|舒缓",
  "响起?|听[见到]|传来|持续|[渐淡][起入出弱强]|[和与及的起]",
  String.raw`[\d.一两二三几]+\s*[s秒]|\b(?:any|only|just|with|and|background|natural|is)\b`,
].join("|");
const NOTES = new RegExp([SOUND, SPEECH, ABSENCE, BESIDE].join("|"), "giu");
const SILENCE = new RegExp(
  `${SOUND}|(?:${ABSENCE}).*(?:${SPEECH})|(?:${SPEECH})[^\\p{L}]*(?:${ABSENCE})`,
  "iu",
);
/** A narrator tells of sounds: 远处传来钟声. */
const NOTHING_TOLD = new RegExp(`${QUIET}|${ABSENCE}|\\bsilen(?:ce|t)\\b`, "iu");
const tellsOfSilence = (text: string) =>
  SILENCE.test(text) && !/[\p{L}\p{N}！!？?]/u.test(text.replace(NOTES, " "));

/** So only a storyboard speaks, whatever it tells behind it. */
const NO_LINE = /^[^\p{L}\p{N}]*无(?:任何|人物?)?(?:[台对]?词|对[白话]|旁白|口播|人声)/u;

function isSaid(given: string): boolean {
  const text = given.trim().replace(DIRECTION, " ");
  const [label = "", who = ""] = LABEL.exec(text) ?? [];
  if (READ_OR_HEARD.test(who.trim())) return false;
  // Only a voice that it names speaks all the same.
  if (NO_LINE.test(text))
    return text
      .split(/[，,。；;\s]+/)
      .some((part) => LABEL.test(part) && !NO_LINE.test(part) && isSaid(part));
  const said = text.slice(label.length).replace(QUOTED_CAPTION, "").trim();
  const plain = said.replace(QUOTE, "");
  if (READ_OR_HEARD.test(plain.replace(/[\s【】]/g, ""))) return false;
  if (!/[\p{L}\p{N}]/u.test(said) || !unlessNothing(said)) return false;
  const isNarrated = isNarrator(who.trim()) || BEGINS_NARRATED.test(given);
  return CLOSING_QUOTE.test(said) || !tellsOfSilence(plain) || (isNarrated && !NOTHING_TOLD.test(plain));
}

const saidIn = (text: string) => text.split(/[\r\n]+/).filter(isSaid);

/**
 * Whether anybody says it. What consists of words for speech, sound and absence alone tells that nobody does: 无对话，只有
 * 环境音.
 */
export const isLine = (text: string) => saidIn(text).length > 0;

/** A line; empty when it only says that nobody speaks, which an actor would else say aloud. */
export const spokenLine = (line: string) => (isLine(line) ? line : "");

/** A voice that belongs to nobody in the picture. */
export const NARRATOR = "旁白";
export const NARRATORS = [NARRATOR, "画外音", "画外", "解说", "Narrator", "VO", "V.O."];
export const isNarrator = (name = "") => {
  const called = calledName(name).toLowerCase();
  // 女声旁白
  return called.endsWith(NARRATOR) || NARRATORS.some((narrator) => narrator.toLowerCase() === called);
};

/** What tells who speaks, beside the names of the people. */
export interface Known {
  /** All lines of the film or storyboard. */
  lines?: string[];
  /** What is seen in its pictures. */
  told?: string;
}

export interface Turn {
  /** One of the people, else as the line calls them; nobody when it names none. */
  speaker?: string;
  /** The speaker is heard, and not seen speaking. */
  isOff?: boolean;
  /** As it is written before the words. */
  lead: string;
  text: string;
}

interface Label {
  /** Empty for （OS） alone, which goes on with the person who speaks. */
  name: string;
  /** So only a speaker's name is written: 林夏（OS）. */
  isMarked: boolean;
  isOff: boolean;
  /** At the beginning, or behind a question: 小美：怎么卖？大婶：五块一斤。 */
  mayBegin: boolean;
  at: number;
  /** Where the words begin. */
  from: number;
}

const NARRATING = NARRATORS.flatMap((name) => [name, name.toLowerCase()]).join("|");
/** Screenwriting's marks for a voice that is not seen speaking. */
const OFF_MARK = "(?:(?:内心\\s*)?(?:[vV]\\.?[oO]|[oO]\\.?[sS])\\.?|内心独白)";
/** 主播（解说）：… explains something to the camera. */
const HEARD = `(?!解说)(?:${NARRATING}|${OFF_MARK})`;
const bracketed = (words: string) => `[（(【[]\\s*(?:${words})\\s*[）)】\\]]`;
const BEGINS_NARRATED = new RegExp(`^\\s*${bracketed(NARRATING)}`);
/** （OS）, (V.O.) (CONT'D), （画外音，哽咽） */
const HOW = `(?:\\s*${bracketed("[^（()）【】[\\]]{0,20}")}){0,2}`;
/** "Mr. Lee"; other full stops end a sentence: "Yes. Ben: No." */
const CAPITALISED = "(?:(?:Mrs?|Ms|Dr|Prof|\\p{Lu})\\.|\\p{Lu}[\\p{L}'’]*)";
/** 小美, "Old Wang" */
const ANY_NAME = [
  `${CAPITALISED}(?: ${CAPITALISED}){1,2}`,
  '[^:：\\s，,。；;！!？?…“”「」"（()）【】[\\]]{1,14}',
];
/** "1. 洗脸：…" */
const ITEM = "(?:[-–•*①-⑳]|\\d{1,2}[.、)）])\\s*";
/** A name before a colon, at the beginning of a sentence, or （旁白） without one. */
function labelsOf(people: string[]) {
  const names = people.map(wholeWord);
  const known = names.join("|") || "(?!)";
  const speakers = [
    `(?<known>${known})\\s*(?<mark>${OFF_MARK}|${NARRATOR}|画外音?)`,
    `\\[?(?<name>${[...names, ...ANY_NAME].join("|")})\\]?(?<how>${HOW})`,
  ].join("|");
  const off = `${bracketed(HEARD)}\\s*`;
  const colon = `\\s*${COLON}(?!//)\\s*(?<off>${off})?`;
  // （画外音）林夏：… and "1. 林夏：…" are hers.
  const before = `(?:(?:(?<before>${off})|${ITEM})(?=(?:${known})${HOW}\\s*[:：]))?`;
  const alone = `(?:(?<own>${bracketed(NARRATING)})|(?<inner>${bracketed(OFF_MARK)}))\\s*[:：]?\\s*`;
  return new RegExp(`(?<=^|[\\s。！？!?.…~～”」"）)])(?:${before}(?:${speakers})${colon}|${alone})`, "gu");
}

const IS_OFF_MARK = new RegExp(`^${HEARD}$`);
const IS_INNER = new RegExp(`^(?!(?:${NARRATING})$)${OFF_MARK}$`);
/** "搭载鸿蒙 OS：更流畅" goes on with one. */
const BEGINS_SENTENCE = /(?:^|[\n。！？!?.…~～”」"])\s*$/;
const EXPLAINS = new RegExp(bracketed("解说"));
const isHeardOnly = (how: string) =>
  how.split(/[（(【）)】，,、/·;；]/).some((part) => IS_OFF_MARK.test(part.trim()));

function labelsIn(line: string, pattern: RegExp): Label[] {
  return [...line.matchAll(pattern)].map(({ 0: all, index: at, groups = {} }) => {
    const { own, inner, before, known, mark, off, name: written = known ?? NARRATOR, how = "" } = groups;
    const name = inner || (IS_INNER.test(written) && BEGINS_SENTENCE.test(line.slice(0, at))) ? "" : written;
    const isHeard = Boolean(before || mark || off) || name === "" || isHeardOnly(how);
    return {
      name,
      isMarked: isHeard || EXPLAINS.test(how),
      isOff: Boolean(own) || isNarrator(name) || isHeard,
      mayBegin: /(?:^|[？?])\s*$/.test(line.slice(0, at)),
      at,
      from: at + all.length,
    };
  });
}

/** What a list tells of its things, and how a sentence begins whose end stands behind the colon: 重点来了：… */
const NO_NAME = /^(?:第.+|[一二三四五六七八九十\d]+|其[一二三次]|首先|然后|最后)$|[了说道问是有的着住]$/;
const IS_ITEM = new RegExp(`^${ITEM}.`);
const mayBeName = (name: string) =>
  isNarrator(name) ||
  (name !== "" &&
    !IS_ITEM.test(name) &&
    !NO_NAME.test(name) &&
    !tellsTopic(name.replace(/(?<=..)[一二三四五六七八九十\d]+$/, "")));

/** 店员 of 店员·白衬衫. */
export const withoutLooks = (name: string) => calledName(name).split("·")[0];

/**
 * Whom of the people a name means. They may be called by its end: 小赵 is 外卖员小赵; but 老板 is not 老板娘. English scripts
 * write them in capitals.
 */
export function personCalled(written: string, people: string[]): string | undefined {
  const name = written.toLowerCase();
  const own = people.find((person) =>
    [person, calledName(person), withoutLooks(person)].some((one) => one.toLowerCase() === name),
  );
  if (own || name.length < 2) return own;
  const end = new RegExp(`${wholeWord(name)}$`, "iu");
  const meant = people.filter((person) => end.test(withoutLooks(person)));
  return new Set(meant.map(withoutLooks)).size === 1 ? meant[0] : undefined;
}

/** Reads who says what in lines. Names, and how something is said, are no part of what is said. */
export function lineReader(people: string[], { lines = [], told = "" }: Known): (line: string) => Turn[] {
  const called = people.map(calledName).filter(Boolean);
  const pattern = labelsOf(called.sort((a, b) => b.length - a.length));
  const isPerson = ({ name }: Label) => personCalled(name, people) !== undefined;
  const isSeen = ({ name }: Label) => findNames(told.toLowerCase(), [name.toLowerCase()]).length > 0;
  const labelled = (row: string) => labelsIn(row.trim(), pattern).filter(({ name }) => mayBeName(name));
  const texts = lines.map((line) => saidIn(line).map(labelled));
  const rows = texts.flat();
  const names = rows.flat().map(({ name }) => name);
  const hasKnown = rows.flat().some(isPerson);
  // Where only some rows begin with a name, 三个理由：… is said as it stands.
  const isScript = (text: Label[][]) => text.length > 1 && text.every(([first]) => first?.at === 0);
  const scripts = (hasKnown ? texts : [...texts, rows]).filter(isScript);
  const inDialogue = (labels: Label[]) =>
    labels.filter((label, at) => {
      if (!hasKnown) return isSeen(label) && labels.filter(isSeen).length > 1;
      const isAgain = names.indexOf(label.name) < names.lastIndexOf(label.name);
      // Whoever speaks again has been answered. Else 怎么洗？很简单：… is one person's own answer.
      const isBetween = at > 0 && labels[at - 1].name === labels[at + 1]?.name;
      return isAgain || isBetween || (label.mayBegin && isSeen(label));
    });
  const found = [...scripts.flat().map(([first]) => first), ...rows.flatMap(inDialogue)];
  const strangers = new Set(found.map(({ name }) => name));
  const speakerOf = ({ name, isMarked, at }: Label) => {
    // In the midst of what is told 林夏遇见陈默：… is part of it.
    const isKnown = isMarked || strangers.has(name) || (at === 0 && findNames(name, called).length > 1);
    return personCalled(name, people) ?? (isNarrator(name) ? NARRATOR : isKnown ? name : undefined);
  };
  return (line) => {
    const begun: (Label & Pick<Turn, "speaker">)[] = [];
    for (const label of labelsIn(line, pattern)) {
      const last = begun.at(-1)?.speaker;
      const speaker = label.name ? speakerOf(label) : isNarrator(last) ? undefined : last;
      if (speaker || !label.name) begun.push({ ...label, speaker });
    }
    const turns = begun.map(({ speaker, isOff, at, from }, index): Turn => {
      const text = line.slice(from, begun[index + 1]?.at).trim();
      return { ...(speaker && { speaker }), ...(isOff && { isOff }), lead: line.slice(at, from), text };
    });
    const before = line.slice(0, begun[0]?.at).trim();
    return [{ lead: "", text: before }, ...turns].filter(({ text }) => text.replace(DIRECTION, "").trim());
  };
}

const LISTED = new RegExp(`^(?:([^:：]+)${COLON})?\\s*(.*)$`);

interface Told {
  speaker: string;
  text: string;
}

/** Of a list in which each line begins with its speaker; one without goes on with the speaker before. */
export function listedTurns(list: string, people: string[] = [], first = ""): Told[] {
  let speaker = calledName(first);
  return list.split(/[\r\n]+/).flatMap((line) => {
    const [, name, text = ""] = LISTED.exec(line.trim()) ?? [];
    if (name) speaker = personCalled(calledName(name.trim()), people) ?? calledName(name.trim());
    return speaker && text ? { speaker, text } : [];
  });
}

export const listOfTurns = (turns: Told[]) =>
  turns.map(({ speaker, text }) => `${speaker}：${text}`).join("\n");

/** The same for a single line. */
export const turnsOf = (line: string, people: string[], known?: Known): Turn[] =>
  lineReader(people, { lines: [line], ...known })(line);
