import { REFERENCE_FIELDS } from "./prompt-format";

/** Video prompts that are written in the models' own fields, shot by shot. */

const header = (names: string[], flags: string) => new RegExp(`^\\s*(${names.join("|")})\\s*:`, flags);

const ANY_HEADER = header([...REFERENCE_FIELDS, "integrated_multimodal_description"], "im");

export const SHOT_MARK = /\[Shot\s*\d+\]/i;

/** Laid out by its writer. A reference's token alone does not make a text so. */
export const isLaidOut = (text: string) => ANY_HEADER.test(text) || SHOT_MARK.test(text);

export const isStructuredVideoPrompt = (text = "") => isLaidOut(text) || /@<ref:[^>]+>/.test(text);

export function extractStructuredSections(
  text: string | undefined,
  fields = REFERENCE_FIELDS,
): {
  hasHeaders: boolean;
  sections: Record<string, string>;
} {
  const prompt = (text ?? "").replaceAll("\r", "").trim();
  const headers = [...prompt.matchAll(header(fields, "gim"))];
  const sections: Record<string, string> = {};
  headers.forEach((found, place) => {
    const body = prompt.slice(found.index + found[0].length, headers[place + 1]?.index);
    sections[found[1].toLowerCase()] = body.trim();
  });
  return { hasHeaders: headers.length > 0, sections };
}

/** Whether a line opens one of these fields. */
export const hasField = (text: string, ...names: string[]) => header(names, "im").test(text);

/** What is heard of a text: everything but white space, punctuation and symbols. */
export const soundOf = (text: string | undefined) => (text ?? "").replace(/[\s\p{P}\p{S}]/gu, "");

const WORD = /(?:[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Arabic}]\p{M}*['’]?){2,}/gu;
/** In Chinese characters: a word that is written with blanks takes as long to say as two. */
export const spokenLength = (text = "") => soundOf(text.replace(WORD, "字字")).length;
