// The plate on four feet that a figure stands on.
import {
  corners,
  cylinder,
  insetPlan,
  lineSvg,
  type Plan,
  type Point3,
  type Projection,
  planOutline,
  ring,
  slabOf,
} from "../../kit/iso-kit";
import { penFor, S } from "./pen";

/**
 * Heights are counted down from `top`, and the optional sizes get their defaults in `benchSvg`.
 */
export interface Bench {
  plan: Plan;
  thickness: number;
  /** Of a foot with its pad. */
  footHeight: number;
  /** The height of the top face. */
  top?: number;
  bevel?: number;
  footInset?: number;
  footRadius?: number;
  padRadius?: number;
  padHeight?: number;
  lineInset?: number;
  screwInset?: number;
  screwRadius?: number;
}

/**
 * Later SVG paints over earlier, so the order is halo, feet, plate, then the lines on its top
 * face. Drawn after the plate, the feet would cover its edge.
 */
export function benchSvg(P: Projection, bench: Bench): string {
  const { plan, thickness, footHeight, top = 0, bevel = 1.6, lineInset = 5 } = bench;
  const { footInset = 22, footRadius = 5.4, padRadius = 7, padHeight = 1.6 } = bench;
  const { screwInset = 10, screwRadius = 2.2 } = bench;
  const { D, byDepth } = penFor(P);
  // With top 0, thickness 8 and foot height 12 the floor is at -20. A pad of 1.6 ends at -18.4,
  // and the remaining 10.4 of foot meets the plate's underside at -8.
  const floor = top - thickness - footHeight;
  const screws = corners(plan, screwInset);
  return [
    `<path class="iso-halo" d="${slabOf(plan, floor, thickness, P).fill}"/>`,
    ...byDepth(corners(plan, footInset)).flatMap(([x, y]) => [
      S(cylinder(x, y, padRadius, floor, padHeight, P, 28), { tone: "lo" }),
      S(cylinder(x, y, footRadius, floor + padHeight, footHeight - padHeight, P, 28), { tone: "mid" }),
    ]),
    S(slabOf(plan, top - thickness, thickness, P, 8, bevel), { tone: "mid" }),
    lineSvg(planOutline(insetPlan(plan, lineInset), top, P)),
    lineSvg(screws.map(([x, y]) => ring(x, y, screwRadius, top, P, 16)).join("")),
    D(screws.map(([x, y]): Point3 => [x, y, top])),
  ].join("");
}
