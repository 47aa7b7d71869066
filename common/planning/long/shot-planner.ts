/*
 * Turns the events of a film into the list of takes to generate. planShots brings the options into
 * workable bounds, makes marks of the event boundaries and decides whether one take will do; the
 * pieces module then divides the time, and makeShot dresses each piece with its events, labels and
 * seconds. One `notes` array is shared by the plan and the splitting, so remarks made while
 * dividing end up in the result. summarize works separately on a finished plan and needs just a
 * few of its fields.
 */
import { coveringSeconds } from "../../seconds";
import { asNumber, clamp, hundredths, sum } from "../../values";
import type { PlacedShot } from "../shot-schedule";
import {
  BOUNDARY_LABEL,
  boundaryOf,
  EVENT_DEFAULTS,
  type EventBoundary,
  type EvidenceKind,
  labelForKinds,
} from "./boundaries";
import type { ContentEvent } from "./events";
import { type CutReason, type Mark, type Piece, piecesPerShot, piecesWithInnerCuts } from "./shot-pieces";

/* The generations of a long film, each with the reason why it begins and ends where it does. */

export interface InShotCut {
  /** In the source, and from the start of its shot. */
  at: number;
  offset: number;
  label: string;
  kinds: EvidenceKind[];
}

/** Stored with a plan. */
export interface PlannedShot extends PlacedShot {
  /**
   * An event that a split runs through is listed in both shots.
   */
  eventIds: string[];
  /** Why it begins, and on what evidence. */
  splitReason: CutReason;
  boundaryBasis: EventBoundary;
  /** Why it ends. */
  cutReason: CutReason;
  cutKinds: EvidenceKind[];
  cutLabel: string;
  cuts: InShotCut[];
  cutCount: number;
}

export interface ShotPlan {
  shots: PlannedShot[];
  events: ContentEvent[];
  total: number;
  strategy: "empty" | "single" | "multi-shot" | CutReason | "events+model-limit";
  notes: string[];
  /**
   * The bounds actually used, after defaults and clamping, not the options as given.
   */
  modelMax: number;
  modelMin: number;
}

export interface ShotPlanOptions {
  duration?: number;
  events?: ContentEvent[];
  modelMax?: number;
  /** Lowers the model's own limit. */
  shotMaxSeconds?: number;
  modelMin?: number;
  /** The longest film that is made in one take when no cut forces a split. */
  singleMax?: number;
  maxShots?: number;
  /** The source's cuts may stay inside a generation. */
  multiShot?: boolean;
}

const CUT_LABEL: Partial<Record<CutReason, string>> = {
  "model-limit": "模型上限",
  rebalanced: "对半重分",
  manual: "手动调整",
  end: BOUNDARY_LABEL.end,
};

/**
 * "start" and "event" have no fixed label, so theirs comes from the evidence.
 */
export const cutLabelOf = (reason: CutReason, kinds: EvidenceKind[] = []) =>
  CUT_LABEL[reason] ?? labelForKinds(kinds, BOUNDARY_LABEL.hard);

/**
 * Events that merely touch the shot do not count: for a shot from 10 to 20, one that ends at 10 is
 * left out, because 10 is not above 10.01.
 */
const eventIdsBetween = (events: ContentEvent[], start: number, end: number) =>
  events.filter((event) => event.start < end - 0.01 && event.end > start + 0.01).map(({ id }) => id);

export function makeShot(
  { from, to, inner }: Piece,
  index: number,
  plan: Pick<ShotPlan, "events" | "modelMin" | "modelMax">,
): PlannedShot {
  const [start, end] = [from.time, to.time];
  // `span` keeps the exact length, while `seconds` is the whole number to ask for. Clamping to
  // modelMax means that a span over the limit gets fewer seconds than it lasts.
  const span = hundredths(end - start);
  const cutKinds = to.mark?.kinds ?? [];
  return {
    index,
    start,
    end,
    span,
    seconds: clamp(coveringSeconds(span), plan.modelMin, plan.modelMax),
    eventIds: eventIdsBetween(plan.events, start, end),
    splitReason: from.reason,
    boundaryBasis: boundaryOf(from.mark),
    cutReason: to.reason,
    cutKinds,
    cutLabel: cutLabelOf(to.reason, cutKinds),
    cuts: inner.map(({ time, mark }) => {
      const kinds = mark?.kinds ?? [];
      // In a shot that starts at 10, a cut at 12.5 has the offset 2.5.
      return { at: time, offset: hundredths(time - start), label: cutLabelOf("event", kinds), kinds };
    }),
    cutCount: inner.length,
  };
}

/**
 * An event's end is a place to split. Weight 3 is what splitLong takes for a real cut, and the
 * sorting is needed there for finding the latest mark that fits.
 */
const marksOf = (events: ContentEvent[]): Mark[] =>
  events
    .filter(({ boundary }) => boundary.level === "hard" || boundary.level === "soft")
    .map(({ end, boundary: { level, kinds, notes } }) => ({
      time: end,
      weight: level === "hard" ? 3 : 2,
      kinds,
      notes,
    }))
    .sort((a, b) => a.time - b.time);

function strategyOf(shots: PlannedShot[], multiShot: boolean): ShotPlan["strategy"] {
  if (shots.length === 1) return "single";
  if (multiShot) return "multi-shot";
  // The last shot is left out because its end is the film's. Shots ending by "event",
  // "model-limit" and "end" give two reasons and so the combined name.
  const reasons = [...new Set(shots.slice(0, -1).map(({ cutReason }) => cutReason))];
  return reasons.length === 1 ? reasons[0] : "events+model-limit";
}

/** A plan may still break a limit; `validatePlan` says so. */
export function planShots(options: ShotPlanOptions = {}): ShotPlan {
  const { events = [], multiShot = false } = options;
  const total = hundredths(Math.max(0, asNumber(options.duration)));
  // Zero means no lowering, hence infinity, which has no effect in the minimum below.
  const productMax = hundredths(Math.max(0, asNumber(options.shotMaxSeconds))) || Number.POSITIVE_INFINITY;
  // Never below 4, even if shotMaxSeconds is 3. This also keeps the range for `min` valid, whose
  // lower end is 2.
  const max = Math.max(4, Math.min(hundredths(asNumber(options.modelMax)) || 30, productMax));
  const min = clamp(asNumber(options.modelMin) || EVENT_DEFAULTS.practicalMinShot, 2, max);
  const maxShots = Math.max(1, Math.round(asNumber(options.maxShots) || EVENT_DEFAULTS.maxShots));
  const notes: string[] = [];
  // Holds the same `notes` array that the splitting fills later, so it must be appended to and not
  // reassigned.
  const plan = { events, total, notes, modelMax: max, modelMin: min };
  if (total === 0) return { ...plan, shots: [], strategy: "empty", notes: ["没有可规划的时长"] };

  const soft = marksOf(events);
  // `soft` contains the hard cuts too, so that an overlong piece can also be split at one that was
  // not used as a border.
  const cuts = soft.filter(({ weight }) => weight === 3);
  // Leaves out cuts closer than `margin` to either end of the film.
  const inside = (margin: number) => cuts.filter(({ time }) => time > margin && time < total - margin);
  // Needs a singleMax that covers the film, and no cut that leaves at least `min` on both sides.
  // With a `min` of 4, a cut at 3.5 does not prevent a single take.
  const isOneTake = total <= Math.min(asNumber(options.singleMax), max) && inside(min).length === 0;
  // Cuts in the last 0.6 s are not worth a remark.
  const tooNear = cuts.filter(({ time }) => time < total - 0.6).length;
  if (isOneTake && tooNear > 0) {
    notes.push(`整条含 ${tooNear} 处内容断点，但它们离片头/片尾太近（不足 ${min}s），整条一次生成`);
  }

  // The margin is looser here than for the single take: with a `min` of 4 a cut at 3.5 passes the
  // 3.2 and can stay as an inner cut, whereas piecesPerShot skips it with a note. A single take
  // gets no hard cuts, so nothing divides it.
  const splitting = { total, min, max, maxShots, soft, notes, hard: isOneTake ? [] : inside(0.8 * min) };
  const pieces = multiShot ? piecesWithInnerCuts(splitting) : piecesPerShot(splitting);
  const shots = pieces.map((piece, index) => makeShot(piece, index, plan));
  return { ...plan, shots, strategy: strategyOf(shots, multiShot) };
}

/** 5 个内容事件 · 3 段 · 1 处原片剪辑点 */
export function summarize(plan: {
  shots: { cutLabel?: string; cuts?: unknown[] }[];
  events?: unknown[];
  strategy?: string;
}): string {
  const { shots, events = [] } = plan;
  if (shots.length === 0) return "没有可执行的分镜";
  // The film's end is no split and is not counted.
  const labels = shots
    .map(({ cutLabel }) => cutLabel)
    .filter((label) => label && label !== BOUNDARY_LABEL.end);
  const inner = sum(shots.map(({ cuts }) => cuts?.length ?? 0));
  // Equal labels are counted together in the order of their first appearance, as in "2 处原片剪辑点 · 1
  // 处模型上限".
  return [
    `${events.length} 个内容事件`,
    `${shots.length} 段`,
    ...[...new Set(labels)].map((label) => `${labels.filter((one) => one === label).length} 处${label}`),
    ...(inner > 0 ? [`段内 ${inner} 个剪辑点`] : []),
    ...(plan.strategy === "single" ? ["整条一次生成"] : []),
  ].join(" · ");
}
