/*
 * Holds the measures and the one projection that the computer, keyboard and bench share, with
 * short helpers for drawing in it. Everything has to be drawn through the same P for the parts to
 * meet, and the page moves the keys with it as well. In these coordinates z is up, the case front
 * faces larger y and its vented side larger x.
 */
import {
  boxCorners,
  fitProjection,
  type Plan,
  pathOf,
  roundedPlan,
  type SolidStyle,
  sideMatrix,
  slabOf,
} from "../../kit/iso-kit";
import { penFor, S } from "../shared/pen";

export const [W, H] = [600, 440];
export const PLATE: Plan = { x: -100, y: -84, w: 210, d: 242, r: 10 };
export const [PLATE_H, FOOT_H] = [10, 5];
export const CASE: Plan = { x: -62, y: -62, w: 124, d: 118, r: 8 };
export const FRONT = CASE.y + CASE.d;
export const SIDE = CASE.x + CASE.w;
export const TOP = 170;

/**
 * The fit considers only the plate with its feet and the case. The keyboard stands within the
 * plate and needs no corners of its own, but a part reaching beyond both would not be allowed for.
 */
export const P = fitProjection(
  [...boxCorners(PLATE, -PLATE_H - FOOT_H, 0), ...boxCorners(CASE, 0, TOP)],
  W,
  H,
  { pad: 30, azimuth: 56 },
);

export const { at, D, byDepth } = penFor(P);
export const FAINT = { tone: "faint" } as const;

export const block = (plan: Plan, z: number, height: number, steps = 3, bevel = 0, style: SolidStyle = {}) =>
  S(slabOf(plan, z, height, P, steps, bevel), { tone: "mid", ...style });

export const halo = (plan: Plan, height: number) =>
  `<path class="iso-halo" d="${slabOf(plan, 0, height, P).fill}"/>`;

/** Lays flat drawing, x across and minus z down, onto the upright plane at y. */
export const planeOf = (y: number) => sideMatrix([0, y], 0, P, "left");

/**
 * The upper edge z1 becomes the smallest y, because flat drawing counts downward: heights 9 to 166
 * turn into y -166 to -9.
 */
export const flat = (x0: number, z0: number, x1: number, z1: number, r: number, steps = 6) =>
  pathOf(roundedPlan({ x: x0, y: -z1, w: x1 - x0, d: z1 - z0, r }, steps), true);

export const repeat = (count: number, draw: (i: number) => string) =>
  Array.from({ length: count }, (_, i) => draw(i)).join("");
