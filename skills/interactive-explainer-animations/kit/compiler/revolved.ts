// Rounds, lathes and balls. Each becomes a fixed part where turning cannot change its look.
import { type AuditShape, ball as ballShape, solid } from "../audit";
import { cameraOf } from "../geometry/camera";
import { type AxisFrame, frameAlong, placeIn } from "../geometry/frames";
import { clamp, fixed, times } from "../geometry/numbers";
import type { Point3 } from "../geometry/vectors";
import { lineSvg, solidSvg } from "../iso-kit";
import { arcOf, type Knot, lathe, type Meridian, profileCurve, type Smooth, sphereOf } from "../lathe";
import { closedOnAxis, type OfS } from "../surface/meridian";
import type { Cut, Range, RoundEnd } from "../turning/data";
import { ringCloud } from "../turning/parts/rings";
import { addDetails } from "./details";
import { asFixed } from "./fixed";
import { addPart, frameFor, localFrame, localOf, newPart, staysUpright, whoIs } from "./part";
import type { GivenFrame, PartBase, PartOfKind, PartOptions, RoundForm, SceneRecord } from "./records";
import { directionOf, mustBeAboveZero, mustBeGiven, refuse } from "./refusals";
import { sampleShape } from "./samples";

interface RevolvedOptions extends PartOptions {
  /** False keeps the part live. */
  fixed?: boolean;
}

export interface RoundOptions extends RevolvedOptions {
  F: GivenFrame;
  s0: number;
  s1: number;
  /**
   * A pair sets both ends and leaves `r0` and `r1` unread. A single number only fills in whichever
   * of those two is missing.
   */
  r?: number | Range;
  r0?: number;
  r1?: number;
  ends?: RoundEnd[];
}

export interface LatheOptions extends RevolvedOptions {
  F: GivenFrame;
  profile: Meridian;
  slope?: OfS;
  radius?: OfS;
}

export interface BallOptions extends RevolvedOptions {
  c: Point3;
  r: number;
  flats?: Cut[];
  F?: GivenFrame;
}

/**
 * newPart has already named an unnamed part after its first kind, such as round#3. Once fixed it
 * becomes fixed#3, while a name given by the author stays.
 */
const nameAsFixed = (part: PartBase, { name = `fixed#${part.id}` }: PartOptions): PartBase => ({
  ...part,
  name,
});

interface Standing {
  F: AxisFrame;
  s0: number;
  meridian: Meridian;
  smooth: Smooth;
  radius: OfS;
  slope: OfS;
  shape: AuditShape;
}

/**
 * Projects the solid once, with its seams as faint lines inside the drawing, and anchors it on the
 * axis at s0. The result is not yet in the scene: the caller passes it to addPart.
 */
function drawnOnce(
  scene: SceneRecord,
  part: PartBase,
  { F, s0, meridian, smooth, radius, slope, shape }: Standing,
) {
  const { P } = scene;
  const { tone, crease, lit, details } = part;
  const seams = (details.seams ?? []).map((s) => arcOf(F, s, radius(s), P, { slope: slope(s), least: 0 }));
  const inner = lineSvg(seams.join(""), { tone: "faint" });
  const svg = solidSvg(lathe(closedOnAxis(meridian), F, P, { smooth }), { tone, crease, lit, inner });
  return asFixed(scene, part, { svg, anchor: placeIn(F, s0, 0, 0), shapes: [shape] }, F);
}

/** From the rim toward the tip. */
const domeKnots = (s: number, r: number, sign: number): Knot[] =>
  times(9, (step) => {
    // Steps of 11.25° from the rim to the tip. With s = 10, r = 2 and sign = 1 the first knot is
    // [10, 2, 1], the fifth about [11.41, 1.41, 1] and the last [12, 0]. The tip is written out
    // because the cosine of a right angle does not come out as exactly zero.
    const angle = (step * Math.PI) / 16;
    return step < 8 ? [s + sign * r * Math.sin(angle), r * Math.cos(angle), 1] : [s + sign * r, 0];
  });

function roundForm(part: PartBase, options: RoundOptions): RoundForm {
  const { s0, s1, r, ends = ["flat", "flat"] } = options;
  const [r0, r1] = Array.isArray(r) ? r : [options.r0 ?? r!, options.r1 ?? r!];
  const F = frameFor(part, options.F);
  // A radius given in no form is still undefined here, and this is where it is refused.
  mustBeGiven(whoIs(part), { s0, s1, r: r0, r1 });
  if (s1 < s0) refuse(`round ${part.name} needs s0 < s1`);
  // A dome is a half sphere, which runs smoothly into the side only where the side is a cylinder.
  if (ends.includes("dome") && Math.abs(r0 - r1) > 1e-9) {
    refuse(`round ${part.name} can only have a dome where the end radius equals the side's (a capsule)`);
  }
  return { F, s0, s1, r0, r1, ends: [...ends] };
}

export function addRound(
  scene: SceneRecord,
  options: RoundOptions,
): PartOfKind<"round"> | PartOfKind<"fixed"> {
  const part = newPart(scene, options, "round");
  const form = roundForm(part, options);
  const { F, s0, s1, r0, r1, ends } = form;
  // s0 may equal s1, as when two domes back to back make a ball. Dividing by 1 then gives a slope
  // of 0 instead of NaN.
  const slope = (r1 - r0) / (s1 - s0 || 1);
  // Held at the end radius beyond either end.
  const radius = (s: number) => r0 + slope * (clamp(s, s0, s1) - s0);
  // The knots must run upward in s, so the first dome, built from rim to tip, is reversed.
  const profile: Knot[] = [
    ...(ends[0] === "dome" ? domeKnots(s0, r0, -1).reverse() : [[s0, r0] as Knot]),
    ...(ends[1] === "dome" ? domeKnots(s1, r1, 1) : [[s1, r1] as Knot]),
  ];
  const shape = solid(F, profile);
  // Has to come before the branch, since both ways on copy what `part` holds by then.
  addDetails(scene.P, part, F, { radius, ends: [s0, s1] });

  if (options.fixed !== false && staysUpright(part, F)) {
    // Ribs without radii take those of the side. From radius 1 at s = 0 to 3 at s = 4, ribs that
    // start at s = 1 get 1.5. The details are copied, not changed in place, because they may be
    // the author's own object.
    const { ribs } = part.details;
    if (ribs)
      part.details = {
        ...part.details,
        ribs: { ...ribs, r0: ribs.r0 ?? radius(ribs.s0), r1: ribs.r1 ?? radius(ribs.s1) },
      };
    const standing = {
      F,
      s0,
      meridian: profile,
      smooth: ends.includes("dome"),
      radius,
      slope: () => slope,
      shape,
    };
    return addPart(scene, { ...drawnOnce(scene, nameAsFixed(part, options), standing), round: form });
  }

  const local = localFrame(part, F);
  // Rings at 15° to 75° and then the tip. The rim is left out, as the ring of 48 points at that
  // end of the side already covers it.
  const domeSamples = (s: number, r: number, sign: number) => [
    ...[1, 2, 3, 4, 5].flatMap((step) => {
      const angle = (step * Math.PI) / 12;
      return ringCloud(local, { s: s + sign * r * Math.sin(angle), r: r * Math.cos(angle) }, 32);
    }),
    placeIn(local, s + sign * r, 0, 0),
  ];
  return addPart(scene, {
    ...part,
    kind: "round",
    shapes: [shape],
    world: { ...form, profile },
    spec: { ...form, F: local },
    samples: [
      ...ringCloud(local, { s: s0, r: r0 }, 48),
      ...ringCloud(local, { s: s1, r: r1 }, 48),
      ...(ends[0] === "dome" ? domeSamples(s0, r0, -1) : []),
      ...(ends[1] === "dome" ? domeSamples(s1, r1, 1) : []),
    ],
    hints: [F.a],
  });
}

/** Positions close enough that the chords stay within 0.1 screen units of the profile. */
function knotsOf(stops: number[], radius: OfS, k: number): number[] {
  // Gives only the positions strictly between a and b, by halving. A straight stretch from 0 to 10
  // is still split because it is longer than 4, into 2.5, 5 and 7.5. The depth limit allows at
  // most 127 new positions between two stops, however sharply the radius bends.
  const between = (a: number, b: number, depth: number): number[] => {
    const middle = (a + b) / 2;
    const strays = Math.abs(radius(middle) - (radius(a) + radius(b)) / 2) * k > 0.1;
    return depth < 7 && (strays || b - a > 4)
      ? [...between(a, middle, depth + 1), middle, ...between(middle, b, depth + 1)]
      : [];
  };
  // Every stop is kept as it was given, so the corners of the profile are always among the knots.
  return stops.flatMap((stop, i) => [...(i ? between(stops[i - 1], stop, 0) : []), stop]);
}

export function addLathe(
  scene: SceneRecord,
  options: LatheOptions,
): PartOfKind<"lathe"> | PartOfKind<"fixed"> {
  const part = newPart(scene, options, "lathe");
  const F = frameFor(part, options.F);
  const { profile } = options;
  if (!(profile?.length > 1)) refuse(`lathe ${part.name} needs a profile of two points or more`);
  const curve = profileCurve(
    profile.map(([s, r]) => [s, r]),
    { slope: options.slope, radius: options.radius },
  );
  const { s0, s1, radius, slope } = curve;
  const knots = knotsOf(
    profile.map(([s]) => s),
    radius,
    cameraOf(scene.P).k,
  );
  // For r(s) to be concave, no chord may be steeper than the one before it. Radii 2, 1, 2 at s =
  // 0, 1, 2 give the secants -1 and 1, so s = 1 is reported as a waist. This holds for fixed
  // lathes too, as the test comes before the branch.
  const secant = (i: number) => (radius(knots[i + 1]) - radius(knots[i])) / (knots[i + 1] - knots[i]);
  const waist = knots.find((_, i) => i > 0 && i < knots.length - 1 && secant(i) - secant(i - 1) > 1e-6);
  if (waist !== undefined)
    refuse(`lathe ${part.name} is not convex near s = ${fixed(waist, 2)} (r(s) must be concave); split it`);
  const shape = solid(
    F,
    profile.map(([s, r]) => [s, r, 1]),
    { radius },
  );
  addDetails(scene.P, part, F, { radius, ends: [s0, s1] });

  if (options.fixed !== false && staysUpright(part, F)) {
    const meridian = knots.map((s): Knot => [s, radius(s), s !== s0 && s !== s1]);
    const standing = { F, s0, meridian, smooth: { radius, slope }, radius, slope, shape };
    return addPart(scene, drawnOnce(scene, nameAsFixed(part, options), standing));
  }

  const local = localFrame(part, F);
  // Four numbers: position, radius, and the outward normal's shares across and along the axis.
  // Where the radius grows with slope 1 the normal is about 0.71 outward and -0.71 along, leaning
  // back toward the narrow end.
  const levelAt = (s: number, side = 0) => {
    // By its angle, so that a slope without bound, as at the tip of a dome, still gives a normal.
    const angle = Math.atan(slope(s + side));
    return [s, radius(s), Math.cos(angle), -Math.sin(angle)];
  };
  // A corner has a level for each of its sides, so that both stay straight up to it.
  const hair = (s1 - s0) * 1e-6;
  // Only inner points can be corners between two sides. Comparing them with the knots by exact
  // value works because knotsOf passes its stops through unchanged.
  const corners = profile.slice(1, -1).map(([s]) => s);
  // Both levels of a corner keep the same s and radius and differ only in their normals. Where the
  // slope hardly changes across a profile point, one level will do.
  const levels = knots.flatMap((s) =>
    corners.includes(s) && Math.abs(slope(s + hair) - slope(s - hair)) > 1e-3
      ? [...levelAt(s, -hair), ...levelAt(s, hair)]
      : levelAt(s),
  );
  return addPart(scene, {
    ...part,
    kind: "lathe",
    shapes: [shape],
    world: { F, profile, curve, knots },
    spec: { F: local, levels, caps: [radius(s0) > 1e-6, radius(s1) > 1e-6] },
    samples: knots.flatMap((s) => ringCloud(local, { s, r: radius(s) }, 32)),
    hints: [F.a],
  });
}

export function addBall(scene: SceneRecord, options: BallOptions): PartOfKind<"ball"> | PartOfKind<"fixed"> {
  const part = newPart(scene, options, "ball");
  const { c, r } = options;
  mustBeGiven(whoIs(part), { c });
  mustBeAboveZero(whoIs(part), { r });
  const flats = (options.flats ?? []).map(({ n, d }) => ({ n: directionOf(whoIs(part), "a normal", n), d }));
  const shape = ballShape(c, r, flats.length ? { flats: flats.map(({ n, d }) => [...n, d]) } : {});

  // A whole ball looks the same from all sides, so unlike a round or a lathe it can be fixed even
  // in a group that does not stay upright. A flat takes that away and keeps the ball live.
  if (!flats.length && options.fixed !== false) {
    const F = options.F ? frameFor(part, options.F) : null;
    // Without a frame there is nothing to measure the positions of details from, so none are
    // added.
    if (F) addDetails(scene.P, part, F);
    const svg = solidSvg(sphereOf(c, r, scene.P), { tone: part.tone, crease: part.crease, lit: part.lit });
    return addPart(scene, asFixed(scene, nameAsFixed(part, options), { svg, anchor: c, shapes: [shape] }, F));
  }

  // Details of a live ball are placed from its centre, along the first flat's normal or, with no
  // flats, straight up.
  addDetails(scene.P, part, frameAlong(c, flats[0]?.n ?? [0, 0, 1]));
  return addPart(scene, {
    ...part,
    kind: "ball",
    shapes: [shape],
    world: { c, r, flats },
    spec: { c: localOf(part, c), r, flats },
    samples: sampleShape(shape).map((point) => localOf(part, point)),
    hints: flats.map(({ n }) => n),
  });
}
