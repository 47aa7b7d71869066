// The small pieces that all assemblies are drawn with.
import { cylinder, type Plane, type Point3, type SolidStyle, slabOf, type Tone } from "../../kit/iso-kit";
import { disc, frameAlong, ribsOf } from "../../kit/lathe";
import { L, penFor, S } from "../shared/pen";
import type { Rectangle } from "./model";
import { P, planOf } from "./sizes";

export const { at, D, byDepth } = penFor(P);

const MID: SolidStyle = { tone: "mid" };

export const block = (place: Rectangle, z0: number, z1: number, r = 0, bevel = 0, style = MID) =>
  S(slabOf(planOf(place, r), z0, z1 - z0, P, 4, bevel), style);

export const drum = ([x, y]: Plane, r: number, z0: number, z1: number, style = MID) =>
  S(cylinder(x, y, r, z0, z1 - z0, P, 28), style);

export const around = ([x, y]: Plane, halfX: number, halfY = halfX): Rectangle => [
  x - halfX,
  y - halfY,
  x + halfX,
  y + halfY,
];

/** A knurled screw that sticks out along +x. */
export function screwX(centre: Point3, r: number, length: number, tone: Tone = "mid", ribs = 14) {
  const F = frameAlong(centre, [1, 0, 0]);
  const neck = 0.4 * length;
  return (
    S(disc(0, neck, 0.45 * r, F, P), { tone }) +
    S(disc(neck, length, r, F, P), { tone }) +
    L(ribsOf(F, neck + 0.3, length - 0.3, r, ribs, P))
  );
}

/** A path that the page rewrites. Needles and the pattern's lines end where they end. */
export const livePath = (part: string, d: string, tone: Tone | "lit") =>
  L(d, { tone, free: true }).replace("<path", `<path data-part="${part}"`);
