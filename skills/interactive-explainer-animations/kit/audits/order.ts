// One key for each item must give the right order of painting in every state.
import type { Projection } from "../geometry/camera";
import type { Flat } from "../geometry/vectors";
import { type ExplodeState, explodeStates, keyAt, labelOf, liftOf, shareOf } from "./explode";
import { type AllowPair, excused } from "./names";
import { type OverlapOptions, type OverlapSet, overlapsOf } from "./overlaps";
import { type AuditItem, type AuditRecorder, sameRun } from "./recorder";
import type { Moving } from "./shapes";

/** The item `front` must be painted after `back`, so its key must be larger by `need`. */
export interface OrderRule {
  front: number;
  back: number;
  /** The largest area that goes wrong without it. */
  weight: number;
  need: number;
}

export interface OrderSolution {
  keys: number[];
  rules: number;
  /** The rules that were given up to break cycles. */
  dropped: OrderRule[];
}

export interface SettledOrder {
  items: AuditItem[];
  overlaps: OverlapSet;
  solved: OrderSolution;
  states: readonly ExplodeState[];
}

type Keyed = Moving & { key: number };

function rulesOf(items: readonly Keyed[], { pairs, least, V }: OverlapSet, gap: number): OrderRule[] {
  const rules = new Map<number, OrderRule>();
  for (const { state, a, b, front: sides } of pairs) {
    const [aCounts, bCounts] = sides.map(({ area }) => area >= least);
    if (aCounts && bCounts) continue;
    const [front, back] = aCounts ? [a, b] : [b, a];
    const lift = (index: number) => shareOf(items[index], state) * liftOf(items[index], V);
    const known = rules.get(front * items.length + back);
    rules.set(front * items.length + back, {
      front,
      back,
      weight: Math.max(sides[aCounts ? 0 : 1].area, known?.weight ?? 0),
      need: Math.max(gap + lift(back) - lift(front), known?.need ?? -Infinity),
    });
  }
  return [...rules.values()];
}

const broken = (keys: number[], { front, back, need }: OrderRule) => keys[front] - keys[back] < need - 1e-9;

/** Raises keys until the rules hold. When they never do, answers the rules that are to blame. */
function relax(keys: number[], rules: readonly OrderRule[], passes: number): OrderRule[] {
  const raisers = new Map<number, OrderRule>();
  let latest = -1;
  for (let pass = 0; pass < passes; pass++) {
    latest = -1;
    for (const rule of rules) {
      if (!broken(keys, rule)) continue;
      keys[rule.front] = keys[rule.back] + rule.need;
      raisers.set((latest = rule.front), rule);
    }
    if (latest < 0) return [];
  }
  const walked: OrderRule[] = [];
  for (let rule = raisers.get(latest); rule; rule = raisers.get(rule.back)) {
    if (walked.includes(rule)) return walked.slice(walked.indexOf(rule));
    walked.push(rule);
  }
  return rules.filter((rule) => broken(keys, rule));
}

export function orderKeys(
  items: readonly Keyed[],
  overlaps: OverlapSet,
  { gap = 0.02, rounds = 0 } = {},
): OrderSolution {
  const rules = rulesOf(items, overlaps, gap);
  const dropped: OrderRule[] = [];
  let active = rules;
  let keys: number[] = [];
  for (let attempt = 0; attempt < 400; attempt++) {
    keys = items.map(({ key }) => key);
    const blamed = relax(keys, active, rounds || items.length + 1);
    if (!blamed.length) break;
    const weakest = blamed.reduce((least, rule) => (rule.weight < least.weight ? rule : least));
    dropped.push(weakest);
    active = active.filter((rule) => rule !== weakest);
  }
  return { keys, rules: rules.length, dropped };
}

/** Rewrites the key of every item recorded so far. */
export function settle(
  R: AuditRecorder,
  P: Projection = R.P,
  options: OverlapOptions<AuditItem> = {},
): SettledOrder {
  const { states = explodeStates(R.order, R.spring).depth, skip = sameRun } = options;
  const items = [...R.items];
  const overlaps = overlapsOf(items, P, { ...options, states, skip });
  const solved = orderKeys(items, overlaps);
  items.forEach((item, i) => {
    item.key = solved.keys[i];
  });
  return (R.settled = { items, overlaps, solved, states });
}

export interface DepthEntry {
  label: string;
  /** The item that is nearer but painted first, and the one painted over it. */
  front: string;
  back: string;
  frontKey: number;
  backKey: number;
  area: number;
  /** The area in which it is the other way round. */
  against: number;
  cycle: boolean;
  depth: number;
  at: Flat;
  unorderable: boolean;
}

export interface DepthCheck {
  problems: DepthEntry[];
  passing: DepthEntry[];
  /** The items that have no shape to be judged by. */
  missing: string[];
}

export interface DepthOptions extends OverlapOptions<AuditItem> {
  overlaps?: OverlapSet;
  solved?: OrderSolution;
  allow?: readonly AllowPair[];
  rest?: readonly ExplodeState[];
}

export function depthOrder(
  items: readonly AuditItem[],
  P: Projection,
  options: DepthOptions = {},
): DepthCheck {
  const { overlaps = overlapsOf(items, P, options), solved, allow = [], rest = [0, 1] } = options;
  const { least, V } = overlaps;
  const check: DepthCheck = {
    problems: [],
    passing: [],
    missing: items.filter(({ shapes }) => !shapes?.length).map(({ name }) => name),
  };
  for (const { state, a, b, front: sides } of overlaps.pairs) {
    const aFirst = keyAt(items[a], state, V) <= keyAt(items[b], state, V);
    const [front, back] = aFirst ? [a, b] : [b, a];
    const [wrong, right] = aFirst ? sides : [sides[1], sides[0]];
    if (wrong.area < least || !wrong.at) continue;
    const resting = rest.includes(state);
    const entry: DepthEntry = {
      label: labelOf(state),
      front: items[front].name,
      back: items[back].name,
      frontKey: keyAt(items[front], state, V),
      backKey: keyAt(items[back], state, V),
      area: wrong.area,
      against: right.area,
      cycle: right.area >= least,
      depth: wrong.depth,
      at: wrong.at,
      unorderable: !resting && !!solved?.dropped.some((rule) => rule.front === front && rule.back === back),
    };
    // No page shows all its pieces at one share half way, so what cannot be ordered there does no harm.
    const harmless = typeof state === "number" && !resting && (entry.cycle || entry.unorderable);
    (harmless || excused(allow, entry.front, entry.back) ? check.passing : check.problems).push(entry);
  }
  return check;
}
