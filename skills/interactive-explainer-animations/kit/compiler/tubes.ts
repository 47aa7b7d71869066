/*
 * Makes a tube from a route by cutting it into short chunks that can be ordered one by one.
 * `addTube` resamples the route, gathers the breaks from the caller and from `bendingBreaks`, and
 * adds one part for each span. The route is stored once in `scene.routes`, and the chunks point to
 * it by index. The recorder is given the uncut route.
 */
import { type AuditRecorder, tube as tubeShape } from "../audit";
import { cameraOf } from "../geometry/camera";
import { clamp } from "../geometry/numbers";
import { cut, lengthsAlong, pathLength, resample, withoutRepeats } from "../geometry/polylines";
import type { RingOptions } from "../geometry/ring-stations";
import { type Stretch, spansOf } from "../geometry/spans";
import { dot3, type Point3, sub3, unit3 } from "../geometry/vectors";
import { addPart, localOf, newPart } from "./part";
import type { PartOptions, SceneRecord } from "./records";
import { mustBeAboveZero, refuse } from "./refusals";
import { ringsAlong } from "./samples";

type RouteOptions = NonNullable<Parameters<AuditRecorder["route"]>[3]>;

export interface TubeOptions
  extends PartOptions,
    Pick<RouteOptions, "touch" | "bundle" | "rims" | "free" | "limp"> {
  route: Point3[];
  r: number;
  /** The longest chunk, and the degrees by which one may bend. */
  chunk?: number;
  /**
   * Degrees of bending added up along the chunk, not the angle at one corner.
   */
  turn?: number;
  gaps?: Stretch[];
  breaks?: number[];
  caps?: boolean | [boolean, boolean];
  rings?: RingOptions | null;
  hue?: string | null;
  spacing?: number;
}

/**
 * `to` must be at least 1, since the heading comes from the point before it.
 */
const headingOf = (points: Point3[], to: number) => unit3(sub3(points[to], points[to - 1]));

/** A chunk must be nearly convex to be ordered, so a bend is broken whenever it adds up to `most` degrees. */
function bendingBreaks(points: Point3[], most: number): number[] {
  // Returns lengths along the path, not indices. With a limit of 20 and bends of 8 at each point,
  // the sum goes 8, 16, 24: the third point becomes a break and the sum starts again.
  let bent = 0;
  return lengthsAlong(points).filter((_, i) => {
    if (i === 0 || i === points.length - 1) return false;
    // Rounding can push the dot product of two equal headings just above 1. Without the clamp
    // `acos` would give NaN, and a straight stretch would be broken.
    bent += (Math.acos(clamp(dot3(headingOf(points, i), headingOf(points, i + 1)), -1, 1)) * 180) / Math.PI;
    if (bent <= most) return false;
    bent = 0;
    return true;
  });
}

export function addTube(scene: SceneRecord, options: TubeOptions) {
  const { name = `tube#${scene.routes.length}`, route, r, chunk = 6, turn = 20, spacing = 0.8 } = options;
  const {
    gaps = [],
    caps = true,
    rings = null,
    hue = null,
    owner = name,
    touch,
    bundle,
    rims,
    free,
    limp = true,
  } = options;
  // Never added to the scene: it only supplies the group, and the coordinates in which `localOf`
  // places the points.
  const whole = newPart(scene, { ...options, name }, "tube");
  const who = `tube ${name}`;
  // Absent rings count as pitch 1, so that they pass.
  mustBeAboveZero(who, { r, chunk, spacing, pitch: rings?.pitch ?? 1 });
  if (!(route?.length > 1 && pathLength(route) > 1e-6)) refuse(`${who} needs a route with a length`);

  const dense = resample(route, spacing);
  const total = pathLength(dense);
  // Both kinds of break are lengths along the tube, so they can be merged, and sorting puts them
  // in path order.
  const breaks = [...(options.breaks ?? []), ...bendingBreaks(dense, turn)].sort((a, b) => a - b);
  const wide = r * cameraOf(scene.P).k > 1.3;
  const local = (points: Point3[]) => points.map((point) => localOf(whole, point));
  // Must be read before the push, because each chunk's `spec.route` uses it to find the entry.
  const index = scene.routes.length;
  scene.routes.push({
    name,
    group: whole.group,
    points: local(dense),
    r,
    spacing,
    wide,
    hue,
    rings,
    world: route,
    gaps,
    breaks,
    chunk,
    caps,
  });
  scene.R?.route(name, route, r, { gaps, limp, owner, touch, bundle, rims, free });

  // One boolean serves both ends, and so does an array with a single entry.
  const ends = Array.isArray(caps) ? [caps[0], caps.at(-1)!] : [caps, caps];
  const chunks = spansOf(total, { maxLength: chunk, breaks, gaps, closed: false }).map((span, at) => {
    // Repeated points would leave `headingOf` a zero vector to normalise.
    const stretch = withoutRepeats(cut(dense, span.from, span.to));
    const part = newPart(scene, { ...options, name: `${name}:${at}` }, "tube");
    const piece = {
      ...part,
      kind: "tube" as const,
      route: name,
      chunk: at,
      hue,
      world: { route: dense, r, index: at },
      spec: { route: index, ...span, caps: ends, wide, rings: rings && { tone: rings.tone ?? "lo" } },
      shapes: [tubeShape(stretch, r, { owner, touch, bundle })],
      samples: ringsAlong(local(stretch), () => r, 10),
      hints: [headingOf(stretch, 1), headingOf(stretch, stretch.length - 1)],
    };
    // The recorder has the whole route.
    return addPart(scene, piece, false);
  });
  return { name, chunks, total, dense };
}
