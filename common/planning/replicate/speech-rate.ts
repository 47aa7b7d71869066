/*
 * Compares the speed of a line with a reference rate and labels it as fitting, fast or slow. Text
 * without spoken characters is empty, whatever its span.
 */
import { spokenLength } from "../../prompts/structured-prompt";
import { hundredths } from "../../values";

/* Whether a line fits the seconds of its shot. */

const DEFAULT_BASELINE_CPM = 285;
export const RATE_TOLERANCE = 0.25;

export interface SpeechRate {
  chars: number;
  /** Spoken characters a minute. */
  cpm: number;
  /** From the reference rate; positive is faster. */
  drift: number;
  status: "empty" | "ok" | "fast" | "slow";
  label: string;
}

export const charsPerMinute = (chars: number, seconds: number) =>
  seconds > 0 ? Math.round(chars / (seconds / 60)) : 0;

export function evaluateSpeechRate(text: string | undefined, span: number, baselineCpm = 0): SpeechRate {
  const chars = spokenLength(text);
  if (chars === 0) return { chars, cpm: 0, drift: 0, status: "empty", label: "无台词" };
  const cpm = charsPerMinute(chars, span);
  const reference = baselineCpm > 0 ? baselineCpm : DEFAULT_BASELINE_CPM;
  // Without a positive span the rate is 0, which counts as no drift and so as fitting.
  const drift = cpm ? hundredths((cpm - reference) / reference) : 0;
  const percent = `${Math.round(drift * 100)}%`;
  // The rounded drift is tested: 357 a minute gives 0.25 and fits, 358 gives 0.26 and is fast.
  if (Math.abs(drift) <= RATE_TOLERANCE) return { chars, cpm, drift, status: "ok", label: "贴合" };
  if (drift > 0) return { chars, cpm, drift, status: "fast", label: `偏快 +${percent}` };
  // A negative percentage brings its own minus sign.
  return { chars, cpm, drift, status: "slow", label: `偏慢 ${percent}` };
}
