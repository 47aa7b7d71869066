/*
 * Links the middles of moving groups, step by step, into the ways of single things and describes
 * the longest three. Each mover joins the nearest trail seen shortly before or starts a new one.
 * Finished trails are smoothed, then sifted by length and distance, and only then described.
 */
import { sum } from "../../../common/values";
import { rounded } from "../words";
import { easingOf, mean } from "./camera";
import type { Point } from "./flow";
import type { Step } from "./watch";

export interface Track {
  id: string;
  path_shape: string;
  direction_zh: string;
  easing: string;
  from: Point;
  to: Point;
  points: Point[];
}

/** In shares of the picture: how far a thing gets in one step, and how far it must get to be worth telling. */
const NEAR = 0.18;
const WORTH = 0.1;
/** In steps. */
const UNSEEN = 3;
const SHORTEST = 5;

const distance = (one: Point, other: Point) => Math.hypot(one[0] - other[0], one[1] - other[1]);

/** The middles of groups of blocks jump by half a block. */
const smoothed = (points: Point[]) =>
  points.map((_, index) => {
    // The window shrinks towards both ends, so it stays centred and the first and last points keep
    // their place: for five points it reaches 0, 1, 2, 1 and 0.
    const reach = Math.min(2, index, points.length - 1 - index);
    const around = points.slice(index - reach, index + reach + 1);
    return [0, 1].map((side) => rounded(mean(around.map((point) => point[side])), 3)) as Point;
  });

function describe(points: Point[], index: number): Track {
  const [from, to] = [points[0], points[points.length - 1]];
  const [right, down] = [to[0] - from[0], to[1] - from[1]];
  const way = Math.hypot(right, down);
  const speeds = points.slice(1).map((point, at) => distance(point, points[at]));
  // The cross product over the length of the way is the distance from the straight line. From
  // (0.2, 0.5) to (0.6, 0.5) by way of (0.4, 0.4) it is 0.1, more than a fifth of 0.4, so an arc.
  const bulge =
    Math.max(...points.map(([x, y]) => Math.abs((x - from[0]) * down - (y - from[1]) * right))) / way;
  const isUpright = Math.abs(down) > 2 * Math.abs(right);
  // Tested before the bulge, so a thing that ends where it began counts as going back and forth
  // and the division by zero does not matter.
  const returns = way < sum(speeds) * 0.35;
  const across = isUpright ? "" : right > 0 ? "右" : "左";
  const along = Math.abs(right) > 2 * Math.abs(down) ? "" : down > 0 ? "下" : "上";
  const straight = isUpright ? (down > 0 ? "drop" : "rise") : "linear";
  return {
    id: `T${index + 1}`,
    path_shape: returns ? "oscillate" : bulge > way * 0.2 ? "arc" : straight,
    direction_zh: returns ? "往返" : `向${across}${along}`,
    easing: easingOf(speeds),
    from,
    to,
    points,
  };
}

/** The ways of up to three things that move otherwise than the whole picture. */
export function tracksOf(steps: Step[]): Track[] {
  const trails: { points: Point[]; last: Point; seen: number }[] = [];
  for (const [index, { movers }] of steps.entries()) {
    for (const point of movers) {
      // A trail already extended in this step has seen equal to index and is passed over, so two
      // movers cannot join the same one.
      const [trail] = trails
        .filter(({ seen, last }) => seen < index && index - seen <= UNSEEN && distance(last, point) < NEAR)
        .sort((a, b) => distance(a.last, point) - distance(b.last, point));
      if (trail) Object.assign(trail, { last: point, seen: index }).points.push(point);
      else trails.push({ points: [point], last: point, seen: index });
    }
  }
  // Smoothing comes before the test of distance, so jitter alone is less likely to pass as
  // movement.
  return trails
    .map(({ points }) => smoothed(points))
    .filter(
      (points) => points.length >= SHORTEST && points.some((point) => distance(point, points[0]) >= WORTH),
    )
    .sort((a, b) => b.length - a.length)
    .slice(0, 3)
    .map(describe);
}
