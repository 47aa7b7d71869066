// What is carried along unchanged must not have to change, and what is drawn must have shapes under it.
import { type AuditShape, coverage } from "../audit";
import { sampleShape } from "../compiler/samples";
import { cameraOf, pointsAt } from "../geometry/camera";
import { fixed } from "../geometry/numbers";
import { edgeNormals } from "../geometry/polygons";
import { distance3, type Flat } from "../geometry/vectors";
import { leaf } from "../iso/markup";
import { pointsOf } from "../turning/outline";
import { place, poseFor } from "./posing";
import { worstOnly } from "./result";
import { type Audit, type PosedState, seatsOf } from "./states";

/** px by which a drawing may be off. */
const SLACK = 0.5;

/** The hull of a round shape is made of samples, and falls this far short of it, in model units. */
function sagOf(shape: AuditShape): number {
  // A ball of radius 2 is granted 0.05 units; for a body the widest radius of its profile counts,
  // and other kinds get no allowance.
  if (shape.kind === "ball") return 0.025 * shape.r;
  return shape.kind === "body" ? 0.0025 * Math.max(...shape.poly.map(([, r]) => r)) : 0;
}

/**
 * Greatest signed distance of a point outside an edge of the hull, which must be convex and in the
 * order of its normals. An edge through (10, 0) with normal (1, 0) puts (10.7, 3) at 0.7; points
 * inside give negative values, so the result stays 0.
 */
function beyond(hull: Flat[], points: Flat[]): number {
  let most = 0;
  for (const [i, [nx, ny]] of edgeNormals(hull).normals.entries()) {
    for (const [x, y] of points) most = Math.max(most, (x - hull[i][0]) * nx + (y - hull[i][1]) * ny);
  }
  return most;
}

/** The tube ends that sit on something of another group. */
function crossMounts({ T, R }: Audit) {
  // Shapes are matched by identity; a tube that no part holds is looked up among the routes by
  // name. Without a match the group is null.
  const groupOf = (shape: AuditShape) =>
    (
      T.parts.find(({ shapes }) => shapes.includes(shape)) ??
      T.routes.find(({ name }) => shape.kind === "tube" && name === shape.name)
    )?.group ?? null;
  return [...seatsOf(R)].flatMap(([tube, ends]) =>
    ends.flatMap((mount, end) => {
      // `seatsOf` gives null for an end more than 0.15 from its mount, and an end marked free may
      // hang.
      if (!mount || tube.free?.[end]) return [];
      const groups = [groupOf(tube), groupOf(mount.shape)];
      return groups[0] === groups[1]
        ? []
        : [{ name: `the ${end ? "end" : "start"} of ${tube.name}`, mount, groups }];
    }),
  );
}

/**
 * Mounts are found once, from the shapes at rest; the returned function then tests one posed state
 * at a time and keeps its findings through `note`.
 */
export function rigidCheck(audit: Audit) {
  const { T, P, result } = audit;
  const { k } = cameraOf(P);
  const note = worstOnly(result.rigid);
  const mounts = crossMounts(audit);
  return ({ tag, cams, frames, parts }: PosedState) => {
    for (const { name, index, shapes } of parts.filter((part) => T.parts[part.index].kind === "fixed")) {
      const hull = pointsOf(frames[index].hull, frames[index].hullN);
      // The factor k turns the sag from model units into px: at k = 20 a ball of radius 2 may lie
      // 1 px outside, so 1.3 px counts as 0.3 and passes SLACK.
      const off = Math.max(
        0,
        ...shapes.map((shape) => beyond(hull, pointsAt(sampleShape(shape), P)) - sagOf(shape) * k),
      );
      const text = `${name} leaves its drawing by ${fixed(off, 2)} px at ${tag}: its look changes, so make it a live part`;
      if (off > SLACK) note(name, off, { kind: "fixed", text });
    }
    for (const { name, mount, groups } of mounts) {
      // One resting point is carried by both groups' poses. As long as they move alike the two
      // results coincide, so their distance is the gap that has opened.
      const [tip, seat] = groups.map((group) => place(poseFor(cams, group), mount.tip));
      const off = distance3(tip, seat) * k;
      const text = `${name} leaves ${mount.shape.name} by ${fixed(off, 2)} px at ${tag}: put both into one group`;
      if (off > SLACK) note(name, off, { kind: "route", text });
    }
  };
}

export function coverageCheck({ P, result }: Audit) {
  const note = worstOnly(result.coverage);
  return ({ tag, frames, parts }: PosedState) => {
    const drawn = parts.map(({ name, index, shapes }) => {
      // The box holds two corners, not a size, hence the subtractions below.
      const [x, y, right, bottom] = frames[index].box;
      return { name, shapes, svg: leaf("rect", { x, y, width: right - x, height: bottom - y }) };
    });
    for (const { name, share } of coverage(drawn, P)) {
      // Negated so that the poorest cover ranks highest: -0.4 is above -0.9, as a larger `off` is
      // in `rigidCheck`.
      note(name, -share, {
        text: `the shapes of ${name} cover ${fixed(100 * share, 0)}% of its drawing at ${tag}`,
      });
    }
  };
}
