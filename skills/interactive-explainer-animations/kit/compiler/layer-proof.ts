// Layers are stacked once and for all. Whatever the groups do, nothing of one layer may have to be painted
// between the parts of another.
import type { AuditItem } from "../audit";
import { cameraOf, iso, type Projection, pointsAt, towardViewer, viewOf } from "../geometry/camera";
import { clamp, fixed } from "../geometry/numbers";
import { type Box, boxOf } from "../geometry/polygons";
import { dot3, mul3, type Point3, sub3 } from "../geometry/vectors";
import { FLOOR } from "../turning/parts/prism";
import { ringCloud } from "../turning/parts/rings";
import { cameraFor, screenOf } from "../turning/poses";
import { toWorld, unrotated } from "../turning/rotations";
import { boxesOverlap, INTERLOCK } from "../turning/separation";
import { farthest, separate, UP } from "./planes";
import {
  byGroup,
  indexOf,
  isRootTurn,
  type SceneRecord,
  stackOf,
  type TurnGroup,
  type TurnPart,
} from "./records";
import { sampleShape } from "./samples";
import type { Sampling } from "./states";

/**
 * An item without shapes is accepted but skipped by the proofs.
 */
export type StaticItem = Pick<AuditItem, "name" | "layer" | "shapes">;

export interface LayerProof {
  static: string;
  layer: string;
  group: string;
  /**
   * Listed in the order in which `relation` tries them, except that "never overlap" is tried
   * before "swept envelope" and after "cylinder".
   */
  rule: "horizontal plane" | "cylinder" | "never overlap" | "swept envelope";
  /**
   * Where the static lies relative to the group; "apart" means that either paint order will do.
   */
  side: "behind" | "front" | "apart";
}

interface Extent {
  zmin: number;
  zmax: number;
  box: Box;
  /** World points that stand for the volume. */
  envelope: Point3[];
  /** Where the envelope is thinned: the point of the whole volume that lies farthest along a direction. */
  outermost?(along: Point3): Point3;
}

/** All that one group's parts in one layer ever touch. */
interface Sweep extends Extent {
  group: TurnGroup | null;
  /** Of a turn group without a parent. */
  radius: number | null;
}

const nameOf = ({ group }: Sweep) => group?.name ?? "world";
const neverOverlap = (a: Extent, b: Extent) => !boxesOverlap(a.box, b.box, -1);

function sweepOf(P: Projection, group: TurnGroup | null, parts: TurnPart[], sampling: Sampling): Sweep {
  const samples = parts.flatMap((part) => part.samples);
  const root = group && isRootTurn(group);
  // A root turn makes do with states 0, 5, 10 and so on, because its envelope and sideways reach
  // are replaced below by ones that hold for every angle.
  const states = sampling.ofGroup(group).filter((_, i) => !root || i % 5 === 0);
  // Thins the envelope to fewer than 8000 points, while the heights and the box still see every
  // point. For example, 400 samples in 50 states make 20000 points, so the stride is 5 and 4000
  // are kept.
  const stride = Math.max(1, Math.floor((samples.length * states.length) / 4000));
  const sweep: Sweep = { group, radius: null, zmin: Infinity, zmax: -Infinity, box: boxOf([]), envelope: [] };
  // The same array as `sweep.box`, so the writes below change the sweep directly.
  const { box } = sweep;
  let count = 0;
  const cameras = states.map((cams) => cameraFor(cams, indexOf(group)));
  for (const cam of cameras) {
    for (const sample of samples) {
      const point = toWorld(cam, sample);
      const onScreen = screenOf(cam, sample);
      sweep.zmin = Math.min(sweep.zmin, point[2]);
      sweep.zmax = Math.max(sweep.zmax, point[2]);
      for (let axis = 0; axis < 2; axis++) {
        box[axis] = Math.min(box[axis], onScreen[axis]);
        box[axis + 2] = Math.max(box[axis + 2], onScreen[axis]);
      }
      if (count++ % stride === 0) sweep.envelope.push(point);
    }
  }
  // For other motions the thinned envelope may miss an extreme point, so the full samples stay
  // reachable through `outermost`. It turns the direction into each pose's local frame, finds the
  // farthest sample there, and compares the winners in the world.
  if (!root) {
    sweep.outermost = (along) =>
      farthest(
        cameras.map((cam) => toWorld(cam, farthest(samples, unrotated(cam.R, along)))),
        along,
      );
    return sweep;
  }

  // What turns about one axis sweeps a stack of cylinders, and these are exact.
  const bands = new Map<number, number>();
  // Keeps the largest distance from the local axis for each unit of height. A sample at (3, 4,
  // 2.5) raises band 2 to at least 5.
  for (const [x, y, z] of samples)
    bands.set(Math.floor(z), Math.max(bands.get(Math.floor(z)) ?? 0, Math.hypot(x, y)));
  const axis = { ...FLOOR, o: group.origin };
  // Each band contributes a ring at its lower and its upper edge, so their hull encloses the whole
  // cylinder.
  sweep.envelope = [...bands].flatMap(([band, r]) =>
    [band, band + 1].flatMap((z) => ringCloud(axis, { s: clamp(z, sweep.zmin, sweep.zmax), r }, 48)),
  );
  sweep.radius = Math.max(...bands.values());
  const [middle] = iso(group.origin, P);
  // The skipped angles could reach farther sideways than the sampled ones, so the box is widened
  // to the full radius on both sides of the axis.
  box[0] = Math.min(box[0], middle - sweep.radius * cameraOf(P).k);
  box[2] = Math.max(box[2], middle + sweep.radius * cameraOf(P).k);
  return sweep;
}

const farthestOf = (volume: Extent, along: Point3) =>
  volume.outermost?.(along) ?? farthest(volume.envelope, along);

/** A plane with all of the one on its back and all of the other on its front, as far as touching parts allow. */
function normalBetween(back: Extent, front: Extent, hints: Point3[]): Point3 | null {
  // Ends because each round that does not return adds points that break the plane just tried,
  // taken from a finite set of samples and states.
  for (;;) {
    const { n, margin } = separate(back.envelope, front.envelope, hints);
    // If even the chosen points cannot be parted, the full volumes cannot be either.
    if (margin < INTERLOCK) return null;
    const high = farthestOf(back, n);
    const low = farthestOf(front, mul3(n, -1));
    // The real test: along n, the lowest point of the whole front is held against the highest
    // point of the whole back.
    if (dot3(n, low) - dot3(n, high) >= INTERLOCK) return n;
    // The thinned points did not know of these. Each search knows more, until it holds or fails for the whole.
    back.envelope.push(high);
    // The added points stay in the envelopes, so later searches with the same volume start with
    // them.
    front.envelope.push(low);
  }
}

type Relation = Pick<LayerProof, "rule" | "side">;
const APART: Relation = { rule: "never overlap", side: "apart" };

/** By the cheapest rule that holds. */
function relation(item: Extent, sweep: Sweep, P: Projection): Relation | null {
  // The view is from above, so what lies wholly below is behind. Surfaces that touch pass, thanks
  // to the small tolerance.
  if (item.zmax <= sweep.zmin + 1e-6) return { rule: "horizontal plane", side: "behind" };
  if (item.zmin >= sweep.zmax - 1e-6) return { rule: "horizontal plane", side: "front" };
  const forward: Point3 = [...towardViewer(P), 0];
  const { radius } = sweep;
  if (radius !== null) {
    // Distances from the turning axis towards the viewer, measured level with the floor. With
    // radius 5, an item whose offsets run from -9 to -5 is behind the cylinder at every angle; one
    // point at -4 leaves this rule undecided.
    const offsets = item.envelope.map((point) => dot3(sub3(point, sweep.group!.origin), forward));
    if (offsets.every((offset) => offset <= -radius)) return { rule: "cylinder", side: "behind" };
    if (offsets.every((offset) => offset >= radius)) return { rule: "cylinder", side: "front" };
  }
  if (neverOverlap(item, sweep)) return APART;
  const n = normalBetween(item, sweep, [UP, forward]);
  // The normal points from the item to the sweep. If it faces the viewer, the sweep is nearer and
  // the item is behind. No normal means null, which the caller reports as interleaving.
  return n && { rule: "swept envelope", side: dot3(n, viewOf(P)) > 0 ? "behind" : "front" };
}

function relationsTo(sweeps: Sweep[], item: Extent, P: Projection) {
  const all = sweeps.map((sweep) => ({ sweep, proof: relation(item, sweep, P) }));
  // Collects the sides across all groups of one layer; they conflict only if both "behind" and
  // "front" occur.
  const sides = new Set(all.map(({ proof }) => proof?.side));
  if (!sides.has("behind") || !sides.has("front")) return all;
  // No layer suits both sides, so a group that the item never meets on the screen has no say.
  return all.map(({ sweep, proof }) => ({ sweep, proof: neverOverlap(item, sweep) ? APART : proof }));
}

/**
 * One-sided, unlike `relation`: it accepts only a lower sweep that may be painted first. A null
 * can therefore mean a wrong stacking order as well as true interleaving.
 */
function ruleBetween(lower: Sweep, upper: Sweep, P: Projection): LayerProof["rule"] | null {
  if (lower.zmax <= upper.zmin + 1e-6) return "horizontal plane";
  if (neverOverlap(lower, upper)) return "never overlap";
  const n = normalBetween(lower, upper, [UP]);
  return n && dot3(n, viewOf(P)) > 0 ? "swept envelope" : null;
}

function extentOf({ shapes }: StaticItem, P: Projection): Extent {
  const envelope = shapes.flatMap((shape) => sampleShape(shape, 24));
  // The heights are passed as the second coordinate of flat points, so that the box function
  // yields their minimum and maximum.
  const [, zmin, , zmax] = boxOf(envelope.map(([, , z]) => [0, z]));
  return { zmin, zmax, box: boxOf(pointsAt(envelope, P)), envelope };
}

function whereToSplit(item: Extent, { zmin, zmax, group }: Sweep): string {
  // The top is tried first. For an item from 0 to 6 and a sweep from 1 to 4 the advice is z = 4,
  // and the cut at 1 comes up in the next build. An item within the sweep's height can only be
  // split by depth.
  if (item.zmax > zmax + 1e-6) return `at z = ${fixed(zmax, 2)}`;
  if (item.zmin < zmin - 1e-6) return `at z = ${fixed(zmin, 2)}`;
  return `into a piece behind and a piece in front of ${group ? `the ${group.name} axis` : "the layer"}`;
}

/**
 * Sweeps are computed once per layer and group, then used against every static and against the
 * other live layers. Problems are collected rather than thrown, so one run reports them all.
 */
export function proveLayers(scene: SceneRecord, statics: StaticItem[], sampling: Sampling) {
  const { P } = scene;
  const stack = stackOf(scene);
  const problems: string[] = [];
  const proofs: LayerProof[] = [];
  const live = scene.layers.flatMap((layer) => {
    const rank = stack.indexOf(layer.name);
    if (rank < 0) problems.push(`live layer ${layer.name} is missing from T.stack`);
    // A layer outside the stack gets no sweeps, so it adds one problem and no misleading ones
    // after it.
    const groups = rank < 0 ? [] : [...byGroup(scene.parts.filter((part) => part.layer === layer))];
    return {
      layer: layer.name,
      rank,
      sweeps: groups.map(([group, parts]) => sweepOf(P, group, parts, sampling)),
    };
  });

  for (const item of statics.filter(({ shapes }) => shapes?.length)) {
    const { name } = item;
    const itemRank = stack.indexOf(item.layer ?? "");
    if (itemRank < 0) {
      problems.push(`static ${name} has layer ${item.layer ?? "(none)"}, which is not in T.stack`);
      continue;
    }
    const extent = extentOf(item, P);
    for (const { layer, rank, sweeps } of live) {
      const under = itemRank < rank;
      const found = relationsTo(sweeps, extent, P);
      const on = (side: LayerProof["side"]) => found.find(({ proof }) => proof?.side === side);
      const [behind, front] = [on("behind"), on("front")];
      // An item painted under the layer must not be in front of it, and one painted over it must
      // not be behind.
      const wrong = under ? front : behind;
      // Every group without a proof asks for a split.
      const splits = found.flatMap(({ sweep, proof }) => (proof ? [] : [whereToSplit(extent, sweep)]));
      // No layer is right for it, so none may be advised.
      if (behind && front)
        splits.push(
          `into a piece behind ${nameOf(behind.sweep)} and a piece in front of ${nameOf(front.sweep)}`,
        );
      else if (wrong?.proof) {
        const [is, lies, belongs] = under ? ["in front of", "under", "over"] : ["behind", "over", "under"];
        problems.push(
          `static ${name} is ${is} live layer ${layer} (${wrong.proof.rule}) but its layer ${item.layer} is ${lies} it: move it to a layer ${belongs} ${layer}`,
        );
      }
      // Several groups can lead to the same advice; the set prints it once.
      for (const where of new Set(splits))
        problems.push(`static ${name} interleaves live layer ${layer}: split ${name} ${where}, or move it`);
      for (const { sweep, proof } of found)
        if (proof) proofs.push({ static: name, layer, group: nameOf(sweep), ...proof });
    }
  }

  // From here on `live` runs from the bottom layer to the top, so each pair is checked once, with
  // the lower layer first.
  live.sort((a, b) => a.rank - b.rank);
  for (const [at, below] of live.entries()) {
    for (const { layer, sweeps } of live.slice(at + 1)) {
      for (const [lower, upper] of below.sweeps.flatMap((one) => sweeps.map((other) => [one, other]))) {
        const rule = ruleBetween(lower, upper, P);
        // The side is "behind" for each rule, since `ruleBetween` accepts no other order.
        if (rule)
          proofs.push({ static: `layer ${below.layer}`, layer, group: nameOf(upper), rule, side: "behind" });
        else {
          problems.push(
            `live layer ${below.layer} interleaves live layer ${layer} (${nameOf(lower)} × ${nameOf(upper)}): move parts between them or reorder T.stack`,
          );
        }
      }
    }
  }
  return { problems, proofs };
}
