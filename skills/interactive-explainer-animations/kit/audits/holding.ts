// How the parts of a figure hold together: tube ends, supports and saddles.
import { add3, type Point3, sub3 } from "../geometry/vectors";
import { boundsOf, overlaps, reaches, ZERO } from "./bounds";
import { sdf } from "./distance";
import { type ExplodeState, labelOf, offsetOf, rideOf, sameOffset } from "./explode";
import { isOwn, type Mounts, mountsOf } from "./mounts";
import { nameOf } from "./names";
import { type Ground, grounded } from "./recorder";
import { type AuditShape, cutsOf, type TubeShape } from "./shapes";
import { seatedOn } from "./solid-clearances";
import { surfaceWithin } from "./surface-points";

interface TubeEnd {
  tube: string;
  end: "start" | "end";
  at: Point3;
}

/**
 * A tube without `tips`, or with an empty slot for one end, yields nothing for it, so neither
 * check that starts here judges such an end. The index, 0 or 1, also picks the end's slot in
 * `mounts` and `free`.
 */
function tipsOf(tubes: readonly TubeShape[]) {
  return tubes.flatMap((run) =>
    (run.tips ?? []).flatMap((at, index) =>
      at ? [{ run, index, tip: { tube: nameOf(run), end: index ? "end" : "start", at } as TubeEnd }] : [],
    ),
  );
}

/**
 * Distances are signed, negative inside `nearest`. An end with no mount at all gets infinite ones.
 */
export interface TerminalEntry extends TubeEnd {
  d: number;
  high: number;
  low: number;
  nearest: string;
}

/** The ends whose rim does not sit on what they end at. */
export function terminals(
  tubes: readonly TubeShape[],
  solids: readonly AuditShape[],
  {
    tolerance = 0.15,
    mounts = mountsOf(tubes, solids, { tolerance }),
  }: { tolerance?: number; mounts?: Mounts } = {},
): TerminalEntry[] {
  return tipsOf(tubes).flatMap(({ run, index, tip }) => {
    const mount = mounts.get(run)?.[index];
    if (!mount) return [{ ...tip, d: Infinity, high: Infinity, low: -Infinity, nearest: "nothing" }];
    // `landed` was decided when the mounts were built, so `tolerance` has no effect on a map that
    // is passed in.
    return mount.landed
      ? []
      : [{ ...tip, d: mount.d, high: mount.high, low: mount.low, nearest: nameOf(mount.shape) }];
  });
}

export interface LooseEnd extends TubeEnd {
  state: string;
  /**
   * Copied from the tube's own mark for this end; a free end is still listed.
   */
  free: boolean;
}

/** The ends that touch no solid that moves with them. */
export function looseEnds(
  tubes: readonly TubeShape[],
  solids: readonly AuditShape[],
  { state = 1, tolerance = 0.15 }: { state?: ExplodeState; tolerance?: number } = {},
): LooseEnd[] {
  return tipsOf(tubes).flatMap(({ run, index, tip }) => {
    const offset = offsetOf(run, state);
    // Tip and solid are both measured where they were recorded. That holds in any state because
    // only solids with the tube's own offset pass. A tip deep inside a solid counts as held, since
    // its distance is negative.
    const holdsIt = (solid: AuditShape) =>
      !isOwn(solid, run) &&
      sameOffset(offsetOf(solid, state), offset) &&
      reaches(solid, tip.at, 1) &&
      sdf(solid, tip.at) <= tolerance;
    return solids.some(holdsIt)
      ? []
      : [{ ...tip, at: add3(tip.at, offset), state: labelOf(state), free: !!run.free?.[index] }];
  });
}

export interface Supports {
  /** The solids, and the stiff tubes, that nothing joins to the ground. */
  loose: string[];
  hanging: string[];
  /**
   * Pairs of solids only, deepest first, with `depth` positive.
   */
  sunk: { a: string; b: string; depth: number }[];
}

/** How near one shape's surface comes to another, as far as that is within `reach`. */
function nearestOf(one: AuditShape, other: AuditShape, reach: number): number {
  const { min, max } = boundsOf(other);
  const pad: Point3 = [reach, reach, reach];
  // Infinity when no surface point falls in the padded box; negative when one lies inside `other`.
  return surfaceWithin(one, { min: sub3(min, pad), max: add3(max, pad) }).reduce(
    (least, p) => Math.min(least, sdf(other, p)),
    Infinity,
  );
}

/**
 * A shared owner works both ways, but being owned by the other shape does not, so callers ask in
 * both directions.
 */
const ownedBy = ({ owner }: AuditShape, other: AuditShape) =>
  !!owner && (owner === other.owner || owner === other.name);

export function supports(
  solids: readonly AuditShape[],
  tubes: readonly TubeShape[],
  { ground = grounded, touch = 0.15, sunk = 0.5 }: { ground?: Ground; touch?: number; sunk?: number } = {},
): Supports {
  const stiff = tubes.filter(({ limp }) => !limp);
  const nodes = [...solids, ...stiff];
  const links = new Map(nodes.map((node) => [node, [] as AuditShape[]]));
  const found: Supports["sunk"] = [];
  const reach = touch + 0.05;
  nodes.forEach((a, i) => {
    for (let j = i + 1; j < nodes.length; j++) {
      const b = nodes[j];
      if (!overlaps(boundsOf(a), boundsOf(b), reach)) continue;
      // Measured from both sides: a peg buried in a large block may have none of the block's
      // surface near it, while its own points lie inside the block.
      const gap = Math.min(nearestOf(a, b, reach), nearestOf(b, a, reach));
      if (gap > touch) continue;
      links.get(a)!.push(b);
      links.get(b)!.push(a);
      const meant = ownedBy(a, b) || ownedBy(b, a) || seatedOn(a, b) || seatedOn(b, a);
      // Solids come first in `nodes` and `i < j`, so this test on `j` means that both are solids.
      // With `sunk` at 0.5, a gap of -0.8 is reported as depth 0.8 and one of -0.4 only links the
      // pair.
      if (j < solids.length && gap < -sunk && !meant) found.push({ a: nameOf(a), b: nameOf(b), depth: -gap });
    }
  });
  // A set goes on to what is added while it is walked.
  const held = new Set(nodes.filter((node) => ground(node)));
  for (const node of held) for (const next of links.get(node)!) held.add(next);
  const unheld = (shapes: readonly AuditShape[]) => shapes.filter((shape) => !held.has(shape)).map(nameOf);
  return { loose: unheld(solids), hanging: unheld(stiff), sunk: found.sort((a, b) => b.depth - a.depth) };
}

export interface SeatEntry {
  name: string;
  host: string;
  piece: string;
  hostPiece: string;
}

/** The saddles that leave their host when the figure comes apart, and so show their cut base. */
export function seats(solids: readonly AuditShape[]): SeatEntry[] {
  // Pieces with the same ride have the same share in every state, so an equal ride and an equal
  // whole move keep saddle and host together throughout. Equal moves alone would not, as their
  // shares can differ on the way.
  return solids.flatMap((saddle) =>
    (saddle.seated ? cutsOf(saddle) : [])
      .filter(
        (host) => rideOf(host) !== rideOf(saddle) || !sameOffset(host.move ?? ZERO, saddle.move ?? ZERO),
      )
      .map((host) => ({
        name: nameOf(saddle),
        host: nameOf(host),
        piece: rideOf(saddle),
        hostPiece: rideOf(host),
      })),
  );
}
