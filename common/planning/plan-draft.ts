import { coveringSeconds, smallestPair, stretchesOf } from "../seconds";
import { clamp, hundredths } from "../values";
import { cutLabelOf, type PlannedShot } from "./long/shot-planner";
import { buildShotsFromBounds, countLine, type ScheduledShot, type ShotLimits } from "./shot-schedule";

/* A plan while the user changes it. It is counted exactly as a computed one is. Lines belong to shots, not to times. */

/** Only the planners of long films give reasons and descriptions. */
export type DraftShot = ScheduledShot & Partial<PlannedShot> & { prompt?: string };

export interface DraftPlan {
  shots: DraftShot[];
  total: number;
  strategy: string;
}

export interface PlanDraft<Plan extends DraftPlan = DraftPlan> extends ShotLimits {
  plan: Plan;
  baselineCpm: number;
  /** Takes are long enough for their whole span; else they are the nearest whole seconds. */
  coversSpans?: boolean;
  /** Segments are packed by capacity and hold cuts of their own; their bounds cannot be changed. */
  multiShot?: boolean;
}

export const FIXED_CUTS = "段内含剪辑点时切点由容量装箱决定；要自己拖切点，先切回「每个剪辑点单独生成」";

const cutsOf = ({ plan }: PlanDraft) => plan.shots.slice(1).map(({ start }) => start);
const linesOf = ({ plan }: PlanDraft) => plan.shots.map(({ text }) => text);
const longestOf = (draft: PlanDraft) => Math.max(draft.guardSeconds, draft.maxSeconds);

/** What the shots that a stretch overlaps were to show. */
export function descriptionsOver(shots: DraftShot[], { start, end }: { start: number; end: number }): string {
  const overlapped = shots.filter((shot) => shot.start < end - 0.05 && shot.end > start + 0.05);
  return [...new Set(overlapped.map(({ prompt }) => prompt).filter(Boolean))].join("；");
}

const isNear = (a: number, b: number) => hundredths(Math.abs(a - b)) < 0.06;
/** The shot that stood where this one stands. */
const unmoved = (shot: ScheduledShot, before: DraftShot[]) =>
  before.find(({ start, end }) => isNear(start, shot.start) && isNear(end, shot.end));

/** A shot that has not moved keeps the reasons of its bounds. */
function reasonsOf(shot: ScheduledShot, before: DraftShot[]): Partial<PlannedShot> {
  const same = unmoved(shot, before);
  const moved = { splitReason: "manual", cutReason: "manual", cutLabel: cutLabelOf("manual") } as const;
  const { splitReason, cutReason, cutLabel } = same ?? moved;
  return {
    splitReason,
    cutReason,
    cutLabel,
    cutKinds: same?.cutKinds ?? [],
    eventIds: same?.eventIds ?? [],
    boundaryBasis: same?.boundaryBasis ?? { level: "none", kinds: [], notes: [], label: "" },
  };
}

function rebuildReplicatePlan(draft: PlanDraft, cuts: number[], lines: string[]) {
  const { shots: before, total } = draft.plan;
  const shots = buildShotsFromBounds(stretchesOf(cuts, total), draft, (_start, _end, at) => lines[at]);
  draft.plan.shots = shots.map((shot) => ({
    ...shot,
    ...reasonsOf(shot, before),
    prompt: descriptionsOver(before, shot) || undefined,
    ...(draft.coversSpans && {
      seconds: clamp(coveringSeconds(shot.span), draft.minSeconds, draft.maxSeconds),
    }),
    ...(shot.index === 0 && { splitReason: "start" }),
    ...(shot.index === cuts.length && { cutReason: "end", cutLabel: cutLabelOf("end") }),
  }));
}

/** The cuts and the lines of a plan. */
export const planAsComputed = ({ plan }: PlanDraft) =>
  JSON.stringify(plan.shots.map(({ start, end, text }) => [start, end, text]));

/** A plan that the user has changed. */
export interface ChangedDraft {
  draft: PlanDraft;
  /** What it was before. */
  computed: string;
  /** The lines and descriptions that are the user's own. */
  typed: Set<string>;
}

/**
 * Goes on with what the user has made of the same plan. Where another is computed now, or the model no longer makes
 * shots of that length, the new plan counts; what was typed stays with the shots that have not moved.
 */
export function resumeDraft(draft: PlanDraft, { draft: left, computed, typed }: ChangedDraft) {
  const { plan, multiShot } = left;
  const isTooLong = ({ span }: DraftShot) => span > longestOf(draft) + 0.05;
  if (computed !== planAsComputed(draft) || plan.shots.some(isTooLong)) {
    for (const [at, shot] of draft.plan.shots.entries()) {
      const { text = "", prompt = "" } = unmoved(shot, plan.shots) ?? {};
      if (typed.has(text)) setShotLine(draft, at, text);
      if (typed.has(prompt)) shot.prompt = prompt;
    }
    return;
  }
  draft.multiShot = multiShot;
  draft.plan.shots = plan.shots;
  if (!multiShot) {
    const { shots } = plan;
    rebuildReplicatePlan(
      draft,
      shots.slice(1).map(({ start }) => start),
      shots.map(({ text }) => text),
    );
  }
}

export function setShotLine(draft: PlanDraft, index: number, line: string) {
  const shot = draft.plan.shots[index];
  Object.assign(shot, countLine(line, shot.span, draft.baselineCpm));
}

/** As far as both neighbours allow. Answers whether it moved. */
export function setReplicateCut(draft: PlanDraft, index: number, time: number): boolean {
  const cuts = cutsOf(draft);
  const [previous, next] = [cuts[index - 1] ?? 0, cuts[index + 1] ?? draft.plan.total];
  const [shortest, longest] = [draft.guardSeconds, longestOf(draft)];
  const lower = Math.max(previous + shortest, next - longest);
  const cut = hundredths(clamp(time, lower, Math.min(next - shortest, previous + longest)));
  // A film too short for two shots of the least length leaves no room at all.
  if (draft.multiShot || cut <= previous || !(hundredths(Math.abs(cut - cuts[index])) >= 0.02)) return false;
  rebuildReplicatePlan(draft, cuts.with(index, cut), linesOf(draft));
  return true;
}

export const canChangeShotCount = (draft: PlanDraft, delta: number) =>
  !draft.multiShot &&
  (delta > 0 ? draft.plan.shots.length < draft.maxShotsByMin : draft.plan.shots.length > draft.minShotsByMax);

/** Halves the longest shot, or joins the shortest neighbours. Answers why that cannot be done; else nothing. */
export function changeReplicateShotCount(draft: PlanDraft, delta: number): string | undefined {
  if (!canChangeShotCount(draft, delta)) return undefined;
  const { shots } = draft.plan;
  const [cuts, lines] = [cutsOf(draft), linesOf(draft)];
  if (delta > 0) {
    const longest = shots.reduce((most, shot) => (shot.span > most.span ? shot : most));
    const [at, { span, start }] = [shots.indexOf(longest), longest];
    if (span < 2 * draft.guardSeconds - 0.05) {
      return `最长的一段只有 ${Math.round(span * 10) / 10}s，再切就短于 ${draft.guardSeconds}s 下限了`;
    }
    rebuildReplicatePlan(
      draft,
      cuts.toSpliced(at, 0, hundredths(start + span / 2)),
      lines.toSpliced(at + 1, 0, ""),
    );
    return undefined;
  }
  const at = smallestPair(shots, ({ span }) => span);
  if (shots[at].span + shots[at + 1].span > longestOf(draft) + 0.05) {
    return `相邻两段合并都会超过 ${Math.round(longestOf(draft))}s 的单镜上限，这个段数不能再减`;
  }
  const both = [lines[at].trim(), lines[at + 1].trim()].filter(Boolean).join("\n");
  rebuildReplicatePlan(draft, cuts.toSpliced(at, 1), lines.toSpliced(at, 2, both));
  return undefined;
}
