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
