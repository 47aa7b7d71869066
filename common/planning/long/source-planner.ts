/*
 * Plans where a film is divided into segments that a video model can make. Scene cuts, pauses,
 * sentence ends and word ends become one sorted list of candidates, in seconds. A film that fits
 * one segment is split at most once, at a scene cut; a longer one is walked from the start, each
 * chosen cut becoming the cursor for the next, until the rest fits. Without candidates it is
 * divided evenly. Limits are settled before any of this, because each step relies on them being
 * consistent.
 */
import { coveringSeconds, evenShotCuts, stretchesOf } from "../../seconds";
import { asNumber, clamp, hundredths } from "../../values";
import { normalizeWords, textBetween } from "../timed-words";
import { type SegmentPlan, segmentOf, segmentPlanOf } from "./segment-plan";

/* Splits a source film at its cuts and pauses. A segment rather grows to the model's limit than ends inside a line. */

const SEGMENT_DEFAULTS = Object.freeze({
  targetSpan: 12,
  minSpan: 9,
  maxSpan: 13,
  hardMin: 4,
  pauseGapMs: 250,
});

/** The strongest first. */
const KINDS = ["cut", "pause", "sentence", "word"] as const;
type CutKind = (typeof KINDS)[number];
/**
 * All kinds except "word", which may fall inside a sentence.
 */
const BETWEEN_LINES: CutKind[] = ["cut", "pause", "sentence"];

export interface CutCandidate {
  time: number;
  kind: CutKind;
}

interface Evidence {
  /**
   * Untyped on purpose of use: everything that reads it goes through normalizeWords first.
   */
  words?: unknown;
  segments?: { end?: number }[];
  /** Of the picture. */
  cuts?: number[];
  pauseGapMs?: number;
}

export interface SegmentOptions extends Evidence {
  duration?: number;
  modelMax?: number;
  targetSpan?: number;
  minSpan?: number;
  maxSpan?: number;
  hardMin?: number;
  /** A wish; it only changes the target length. */
  count?: number;
}

function buildCutCandidates({ total = 0, ...evidence }: Evidence & { total?: number }): CutCandidate[] {
  const candidates: CutCandidate[] = [];
  // Moments within 0.2 s of either end are refused, as are non-numbers; a total of 0 switches off
  // the check at the end.
  function add(moment: number | undefined, kind: CutKind) {
    const time = hundredths(Number(moment));
    if (!Number.isFinite(time) || time <= 0.2 || (total > 0 && time >= hundredths(total - 0.2))) return;
    // Candidates closer than 0.3 s merge: the first one's time stays and the stronger kind wins. A
    // word at 7.0 and a sentence end at 7.1 become a sentence at 7.0. Picture cuts are added
    // first, so their exact times survive.
    const near = candidates.find((known) => hundredths(Math.abs(known.time - time)) < 0.3);
    if (!near) candidates.push({ time, kind });
    else if (KINDS.indexOf(kind) < KINDS.indexOf(near.kind)) near.kind = kind;
  }
  const words = normalizeWords(evidence.words);
  const pause = evidence.pauseGapMs || SEGMENT_DEFAULTS.pauseGapMs;
  for (const cut of evidence.cuts ?? []) add(cut, "cut");
  // Because of the slice, the index points at the word before; the candidate lies at that word's
  // end, not in the middle of the gap. Rounding to milliseconds keeps a gap of exactly 250 ms from
  // failing through floating-point error.
  words.slice(1).forEach(({ start }, before) => {
    const { end } = words[before];
    add(end, Math.round((start - end) * 1000) >= pause ? "pause" : "word");
  });
  for (const segment of evidence.segments ?? []) add(segment?.end, "sentence");
  return candidates.sort((a, b) => a.time - b.time);
}

function limitsOf(options: SegmentOptions) {
  // Zero counts as not given and yields the default.
  const given = (name: keyof typeof SEGMENT_DEFAULTS) => asNumber(options[name]) || SEGMENT_DEFAULTS[name];
  const total = Math.max(0, asNumber(options.duration));
  const modelMax = Math.max(4, asNumber(options.modelMax) || 15);
  // The order matters: each limit is clamped by the one before, so minSpan cannot exceed maxSpan,
  // nor maxSpan the model's limit.
  const maxSpan = clamp(given("maxSpan"), 4, modelMax);
  const minSpan = clamp(given("minSpan"), 3, maxSpan);
  const count = Math.max(0, Math.round(asNumber(options.count)));
  // A wished count is bent to the limits: 60 s in 4 segments would be 15 s each, but the default
  // maximum makes it 13.
  const targetSpan = clamp(count > 0 ? total / count : given("targetSpan"), minSpan, maxSpan);
  return {
    total,
    modelMax,
    maxSpan,
    minSpan,
    hardMin: clamp(given("hardMin"), 2, maxSpan),
    count,
    targetSpan,
  };
}
type Limits = ReturnType<typeof limitsOf>;

/** The cut of the picture nearest to the middle that leaves enough on both sides. */
function pickSceneCut(candidates: CutCandidate[], { total, hardMin }: Limits): number | undefined {
  // The 0.01 lets a cut at exactly hardMin pass. With hardMin 4, a 10 s film can be split between
  // 4 and 6 s, and a 7 s film not at all.
  return candidates
    .filter(({ time, kind }) => kind === "cut" && time > hardMin - 0.01 && time < total - hardMin + 0.01)
    .sort((a, b) => Math.abs(a.time - total / 2) - Math.abs(b.time - total / 2))[0]?.time;
}

/** Without a kind when nothing offered itself. */
function nextCut(
  candidates: CutCandidate[],
  cursor: number,
  limits: Limits,
): { time: number; kind?: CutKind } {
  const { total, modelMax, maxSpan, minSpan, hardMin } = limits;
  const rest = total - cursor;
  // A cut at the target length would leave an orphan, so a tail is halved.
  const isTail = rest <= maxSpan + minSpan;
  // With the defaults, 20 s left would give 12 and then 8, below the minimum of 9; halving aims at
  // 10, within a window of 8 to 12.
  const ideal = cursor + (isTail ? rest / 2 : limits.targetSpan);
  // Even the widest search leaves hardMin for the end and stays within the model's limit.
  const furthest = Math.min(total - hardMin, cursor + modelMax);
  const from = isTail ? Math.max(cursor + hardMin, ideal - 2) : cursor + minSpan;
  const to = isTail ? Math.min(furthest, ideal + 2) : cursor + maxSpan;

  const off = ({ time }: CutCandidate) => Math.abs(time - ideal);
  const pick = (kinds: CutKind[], after = from, until = to) =>
    candidates
      .filter(
        ({ time, kind }) => kinds.includes(kind) && time > hundredths(after) && time <= hundredths(until),
      )
      // Of two that are equally near the later: a little too long is safer than a little too short.
      .reduce<CutCandidate | undefined>(
        (best, one) => (!best || off(one) <= off(best) + 1e-6 ? one : best),
        undefined,
      );
  // Strong kinds are tried in the normal window first, then all three up to the furthest point,
  // and only then a word's end. From 0 in a long film, a pause at 14.5 therefore beats a word at
  // 12. The last resort is a bare time.
  return (
    pick(["cut"]) ??
    pick(["pause"]) ??
    pick(["sentence"]) ??
    pick(BETWEEN_LINES, isTail ? cursor + hardMin : from, furthest) ??
    pick(["word"]) ?? { time: hundredths(Math.min(ideal, total - hardMin)) }
  );
}

export function planSegments(options: SegmentOptions = {}): SegmentPlan {
  const limits = limitsOf(options);
  const { total, maxSpan, count } = limits;
  if (total === 0) return segmentPlanOf([], 0, "empty", ["原片时长是 0，没法分段"]);
  const words = normalizeWords(options.words);
  const candidates = buildCutCandidates({ ...options, total });
  const planAt = (cuts: number[], strategy: SegmentPlan["strategy"], notes: string[] = []): SegmentPlan => {
    const segments = stretchesOf(cuts, total).map(({ start, end }, index) => {
      // The length to generate is held between 4 and the model's limit, while the segment keeps
      // its true start and end.
      const seconds = clamp(coveringSeconds(end - start), 4, limits.modelMax);
      return segmentOf(index, start, end, textBetween(words, start, end), seconds);
    });
    return {
      ...segmentPlanOf(segments, total, strategy, notes),
      candidates: candidates.map(({ time }) => time),
    };
  };

  if (total <= maxSpan) {
    const cut = pickSceneCut(candidates, limits);
    return cut
      ? planAt([cut], "scene", ["整条装得下一段，但画面上有剪辑点，按画面切成两段"])
      : planAt([], "single");
  }
  // Names the plan's strategy by the best evidence found anywhere, even if single cuts had to use
  // a weaker kind.
  const strongest = KINDS.find((kind) => candidates.some((candidate) => candidate.kind === kind));
  if (!strongest)
    return planAt(evenShotCuts(total, Math.ceil(total / maxSpan)), "even", ["没有逐字时间戳，按秒数均分"]);

  const cuts: ReturnType<typeof nextCut>[] = [];
  const notes: string[] = [];
  // With pauses at 11 and 20.5 in 30 s, the first cut falls at 11; the remaining 19 s are a tail
  // and are cut at 20.5; 9.5 s then fit and the loop ends. The bound of 400 cuts stops it in any
  // case.
  for (let cursor = 0; hundredths(total - cursor) > maxSpan && cuts.length < 400; ) {
    const cut = nextCut(candidates, cursor, limits);
    cuts.push(cut);
    if (!cut.kind) notes.push(`第 ${cuts.length} 刀附近没有可用的停顿，按目标段长均分`);
    cursor = cut.time;
  }
  // A missed count is only noted; the cuts are not chosen again.
  if (count > 0 && cuts.length + 1 !== count) {
    notes.push(`候选气口只够切 ${cuts.length + 1} 段（目标 ${count} 段），保留了不腰斩台词的那一版`);
  }
  const times = cuts.map(({ time }) => time);
  const plan = planAt(times, strongest === "cut" ? "scene" : strongest, notes);
  // The cut at each index closes the segment of the same index. The last segment has no cut and is
  // left untouched.
  for (const [at, { kind }] of cuts.entries()) plan.segments[at].midSentence = !kind || kind === "word";
  return plan;
}
