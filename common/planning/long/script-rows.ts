import { LONGFILM_SHOT_TARGET } from "../../models/catalogue";
import { longfilmSingleShot } from "../../models/longfilm";
import { spokenLength } from "../../prompts/structured-prompt";
import { sum } from "../../values";
import { joinSpeech } from "../timed-words";
import { planFromScript } from "./beat-planner";
import { LONGFILM_DEFAULT_SHOT_PROMPT } from "./film-prompts";
import type { LongfilmBeat, LongfilmPlanShot } from "./records";

/* The shot table of a script: its pictures follow the reading. */

export const LONGFILM_SCRIPT_MAX_CHARS = 2800;

/** Only until it has been read. */
export const longfilmScriptSeconds = (chars: number) => Math.max(4, Math.round(chars / 4.5));

export const scriptShotCount = (total: number, modelMax: number) =>
  longfilmSingleShot(total, modelMax) ? 1 : Math.ceil(total / Math.min(modelMax, LONGFILM_SHOT_TARGET));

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

/** `answered` is a model's split; one without any line is none. */
export function scriptRows(script: string, total: number, modelMax: number, answered: LongfilmBeat[] | null) {
  const count = scriptShotCount(total, modelMax);
  const split = answered?.some(({ line }) => line) ? answered : splitScriptLocally(script, count);
  const beats =
    count === 1 ? [{ line: script, prompt: answered?.[0].prompt ?? "" }] : fitting(split, total, modelMax);
  const plan = planFromScript({ total, modelMax, beats });
  const shots = plan.segments.map(
    ({ index, start, end, span, seconds, text, prompt }): LongfilmPlanShot => ({
      index,
      start,
      end,
      span,
      seconds,
      prompt: prompt || LONGFILM_DEFAULT_SHOT_PROMPT,
      line: text,
    }),
  );
  return { plan, shots };
}
