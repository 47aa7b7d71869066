// A cable is drawn in short chunks, so that it can pass in front of one part and behind another.
import { type Projection, projector, scaleOf, viewOf } from "../geometry/camera";
import { clamp, mustBePositive, times } from "../geometry/numbers";
import { joinPaths, pathOf } from "../geometry/path-text";
import { cut, lengthsAlong, pathLength, pointAlong, resample, withoutRepeats } from "../geometry/polylines";
import { type Cap, capOf, ribbonOf, sideFrame } from "../geometry/ribbon";
import type { RingOptions } from "../geometry/ring-stations";
import { type Stretch, spansOf } from "../geometry/spans";
import { distance3, dot3, lerp3, type Point3, sub2, sub3, unit3 } from "../geometry/vectors";
import { element, leaf } from "../iso/markup";
import type { LineTone } from "../iso/styles";
import type { FadedLine } from "../surface/marks";
import { ringsOf, ringsSvg } from "./rings";

/** Model units, or a function of the share of the route's length. */
export type Radius = number | ((share: number) => number);

export const radiusFunction = (radius: Radius): ((share: number) => number) =>
  typeof radius === "function" ? radius : () => radius;

export interface TubeOptions {
  maxLength?: number;
  spacing?: number;
  closed?: boolean;
  /** Arc lengths at which a chunk must end. */
  breaks?: readonly number[];
  /** Stretches that are not drawn. */
  gaps?: readonly Stretch[];
  caps?: boolean | readonly boolean[];
  stripes?: boolean | "auto";
  rings?: RingOptions | null;
}

export interface TubePiece {
  body: string;
  shine: string;
  shade: string;
  edges: string;
  rings: FadedLine[];
  ringTone: string;
  /** Thick enough on screen for stripes. */
  wide: boolean;
  mid: Point3;
  /** With the overlap into its neighbours. */
  points: Point3[];
  radii: number[];
  /** Whether start and finish are ends of the tube, and no joints. */
  ends: [boolean, boolean];
  from: number;
  to: number;
}

/** Chunks reach this far into each other, so that no crack shows. Stripes go twice as far, over the neighbour's body. */
const OVERLAP = 0.5;

export function tubePieces(
  route: readonly Point3[],
  radius: Radius,
  P: Projection,
  options: TubeOptions = {},
): TubePiece[] {
  const {
    maxLength = 30,
    spacing = 2.2,
    closed = false,
    breaks = [],
    gaps = [],
    caps = true,
    stripes = "auto",
    rings = null,
  } = options;
  mustBePositive("tubePieces", "maxLength", maxLength);
  mustBePositive("tubePieces", "spacing", spacing);
  if (rings) mustBePositive("tubePieces", "rings.pitch", rings.pitch ?? 3);

  const line = resample(route, spacing);
  const total = pathLength(line);
  const [project, V, k] = [projector(P), viewOf(P), scaleOf(P)];
  const radiusAt = radiusFunction(radius);
  const wide = stripes === "auto" ? Math.max(...times(33, (i) => radiusAt(i / 32))) * k > 1.3 : !!stripes;
  const looped = closed && !gaps.length;
  const onRoute = (at: number) => (looped ? ((at % total) + total) % total : clamp(at, 0, total));
  const screenAt = (at: number) => project(pointAlong(line, onRoute(at)));
  /** Over its seam a loop shows the rings of its other end. */
  const ringsIn = (lo: number, hi: number, real: [boolean, boolean], options: RingOptions) =>
    (looped ? [0, total, -total] : [0]).flatMap((turn) =>
      ringsOf(line, total, radiusAt, P, { lo: lo + turn, hi: hi + turn, real }, options),
    );
  const reach = Math.max(0.05, Math.min(spacing, total / 4) * 0.5);

  const partOf = (from: number, to: number) => {
    const points = withoutRepeats([
      ...(looped && from < 0 ? cut(line, total + from, total).slice(0, -1) : []),
      ...cut(line, Math.max(0, from), Math.min(total, to)),
      ...(looped && to > total ? cut(line, 0, to - total).slice(1) : []),
    ]);
    const frames = lengthsAlong(points).map((walked, i) => {
      const at = (looped ? from : Math.max(0, from)) + walked;
      return sideFrame(
        project(points[i]),
        sub2(screenAt(at + reach), screenAt(at - reach)),
        radiusAt(onRoute(at) / total) * k,
      );
    });
    return { points, frames };
  };

  const wanted = Array.isArray(caps) ? [caps[0], caps[caps.length - 1]] : [caps, caps];
  return spansOf(total, { maxLength, breaks, gaps, closed }).flatMap(
    ({ from, to, open0, open1, gap0, gap1 }): TubePiece[] => {
      const widened = (by: number): Stretch => [open0 ? from - by : from, open1 ? to + by : to];
      const { points, frames } = partOf(...widened(OVERLAP));
      if (points.length < 2) return [];
      const [lo, hi] = widened(2 * OVERLAP);
      const stripeFrames = open0 || open1 ? partOf(lo, hi).frames : frames;

      const capAt = (end: number, neighbour: number): Cap => {
        const outward = unit3(sub3(points[end], points[neighbour]));
        const tangent = end ? outward : unit3(sub3(points[neighbour], points[end]));
        const rim = capOf(
          project,
          V,
          points[end],
          tangent,
          frames[end].half / k,
          sub2(frames[neighbour].p, frames[end].p),
        );
        return { ...rim, facing: dot3(outward, V) > 0 };
      };
      const last = points.length - 1;
      const ribbon = ribbonOf(
        frames,
        !open0 && (gap0 || wanted[0]) ? capAt(0, 1) : null,
        !open1 && (gap1 || wanted[1]) ? capAt(last, last - 1) : null,
      );
      return [
        {
          body: joinPaths(ribbon.body.map((polygon) => pathOf(polygon, true))),
          shine: pathOf(ribbon.stripe("shine", stripeFrames), true),
          shade: pathOf(ribbon.stripe("shade", stripeFrames), true),
          edges: joinPaths(ribbon.edges.map((edge) => pathOf(edge))),
          rings: rings ? ringsIn(lo, hi, [!open0, !open1], rings) : [],
          ringTone: rings?.tone ?? "lo",
          wide,
          mid: pointAlong(line, (from + to) / 2),
          points,
          radii: frames.map(({ half }) => half / k),
          ends: [!open0, !open1],
          from,
          to,
        },
      ];
    },
  );
}

/** Figures add their own attributes by replacing the opening `<g class="tb"`. */
export function tubeSvg(piece: TubePiece, { tone = "hi" }: { tone?: LineTone } = {}): string {
  const area = (part: "body" | "shine" | "shade") => leaf("path", { class: `tb-${part}`, d: piece[part] });
  return element("g", { class: "tb" }, [
    area("body"),
    piece.wide ? area("shine") + area("shade") : "",
    ringsSvg(piece.rings, piece.ringTone),
    leaf("path", { class: "iso-line tb-edge", "data-tone": tone, d: piece.edges }),
  ]);
}

/** The arc lengths at which a route passes through a disc, such as the mouth of a clamp. */
export function crossingsOf(
  route: readonly Point3[],
  centre: Point3,
  axis: Point3,
  radius: number,
): number[] {
  const lengths = lengthsAlong(route);
  const heights = route.map((point) => dot3(sub3(point, centre), unit3(axis)));
  return heights.slice(1).flatMap((b, i) => {
    const a = heights[i];
    if (!((a <= 0 && b > 0) || (a >= 0 && b < 0))) return [];
    const t = a / (a - b);
    return distance3(lerp3(route[i], route[i + 1], t), centre) <= radius
      ? [lengths[i] + t * (lengths[i + 1] - lengths[i])]
      : [];
  });
}
