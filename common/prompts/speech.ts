import { SHOT_MARK, spokenLength } from "./structured-prompt";

/* What is said in a prompt. */

export interface Quote {
  text: string;
  at: number;
}

const quotesBy = (text: string, form: string): Quote[] =>
  [...text.matchAll(new RegExp(form, "gi"))].map((found) => ({ text: found[1].trim(), at: found.index }));

export const taggedSpeech = (text: string, longest: number | "" = "") =>
  quotesBy(text, `<d>\\s*(?:\\[[^\\]]+\\]\\s*)?([^<\\n]{2,${longest}}?)\\s*</d>`);
export const quotedSpeech = (text: string, longest: number | "" = "") =>
  quotesBy(text, `[“"「]([^”"」\\n]{2,${longest}})[”"」]`);

export const holdsSpeech = (text = "") => taggedSpeech(text).length + quotedSpeech(text).length > 0;

/** Laid out shot by shot, a text says who speaks. Two speakers would fight over a line that belongs to neither. */
export const saysWhoSpeaks = (text: string) => SHOT_MARK.test(text) && holdsSpeech(text);

const NUMBER = "[\\d一二三四五六七八九十百]+";
const SCENE_HEADING = new RegExp(
  `^(?:第${NUMBER}场(?:次|景|戏)?(?![\\p{L}])|场(?:景|次)?\\s*${NUMBER}(?![\\p{L}])|(?:INT|EXT)\\b|SCENE\\s*\\d+)`,
  "iu",
);
/** "老街糖水铺 日 内", and the other way round. */
const PLACE_AND_TIME =
  /(?:^|[\s/·，,、])(?:[日夜晨晚昏][\s/·，,、]*[内外]景?|[内外]景?[\s/·，,、]*[日夜晨晚昏])(?:$|[\s/·，,、：:])/u;
/** "镜头一（0-5秒）全景", not "镜头一转". */
const NUMBERED_SHOT = new RegExp(
  `^(?:(?:镜头?|分镜|shot)\\s*${NUMBER}|第${NUMBER}个?(?:镜头?|分镜))(?![\\p{L}\\d])`,
  "iu",
);
/** "0-5秒：全景". A single one may tell how long something takes. */
const STRETCH = /^[（([]?[\d.]+\s*(?:秒|s)?\s*[-–—~～至到]\s*[\d.]+\s*(?:秒|s\b)/i;
const BRACKETED = /(?:\s*[（(【[][^）)】\]]*[）)】\]])?\s*(?:[:：]\s*|$)/;
const SHOT_HEAD = new RegExp(
  `(?:${NUMBERED_SHOT.source}|${STRETCH.source}[）)\\]]?)${BRACKETED.source}`,
  "iu",
);
const ITEM = /^(\d{1,2})(?:[、)）]|\.(?!\d))\s*/;
/** A script's lines without what tells whose shot they are: "镜头1：", "0-3秒：", or "1." with one for each shot. */
export function withoutShotHeads(lines: string[], shots: number): string[] {
  const areItems = lines.length === shots && lines.every((line, at) => ITEM.exec(line)?.[1] === `${at + 1}`);
  const head = areItems ? ITEM : SHOT_HEAD;
  if (!head.test(lines[0] ?? "")) return lines;
  // Its words may stand in the next line; else nothing is said in that shot.
  const isHeading = (line: string, next?: string) =>
    line.replace(head, "") === "" && next !== undefined && !head.test(next);
  return lines.filter((line, at) => !isHeading(line, lines[at + 1])).map((line) => line.replace(head, ""));
}
/** "00:00-00:05", from a film's beginning: a day has such stretches, too. */
const BEGINNING = /^[（([]?0?0:00\s*[-–—~～至到]\s*\d+:\d/;
const SPEAKER = /^([\p{L}\d·][\p{L}\d· .'’]*)(?:[（(][^）)]{0,20}[）)])?\s*[：:](?!\d|\/\/)\s*\S/u;
/** What a list tells of its things. */
const TOPIC =
  /^(?:\d+|[问答qa]|.*(?:[点格]|时间|功能|材质|尺寸|颜色|成分|总结|结论|建议|推荐|评分|适合|注意|步骤|做法|原因)|pros|cons|price|note|tip)$/i;
export const tellsTopic = (heading: string) => TOPIC.test(heading) && !/^.$/u.test(heading);

/**
 * Whether a text is filmed, not read out: it is a table, numbers its shots, has scene headings, or names who speaks before the lines.
 * It only decides what is offered first.
 */
export function isScreenplay(text: string): boolean {
  const lines = text.split(/\r?\n/).map((line) => line.trim().replace(/^[#*【\s]+/, ""));
  const isHeading = (line: string) =>
    line.length <= 40 && !/[。！？!?]/.test(line) && (SCENE_HEADING.test(line) || PLACE_AND_TIME.test(line));
  const speakers = lines
    .flatMap((line) => SPEAKER.exec(line)?.[1].trim() ?? [])
    .filter((name) => spokenLength(name) <= 8 && !TOPIC.test(name));
  return (
    lines.some(isHeading) ||
    [NUMBERED_SHOT, STRETCH].some((mark) => lines.filter((line) => mark.test(line)).length > 1) ||
    lines.some((line) => BEGINNING.test(line) || /^\|.*\|$/.test(line)) ||
    // A list's headings stand there once each.
    (speakers.length > 2 && new Set(speakers).size < speakers.length)
  );
}
