import { MIN_USEFUL_SHOT_SECONDS } from "../models/catalogue";
import { soundOf, spokenLength } from "../prompts/structured-prompt";
import { evenShotCuts, stretchesOf } from "../seconds";
import { clamp, hundredths, sum } from "../values";
import { fillSceneCuts } from "./replicate/scene-cuts";
import { charsPerMinute, RATE_TOLERANCE } from "./replicate/speech-rate";
import { joinSpeech, type TimedWord } from "./timed-words";

/* Cuts a film into shots that one take can make, each spoken at about the pace of the whole. */

const PAUSE_CUT_SECONDS = 0.28;
const FULL_STOP_SECONDS = 0.65;
const DEFAULT_SHOT_SECONDS = 8;

export interface Speech {
  words: TimedWord[];
  segments: { start: number; end: number; text: string }[];
}

/** Where a shot stands in its film. */
export interface PlacedShot {
  index: number;
  start: number;
  end: number;
  span: number;
  /** To request. */
  seconds: number;
}

export interface ScheduledShot extends PlacedShot {
  text: string;
  chars: number;
  cpm: number;
  drift: number;
  /** It is spoken much faster or slower than the film. */
  warn: boolean;
}

export interface ShotLimits {
  minSeconds: number;
  maxSeconds: number;
  /** A shorter shot is not worth a generation, even where the model would make it. */
  guardSeconds: number;
  minShotsByMax: number;
  maxShotsByMin: number;
}

export interface ShotSchedule extends ShotLimits {
  shots: ScheduledShot[];
  total: number;
  baselineCpm: number;
  strategy: "empty" | "even" | "pause" | "segment" | "scene";
}

const middleIn = (start: number, end: number) => (spoken: { start: number; end: number }) => {
  const middle = (spoken.start + spoken.end) / 2;
  return middle >= start && middle < end;
};
const isPause = (before: TimedWord | undefined, next: TimedWord | undefined) =>
  before && next ? hundredths(next.start - before.end) >= PAUSE_CUT_SECONDS : false;
const charsOf = (words: TimedWord[]) => sum(words.map(({ word }) => spokenLength(word)));

export function shotLimits(total: number, minSeconds: number, maxSeconds: number): ShotLimits {
  const guardSeconds = Math.max(minSeconds, MIN_USEFUL_SHOT_SECONDS);
  const minShotsByMax = Math.max(1, Math.ceil(total / maxSeconds));
  const maxShotsByMin = Math.max(1, Math.floor(total / guardSeconds));
  return { minSeconds, maxSeconds, guardSeconds, minShotsByMax, maxShotsByMin };
}

/** Shortly after the start: the first frames may still belong to the shot before. */
export function shotFrameTime({ start, end }: { start: number; end: number }): number {
  const offset = clamp(0.28 * (end - start), 0.1, 0.45);
  return hundredths(Math.min(start + offset, Math.max(start + 0.05, end - 0.08)));
}

/**
 * Which words a moment parts from those before it. The middle of a word decides; but a sentence of which only a word or
 * two lie beyond stays whole, unless the speaker pauses there.
 */
function wordsAfter({ words, segments }: Speech, time: number): Set<TimedWord> {
  const isAfter = middleIn(time, Number.POSITIVE_INFINITY);
  const after = new Set(words.filter(isAfter));
  const [first] = after;
  if (isPause(words[words.indexOf(first) - 1], first)) return after;
  for (const { start, end } of segments.filter((one) => one.start < time && time < one.end)) {
    const sentence = words.filter(middleIn(start, end));
    const chars = charsOf(sentence);
    const late = charsOf(sentence.filter(isAfter));
    const isFew = (part: number) => part <= Math.max(2, Math.round(0.12 * chars)) && part < chars / 3;
    if (isFew(late)) for (const word of sentence) after.delete(word);
    else if (isFew(chars - late)) for (const word of sentence) after.add(word);
  }
  return after;
}

const holdsAll = (text: string, words: TimedWord[]) => {
  const sound = soundOf(text);
  let from = 0;
  return words.every(({ word }) => {
    const at = sound.indexOf(soundOf(word), from);
    from = at + soundOf(word).length;
    return at >= 0;
  });
};

/** The recogniser's own sentences where they fit the shot; else its words, with marks where it paused. */
export function sliceDialogueText(speech: Speech, start: number, end: number): string {
  const [begun, gone] = [start, end].map((time) => wordsAfter(speech, time));
  const own = speech.words.filter((word) => begun.has(word) && !gone.has(word));
  const pieces = own.map(({ word, start: begins }, at) => {
    if (at === 0 || /[，。！？、；：,.!?;:]$/.test(own[at - 1].word)) return word;
    const gap = hundredths(begins - own[at - 1].end);
    return (gap >= FULL_STOP_SECONDS ? "。" : gap >= PAUSE_CUT_SECONDS ? "，" : "") + word;
  });
  const wordLine = joinSpeech(pieces).trim();

  const sentences = speech.segments
    .filter((segment) => segment.start < segment.end)
    .filter(middleIn(start, end));
  const sentenceLine = joinSpeech(sentences.map(({ text }) => text.trim()));
  const isInside = sentences.every(
    (segment) =>
      segment.start >= start - 0.18 &&
      segment.end <= end + 0.18 &&
      speech.words.filter(middleIn(segment.start, segment.end)).every((word) => own.includes(word)),
  );
  const chars = spokenLength(wordLine);
  const agrees =
    chars === 0 || Math.abs(spokenLength(sentenceLine) - chars) <= Math.max(2, Math.round(0.12 * chars));
  // Sentences are timed roughly: one may hold a word that the shot beside this one says.
  const from = speech.words.indexOf(own[0]);
  const [before, after] = [speech.words[from - 1], speech.words[from + own.length]];
  const isWhole =
    holdsAll(sentenceLine, own) &&
    !(before && holdsAll(sentenceLine, [before, ...own])) &&
    !(from >= 0 && after && holdsAll(sentenceLine, [...own, after]));
  return sentenceLine && isInside && agrees && isWhole ? sentenceLine : wordLine;
}

/** A line, and its pace over a span. */
export function countLine(text: string, span: number, baselineCpm: number) {
  const chars = spokenLength(text);
  const cpm = charsPerMinute(chars, span);
  const drift = cpm && baselineCpm ? hundredths((cpm - baselineCpm) / baselineCpm) : 0;
  return { text, chars, cpm, drift, warn: Math.abs(drift) > RATE_TOLERANCE };
}

export function buildShotsFromBounds(
  bounds: { start: number; end: number }[],
  plan: { minSeconds: number; maxSeconds: number; baselineCpm: number },
  lineOf: (start: number, end: number, index: number) => string,
): ScheduledShot[] {
  return bounds.map((bound, index) => {
    const [start, end] = [hundredths(bound.start), hundredths(bound.end)];
    const span = hundredths(end - start);
    const seconds = clamp(Math.round(span), plan.minSeconds, plan.maxSeconds);
    return {
      index,
      start,
      end,
      span,
      seconds,
      ...countLine(lineOf(start, end, index), span, plan.baselineCpm),
    };
  });
}

/** Among the candidates, the cuts that keep every shot's pace nearest to the film's; even ones when none will do. */
function pickShotCuts(
  candidates: number[],
  count: number,
  words: TimedWord[],
  { total, guardSeconds, maxSeconds, baselineCpm }: Omit<ShotSchedule, "shots" | "strategy">,
): number[] {
  const points = [0, ...candidates, total];
  const spokenBefore = points.map((point) => charsOf(words.filter(middleIn(0, point))));
  let ways = new Map([[0, { cost: 0, cuts: [] as number[] }]]);
  for (let step = 0; step < count; step++) {
    const next: typeof ways = new Map();
    for (const [from, way] of [...ways].sort(([a], [b]) => a - b)) {
      for (let to = from + 1; points[to] - points[from] <= maxSeconds + 0.05; to++) {
        const span = points[to] - points[from];
        if (span < guardSeconds - 0.05) continue;
        const cpm = (spokenBefore[to] - spokenBefore[from]) / (span / 60);
        const cost = way.cost + (baselineCpm ? ((cpm - baselineCpm) / baselineCpm) ** 2 : 0);
        const known = next.get(to);
        if (!known || cost < known.cost) next.set(to, { cost, cuts: [...way.cuts, points[to]] });
      }
    }
    ways = next;
  }
  return ways.get(points.length - 1)?.cuts.slice(0, -1) ?? evenShotCuts(total, count);
}

function speechCuts({ words, segments }: Speech, total: number) {
  const pauses = words.filter((word, at) => isPause(word, words[at + 1]));
  const candidates: number[] = [];
  for (const time of [...pauses, ...segments].map(({ end }) => hundredths(end))) {
    const isNew = candidates.every((known) => hundredths(Math.abs(known - time)) >= 0.35);
    if (time > 0 && time < total - 0.2 && isNew) candidates.push(time);
  }
  const strategy = candidates.length === 0 ? "even" : pauses.length > 0 ? "pause" : "segment";
  return { candidates: candidates.sort((a, b) => a - b), strategy } as const;
}

export interface ScheduleOptions {
  duration: number;
  /** The shortest and the longest take of the model. */
  range: [number, number];
  transcript?: Speech | null;
  shotCount?: number;
  /** The cuts of the picture. */
  preferCuts?: number[];
  targetSeconds?: number;
  preferDialogue?: boolean;
  maxSecondsCap?: number;
}

export function planShotSchedule(options: ScheduleOptions): ShotSchedule {
  const [shortest, longest] = options.range;
  const total = Math.max(0, options.duration);
  const limits = shotLimits(
    total,
    shortest,
    Math.max(shortest, Math.min(longest, options.maxSecondsCap || longest)),
  );
  const speech = options.transcript ?? { words: [], segments: [] };
  const plan = { ...limits, total, baselineCpm: charsPerMinute(charsOf(speech.words), total) };
  if (total === 0) return { ...plan, shots: [], strategy: "empty" };

  const spoken = speechCuts(speech, total);
  const seen = (options.preferCuts ?? []).map(hundredths).filter((cut) => cut > 0.4 && cut < total - 0.4);
  const followsPicture = seen.length > 0 && !(options.preferDialogue && spoken.candidates.length > 0);

  const target = Math.max(
    MIN_USEFUL_SHOT_SECONDS,
    Math.min(options.targetSeconds || DEFAULT_SHOT_SECONDS, plan.maxSeconds),
  );
  const wished = Math.round(options.shotCount || total / target);
  // Where the two bounds cross, a shot had rather be too short than too long.
  const count = Math.max(plan.minShotsByMax, Math.min(wished, plan.maxShotsByMin));
  const cuts = followsPicture
    ? fillSceneCuts(seen, total, count, plan.guardSeconds, plan.maxSeconds)
    : pickShotCuts(spoken.candidates, count, speech.words, plan);
  const shots = buildShotsFromBounds(stretchesOf(cuts, total), plan, (start, end) =>
    sliceDialogueText(speech, start, end),
  );
  return { ...plan, shots, strategy: followsPicture ? "scene" : spoken.strategy };
}
