import { holdsSpeech } from "./speech";
import { hasField } from "./structured-prompt";

/* How wired text and the user's own words become one prompt. The agent's tools write the same form. */

const REFERENCE_PROMPT_PREAMBLE =
  "The content in <reference_text> is reference material only. Treat <user_prompt> as the primary instruction.";
/** Characters that reference text and prompt share. */
const REFERENCE_BUDGET = 7000;
const REFERENCE_MINIMUM = 600;

export function composePromptWithReferenceText(referenceText: string, prompt: string): string {
  const reference = referenceText.trim();
  if (!reference) return prompt;
  const own = prompt.trim();
  const sections = [REFERENCE_PROMPT_PREAMBLE, `<reference_text>\n${reference}\n</reference_text>`];
  if (own) sections.push(`<user_prompt>\n${own}\n</user_prompt>`);
  return sections.join("\n\n");
}

const BETWEEN = "\n\n";

/** The longest that a text may be beside the others, in what the prompt leaves of the budget: short ones stay whole. */
export function longestReference(texts: string[], prompt: string): number {
  const lengths = texts.map((text) => text.length).sort((a, b) => a - b);
  let left =
    Math.max(REFERENCE_MINIMUM, REFERENCE_BUDGET - prompt.length) - BETWEEN.length * (texts.length - 1);
  for (const [place, length] of lengths.entries()) {
    const share = Math.max(0, Math.floor(left / (lengths.length - place)));
    if (length > share) return share;
    left -= length;
  }
  return Number.POSITIVE_INFINITY;
}

/** Joins reference texts; only the longest are cut. */
export function fitReferenceText(texts: string[], prompt: string): string {
  const longest = longestReference(texts, prompt);
  const fit = (text: string) =>
    text.length > longest ? `${text.slice(0, longest)}\n…（参考内容已截断）` : text;
  return texts.map(fit).join(BETWEEN);
}

/** Both hints hold the words by which a prompt that already has one is recognised. */
export const VIDEO_DIALOGUE_ENDING_HINT =
  "如有台词，最后一句要在成片结束前自然收口说完整，句尾留出短暂停顿，不要被切断。";
export const VIDEO_DIALOGUE_ENDING_HINT_EN =
  "Every spoken line must finish cleanly, with its last word fully heard, at least 0.3 seconds before the clip ends.";

const hasEnglishHint = (text: string) => /finish (?:cleanly|completely).*0\.3 seconds before/i.test(text);

const CADENCE = "brisk 1.3x rapid short-drama cadence";
/** Slow pacing makes the models run out of time in the middle of a sentence; where nobody speaks it is what is wanted. */
const FASTER: [RegExp, string][] = [
  [
    /\b(?:with|at)\s+(?:crisp\s+)?natural\s+(?:conversational\s+)?(?:pacing|pace)\b(?:\s+conversational\b)?/gi,
    `with ${CADENCE} without mid-sentence pause`,
  ],
  [/\b(?:with|at|and)\s+(?:measured|slow|calm)\s+(?:pacing|pace)\b/gi, `with ${CADENCE}`],
  [/\b(?:measured|slow|calm)\s+(?:pacing|pace)\b/gi, CADENCE],
];

/** Asks the model to let the last line end before the clip does. Doing it twice adds nothing. */
export function appendVideoEndingHint(text: string): string {
  const prompt = text.trim();
  if (!prompt) return "";
  if (hasField(prompt, "detailed_description", "integrated_multimodal_description", "non_diegetic_music")) {
    return hintBeforeSoundscape(prompt);
  }
  if (/自然收口说完整|不要被切断/.test(prompt) || hasEnglishHint(prompt)) return prompt;
  return `${prompt}\n${VIDEO_DIALOGUE_ENDING_HINT}`;
}

/** A structured prompt ends in a field of its own, so the hint may only stand before the soundscape. */
function hintBeforeSoundscape(prompt: string): string {
  const soundscape = prompt.search(/\n[^\S\n]*overall_soundscape\s*:/i);
  const head = soundscape < 0 ? prompt : prompt.slice(0, soundscape);
  const rest = prompt.slice(head.length);
  const faster = holdsSpeech(head)
    ? FASTER.reduce((body, [pattern, words]) => body.replace(pattern, words), head)
    : head;
  const isHinted = /自然收口|不要被切断/.test(faster + rest) || hasEnglishHint(faster + rest);
  return soundscape < 0 || isHinted ? faster + rest : `${faster}\n${VIDEO_DIALOGUE_ENDING_HINT_EN}\n${rest}`;
}
