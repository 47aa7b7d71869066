// A round part in bands, so that each can have its own colour, key or motion.
import type { Projection } from "../geometry/camera";
import type { AxisFrame } from "../geometry/frames";
import { clamp } from "../geometry/numbers";
import type { SolidPaths } from "../geometry/path-text";
import type { Point3 } from "../geometry/vectors";
import { arcOf } from "./marks";
import { type Analytic, type CurvePiece, type Knot, type Meridian, profileCurve, widestOf } from "./meridian";
import { edgedSilhouette, linesOf, type Rims } from "./outline";
import { lathe } from "./revolve";
import { solidSteps } from "./stage";

export interface BandOptions extends Analytic {
  steps?: number;
  rows?: number;
  rims?: Rims;
  fill?: string;
  samples?: number;
}

export interface Band {
  s0: number;
  s1: number;
  profile: Meridian;
  /** Without the outline, which stands beside it. */
  paths: SolidPaths;
  outline: string;
  /** The ring at s1; the last band has none. */
  seam: string;
}

export interface Bands extends CurvePiece {
  bands: Band[];
  /** The silhouette over a stretch of any bands, with the rims that `ends` asks for. */
  sidesOf(
    from?: number,
    to?: number,
    options?: { ends?: boolean | "first" | "last"; count?: number },
  ): { d: string; points: [Point3[], Point3[]] };
  steps: number;
  s0: number;
  s1: number;
}

export function bandsOf(
  profile: Meridian,
  cuts: readonly number[],
  F: AxisFrame,
  P: Projection,
  options: BandOptions = {},
): Bands {
  const { rows = 6, rims = "none", fill = "auto", samples = 72 } = options;
  const { s0, s1, radius, slope } = profileCurve(profile, options);
  // Cuts may come unsorted, doubled or out of range. On a profile from 0 to 10, the cuts 7, 3, 3
  // and 10 give the stops 0, 3, 7, 10 and so three bands.
  const stops = [
    s0,
    ...[...new Set(cuts)].filter((s) => s > s0 + 1e-6 && s < s1 - 1e-6).sort((a, b) => a - b),
    s1,
  ];
  // One step count for all bands, taken from the widest place, so that neighbours divide their
  // common ring alike.
  const steps = options.steps ?? solidSteps(Math.max(widestOf(profile), ...stops.map((s) => radius(s))), P);
  const ringAt = (s: number) => arcOf(F, s, radius(s), P, { slope: slope(s) });

  const bands = stops.slice(1).map((b, i): Band => {
    const a = stops[i];
    // Knots on a cut are left out, as the band's own ends already stand there. Soft knots keep
    // their mark.
    const inner = profile
      .filter(([s]) => s > a + 1e-9 && s < b - 1e-9)
      .map(([s, , soft]): Knot => (soft ? [s, radius(s), 1] : [s, radius(s)]));
    const meridian: Meridian = [[a, radius(a)], ...inner, [b, radius(b)]];
    // Slope and radius come from the whole profile, so a cut does not change the surface on either
    // side of it.
    const paths = lathe(meridian, F, P, { steps, rims, fill, smooth: { slope, radius, rows } });
    return {
      s0: a,
      s1: b,
      profile: meridian,
      paths: { ...paths, outline: "" },
      outline: paths.outline,
      seam: b < s1 ? ringAt(b) : "",
    };
  });

  const sidesOf: Bands["sidesOf"] = (from = s0, to = s1, { ends = false, count = samples } = {}) => {
    // Limits beyond the profile are pulled back to its ends.
    const [a, b] = [clamp(from, s0, s1), clamp(to, s0, s1)];
    // Only hard knots become edges here; the shape between them comes from the `slope` and
    // `radius` functions.
    const edges = profile.filter(([s, , soft]) => !soft && s > a + 1e-9 && s < b - 1e-9).map(([s]) => s);
    const knots = [a, ...edges, b].map((s): Knot => [s, radius(s)]);
    const points = edgedSilhouette(knots, F, P, { samples: count, slope, radius }).lines;
    // `true` asks for the rings at both ends, "first" or "last" for one of them.
    const rim = (end: "first" | "last", s: number) => (ends === true || ends === end ? ringAt(s) : "");
    return { d: linesOf(points, P) + rim("first", a) + rim("last", b), points };
  };
  return { bands, sidesOf, radius, slope, steps, s0, s1 };
}
