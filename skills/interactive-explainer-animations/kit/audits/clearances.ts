// Tubes that pass through other parts, or nearer to them than their own size allows.
import { pathLength } from "../geometry/polylines";
import { add3, distance3, type Point3 } from "../geometry/vectors";
import { type Bounds, boundsOf, overlaps, reaches } from "./bounds";
import { sdf } from "./distance";
import { type ExplodeState, labelOf, offsetOf, sameOffset } from "./explode";
import { centreline, type Mounts, mountsOf, ringAround, samplesOf, type TubeSample } from "./mounts";
import { matches, nameOf, orderedPair, ownerOf, unorderedPair } from "./names";
import { type AuditShape, cutsOf, moved, type TubeShape } from "./shapes";

export interface ClashEntry {
  tube: string;
  other: string;
  kind: "through" | "close";
  /** Both are solids. */
  solid?: true;
  clearance: number;
  need: number;
  at: Point3;
  /** The arc lengths between which the tube falls short, and its whole length. */
  from: number;
  to: number;
  length: number;
  state: string;
}

export interface ClearanceOptions {
  /** A tube keeps `ratio` times its radius clear, and no less than `least`. */
  ratio?: number;
  least?: number;
  spacing?: number;
  /** What the tubes of one bundle need. */
  touching?: number;
  /** What is excused near a mounted end. */
  through?: number;
  state?: ExplodeState | null;
  only?: ClashEntry["kind"];
  mounts?: Mounts;
  /** Leaves out the pairs that lie to each other, and to what they are mounted on, as they were recorded. */
  shifted?: boolean;
}

/** A shape in one state. Most are far from everything, so the moved copy is made only when it is asked for. */
class Placed<Shape extends AuditShape> {
  readonly stretches: boolean;
  readonly bounds: Bounds;
  private copy: Shape | undefined;

  constructor(
    readonly shape: Shape,
    readonly offset: Point3,
  ) {
    this.stretches = shape.kind === "body" && !!shape.slide;
    const { min, max } = boundsOf(shape);
    this.bounds = this.stretches ? boundsOf(this.placed) : { min: add3(min, offset), max: add3(max, offset) };
  }

  get placed(): Shape {
    return (this.copy ??= moved(this.shape, this.offset));
  }
}

/** A tube is asked in thousands of states, and is sampled once. */
const sampled = new WeakMap<TubeShape, { spacing: number; samples: TubeSample[] }>();

function samplesAt(tube: TubeShape, offset: Point3, spacing: number): TubeSample[] {
  if (sampled.get(tube)?.spacing !== spacing)
    sampled.set(tube, { spacing, samples: samplesOf(tube, spacing) });
  return sampled
    .get(tube)!
    .samples.map(({ p, t, along, edge, r }) => ({ p: add3(p, offset), t, along, edge, r }));
}

export const byClearance = (a: ClashEntry, b: ClashEntry): number => a.clearance - b.clearance;

const seatedOnOwner = (shape: AuditShape, owner?: string) =>
  !!owner && cutsOf(shape).some((cut) => cut.owner === owner);

/** Tells whether a tube and another shape are meant to meet at a sample: near a tip, on what it is mounted on. */
function relations(mounts: Mounts, state: ClearanceOptions["state"], zone: (r: number) => number) {
  const tips = [...mounts].flatMap(([run, ends]) =>
    ends.flatMap((mount) =>
      mount
        ? [
            {
              ...mount,
              run,
              at: add3(mount.tip, offsetOf(run, state)),
              rim: Math.max(...(run.tipRims ?? [0])),
            },
          ]
        : [],
    ),
  );
  const tipsOf = (shape: AuditShape) => tips.filter(({ run }) => ownerOf(run) === ownerOf(shape));
  const together = (a: AuditShape, b: AuditShape) => distance3(offsetOf(a, state), offsetOf(b, state)) < 0.05;
  return (tube: TubeShape, other: AuditShape): ((sample: TubeSample) => boolean) => {
    const owner = ownerOf(tube);
    if (seatedOnOwner(other, owner)) return () => true;
    const theirs = tipsOf(other);
    const onOther = tipsOf(tube).filter(
      ({ shape, host }) =>
        together(shape, tube) &&
        (shape === other ||
          (host && ownerOf(host) === ownerOf(other)) ||
          theirs.some((tip) => tip.shape === shape)),
    );
    const onTube = theirs.filter(
      ({ shape, run }) => (ownerOf(shape) === owner || seatedOnOwner(shape, owner)) && together(run, tube),
    );
    return ({ p, r }) =>
      onOther.some(({ at, rim }) => distance3(p, at) <= zone(r) + rim) ||
      onTube.some(({ at, rim }) => distance3(p, at) <= zone(r) + rim + r);
  };
}

/** The worst sample of each ordered pair of names, with the range over which the pair falls short. */
function note(entries: Map<string, ClashEntry>, entry: ClashEntry) {
  const key = orderedPair(entry.tube, entry.other);
  const known = entries.get(key) ?? entry;
  const range = { from: Math.min(known.from, entry.from), to: Math.max(known.to, entry.to) };
  entries.set(key, { ...(known.clearance <= entry.clearance ? known : entry), ...range });
}

export function clearances(
  tubes: readonly TubeShape[],
  solids: readonly AuditShape[],
  options: ClearanceOptions = {},
): ClashEntry[] {
  const {
    ratio = 0.5,
    least = 0.2,
    spacing = 0.5,
    touching = -0.05,
    through = -0.1,
    state,
    only,
    shifted = false,
    mounts = mountsOf(tubes, solids),
  } = options;
  const gap = (r: number) => Math.max(least, ratio * r);
  const zone = (r: number) => r + gap(r) + 1;
  const relationOf = relations(mounts, state, zone);
  const place = <Shape extends AuditShape>(shape: Shape) => new Placed(shape, offsetOf(shape, state));
  const runs = tubes
    .map(place)
    .map((run) =>
      Object.assign(run, { widest: Math.max(...run.shape.radii), samples: null as TubeSample[] | null }),
    );
  const entries = new Map<string, ClashEntry>();
  // Near a common mount two tubes are excused, so they were not judged at rest when they leave it together.
  const keepsMounts = ({ shape, offset }: Placed<AuditShape>) =>
    shape.kind !== "tube" ||
    (mounts.get(shape) ?? []).every((mount) => !mount || sameOffset(offsetOf(mount.shape, state), offset));

  /** `envelope` is how far to look, and `needAt` what is asked, for a tube of that radius. */
  function walk(
    run: (typeof runs)[number],
    other: Placed<AuditShape>,
    envelope: (r: number) => number,
    needAt: (sample: TubeSample) => number,
  ) {
    const tube = run.shape;
    // What is only "through" needs no look beyond the tube's own surface.
    const far = only === "through" ? () => 0 : envelope;
    if (!overlaps(run.bounds, other.bounds, far(run.widest))) return;
    const isUnmoved = () => sameOffset(run.offset, other.offset) && keepsMounts(run) && keepsMounts(other);
    if (shifted && !other.stretches && isUnmoved()) return;
    if (matches(tube.touch, other.shape.name) || matches(other.shape.touch, tube.name)) return;
    const length = pathLength(tube.points);
    const [start, end] = mounts.get(tube) ?? [];
    let related: ReturnType<typeof relationOf> | undefined;
    for (const sample of (run.samples ??= samplesAt(tube, run.offset, spacing))) {
      const { p, r, along } = sample;
      if (!reaches(other.placed, p, r + far(r))) continue;
      // A flat end reaches no farther than its rim.
      const clearance =
        sample.edge >= r
          ? sdf(other.placed, p) - r
          : Math.min(...ringAround(sample, r).map((point) => sdf(other.placed, point)));
      const kind = clearance < 0 ? "through" : "close";
      if (only && kind !== only) continue;
      const need = needAt(sample);
      // A tube laid at just the distance that it needs must not fail by a rounding error.
      if (clearance >= need - 1e-9 || (related ??= relationOf(tube, other.shape))(sample)) continue;
      const position = (tube.offset ?? 0) + along;
      const nearMount =
        (start && position <= zone(r)) || (end && (tube.total ?? length) - position <= zone(r));
      if (nearMount && clearance >= through) continue;
      note(entries, {
        tube: nameOf(tube),
        other: nameOf(other.shape),
        kind,
        clearance,
        need,
        at: p,
        from: along,
        to: along,
        length,
        state: labelOf(state),
      });
    }
  }

  const placedSolids = solids.map(place);
  for (const run of runs) {
    for (const solid of placedSolids) {
      if (solid.shape.owner && solid.shape.owner === run.shape.owner) continue;
      walk(
        run,
        solid,
        (r) => Math.max(3, gap(r)),
        ({ r }) => gap(r),
      );
    }
  }
  runs.forEach((a, i) => {
    runs.forEach((b, j) => {
      if (i === j || (a.shape.joined && a.shape.owner === b.shape.owner)) return;
      if (i > j && entries.has(orderedPair(nameOf(b.shape), nameOf(a.shape)))) return;
      if (a.shape.bundle && a.shape.bundle === b.shape.bundle)
        walk(
          a,
          b,
          () => 3,
          () => touching,
        );
      else
        walk(
          a,
          b,
          (r) => Math.max(3, gap(Math.min(r, b.widest))),
          ({ p, r }) => gap(Math.min(r, centreline(b.placed, p).r)),
        );
    });
  });

  const told = new Set<string>();
  return [...entries.values()].sort(byClearance).filter(({ tube, other }) => {
    const pair = unorderedPair(tube, other);
    return !told.has(pair) && told.add(pair);
  });
}

/** Of many states, the worst entry of each ordered pair. */
export function worstOf(lists: readonly ClashEntry[][]): ClashEntry[] {
  const worst = new Map<string, ClashEntry>();
  for (const entry of lists.flat()) {
    const key = orderedPair(entry.tube, entry.other);
    if (entry.clearance < (worst.get(key)?.clearance ?? Infinity)) worst.set(key, entry);
  }
  return [...worst.values()].sort(byClearance);
}
