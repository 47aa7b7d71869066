// Dots and flat drawings that ride on a part.
import { cameraOf, type Projection } from "../geometry/camera";
import { type AxisFrame, frameAlong, placeIn, pointOf, radialOf } from "../geometry/frames";
import { TAU, times } from "../geometry/numbers";
import { cross3, dot3, type Flat, len3, mul3, type Point3, sub3, unit3 } from "../geometry/vectors";
import { leaf } from "../iso/markup";
import type { DotData, Range } from "../turning/data";
import { finePath, localOf, whoIs } from "./part";
import type { PartBase } from "./records";
import { directionOf, mustBeFinite, mustBeGiven } from "./refusals";

export interface PlaneOptions {
  o: Point3;
  u: Point3;
  v: Point3;
  /** In model units, x along u and y along v. */
  svg: string;
  /**
   * Left out, the range becomes 0.04 to 0.3 for planes, while dots start from 0.04 to 0.42.
   */
  fade?: Range;
  normal?: Point3;
}

export interface BillboardOptions {
  at: Point3;
  normal: Point3;
  /** In screen units around the point. */
  svg: string;
  fade?: Range;
}

/** The side of a round part, on which bolts may stand. */
export interface Side {
  /**
   * Radius at the position `s` along the axis. `addBolts` also asks slightly beyond both sides of
   * a bolt, so it must answer just outside the ends as well.
   */
  radius: (s: number) => number;
  ends: Range;
}

/**
 * Checks the input before anything is stored, so a bad plane leaves the part as it was. The origin
 * is moved into the group's frame, and a missing normal is taken from u × v.
 */
export function addPlane(part: PartBase, { o, u, v, svg, fade = [0.04, 0.3], normal }: PlaneOptions) {
  const who = `a plane of ${whoIs(part)}`;
  mustBeGiven(who, { o, svg });
  mustBeFinite(who, { o, u, v, fade, normal });
  const axes = { u: directionOf(who, "an axis u", u), v: directionOf(who, "an axis v", v) };
  const n = directionOf(who, "a normal", normal ?? cross3(axes.u, axes.v));
  part.planes.push({ o: localOf(part, o), ...axes, n, fade, svg });
}

/**
 * The fixed axes only satisfy `addPlane`; the flag is then set on the plane that the call has just
 * pushed, so nothing may be pushed in between.
 */
export function addBillboard(part: PartBase, { at, ...rest }: BillboardOptions) {
  addPlane(part, { ...rest, o: at, u: [1, 0, 0], v: [0, 1, 0] });
  part.planes.at(-1)!.billboard = true;
}

/**
 * A dot without a normal is stored with null instead of a direction, and size, tone and fade get
 * their defaults here.
 */
function addDot(part: PartBase, at: Point3, normal: Point3 | null | undefined, look: Omit<DotData, "p">) {
  const { size = 0.5, tone = "mid", fade = [0.04, 0.42] } = look;
  part.dots.push({
    p: localOf(part, at),
    n: normal ? directionOf(whoIs(part), "a normal", normal) : null,
    size,
    tone,
    fade,
  });
}

export function addDots(part: PartBase, F: AxisFrame) {
  for (const dot of part.details.dots ?? []) addDot(part, placeIn(F, ...dot.at), dot.normal, dot);
}

function addBolts(part: PartBase, F: AxisFrame, side?: Side) {
  for (const bolt of part.details.bolts ?? []) {
    const { s, r, count, phase = 0 } = bolt;
    // Gives 0 or 1 for the end at which the bolts sit, and -1 when they sit between the ends or no
    // side was given.
    const end = side?.ends.findIndex((at) => Math.abs(at - s) <= 1e-6) ?? -1;
    // At an end, bolts count as standing on the cap only if they lie inside the rim. With ends 0
    // and 10 and radius 5, bolts at s = 10 and r = 3 are on the cap and face along the axis; at r
    // = 5 they take the normal of the side.
    const onCap = side && end >= 0 && r < side.radius(s) - 1e-6;
    // Central difference of the radius. Where it grows by 0.5 per unit of s, the slope is 0.5 and
    // the normal leans back along the axis by half its outward part. A cylinder gives 0 and a
    // purely radial normal.
    const slope = side ? (side.radius(s + 0.001) - side.radius(s - 0.001)) / 0.002 : 0;
    for (let j = 0; j < count; j++) {
      const angle = phase + (TAU * j) / count;
      const normal = onCap ? mul3(F.a, end ? 1 : -1) : sub3(radialOf(F, angle), mul3(F.a, slope));
      addDot(part, pointOf(F, s, r, angle), normal, bolt);
    }
  }
}

/** The bolts, dots, rings and rules of the part's details. */
export function addDetails(P: Projection, part: PartBase, F: AxisFrame, side?: Side) {
  addBolts(part, F, side);
  addDots(part, F);
  for (const { at, r, normal = F.a, tone = "lo", fade } of part.details.rings ?? []) {
    // One point for about every 1.2 units of the scaled circumference, and at least 12. With r = 2
    // and k = 10 that is 125.7 / 1.2, rounded up to 105.
    const count = Math.max(12, Math.ceil((TAU * r * cameraOf(P).k) / 1.2));
    const circle = times(
      count,
      (j): Flat => [r * Math.cos((TAU * j) / count), r * Math.sin((TAU * j) / count)],
    );
    const svg = leaf("path", { class: "iso-line", "data-tone": tone, d: finePath(circle) });
    addPlane(part, { ...frameAlong(placeIn(F, ...at), normal), normal, fade, svg });
  }
  for (const { points, normal: given, free, tone = "lo", fade } of part.details.rules ?? []) {
    const origin = placeIn(F, ...points[0]);
    const offsets = points.map((point) => sub3(placeIn(F, ...point), origin));
    // The first offset is zero and the second is the first edge, so normals are sought from the
    // third point on.
    const spanned = offsets.slice(2).map((offset) => cross3(offsets[1], offset));
    // A given normal wins. Otherwise the first cross product that is not nearly zero is used,
    // which passes over points in line with the first edge. Two points, or points all in one line,
    // fall back to the axis.
    const normal = unit3(given ?? spanned.find((candidate) => len3(candidate) > 1e-9) ?? F.a);
    const { u, v } = frameAlong(origin, normal);
    // The offsets are projected onto u and v, so the first point lands at 0, 0 and whatever sticks
    // out of the plane is flattened.
    const d = finePath(
      offsets.map((offset) => [dot3(offset, u), dot3(offset, v)]),
      false,
    );
    const svg = leaf("path", {
      class: "iso-line",
      "data-tone": tone,
      "data-free": free === true ? "" : free,
      d,
    });
    addPlane(part, { o: origin, u, v, normal, fade, svg });
  }
}
