import { LONGFILM_SHOT_TARGET } from "../../models/catalogue";
import { longfilmSingleShot } from "../../models/longfilm";
import { spokenLength } from "../../prompts/structured-prompt";
import { sum } from "../../values";
import { joinSpeech } from "../timed-words";
import { followReading, planFromScript } from "./beat-planner";
import { LONGFILM_DEFAULT_SHOT_PROMPT } from "./film-prompts";
import type { LongfilmBeat, LongfilmPlanShot } from "./records";
import type { SegmentPlan } from "./segment-plan";

/* The shot table of a script: its pictures follow the reading. */

export const LONGFILM_SCRIPT_MAX_CHARS = 2800;

/** Only until it has been read. */
export const longfilmScriptSeconds = (chars: number) => Math.max(4, Math.round(chars / 4.5));

/** With room for segments that end at sentences; two of which the last may be full need none. */
export const scriptShotCount = (total: number, modelMax: number) =>
  longfilmSingleShot(total, modelMax)
    ? 1
    : Math.ceil(
        total / Math.min(total <= (5 * modelMax) / 3 ? modelMax : (2 * modelMax) / 3, LONGFILM_SHOT_TARGET),
      );

/** Whole sentences in at most `count` beats. */
export function splitScriptLocally(script: string, count: number): LongfilmBeat[] {
  const sentences = script
    .split(/(?<=[。！？!?；;\n])/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);
  const most = Math.max(1, Math.round(count) || 1);
  const room = (1.35 * spokenLength(script)) / most;
  const lines: string[] = [];
  for (const sentence of sentences) {
    const open = lines.at(-1);
    if (open === undefined || (spokenLength(open + sentence) > room && lines.length < most))
      lines.push(sentence);
    else lines[lines.length - 1] = joinSpeech([open, sentence]);
  }
  return lines.map((line) => ({ line, prompt: "" }));
}

/** Models change marks and blanks; the words are what counts. */
const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, "");

/**
 * Where a line that a model has copied begins among the letters of its script. One with a wrong letter is found by four
 * others near its beginning, and begins at one of the `openings`.
 */
function startOf(line: string, letters: string, from: number, openings: Set<number>): number {
  const exact = letters.indexOf(line, from);
  const near = Array.from({ length: Math.min(9, line.length - 3) }, (_, at) => {
    const found = letters.indexOf(line.slice(at, at + 4), from);
    return found < 0 ? Number.POSITIVE_INFINITY : Math.max(from, found - at);
  });
  const start = exact < 0 ? Math.min(...near) : exact;
  return [start, start - 1, start + 1].find((at) => at >= from && openings.has(at)) ?? start;
}

/**
 * The script itself, cut where the answered lines begin: a model drops sentences. When it has other words than the
 * script, only its descriptions are of use.
 */
function cutByAnswer(script: string, answered: LongfilmBeat[], count: number): LongfilmBeat[] {
  const spoken = answered.filter(({ line }) => lettersOf(line));
  const places = [...script.matchAll(/[\p{L}\p{N}]/gu)].flatMap(({ 0: letter, index }) =>
    Array.from(letter.split(""), () => index),
  );
  const letters = lettersOf(script);
  const openings = new Set([...places.keys()].filter((at) => places[at] - 1 !== places[at - 1]));
  const starts: number[] = [];
  let end = 0;
  for (const line of spoken.map((beat) => lettersOf(beat.line))) {
    const start = startOf(line, letters, end, openings);
    if (start === Number.POSITIVE_INFINITY) break;
    starts.push(places[start]);
    end = start + line.length;
    if (letters.startsWith(line, start)) openings.add(end);
    // A letter too many must not hide where the next line begins.
    else end -= 1;
  }
  if (spoken.length === 0 || starts.length < spoken.length) {
    const lines = splitScriptLocally(script, count);
    return lines.map(({ line }, at) => ({
      line,
      prompt: answered[Math.floor((at * answered.length) / lines.length)].prompt,
    }));
  }
  // A quotation's opening mark belongs to what it opens.
  const cuts = starts.map(
    (start) => start - (/[“‘「『（《【(]*$/.exec(script.slice(0, start))?.[0].length ?? 0),
  );
  return spoken.map(({ prompt }, at) => ({
    line: script.slice(at === 0 ? 0 : cuts[at], cuts[at + 1]).trim(),
    prompt,
  }));
}

/** As near the middle as can be: at a sentence's end, else at a comma, else between two words or characters. */
function halves(line: string): string[] | undefined {
  for (const seam of [/[。！？!?；;\n]+[”」』"]?|\.\s/g, /[，,、：:]/g, /\s+/g, /./gsu]) {
    const cuts = [...line.matchAll(seam)]
      .map((found) => found.index + found[0].length)
      .filter((at) => spokenLength(line.slice(0, at)) > 0 && spokenLength(line.slice(at)) > 0);
    const [cut] = cuts.sort((a, b) => Math.abs(a - line.length / 2) - Math.abs(b - line.length / 2));
    if (cut) return [line.slice(0, cut).trim(), line.slice(cut).trim()];
  }
  return undefined;
}

/** A beat that takes longer to read than one generation lasts would pull all later pictures off their words. */
function fitting(given: LongfilmBeat[], total: number, modelMax: number): LongfilmBeat[] {
  const beats = [...given];
  while (beats.length < Math.floor(total / 4)) {
    const lengths = beats.map(({ line }) => spokenLength(line));
    const at = lengths.indexOf(Math.max(...lengths));
    const fits = beats.length * modelMax >= total && (lengths[at] / sum(lengths)) * total < modelMax + 0.5;
    const parts = fits ? undefined : halves(beats[at].line);
    if (!parts) break;
    beats.splice(at, 1, ...parts.map((line) => ({ ...beats[at], line })));
  }
  return beats;
}

type Listen = (lines: string[]) => Promise<number[]>;

/** The plan in step with its reading. What takes longer to read than one generation lasts is divided. */
async function heard(plan: SegmentPlan, modelMax: number, listen: Listen): Promise<SegmentPlan> {
  const { segments, total } = plan;
  if (segments.length < 2) return plan;
  const starts = await listen(segments.map(({ text }) => text));
  const isLong = (at: number) => (starts[at + 1] ?? total) - starts[at] > modelMax + 0.5;
  const beats = segments.flatMap(({ text, prompt = "" }, at) =>
    ((isLong(at) && halves(text)) || [text]).map((line) => ({ line, prompt })),
  );
  const isDivided = beats.length > segments.length && beats.length <= Math.floor(total / 4);
  if (!isDivided) return followReading(plan, starts, modelMax);
  return heard(planFromScript({ total, modelMax, beats }), modelMax, listen);
}

/**
 * `answered` is a model's split. `listen` tells when each of some lines begins in the
 * reading, or nothing: the lengths of the lines alone know of no pause between two paragraphs.
 */
export async function scriptRows(
  script: string,
  total: number,
  modelMax: number,
  answered: LongfilmBeat[] | null,
  listen: Listen = async () => [],
) {
  const count = scriptShotCount(total, modelMax);
  const split = answered ? cutByAnswer(script, answered, count) : splitScriptLocally(script, count);
  const beats =
    count === 1 ? [{ line: script, prompt: answered?.[0].prompt ?? "" }] : fitting(split, total, modelMax);
  const plan = await heard(planFromScript({ total, modelMax, beats }), modelMax, listen);
  const shots = plan.segments.map(
    (segment): LongfilmPlanShot => ({
      ...segment,
      prompt: segment.prompt || LONGFILM_DEFAULT_SHOT_PROMPT,
      line: segment.text,
    }),
  );
  return { plan, shots };
}

/**
 * The numbers of the rows that would film the same again: a beat that takes longer to read than one generation lasts has
 * only one picture.
 */
export const repeatedRows = (shots: LongfilmPlanShot[]): number[] =>
  shots.flatMap(({ index, prompt }, at) => (prompt === shots[at - 1]?.prompt ? index + 1 : []));
