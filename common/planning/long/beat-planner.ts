import { spokenLength } from "../../prompts/structured-prompt";
import { smallestPair } from "../../seconds";
import { asNumber, asText, clamp, sum, trimmedText } from "../../values";
import { joinSpeech } from "../timed-words";
import { type SegmentPlan, segmentOf, segmentPlanOf } from "./segment-plan";

/* Shares a length out among beats, in whole seconds that add up: the film is laid over one sound track. */

interface BeatLimits {
  total?: number;
  modelMax?: number;
  minSeconds?: number;
}

export interface ScriptBeat {
  prompt: string;
  line: string;
}

const positive = (value: unknown) =>
  Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : 0;

/**
 * By weight. Shares that fall out of bounds are pinned many at once, since nudging them one by one can oscillate; but
 * only those on the side that weighs more, or the others would not make up for them.
 */
function distributeSeconds(
  shares: number[],
  total: number,
  minSeconds: number,
  maxSeconds: number,
): number[] {
  const weights = shares.map((share) => positive(share) || 1);
  const seconds = weights.map(() => minSeconds);
  let open = weights.map((_, at) => at);
  let remainder = total;
  while (open.length > 0 && remainder > 0) {
    const perWeight = remainder / sum(open.map((at) => weights[at]));
    const held = (at: number) => clamp(weights[at] * perWeight, minSeconds, maxSeconds);
    const gain = (at: number) => held(at) - weights[at] * perWeight;
    const excess = sum(open.map(gain));
    const closed = open.filter((at) => excess === 0 || gain(at) * excess > 0);
    for (const at of closed) {
      seconds[at] = held(at);
      remainder -= seconds[at];
    }
    open = open.filter((at) => !closed.includes(at));
  }
  return seconds;
}

/** What rounding gains or loses is repaid from the end of the list. */
export function roundToSeconds(
  values: number[],
  total: number,
  minSeconds: number,
  maxSeconds: number,
): number[] {
  const seconds = values.map((value) => clamp(Math.round(asNumber(value)), minSeconds, maxSeconds));
  let drift = Math.round(total - sum(seconds));
  for (let before = 0; drift !== 0 && drift !== before; ) {
    before = drift;
    for (let at = seconds.length - 1; at >= 0 && drift !== 0; at--) {
      const step = clamp(seconds[at] + Math.sign(drift), minSeconds, maxSeconds) - seconds[at];
      seconds[at] += step;
      drift -= step;
    }
  }
  return seconds;
}

const limitsOf = (limits: BeatLimits) => ({
  total: Math.max(0, Math.round(asNumber(limits.total))),
  max: Math.max(4, Math.round(asNumber(limits.modelMax) || 30)),
  min: Math.max(2, Math.round(asNumber(limits.minSeconds) || 4)),
});

/**
 * The ends are rounded, not the lengths: their errors would add up, and the pictures run ahead of the words. The last
 * segment takes what the bounds leave over, even beyond them; `validatePlan` says so.
 */
function laySegments(
  beats: { share: number; text?: string }[],
  { total, min, max }: ReturnType<typeof limitsOf>,
) {
  const shares = beats.map(({ share }) => share);
  const seconds = distributeSeconds(shares, total, min, max);
  let end = 0;
  return beats.map(({ text }, at) => {
    const start = end;
    // A half goes up whatever the last digits of the sum are, or a segment could lose a second beyond its bounds.
    end = at === beats.length - 1 ? total : Math.round(sum(seconds.slice(0, at + 1)) + 1e-6);
    return segmentOf(at, start, end, trimmedText(text), Math.max(min, end - start));
  });
}

const nothingToPlan = () => segmentPlanOf([], 0, "empty", ["目标时长是 0，没法分段"]);

/** Beats beyond the count that the limits allow are not used. */
export function planFromBeats(
  options: BeatLimits & {
    beats?: { seconds?: number; weight?: number; text?: string }[];
    maxCount?: number;
  } = {},
): SegmentPlan {
  const limits = limitsOf(options);
  const { total, min, max } = limits;
  if (total === 0) return nothingToPlan();
  const { beats = [] } = options;
  const most = Math.min(
    Math.floor(total / min),
    Math.round(asNumber(options.maxCount)) || Number.POSITIVE_INFINITY,
  );
  const count = Math.max(1, Math.min(Math.max(beats.length, Math.ceil(total / max)), most));
  const used = Array.from({ length: count }, (_, at) => {
    const { seconds, weight, text } = beats[at] ?? {};
    return { share: positive(seconds) || positive(weight) || 1, text };
  });
  return segmentPlanOf(laySegments(used, limits), total, beats.length > 0 ? "beat" : "even");
}

/** Joins the shortest neighbours: that keeps the rhythm best, and no line is lost. */
export function mergeBeats(beats: Partial<ScriptBeat>[], maxCount: number): ScriptBeat[] {
  const merged = beats.map(({ prompt, line }) => ({ prompt: asText(prompt), line: asText(line) }));
  while (merged.length > Math.max(1, maxCount)) {
    const at = smallestPair(merged, ({ line }) => spokenLength(line));
    const [first, second] = merged.slice(at);
    const prompt = [first.prompt, second.prompt].filter(Boolean).join(" ");
    merged.splice(at, 2, { prompt, line: joinSpeech([first.line, second.line]) });
  }
  return merged;
}

/** A narration is read at an even pace, so its length is shared out by the text of each line. */
export function planFromScript(options: BeatLimits & { beats?: Partial<ScriptBeat>[] } = {}): SegmentPlan {
  const limits = limitsOf(options);
  if (limits.total === 0) return nothingToPlan();
  const written = (options.beats ?? []).filter(
    ({ line, prompt }) => trimmedText(line) || trimmedText(prompt),
  );
  if (written.length === 0) return planFromBeats({ ...options, beats: [] });

  const beats = mergeBeats(written, Math.floor(limits.total / limits.min));
  const shares = beats.map(({ line, prompt }) => ({
    share: spokenLength(line) || spokenLength(prompt),
    text: line,
  }));
  const segments = laySegments(shares, limits).map((segment, at) => ({
    ...segment,
    prompt: beats[at].prompt.trim(),
  }));
  return segmentPlanOf(segments, limits.total, "script");
}

/**
 * As the plan of a script, over a reading that has been heard: each segment begins with its words, as near as whole
 * seconds and the bounds allow. No difference is handed on to the next.
 */
export function followReading(plan: SegmentPlan, starts: number[], modelMax: number): SegmentPlan {
  const { segments, total } = plan;
  if (starts.length !== segments.length) return plan;
  const { min, max } = limitsOf({ modelMax });
  let end = 0;
  const followed = segments.map(({ text, ...segment }, at) => {
    const start = end;
    const later = segments.length - 1 - at;
    const [least, most] = [
      Math.max(start + min, total - later * max),
      Math.min(start + max, total - later * min),
    ];
    end = later === 0 ? total : clamp(Math.round(starts[at + 1]), least, Math.max(least, most));
    return { ...segment, ...segmentOf(at, start, end, text, Math.max(min, end - start)) };
  });
  return segmentPlanOf(followed, total, "script");
}
