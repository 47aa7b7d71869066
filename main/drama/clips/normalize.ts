/*
 * Repairs the text a model returns until it has the layout, subject tags, speakers and timing that
 * the storyboard calls for. parseCompiledPrompt digs the prompt out of the answer,
 * normalizeCompiledH3Prompt brings headings, definitions and shots into form, and withDroppedLines
 * then puts missing dialogue back. The last two follow the model's own subject numbers, which
 * asNumbered reads from the definitions. Block edits go through inBlock, which finds only headings
 * that stand alone in plain form, so plainForm has to run first. readyPrompt stands apart from
 * this chain and smooths the closing line of a prompt.
 */
import { outermostObject } from "../../../common/lenient-json";
import { normalizeDialogueForMatch } from "../../../common/planning/storyboard-lines";
import { parseTimeTokenToSec } from "../../../common/planning/storyboard-times";
import { REFERENCE_FIELDS } from "../../../common/prompts/prompt-format";
import { withoutThoughts } from "../../../common/thoughts";
import { fieldsOf, isGiven, trimmedText } from "../../../common/values";
import { takesFigureWords } from "../appearance";
import { extractRoleNameFromCharTitle } from "../pictures";
import { countInternalDialoguePauses } from "../storyboard/lines";
import { countCjkChars } from "../text";
import { DUANJU_TAIL_OPENING_PAUSE_RE } from "../words";
import { type ClipOptions, readClip, sanitizeDuanjuVideoPrompt, subjectsIn } from "./reading";
import {
  type ClipShot,
  type ClipSpec,
  formatH3Timestamp,
  formatSlotEnglishDesc,
  isFemaleLead,
  picturesOf,
  tailSecondsOf,
} from "./specs";
import { CADENCE, CLEAN_LENS_STATEMENT_EN, FIGURE, FIGURE_WORDS_EN } from "./words";

/** What a model gets wrong in the form of a prompt is put right here; asking again would cost time and money. */

/** Some models wrap their answer in something. */
function fieldIn(text: string, name: string): unknown {
  // Looks at the outer object first and then one level down, so {"data": {"prompt": "…"}} is read
  // as well, but nothing nested deeper.
  const found = fieldsOf(outermostObject(text));
  return [found, ...Object.values(found)].map((one) => fieldsOf(one)[name]).find(isGiven);
}
const promptIn = (text: string) => trimmedText(fieldIn(text, "prompt"));

/** The shots in which, as the model says, nobody speaks. */
export const silentShotsIn = (answer: string): number[] =>
  (JSON.stringify(fieldIn(withoutThoughts(answer), "silent_shots")) ?? "").match(/\d+/g)?.map(Number) ?? [];

/** The prompt in a model's answer; empty when it holds none. */
export function parseCompiledPrompt(answer: string): string {
  const text = withoutThoughts(answer).trim();
  // A text that starts as JSON is not searched for a fence, because the prompt inside it may
  // contain one.
  const fenced = text.startsWith("{") ? "" : (/```(?:json)?([\s\S]*?)```/i.exec(text)?.[1].trim() ?? "");
  // Broken JSON holds both labels too, and is no prompt.
  const isPlain = (candidate: string) =>
    /subject_definitions:/i.test(candidate) && !/^\{\s*"prompt"/.test(candidate);
  const whole = !fenced && isPlain(text) && /detailed_description:/i.test(text) ? text : "";
  // A fence is tried before the whole text, and JSON before plain text. Plain text without a fence
  // needs both labels to be accepted; inside a fence subject_definitions is enough.
  return promptIn(fenced) || (isPlain(fenced) ? fenced : "") || promptIn(text) || whole;
}

/**
 * The capturing group makes split keep the quoted parts, at the odd indexes, and these pass
 * unchanged. Spoken lines must stay word for word, or they would no longer match the storyboard.
 */
const outsideQuotes = (text: string, change: (part: string) => string) =>
  text
    .split(/("[^"\n]*"|「[^」\n]{0,400}」|“[^”\n]{0,400}”)/)
    .map((part, index) => (index % 2 ? part : change(part)))
    .join("");

const FORBIDDEN = [
  /\b[48]K\b(?:[ \t]+(?:uhd|ultra[ \t]*hd|resolution|quality)\b)?/gi,
  /\bslow[ -]motion\b/gi,
  /\b(?:no|without|devoid of|free of|zero|never)[ \t]+(?:(?:any|visible|on-screen)[ \t]+){0,6}(?:captions?|watermarks?|pop-?up[ \t]+(?:fancy[ \t]+)?text)\b/gi,
  /\b(?:natural|measured) pacing\b/gi,
  /\b\d{1,4}(?:\.\d{1,4})?[ \t]*(?:cps|characters per second)\b/gi,
];

/**
 * The later replacements close the gaps that a removal leaves: "sharp 4K, slow motion, close-up"
 * first becomes "sharp , , close-up" and ends as "sharp, close-up".
 */
const scrubForbiddenH3MetaTokens = (text: string) =>
  FORBIDDEN.reduce((rest, token) => rest.replace(token, ""), text)
    .replace(/[ \t]{2,}/g, " ")
    .replace(/,[ \t]?(?=[.,;!?])/g, "")
    .replace(/[ \t](?=[.,;!?])/g, "");

const NAMES = REFERENCE_FIELDS.join("|");
const BOLD = "(?:\\*\\*|__)";
/**
 * Takes a heading that fills its line, whatever list marks or bold surround it: "##
 * **Detailed_Description**" becomes "detailed_description:".
 */
const BARE_HEADING = new RegExp(
  `^[ \\t\\-*•#_]{0,12}(${NAMES})${BOLD}?[ \\t]*(?:[:：]${BOLD}?[ \\t]*)?$`,
  "gim",
);
/**
 * A heading with text behind it counts only when it is bold, since a bare field name may be part
 * of a sentence.
 */
const BOLD_HEADING = new RegExp(`^[ \\t\\-*•#]{0,8}${BOLD}(${NAMES})(?:[:：]${BOLD}|${BOLD}[:：])`, "gim");

/**
 * Line ends are unified because inBlock expects a line feed directly after the heading's colon.
 * Subject numbers lose leading zeros, so [Subject 02] becomes <Subject 2> and can be compared with
 * a slot's tag as text.
 */
function plainForm(text: string): string {
  const heading = (_: string, name: string) => `${name.toLowerCase()}:`;
  return text
    .replace(/^```\w*[ \t]*\n?/, "")
    .replace(/```$/, "")
    .replace(/\r\n/g, "\n")
    .replace(BARE_HEADING, heading)
    .replace(BOLD_HEADING, heading)
    .replace(/\[\s*Subject\s*(\d+)\s*\]/gi, (_, number) => `<Subject ${Number(number)}>`)
    .replace(/^[ \t]*(?:[-*•]|\d+[.)])[ \t]*(?=<Subject)/gim, "");
}

/** Changes the lines between a heading that stands alone and the next of those named. */
function inBlock(text: string, name: string, stops: string, change: (block: string) => string): string {
  const start = new RegExp(`^${name}:\\n`, "m").exec(text);
  // Without the heading the text comes back as it was; without a following stop the block runs to
  // the end.
  if (!start) return text;
  const from = start.index + start[0].length;
  const length = text.slice(from).search(new RegExp(`^(?:${stops}):`, "m"));
  const rest = length < 0 ? "" : text.slice(from + length);
  return `${text.slice(0, from)}${change(text.slice(from, text.length - rest.length).trim())}\n\n${rest}`;
}

/**
 * A line that has figure words already is left alone, so that a repaired prompt does not gather
 * them twice. Otherwise FIGURE goes in front of the clause on motion, or both are appended once
 * the closing punctuation is cut.
 */
function withFigure(line: string): string {
  const motion = "; does not provide motion";
  if (FIGURE_WORDS_EN.test(line)) return line;
  return line.includes(motion)
    ? line.replace(motion, `, ${FIGURE}${motion}`)
    : `${line.replace(/[.;\s]{1,8}$/, "")}, ${FIGURE}${motion}.`;
}

/**
 * Gives every slot of the spec a definition line. Separators are unified first, so that "<Subject
 * 01> - a woman" becomes "<Subject 1>: a woman" and the search by tag finds it.
 */
function completeSubjects(block: string, spec?: ClipSpec): string {
  const lines = block
    .split("\n")
    .map((line) =>
      line.replace(
        /^\s*<Subject\s*(\d+)\s*>\s*[：:=—–-]\s*/i,
        (_, number) => `<Subject ${Number(number)}>: `,
      ),
    );
  const missing: string[] = [];
  for (const slot of spec?.slots ?? []) {
    const isIts = (line: string) => line.startsWith(`${slot.subjectTag}:`);
    const exact = lines.findIndex(
      (line) => isIts(line) && new RegExp(`@图\\s*0*${slot.slot}(?!\\d)`).test(line),
    );
    const index = exact >= 0 ? exact : lines.findIndex(isIts);
    if (index < 0) {
      missing.push(formatSlotEnglishDesc(slot));
      continue;
    }
    if (!lines[index].includes("@图")) lines[index] += ` (from ${slot.refTag})`;
    if (isFemaleLead(slot, slot.slot === 1 && spec!.beautyLeadHint) && takesFigureWords(slot))
      lines[index] = withFigure(lines[index]);
  }
  // Generated lines for slots without one go to the end, and blank lines are removed only in that
  // case.
  return (missing.length > 0 ? [...lines.filter((line) => line.trim()), ...missing] : lines).join("\n");
}

/** A last shot that the model begins too late is moved back to where its line fits. */
function clampTail(block: string, { shots, seconds }: ClipSpec): string {
  const last = shots.at(-1)!;
  const needed = tailSecondsOf(last);
  if (shots.length < 2 || needed === 0) return block;
  return block.replace(
    new RegExp(`(\\[Shot\\s*${last.localShotNo}\\],?\\s*At )(\\d{2}:\\d{2}(?:\\.\\d+)?)`, "i"),
    (whole, head, time) => {
      const written = parseTimeTokenToSec(time);
      // If a 15-second clip's last line needs 4 seconds, a shot written at 12 leaves 3, which is
      // less than 4.15, so it goes back to its planned start, say 10. A shot is never moved to a
      // later time.
      return seconds - written < needed + 0.15 && last.relStartSec < written
        ? head + formatH3Timestamp(last.relStartSec)
        : whole;
    },
  );
}

const DEFINITIONS_END = new RegExp(`^(?:${REFERENCE_FIELDS.slice(1).join("|")}):`, "im");
/** A model may number the pictures itself, and then does so throughout. */
function asNumbered(prompt: string, spec: ClipSpec): ClipSpec {
  const subjects = subjectsIn(prompt.split(DEFINITIONS_END)[0]);
  const slots = spec.slots.map((slot) => {
    const own = subjects.find((subject) => subject.slot === slot.slot);
    return own ? { ...slot, subjectTag: `<Subject ${own.number}>` } : slot;
  });
  return { ...spec, slots };
}

const SHOT_HEAD =
  /^\[Shot\s*\d+\](?:,?\s*At \d{1,2}:\d{2}(?::\d{2})?(?:\.\d+)?)?,?(?:\s*Referencing <Subject\s*\d+>,?)?/i;
/** Who speaks, and how they sound. */
const SPEAKER = String.raw`<Subject\s*\d+>(?:\s?\([^)]{0,200}\))?(?:, (?:with|in) [^:;.]{2,90})?,?`;
const SPEAKS = String.raw`\s+speaks?(?: immediately(?: on the cut)?)? in Chinese[^:"“]{0,400}:\s*`;
/**
 * Anchored at the end, because the phrase must lead straight into the quote for the two to be
 * moved together.
 */
const SPEAKING = new RegExp(`${SPEAKER}${SPEAKS}$`, "i");

/** The model acts out a long lead-in before it speaks, and the clip ends in the middle of the line. */
function speechFirst(block: string): string {
  // Only the last shot is rearranged. Without a shot marker the section is empty, no head is found
  // and the block is returned as it is.
  const start = [...block.matchAll(/\[Shot\s*\d+\]/gi)].at(-1)?.index;
  const section = block.slice(start ?? block.length);
  const head = SHOT_HEAD.exec(section)?.[0];
  const quote = /"[^"\n]+"|“[^”\n]{1,400}”/.exec(section);
  if (!head || !quote) return block;
  const leadIn = section.slice(head.length, quote.index);
  const lastTag = leadIn.lastIndexOf("<Subject");
  const [action] = (lastTag < 0 ? leadIn : leadIn.slice(0, lastTag)).split(
    /\b(?:speaks?|speaking|says?|shouts?|yells?)\b/i,
  );
  // Two sentence ends before the quote make a lead-in long, and so do more than 180 characters of
  // action ahead of the speaker or the first speech verb.
  const isLong = (leadIn.match(/[.;](?:\s|$)/g)?.length ?? 0) >= 2 || action.length > 180;
  const phrase = isLong && SPEAKING.exec(leadIn);
  if (!phrase) return block;
  const speaks = phrase[0]
    .trim()
    .replace(/\bspeaks?(?: immediately(?: on the cut)?)?/i, "speaks immediately on the cut");
  const silent = leadIn
    .slice(0, phrase.index)
    .trim()
    .replace(/[.;,\s]{1,8}$/, "");
  const meanwhile = silent && `, simultaneously performing the framing and action (${silent})`;
  const after = section.slice(quote.index + quote[0].length).trimStart();
  // The shot '[Shot 3] She turns. She lifts the box. <Subject 1> speaks in Chinese: "…"' becomes
  // '[Shot 3] <Subject 1> speaks immediately on the cut in Chinese: "…", simultaneously performing
  // the framing and action (She turns. She lifts the box)'.
  return `${block.slice(0, start)}${head} ${speaks} ${quote[0]}${meanwhile} ${after}`.trimEnd();
}

function inOneBreath(given: string): string {
  const plain = given.replace(/…+|\.{3,}/g, "");
  const line = DUANJU_TAIL_OPENING_PAUSE_RE.test(plain) ? plain.replace(/[，,、！!？?。]+/, "") : plain;
  // A line with fewer than two inner pauses or fewer than 11 Chinese characters keeps the marks it
  // still has.
  if (countInternalDialoguePauses(line) < 2 || countCjkChars(line) < 11) return line;
  // The pause nearest to the middle stays.
  const marks = [...line.slice(0, -1).matchAll(/[，,、；;：:—。！!？?]+/g)].map(({ index }) => index);
  // In 这款纸巾，真的软，吸水快，一包用很久。 the mark after 软 is nearest to the middle, so the result is
  // 这款纸巾真的软，吸水快一包用很久。 Of two equally near the earlier one stays.
  const [middle] = marks.toSorted(
    (one, other) => Math.abs(one - line.length / 2) - Math.abs(other - line.length / 2),
  );
  // The lookahead spares a mark at the very end, so the line keeps its full stop.
  const joined = (text: string) => text.replace(/[，,、；;：:—。！!？?]+(?=.)/g, "");
  return `${joined(line.slice(0, middle))}，${joined(line.slice(middle))}`;
}

/**
 * The prompt as it is kept. The line that ends a clip is cut off when it pauses: where the storyboard has it so, its words
 * stay and its marks go.
 */
export function readyPrompt(given: string, options: ClipOptions): string {
  const prompt = sanitizeDuanjuVideoPrompt(given);
  const { shots, isTold } = readClip({ prompt }, options);
  const tail = shots.at(-1);
  if (!tail?.lines.length || !tail.lines.every(isTold)) return prompt;
  // The replacements are functions, so that a dollar sign in the text is taken literally and not
  // as a pattern.
  const text = tail.lines.reduce((rest, line) => rest.replace(line, () => inOneBreath(line)), tail.text);
  return prompt.replace(tail.text, () => text);
}

/** 林晚【冷笑】「…」 or 林晚：「…」. Of 林晚→周桂芬：「…」 and 林晚（老年）：「…」 only a reader knows who is seen to speak. */
const TURN =
  /(?:^|[」”"；;]|字[）)]|\d(?:s|秒))\s*([\p{L}\d]+)(?:【[^】]*】[:：]?|[:：])\s*[「“"]([^」”"]+)/gu;
/** Else the tag may be whom somebody speaks to. */
const BEGINS_CLAUSE = String.raw`(?<=(?:^|[.;!?\]"”]|\d:\d\d\.\d+,?|Referencing <Subject\s*\d+>,?)\s?)`;
/**
 * The speech verb and the line sit in a lookahead: a replacement exchanges the speaker phrase and
 * cannot touch the quote.
 */
const SAYS = new RegExp(`${BEGINS_CLAUSE}${SPEAKER}(?=${SPEAKS}["“]([^"”\n]+)["”])`, "gi");

/** A line is the storyboard's speaker's, whomever the model has taken for them. */
function withOwnSpeakers(block: string, { shots, slots, dialogue_lines }: ClipSpec): string {
  const turns = shots.flatMap(({ dialogueCell }) => [...dialogueCell.matchAll(TURN)]);
  return block.replace(SAYS, (said, line) => {
    const isIts = (other: string) => normalizeDialogueForMatch(other) === normalizeDialogueForMatch(line);
    const [, name = ""] = turns.find(([, , own]) => isIts(own)) ?? [];
    const [called, ...others] = picturesOf(name, slots);
    // 老板 is no 老板娘.
    if (!called || others.length > 0 || !extractRoleNameFromCharTitle(called.title).endsWith(name))
      return said;
    // A line that is planned more than once does not tell who says it here, so its speaker stays.
    // Otherwise the whole phrase gives way to the tag, including the description of voice or look,
    // which belonged to somebody else.
    return said.includes(called.subjectTag) || dialogue_lines.filter(isIts).length > 1
      ? said
      : called.subjectTag;
  });
}

function completeDetail(given: string, spec?: ClipSpec): string {
  let block = /^Raw unedited live-action/i.test(given) ? given : `${CLEAN_LENS_STATEMENT_EN}\n${given}`;
  // A zero time on the first shot is dropped; the lookahead keeps a real offset such as 00:00.500.
  block = outsideQuotes(block, (part) =>
    part.replace(/\[Shot 1\],?\s*At 00:00(?:\.0+)?(?!\.?\d),?[ \t]*/gi, "[Shot 1] "),
  );
  // A single 1.3x anywhere in the block counts as the cadence being given, so it is not written in
  // twice.
  if (spec?.dialogue_lines.length && !/1\.3x/i.test(block)) {
    block = block.replace(/(speaks(?: immediately(?: on the cut)?)? in Chinese)\s*:/gi, `$1 ${CADENCE}:`);
  }
  // speechFirst comes last, so that it moves the speaking phrase with its speaker and cadence
  // already in place.
  return speechFirst(spec ? clampTail(withOwnSpeakers(block, spec), spec) : block);
}

const quotesIn = (text: string) =>
  [...text.matchAll(/"([^"\n]+)"|“([^”\n]+)”|「([^」\n]+)」/g)].map(
    ({ 0: whole, 1: a, 2: b, 3: c, index }) => ({
      key: normalizeDialogueForMatch(a ?? b ?? c),
      index,
      end: index + whole.length,
    }),
  );

/** Whose name stands last before the line. */
function speakerOf(line: string, { dialogueCell }: ClipShot, { slots }: ClipSpec): string | undefined {
  // Quotes, stage directions, brackets and times are blanked, so that the last run of letters is a
  // name: 林晚【冷笑】「 yields 林晚. A name that fits no picture, or several, gives undefined.
  const name = dialogueCell
    .slice(0, dialogueCell.indexOf(line))
    .replace(
      /「[^」]{0,120}」|“[^”]{0,120}”|"[^"]{0,120}"|【[^】]{0,48}】|[（(][^）)]{0,40}[）)]|\d(?:s|秒)/g,
      " ",
    )
    .split(/[^\p{L}]+/u)
    .findLast(Boolean);
  const called = picturesOf(name ?? "", slots);
  return called.length === 1 ? called[0].subjectTag : undefined;
}

/**
 * Where two speak in one shot, a model may let only the first of them. Its lines must all be the storyboard's: one that
 * it has changed would be heard twice. `byAnyVoice`: also a line whose speaker has no picture.
 */
export function withDroppedLines(prompt: string, given: ClipSpec, byAnyVoice: boolean): string {
  const spec = asNumbered(prompt, given);
  const keys = spec.dialogue_lines.map(normalizeDialogueForMatch);
  return inBlock(prompt, "detailed_description", "overall_soundscape|non_diegetic_music", (written) => {
    // Either text may contain the other, so a line the model has split still counts as planned.
    // Quotes without Chinese characters are ignored.
    const isPlanned = ({ key }: { key: string }) =>
      countCjkChars(key) === 0 || keys.some((line) => line.includes(key) || key.includes(line));
    if (!quotesIn(written).every(isPlanned)) return written;
    let block = written;
    for (const shot of spec.shots) {
      for (const [index, line] of shot.dialogues.entries()) {
        // Read again for each line, because an insertion shifts the positions of the quotes behind
        // it.
        const quotes = quotesIn(block);
        const finds = (text: string) =>
          quotes.find(({ key }) => key.includes(normalizeDialogueForMatch(text)));
        const speaker = speakerOf(line, shot, spec) ?? (byAnyVoice ? "An off-screen voice" : "");
        const start = block.search(new RegExp(`\\[Shot\\s*${shot.localShotNo}\\]`, "i"));
        if (finds(line) || !speaker || start < 0) continue;
        const head = start + (SHOT_HEAD.exec(block.slice(start))?.[0].length ?? 0);
        // A later line goes right behind the quote of the one before it. The first line of a shot,
        // or one whose predecessor is not found, goes behind the shot's head.
        const place = (index > 0 && finds(shot.dialogues[index - 1])?.end) || head;
        const said = `${speaker} speaks in Chinese ${CADENCE}: "${line}"`;
        block = `${block.slice(0, place)} ${said}${block.slice(place)}`;
      }
    }
    return block;
  });
}

export function normalizeCompiledH3Prompt(answer: string, given?: ClipSpec): string {
  if (!answer.trim()) return "";
  let text = plainForm(answer.trim());
  // The numbering is read before definitions are filled in, so that generated lines and corrected
  // speakers use the model's tags.
  const spec = given && asNumbered(text, given);
  if (spec?.slots.length && !/subject_definitions:/i.test(text)) {
    text = `subject_definitions:\n${spec.slots.map(formatSlotEnglishDesc).join("\n")}\n\n${text}`;
  }
  text = inBlock(text, "subject_definitions", NAMES, (block) => completeSubjects(block, spec));
  text = inBlock(text, "detailed_description", "overall_soundscape|non_diegetic_music", (block) =>
    completeDetail(block, spec),
  );
  // What the model wrote about music is dropped together with everything behind that heading, and
  // the block is N/A in every prompt.
  text = `${text.split(/non_diegetic_music:/i)[0].trimEnd()}\n\nnon_diegetic_music:\nN/A`;
  // Scrubbing comes last so that it also covers the text added above.
  return outsideQuotes(text, scrubForbiddenH3MetaTokens).trim();
}
