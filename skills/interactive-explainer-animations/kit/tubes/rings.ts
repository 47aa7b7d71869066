/*
 * Turns the ring samples of a tube chunk into short projected strokes with an opacity, and strokes
 * into SVG paths. Samples are lifted from the route's centre line to the surface, projected, and
 * joined in pairs whose strength depends on how far the surface faces the viewer. The markup step
 * then writes one path for each opacity group above zero.
 */
import { type Projection, projector, viewOf } from "../geometry/camera";
import { clamp, fadeOf, fixed } from "../geometry/numbers";
import { pathOf } from "../geometry/path-text";
import { pointAlong, tangentAlong } from "../geometry/polylines";
import {
  type RingOptions,
  type RingSample,
  type RingSpan,
  ringNormal,
  ringSegments,
} from "../geometry/ring-stations";
import { add3, dot3, mul3, type Point3 } from "../geometry/vectors";
import { byOpacity, leaf } from "../iso/markup";
import type { FadedLine } from "../surface/marks";

/** The rings of one chunk, fading toward the silhouette so that the tube reads as round. */
export function ringsOf(
  route: readonly Point3[],
  total: number,
  radiusAt: (share: number) => number,
  P: Projection,
  span: RingSpan,
  options: RingOptions,
): FadedLine[] {
  const { fade = [0.1, 0.55] } = options;
  const V = viewOf(P);
  const project = projector(P);
  // All samples of a plain ring stand at one place of the route, and finding it walks the route.
  const places = new Map<number, [centre: Point3, tangent: Point3]>();
  const surfaceAt = ([wanted, angle]: RingSample) => {
    const at = clamp(wanted, 0, total);
    if (!places.has(at)) places.set(at, [pointAlong(route, at), tangentAlong(route, at)]);
    const [centre, tangent] = places.get(at)!;
    const normal = ringNormal(tangent, V, angle);
    // On a route of length 0 the divisor becomes 1, so radiusAt gets share 0 and not NaN.
    return (
      normal && {
        p: project(add3(centre, mul3(normal, radiusAt(at / (total || 1))))),
        facing: dot3(normal, V),
      }
    );
  };
  return ringSegments(total, radiusAt, span, options).flatMap((samples) => {
    const [a, b] = samples.map(surfaceAt);
    if (!a || !b) return [];
    // Facing is averaged over both ends: 0.2 and 0.4 fade as 0.3. A falsy fade gives full
    // strength, while an omitted one takes the default.
    const alpha = fade ? fadeOf((a.facing + b.facing) / 2, fade) : 1;
    return alpha > 0.02 ? [{ d: pathOf([a.p, b.p]), alpha }] : [];
  });
}

export function ringsSvg(segments: readonly FadedLine[], tone = "lo"): string {
  return byOpacity(segments)
    .filter(([level]) => level > 0)
    .map(([level, d]) =>
      leaf("path", { class: "tb-ring", "data-tone": tone, d, opacity: level < 1 && fixed(level, 2) }),
    )
    .join("");
}
