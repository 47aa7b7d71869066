// Parts that run into static items, or into parts of other groups.
import { type AuditShape, boundsOf, matches, overlaps, sdf, seatedOn, surfaceWithin } from "../audit";
import { fixed } from "../geometry/numbers";
import { compose } from "../turning/rotations";
import { posed, unplace } from "./posing";
import { worstOnly } from "./result";
import type { Audit, PosedItem, PosedState } from "./states";

/** How deep two shapes may lie in each other, in model units. */
const SUNK = { solid: 0.5, tube: 0.1 };

/**
 * Answers for one side only: it reads the owner and the `touch` list of `a`, not those of `b`.
 * Permission may be declared on either shape, so the caller asks twice with the sides exchanged.
 * `other` is the item that `b` belongs to.
 */
function mayTouch(a: AuditShape, b: AuditShape, other: PosedItem): boolean {
  // The field must be filled in before it is compared; otherwise two shapes without an owner would
  // count as having the same one, and their collision would be passed over.
  const alike = (field: "owner" | "bundle") => !!a[field] && a[field] === b[field];
  const names = [other.name, b.name, b.owner];
  return (
    alike("owner") ||
    alike("bundle") ||
    seatedOn(a, b) ||
    names.some((name) => name && (a.owner === name || matches(a.touch, name)))
  );
}

/** How deep a shape of one item lies in a shape of another. It stays at rest, where its surface points are kept. */
function depthIn(one: PosedItem, own: AuditShape, other: PosedItem, theirs: AuditShape): number {
  const { R } = one.pose;
  // The transpose of a rotation is its inverse. Composed with the other item's rotation, it turns
  // `theirs` into the rest frame of `one`, so the kept surface points needn't be moved for each
  // pose.
  const back = [R[0], R[3], R[6], R[1], R[4], R[7], R[2], R[5], R[8]];
  const seen = posed(theirs, {
    ...other.pose,
    R: compose(back, other.pose.R),
    t: unplace(one.pose, other.pose.t),
  });
  // The signed distance is negative inside a shape, so a point at -0.7 lies 0.7 deep. The fold
  // starts at 0: when no point falls within the bounds, or all of them lie outside the shape, the
  // depth is 0.
  return surfaceWithin(own, boundsOf(seen)).reduce(
    (deepest, point) => Math.max(deepest, -sdf(seen, point)),
    0,
  );
}

function collisionsInto(list: { text: string }[]) {
  const note = worstOnly(list);
  return (a: PosedItem, b: PosedItem, tag: string) => {
    for (let i = 0; i < a.shapes.length; i++) {
      for (let j = 0; j < b.shapes.length; j++) {
        // `shapes` and `atRest` must run in the same order, as one index serves both: the posed
        // shape gives the bounds, the resting one gives the kind, the permissions and the depth.
        const [ofA, ofB] = [a.atRest[i], b.atRest[j]];
        const allowed = ofA.kind === "tube" || ofB.kind === "tube" ? SUNK.tube : SUNK.solid;
        if (
          !overlaps(boundsOf(a.shapes[i]), boundsOf(b.shapes[j]), -allowed) ||
          mayTouch(ofA, ofB, b) ||
          mayTouch(ofB, ofA, a)
        )
          continue;
        // Depth is measured from both sides because only surface points are tested. When a thin
        // peg stands in a large block, the block may have no point inside the peg, while the peg's
        // own points do lie in the block.
        const depth = Math.max(depthIn(a, ofA, b, ofB), depthIn(b, ofB, a, ofA));
        // Pieces of one route go by the route's name, so they share a key and are reported as one
        // thing.
        const [first, second] = [a.route ?? a.name, b.route ?? b.name];
        // The limit itself still passes: two solids exactly 0.5 deep are not noted, nor is a tube
        // at 0.1.
        if (depth > allowed)
          note(`${first}|${second}`, depth, {
            text: `${first} runs into ${second} at ${tag}: ${fixed(depth, 2)} deep`,
          });
      }
    }
  };
}

/**
 * `collide` is made once per audit and kept by the returned function, so the notes of all states
 * go through the same `worstOnly`. Made anew for each state, it could not compare one state with
 * another.
 */
export function sweptCheck({ result }: Audit) {
  const collide = collisionsInto(result.swept);
  return ({ tag, parts, statics }: PosedState) => {
    for (const part of parts) for (const item of statics) collide(part, item, tag);
  };
}

export function posedCheck({ result }: Audit) {
  const collide = collisionsInto(result.posed);
  return ({ tag, parts }: PosedState) => {
    result.stats.posedStates++;
    // Taking only the parts after `at` meets each pair once: 4 parts give 6 pairs, less those
    // within one group.
    for (const [at, a] of parts.entries())
      for (const b of parts.slice(at + 1)) if (a.group !== b.group) collide(a, b, tag);
  };
}
