// Solids that run into each other while a figure comes apart.
import { add3, type Point3, sub3 } from "../geometry/vectors";
import { boundsOf, overlaps, perAxis, ZERO } from "./bounds";
import { byClearance, type ClashEntry } from "./clearances";
import { sdf } from "./distance";
import { type ExplodeState, labelOf, offsetOf, sameOffset } from "./explode";
import { nameOf } from "./names";
import { type AuditShape, cutsOf, moved } from "./shapes";
import { surfaceWithin } from "./surface-points";

/**
 * A cut counts as the host by identity or by a shared name. The name matters for a host that has
 * slid: `placed` hands on a fresh copy of it, which is no longer the object listed among the cuts.
 */
export function seatedOn(shape: AuditShape, host: AuditShape): boolean {
  return (
    !!shape.seated && cutsOf(shape).some((cut) => cut === host || (!!cut.name && cut.name === host.name))
  );
}

export interface SolidClearanceOptions {
  state?: ExplodeState | null;
  /** How deep two solids may lie in each other. */
  sunk?: number;
  spacing?: number;
  cell?: number;
}

/** A solid stays as it was recorded, with an offset, so that its surface points serve every state. */
function placed(shape: AuditShape, state: SolidClearanceOptions["state"]) {
  // Only a sliding body is rebuilt for the state. Its far end is already moved in the copy, so its
  // offset becomes ZERO and is not added twice. A move square to the axis leaves `to` as it was,
  // and the body does not count as stretched.
  const offset = offsetOf(shape, state);
  if (shape.kind !== "body" || !shape.slide) return { shape, offset, stretched: false };
  const copy = moved(shape, offset);
  return { shape: copy, offset: ZERO, stretched: copy.slide?.to !== shape.slide.to };
}

export function solidClearances(
  solids: readonly AuditShape[],
  { state, sunk = 0.5, spacing = 0.6, cell = 4 }: SolidClearanceOptions = {},
): ClashEntry[] {
  const parts = solids
    .filter(({ kind }) => kind !== "tube")
    .map((solid) => placed(solid, state))
    .map((part) => ({
      ...part,
      min: add3(boundsOf(part.shape).min, part.offset),
      max: add3(boundsOf(part.shape).max, part.offset),
    }));
  const entries: ClashEntry[] = [];
  parts.forEach((a, i) => {
    for (let j = i + 1; j < parts.length; j++) {
      const b = parts[j];
      // Two solids with the same offset lie to each other as they were recorded, so the pair is
      // skipped. A stretched body has changed its form although its offset is ZERO, so it has to
      // be tested.
      if (!overlaps(a, b) || (sameOffset(a.offset, b.offset) && !a.stretched && !b.stretched)) continue;
      const min = perAxis((axis) => Math.max(a.min[axis], b.min[axis]));
      const max = perAxis((axis) => Math.min(a.max[axis], b.max[axis]));
      // The boxes must share at least `sunk` along each axis: with 0.5, an overlap of 3 by 3 by
      // 0.4 is passed over before any points are sampled.
      if (Math.min(...sub3(max, min)) < sunk || seatedOn(a.shape, b.shape) || seatedOn(b.shape, a.shape))
        continue;

      // Starting at the permitted depth makes this both threshold and running minimum. With `sunk`
      // 0.5, a point at -0.4 is ignored, one at -0.7 is kept, and `at` stays undefined when none
      // is deeper.
      let clearance = -sunk;
      let at: Point3 | undefined;
      // Both directions are needed, since a small solid inside a large one may hold none of the
      // large one's surface points.
      for (const [one, other] of [
        [a, b],
        [b, a],
      ]) {
        // Carries a point from one solid's recorded place to the other's: offsets of 5 and 2 along
        // an axis shift it by 3.
        const across = sub3(one.offset, other.offset);
        for (const p of surfaceWithin(
          one.shape,
          { min: sub3(min, one.offset), max: sub3(max, one.offset) },
          spacing,
          cell,
        )) {
          const distance = sdf(other.shape, add3(p, across));
          if (distance < clearance) [clearance, at] = [distance, add3(p, one.offset)];
        }
      }
      if (!at) continue;
      const names = { tube: nameOf(a.shape), other: nameOf(b.shape) };
      entries.push({
        ...names,
        kind: "through",
        solid: true,
        clearance,
        need: -sunk,
        at,
        from: 0,
        to: 0,
        length: 0,
        state: labelOf(state),
      });
    }
  });
  return entries.sort(byClearance);
}
