/*
 * Turns a floor plan, or a polygon in a frame of its own, into one convex prism and adds it to the
 * scene. Both kinds of input are first brought to the same terms, a ring of corners and a range
 * along an axis, so that all later steps serve both. The shapes stay in the world at rest, while
 * the samples and the spec are local to the group. A prism that stays upright is stored as a
 * ground outline between two heights, and any other keeps its frame.
 */
import { prism as prismShape } from "../audit";
import { placeIn } from "../geometry/frames";
import { TAU, times } from "../geometry/numbers";
import { edgeNormals, oriented } from "../geometry/polygons";
import { add3, distance2, type Flat, mul3, sub2, unit3 } from "../geometry/vectors";
import { type Plan, roundedPlan } from "../iso-kit";
import { FLOOR } from "../turning/parts/prism";
import { addDots } from "./details";
import { addPart, finePath, frameFor, localFrame, localOf, newPart, staysUpright, whoIs } from "./part";
import type { GivenFrame, PartOfKind, PartOptions, SceneRecord } from "./records";
import { mustBeGiven, refuse } from "./refusals";

/** Either a `plan` raised from `z` by `h`, or a `polygon` in the frame `F` from `s0` to `s1`. */
export interface PrismOptions extends PartOptions {
  plan?: Plan;
  z?: number;
  h?: number;
  F?: GivenFrame;
  polygon?: Flat[];
  /** The radius of the polygon's corners, and the segments of each. */
  round?: number;
  steps?: number;
  s0?: number;
  s1?: number;
  bevel?: number;
}

/**
 * Each corner becomes an arc of `steps` + 1 points. For a corner [2, 2] between the normals [1, 0]
 * and [0, 1] with radius 0.5, `inward` is 0.5, the centre is [1.5, 1.5] and the arc runs from [2,
 * 1.5] to [1.5, 2].
 */
export function roundedPolygon(polygon: Flat[], radius: number, steps = 4): Flat[] {
  const corners = oriented(polygon).map(([x, y]): Flat => [x, y]);
  if (!(radius > 0)) return corners;
  const { normals } = edgeNormals(corners);
  return corners.flatMap(([x, y], i) => {
    const [[ax, ay], [bx, by]] = [normals.at(i - 1)!, normals[i]];
    const inward = radius / (1 + ax * bx + ay * by);
    const from = Math.atan2(ay, ax);
    const turn = Math.atan2(by, bx) - from;
    return times(steps + 1, (step): Flat => {
      // From a normal at 180° to one at -90° the difference is -270°, which a full turn makes 90°.
      // The tolerance keeps a straight corner, whose turn may round to just below zero, from
      // becoming a whole circle.
      const angle = from + ((turn < -1e-9 ? turn + TAU : turn) * step) / steps;
      return [
        x - inward * (ax + bx) + radius * Math.cos(angle),
        y - inward * (ay + by) + radius * Math.sin(angle),
      ];
    });
  });
}

function isConvex(ring: Flat[]): boolean {
  // A repeated corner would hide the turn that is made there.
  const edges = ring
    .map((corner, i) => sub2(ring[(i + 1) % ring.length], corner))
    .filter((edge) => Math.hypot(...edge) >= 1e-9);
  const turns = edges.map(([x, y], i) => edges.at(i - 1)![0] * y - edges.at(i - 1)![1] * x);
  return !(turns.some((turn) => turn > 1e-9) && turns.some((turn) => turn < -1e-9));
}

/** Corners that coincide must still do so after packing, or a tiny edge would face the wrong way. */
function welded(ring: Flat[]): Flat[] {
  return ring.map((corner) => ring.find((other) => distance2(corner, other) < 1e-9) ?? corner);
}

export function addPrism(scene: SceneRecord, options: PrismOptions): PartOfKind<"prism"> {
  const part = newPart(scene, options, "prism");
  const { plan, polygon, h, steps = 4, bevel = part.details.bevel ?? 0 } = options;
  const F = plan ? FLOOR : frameFor(part, options.F);
  // For a plan `z` wins over `s0`, and `h` over `s1`. A negative `h` is allowed, since the two
  // ends are sorted below: z = 2 with h = -3 gives -1 to 2.
  const from = plan ? (options.z ?? options.s0 ?? 0) : options.s0;
  const to = plan && h !== undefined ? from! + h : options.s1;
  mustBeGiven(whoIs(part), { "plan or polygon": plan ?? polygon, s0: from, [plan ? "h" : "s1"]: to });
  const [s0, s1] = [Math.min(from!, to!), Math.max(from!, to!)];
  const ring = welded(
    oriented(plan ? roundedPlan(plan, steps) : roundedPolygon(polygon!, options.round ?? 0, steps)),
  );
  if (ring.length < 3) refuse(`${whoIs(part)} needs three corners`);
  if (!isConvex(ring)) refuse(`${whoIs(part)} is not convex; split it into convex pieces`);

  const cornersAt = (s: number) => ring.map(([x, y]) => localOf(part, placeIn(F, s, x, y)));
  const { normals, faces } = edgeNormals(ring);
  part.shapes = [prismShape(F, ring, s0, s1)];
  // The corners are enough: in any direction the farthest point of a convex prism is one of them.
  part.samples = [...cornersAt(s0), ...cornersAt(s1)];
  part.hints = [
    F.a,
    ...normals.filter((_, i) => faces[i]).map(([x, y]) => unit3(add3(mul3(F.u, x), mul3(F.v, y)))),
  ];
  addDots(part, F);
  const { seams = [] } = part.details;
  const common = { ...part, kind: "prism" as const, world: { F, ring, s0, s1 } };
  if (!staysUpright(part, F)) {
    return addPart(scene, {
      ...common,
      spec: { up: 0, F: localFrame(part, F), ring: ring.flat(), s0, s1, bevel },
      localSeams: seams,
    });
  }
  // When the axis points down, the s1 end is the lower one. With the origin at height 10 and s
  // from 0 to 4, the foot is at 6, so z0 = 6 and z1 = 10, and a seam at s = 1 lands at 9.
  const downward = F.a[2] < 0;
  const foot = cornersAt(downward ? s1 : s0);
  const outline = oriented(foot.map(([x, y]): Flat => [x, y]));
  const [z0, z1] = [foot[0][2], foot[0][2] + s1 - s0];
  return addPart(scene, {
    ...common,
    spec: { up: 1, ring: outline.flat(), z0, z1, bevel },
    planPath: finePath(outline),
    localSeams: seams.map((s) => (downward ? z1 - (s - s0) : z0 + (s - s0))),
  });
}
