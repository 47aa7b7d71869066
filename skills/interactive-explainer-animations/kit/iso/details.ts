// Texture lines, already cut to what faces the viewer: they are drawn over their solid without a depth test.
import { depthOf, type Projection, pointsAt, towardViewer } from "../geometry/camera";
import { mustBePositive, TAU, times } from "../geometry/numbers";
import { pathOf } from "../geometry/path-text";
import { edgeNormals, runsOf } from "../geometry/polygons";
import type { Plane, Point3 } from "../geometry/vectors";
import { facingEdges, linesAlong } from "./extrude";
import { lifted, lineOnTop, onTop, rise } from "./placing";
import { circleRing, type Plan, roundedPlan } from "./plans";

type Axis = "x" | "y";
type Lengths = readonly [minor: number, major: number];

export interface Ticks {
  minor: string;
  major: string;
}

/**
 * Upright lines around a cylinder wall, shortened by the inset at both ends. The directions come
 * from a unit circle, so they serve as wall normals for the test and as offsets for the position.
 */
export function knurl(
  cx: number,
  cy: number,
  radius: number,
  z0: number,
  z1: number,
  count: number,
  P: Projection,
  inset = 0.4,
): string {
  const [vx, vy] = towardViewer(P);
  // A limit above 0 also drops the lines just inside the silhouette, where the wall turns away and
  // they would crowd together.
  return circleRing(0, 0, 1, count)
    .filter(([x, y]) => x * vx + y * vy >= 0.15)
    .map(([x, y]) => rise([cx + radius * x, cy + radius * y], z0 + inset, z1 - inset, P))
    .join("");
}

/**
 * The visible half of a level circle on a cylinder wall: a half turn centred on the direction to
 * the viewer, from a quarter turn before it to a quarter turn after. 24 steps give 25 points, so
 * both ends are included.
 */
export function sideArc(
  cx: number,
  cy: number,
  radius: number,
  z: number,
  P: Projection,
  steps = 24,
): string {
  const [vx, vy] = towardViewer(P);
  const points = times(steps + 1, (s): Plane => {
    const angle = Math.atan2(vy, vx) - Math.PI / 2 + (Math.PI * s) / steps;
    return [cx + radius * Math.cos(angle), cy + radius * Math.sin(angle)];
  });
  return onTop(points, z, P);
}

/**
 * A level line around a prism at height z, drawn just along the walls that face the viewer. It
 * uses the same facing test as the solid, so the line ends at the same corners as the walls.
 */
export function ringSeam(ring: readonly Plane[], z: number, P: Projection): string {
  return linesAlong(lifted(ring, z, P), runsOf(facingEdges(edgeNormals(ring).normals, P)));
}

export const sideSeam = (plan: Plan, z: number, P: Projection, steps = 8): string =>
  ringSeam(roundedPlan(plan, steps), z, P);

/** The point at `along` on a level axis, `beside` it in plan, at height z. */
const about = (axis: Axis, along: number, beside: number, z: number): Point3 =>
  axis === "x" ? [along, beside, z] : [beside, along, z];

export function sideRing([x, y, z]: Point3, radius: number, axis: Axis, P: Projection, steps = 20): string {
  // Swapping the first two coordinates undoes itself, so the helper that builds a point from axis
  // terms also takes one apart: for the y axis, x 2 and y 5 give along 5 and beside 2.
  const [along, beside] = about(axis, x, y, z);
  return pathOf(
    pointsAt(
      circleRing(beside, z, radius, steps).map(([u, v]) => about(axis, along, u, v)),
      P,
    ),
    true,
  );
}

/** A helix about a level axis, in its hidden and its visible halves. `center` is the axis's other plan coordinate and its height. */
export function coil(
  from: number,
  to: number,
  center: Plane,
  radius: number,
  turns: number,
  axis: Axis,
  P: Projection,
  perTurn = 16,
): { back: string; front: string } {
  const count = Math.max(1, Math.round(turns * perTurn));
  const halves = { back: "", front: "" };
  let run: Point3[] = [];
  let side: keyof typeof halves | undefined;
  // Samples are gathered into a run until the helix passes from one half to the other, and the run
  // then goes to the half it belongs to.
  for (let index = 0; index <= count; index++) {
    const share = index / count;
    const cos = Math.cos(share * turns * TAU);
    const sin = Math.sin(share * turns * TAU);
    const point = about(axis, from + (to - from) * share, center[0] + radius * cos, center[1] + radius * sin);
    // The depth of the radius direction alone decides the half; where the point lies along the
    // axis plays no part.
    const now = depthOf(about(axis, 0, cos, sin), P) > 0 ? "front" : "back";
    run.push(point);
    // At a change the current point closes the old run and opens the next, so the two halves meet
    // without a hole. The last sample writes out whatever is still pending.
    if (side && (now !== side || index === count)) {
      halves[side] += pathOf(pointsAt(run, P));
      run = [point];
    }
    side = now;
  }
  return halves;
}

function addTick(
  ticks: Ticks,
  index: number,
  every: number,
  lengths: Lengths,
  draw: (length: number) => string,
) {
  // The index counts steps from the zero of the scale, or from the first tick on a dial. Negative
  // multiples are major too, as -5 % 5 gives -0, which equals 0.
  if (index % every === 0) ticks.major += draw(lengths[1]);
  else ticks.minor += draw(lengths[0]);
}

/**
 * Walks the multiples of the step within the range rather than starting at its lower end: from 3
 * with step 2 the first tick lies at 4 with index 2, and with every at 5 the long ticks fall on 10
 * and 20.
 */
function straightTicks(
  from: number,
  to: number,
  step: number,
  every: number,
  lengths: Lengths,
  draw: (at: number, length: number) => string,
): Ticks {
  const ticks = { minor: "", major: "" };
  // 2.1 / 0.3 is a little above 7, and the tick at the very start must not be lost to that.
  for (let index = Math.ceil(from / step - 1e-9), at = index * step; at <= to + 1e-9; at += step, index++) {
    addTick(ticks, index, every, lengths, (length) => draw(at, length));
  }
  return ticks;
}

const inPlan = (axis: Axis, along: number, beside: number): Plane =>
  axis === "x" ? [along, beside] : [beside, along];

export function topTicks(
  from: number,
  to: number,
  step: number,
  every: number,
  edge: number,
  z: number,
  lengths: Lengths,
  P: Projection,
  axis: Axis = "x",
): Ticks {
  // A negative step would lead away from the upper limit and the loop would not end, hence the
  // check before it starts.
  mustBePositive("topTicks", "step", step);
  return straightTicks(from, to, step, every, lengths, (at, length) =>
    lineOnTop(inPlan(axis, at, edge), inPlan(axis, at, edge + length), z, P),
  );
}

export function sideTicks(
  from: number,
  to: number,
  step: number,
  every: number,
  face: number,
  top: number,
  lengths: Lengths,
  P: Projection,
  axis: Axis = "x",
): Ticks {
  mustBePositive("sideTicks", "step", step);
  // The tick hangs from the top edge down the face, so its length is taken off the height.
  return straightTicks(from, to, step, every, lengths, (at, length) =>
    rise(inPlan(axis, at, face), top, top - length, P),
  );
}

/** As on a clock: the angle 0 points to −y, a quarter turn to +x. An open arc has a tick at both ends. */
export function radialTicks(
  cx: number,
  cy: number,
  radius: number,
  count: number,
  every: number,
  z: number,
  lengths: Lengths,
  P: Projection,
  from = 0,
  span = TAU,
): Ticks {
  const ticks = { minor: "", major: "" };
  // On a full turn the last tick would fall on the first, so 12 divisions give 12 ticks; over half
  // a turn they give 13.
  const total = Math.abs(span - TAU) < 1e-9 ? count : count + 1;
  for (let index = 0; index < total; index++) {
    const angle = from + (index / count) * span;
    const at = (r: number): Plane => [cx + Math.sin(angle) * r, cy - Math.cos(angle) * r];
    // The outer end stays on the radius and longer ticks reach further inward.
    addTick(ticks, index, every, lengths, (length) => lineOnTop(at(radius - length), at(radius), z, P));
  }
  return ticks;
}
