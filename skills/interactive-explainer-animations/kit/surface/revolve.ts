import type { Projection } from "../geometry/camera";
import type { AxisFrame, Bearing } from "../geometry/frames";
import { bandOf } from "../geometry/light";
import { TAU, times } from "../geometry/numbers";
import { joinPaths, pathOf, type SolidPaths } from "../geometry/path-text";
import { along, groupsOf } from "../geometry/polygons";
import type { Flat } from "../geometry/vectors";
import { closedOnAxis, type Knot, type Meridian, sloped, smoothingOf, widestOf } from "./meridian";
import { type Outline, type OutlineOptions, tracedOutline } from "./outline";
import { smoothRows } from "./sheets";
import { type Stage, solidSteps, stageOf, Tones } from "./stage";

export interface LatheOptions extends OutlineOptions {
  /** How far inside the rim of a flat end a second line runs, in model units. */
  bevel?: number;
}

type Range = [number, number];

/** The tone of each facet between two rings, or null where it faces away. */
export function facetTones(stage: Stage, nr: number, na: number, steps: number): (number | null)[] {
  const score = ({ a, flat, phi }: Bearing, j: number) =>
    nr * flat * Math.cos((TAU * (j + 0.5)) / steps - phi) + na * a;
  return times(steps, (j) => (score(stage.view, j) > 1e-6 ? bandOf(score(stage.light, j)) : null));
}

/** Neighbouring facets of one tone become one polygon. */
export function addFacets(tones: Tones, facets: (number | null)[], lower: Flat[], upper: Flat[]): void {
  for (const { key, run } of groupsOf(facets))
    tones.addWound(key, [...along(lower, run), ...along(upper, run).reverse()]);
}

/** Where a segment faces the viewer, as a range of the cosine of the angle from the view's own. */
function seenRange([s0, r0]: Knot, [s1, r1]: Knot, view: Bearing): Range | null {
  const [ds, dr] = [s1 - s0, r1 - r0];
  if (Math.abs(ds) < 1e-9 || view.flat < 1e-9) return -dr * view.a > 1e-9 ? [-1, 1] : null;
  const limit = (dr * view.a) / (ds * view.flat);
  return ds > 0 ? [Math.max(-1, limit), 1] : [-1, Math.min(1, limit)];
}

/** The angles at which the segments on both sides of a knot are seen. */
function seenArcs(meridian: Meridian, knot: number, view: Bearing): Range[] {
  const before = seenRange(meridian[knot - 1], meridian[knot], view);
  const after = seenRange(meridian[knot], meridian[knot + 1], view);
  if (!before || !after) return [];
  const lo = Math.max(before[0], after[0]);
  const hi = Math.min(before[1], after[1]);
  if (lo >= hi - 1e-9) return [];
  const [near, far, phi] = [Math.acos(hi), Math.acos(lo), view.phi];
  if (hi >= 1) return [lo <= -1 ? [phi, phi + TAU] : [phi - far, phi + far]];
  if (lo <= -1) return [[phi + near, phi + TAU - near]];
  return [
    [phi + near, phi + far],
    [phi - far, phi - near],
  ];
}

/** A line along what is seen of a knot's ring; with an inset it leaves the ring between its two ends. */
function ringLine(meridian: Meridian, knot: number, stage: Stage, inset = 0): string {
  const [s, r] = meridian[knot];
  return joinPaths(
    seenArcs(meridian, knot, stage.view).map(([from, to]) => {
      const count = Math.max(2, stage.chords(r, to - from));
      const inner = stage.arc(s, Math.max(0, r - inset), from, to, count).slice(1, -1);
      return pathOf([stage.at(s, r, from), ...inner, stage.at(s, r, to)]);
    }),
  );
}

/** A surface of revolution. */
export function lathe(
  meridian: Meridian,
  F: AxisFrame,
  P: Projection,
  options: LatheOptions = {},
): SolidPaths {
  const { steps = solidSteps(widestOf(meridian), P), bevel = 0 } = options;
  const smooth = smoothingOf(meridian, options.smooth ?? "auto");
  const stage = stageOf(F, P);
  const last = meridian.length - 1;

  const tones = new Tones();
  if (smooth) smoothRows(meridian, stage, { ...smooth, steps: smooth.steps ?? steps }, tones);
  for (let i = 0; i < last; i++) {
    const [[s0, r0], [s1, r1]] = [meridian[i], meridian[i + 1]];
    const length = Math.hypot(s1 - s0, r1 - r0);
    if (length < 1e-9 || (smooth && sloped(meridian, i))) continue;
    const facets = facetTones(stage, (s1 - s0) / length, (r0 - r1) / length, steps);
    addFacets(tones, facets, stage.ring(s0, r0, steps), stage.ring(s1, r1, steps));
  }

  const sharp = (knot: number) => knot > 0 && knot < last && !meridian[knot][2] && meridian[knot][1] > 1e-9;
  const paths: SolidPaths = {
    ...(tracedOutline(meridian, F, P, { ...options, steps }) ?? { fill: tones.all, outline: "" }),
    crease: joinPaths(meridian.map((_, knot) => (sharp(knot) ? ringLine(meridian, knot, stage) : ""))),
    ...tones.paths,
    seamless: smooth !== null,
  };
  if (bevel > 0 && last > 1) {
    const capped = (end: number, rim: number) =>
      meridian[end][1] <= 1e-9 ? ringLine(meridian, rim, stage, bevel) : "";
    const lines = capped(0, 1) + capped(last, last - 1);
    if (lines) paths.bevel = lines;
  }
  return paths;
}

/** Fill and outline alone, for a clip path. `all` is the part's shading, if the caller has it already. */
export function outlineOf(
  meridian: Meridian,
  F: AxisFrame,
  P: Projection,
  options: OutlineOptions & { all?: readonly string[] | null } = {},
): Outline {
  const traced = tracedOutline(meridian, F, P, options);
  if (traced) return traced;
  if (options.all) return { fill: joinPaths(options.all), outline: "" };
  const { shades, top } = lathe(meridian, F, P, options);
  return { fill: joinPaths([...shades, top]), outline: "" };
}

/** A closed cylinder. */
export function disc(
  s0: number,
  s1: number,
  r: number,
  F: AxisFrame,
  P: Projection,
  options: LatheOptions = {},
): SolidPaths {
  return solidOf(
    [
      [s0, r],
      [s1, r],
    ],
    F,
    P,
    options,
  );
}

/** A collar: both faces and the outer side, without an inner wall. */
export function ringBand(
  s0: number,
  s1: number,
  inner: number,
  outer: number,
  F: AxisFrame,
  P: Projection,
  options: LatheOptions = {},
): SolidPaths {
  const [lower, upper] = [Math.min(s0, s1), Math.max(s0, s1)];
  return lathe(
    [
      [lower, inner],
      [lower, outer],
      [upper, outer],
      [upper, inner],
    ],
    F,
    P,
    options,
  );
}

/** A profile closed on the axis at both ends. Told from its far end, it would be drawn inside out. */
export function solidOf(
  profile: Meridian,
  F: AxisFrame,
  P: Projection,
  options: LatheOptions = {},
): SolidPaths {
  const falls = profile[profile.length - 1][0] < profile[0][0];
  return lathe(closedOnAxis(falls ? [...profile].reverse() : profile), F, P, options);
}

/** A profile left open. */
export const bandOfProfile = lathe;
