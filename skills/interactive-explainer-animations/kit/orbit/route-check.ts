// A cable that looks well at rest can fold, crowd another or point at the viewer as it turns.
import {
  type AllowPair,
  cameraBasis,
  crowding,
  entriesOf,
  folds,
  frontEntry,
  linksOf,
  type RouteRecord,
  selfOverlaps,
  slenderOf,
} from "../audit";
import { iso } from "../geometry/camera";
import { fixed } from "../geometry/numbers";
import { resample } from "../geometry/polylines";
import { distance3, dot3, type Point3, sub3, unit3 } from "../geometry/vectors";
import { place, poseFor } from "./posing";
import { worstOnly } from "./result";
import { type Audit, type PosedState, seatsOf } from "./states";

/** A stretch this many radii long, within this many degrees of the view, reads as a blot. */
const END_ON = { radii: 4, degrees: 8 };

/** The stretches that point at the viewer, each with its middle and its angle from the view. */
function endOnStretches({ points: route, r }: RouteRecord, V: Point3) {
  const points = resample(route, r / 2);
  const angles = points
    .slice(1)
    .map(
      (point, i) =>
        (Math.acos(Math.min(1, Math.abs(dot3(unit3(sub3(point, points[i])), V)))) * 180) / Math.PI,
    );
  const stretches: { middle: Point3; degrees: number }[] = [];
  for (let start = 0, end = 0; end <= angles.length; end++) {
    if (angles[end] <= END_ON.degrees) continue;
    const middle = (start + end) >> 1;
    if (distance3(points[start], points[end]) >= END_ON.radii * r)
      stretches.push({ middle: points[middle], degrees: angles[middle] });
    start = end + 1;
  }
  return stretches;
}

export function routeCheck({ T, R, P, result }: Audit, allow: readonly AllowPair[]) {
  const cam = cameraBasis(P);
  const links = linksOf(R?.tubes ?? [], seatsOf(R));
  const [noteFold, noteSelf, noteCrowd, noteEndOn] = [
    result.folds,
    result.self,
    result.crowding,
    result.endon,
  ].map(worstOnly);
  return ({ tag, cams, parts, statics }: PosedState) => {
    const routes = T.routes.map(({ name, group, world, r }): RouteRecord => {
      const pose = poseFor(cams, group);
      const { owner, bundle } = parts.find(({ route }) => route === name)?.shapes[0] ?? {};
      return { name, points: world.map((point) => place(pose, point)), r, owner, bundle };
    });
    const items = [...parts, ...statics];
    const entries = entriesOf(items, cam);

    for (const { name, kind, flatTurn } of folds(routes, P, { items })) {
      const how = kind === "pinch" ? "bends more tightly than it is wide" : "doubles back";
      noteFold(name, flatTurn, {
        text: `${name} ${how} on screen at ${tag}, turning ${fixed(flatTurn, 0)}°: widen the bend`,
      });
    }
    for (const { route, radius } of selfOverlaps(parts, P, { entries })) {
      noteSelf(route, -radius, {
        text: `the outline of ${route} crosses itself at ${tag}, on a radius of ${fixed(radius, 2)} px`,
      });
    }
    const rods = slenderOf(parts.flatMap(({ shapes }) => shapes));
    for (const { a, b, where, gap, depth, need } of crowding(routes, P, { items, links, rods, allow })) {
      // In a full turn every line passes over others; only what is near in space too reads as a joint.
      if (depth >= need) continue;
      const text = `the ${where} of ${a} touches ${b} on screen at ${tag}, ${fixed(depth, 2)} apart in depth (${fixed(need, 2)} needed)`;
      noteCrowd([a, b].sort().join("|"), -Math.abs(gap), { text });
    }
    for (const route of routes) {
      for (const { middle, degrees } of endOnStretches(route, cam.V)) {
        if (frontEntry(entries, cam, iso(middle, P))?.owner !== route.name) continue;
        noteEndOn(route.name, -degrees, {
          text: `${route.name} points at the viewer at ${tag}, ${fixed(degrees, 1)}° off the view`,
        });
      }
    }
  };
}
