// A cable is cut into chunks short enough to be ordered against other parts. This is one chunk in space.
import { frameAlong } from "../../geometry/frames";
import { clamp, times } from "../../geometry/numbers";
import { cut, lengthsAlong, withoutRepeats } from "../../geometry/polylines";
import { ringSegments } from "../../geometry/ring-stations";
import { lerp3, type Point3, sub3, unit3 } from "../../geometry/vectors";
import type { PartOf, Range, RouteData } from "../data";
import type { Body } from "../records";
import { ringCloud } from "./rings";

/** A point of the centre line and the way the route runs there. */
export interface Station {
  centre: Point3;
  direction: Point3;
}

export interface TubeShape extends Body {
  r: number;
  wide: boolean;
  body: Station[];
  /** Longer than the body at a joint, so that the stripes cover the neighbour's overlap. */
  stripe: Station[];
  capped: boolean[];
  /** The directions of the first and the last segment. */
  tips: Point3[];
  rings: { segments: (Station & { angle: number })[][]; fade: Range | null } | null;
}

/** Model units by which a chunk reaches into its neighbour. */
const LEAD = 0.5;

function measured({ points: flat }: RouteData) {
  const points = times(flat.length / 3, (i): Point3 => [flat[3 * i], flat[3 * i + 1], flat[3 * i + 2]]);
  const along = lengthsAlong(points);
  const total = along.at(-1)!;
  const pointAt = (wanted: number): Point3 => {
    const at = clamp(wanted, 0, total);
    let [low, high] = [0, points.length - 1];
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (along[middle] <= at) low = middle;
      else high = middle;
    }
    return lerp3(points[low], points[high], (at - along[low]) / (along[high] - along[low] || 1));
  };
  return { points, total, pointAt };
}

const measuredRoutes = new WeakMap<RouteData, ReturnType<typeof measured>>();

export function prepareTube({ spec }: PartOf<"tube">, route: RouteData): TubeShape {
  if (!measuredRoutes.has(route)) measuredRoutes.set(route, measured(route));
  const { points, total, pointAt } = measuredRoutes.get(route)!;
  const { r } = route;
  const directionAt = (at: number, reach: number) => sub3(pointAt(at + reach), pointAt(at - reach));
  const open = [spec.open0 && spec.from > 0, spec.open1 && spec.to < total];
  const reachOf = (lead: number) => [spec.from - (open[0] ? lead : 0), spec.to + (open[1] ? lead : 0)];
  const stationsOf = (lead: number): Station[] => {
    const [from, to] = reachOf(lead).map((at) => clamp(at, 0, total));
    const line = withoutRepeats(cut(points, from, to));
    const step = Math.max(0.05, Math.min(route.spacing, total / 4) / 2);
    return lengthsAlong(line).map((walked, i) => ({
      centre: line[i],
      direction: directionAt(from + walked, step),
    }));
  };
  const body = stationsOf(LEAD);
  const segmentOf = (a: Station, b?: Station) => unit3(b && b !== a ? sub3(b.centre, a.centre) : a.direction);
  const tips = [segmentOf(body[0], body[1]), segmentOf(body.at(-2) ?? body[0], body.at(-1))];

  const [lo, hi] = reachOf(2 * LEAD);
  const rings = route.rings && {
    segments: ringSegments(total, () => r, { lo, hi, real: [!open[0], !open[1]] }, route.rings).map(
      (segment) =>
        segment.map(([at, angle]) => ({
          centre: pointAt(at),
          direction: unit3(directionAt(clamp(at, 0, total), 0.6)),
          angle,
        })),
    ),
    fade: route.rings.fade === undefined ? ([0.1, 0.55] as Range) : route.rings.fade,
  };
  const stride = Math.max(1, Math.floor(body.length / 8));
  const cloud = body.flatMap(({ centre, direction }, i) =>
    i % stride ? [] : ringCloud(frameAlong(centre, direction), { s: 0, r }, 8),
  );
  return {
    r,
    wide: !!route.wide,
    body,
    stripe: open.includes(true) ? stationsOf(2 * LEAD) : body,
    // An end that is neither a joint nor at a gap is an end of the route; packed lengths cannot tell that.
    capped: [!spec.open0 && (spec.gap0 || spec.caps[0]), !spec.open1 && (spec.gap1 || spec.caps[1])],
    tips,
    rings,
    cloud: Float64Array.from(cloud.flat()),
    axes: tips,
  };
}
