/* What is said in a prompt. */

export const SHOT_MARK = /\[Shot\s*\d+\]/i;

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
const SPEAKER = /^(?!\d+[：:]\d)([\p{L}\d·]{1,8})(?:[（(][^）)]{0,20}[）)])?\s*[：:]\s*\S/u;

/** Whether a text is played, not read out: it has scene headings, or names who speaks before the lines. */
export function isScreenplay(text: string): boolean {
  const lines = text.split(/\r?\n/).map((line) => line.trim().replace(/^[#*【\s]+/, ""));
  const isHeading = (line: string) =>
    line.length <= 40 && !/[。！？!?]/.test(line) && (SCENE_HEADING.test(line) || PLACE_AND_TIME.test(line));
  const speakers = lines.flatMap((line) => SPEAKER.exec(line)?.[1] ?? []);
  // A list's headings stand there once each.
  return lines.some(isHeading) || (speakers.length > 2 && new Set(speakers).size < speakers.length);
}
