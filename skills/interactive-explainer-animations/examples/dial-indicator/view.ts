/*
 * Sets the drawing's size and main dimensions, fits one projection P to them, and binds the pen
 * and two shape helpers to it. P has to exist before penFor runs, and all parts drawn through
 * these helpers share its scale.
 */
import { boxCorners, cylinder, fitProjection, knurl, type Plan, type Plane, slabOf } from "../../kit/iso-kit";
import { L, penFor, S } from "../shared/pen";
import { DIAL, DIAL_R, DIAL_TOP } from "./gauge";

export const [W, H] = [600, 380];
export const PLATE: Plan = { x: -128, y: -64, w: 262, d: 128, r: 8 };
export const [PLATE_H, FOOT_H] = [12, 5];
export const POST: Plane = [-98, 0];
export const POST_TOP = 122;

/**
 * The box reaches down to -12 - 5 = -17, the underside of the feet. Enlarging a part beyond these
 * points means adding a point here, or it may leave the frame.
 */
export const P = fitProjection(
  [
    ...boxCorners(PLATE, -PLATE_H - FOOT_H, 0),
    [...POST, POST_TOP + 2],
    [DIAL[0] + DIAL_R, DIAL[1], DIAL_TOP],
  ],
  W,
  H,
  { pad: 30, azimuth: 42 },
);

export const { D } = penFor(P);
export const MID = { tone: "mid" } as const;
export const PLAIN = { tone: "mid", crease: "none" } as const;

export const block = (plan: Plan, z: number, height: number, steps = 3, bevel = 0) =>
  S(slabOf(plan, z, height, P, steps, bevel), MID);

export const knob = ([x, y]: Plane, radius: number, z: number, height: number, steps = 20, lines = 18) =>
  S(cylinder(x, y, radius, z, height, P, steps), MID) + L(knurl(x, y, radius, z, z + height, lines, P));
