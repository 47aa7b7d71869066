import { ease, lerp, seg, wrap } from "../core";

export interface Face {
  cx: number;
  fw: number;
  sides: number[];
  mx: number;
  bx: number;
}
export type Arm = [pivotX: number, dir: number, which: "L" | "R", layer: number];
export interface KeyView {
  L: number;
  R: number;
  strip?: number[];
  seam?: number;
  face?: Face;
  hat: number;
  hw: number;
  legs: [x: number, far: boolean][];
  arms: Arm[];
  back?: boolean;
}

/**
 * One drawing a heading, in body units, all looking right. `strip` is the shaded side face. Legs are [x, far]; arms are
 * [pivot, direction, which, layer], the layer 0 behind the body, 1 before it, 2 behind it and in shadow.
 */
// biome-ignore format: a table
export const VIEWS: Record<string, KeyView> = {
  front: {
    L: -5, R: 5, hat: 0, hw: 1,
    face: { cx: 0, fw: 1, sides: [-1, 1], mx: 0, bx: 3.6 },
    legs: [[-4, false], [-2, false], [1, false], [3, false]],
    arms: [[-4.9, -1, "L", 0], [4.9, 1, "R", 0]],
  },
  q: {
    L: -5, R: 5.1, hat: 0.6, hw: 1, strip: [-5, -2.3], seam: -2.3,
    face: { cx: 1.5, fw: 0.74, sides: [-1, 1], mx: 0.3, bx: 3.6 },
    legs: [[-4.3, true], [-1.8, false], [0.8, false], [3.3, false]],
    arms: [[5, 1, "R", 2], [-4.7, -1, "L", 1]],
  },
  side: {
    L: -3.1, R: 3.1, hat: 0.3, hw: 0.66,
    face: { cx: 1.35, fw: 0.55, sides: [1], mx: 1.7, bx: 1 },
    legs: [[-2.1, true], [1.3, true], [-2.6, false], [0.9, false]],
    arms: [[1.6, 0, "L", 1]],
  },
  qback: {
    L: -5.1, R: 5, hat: -0.4, hw: 1, strip: [2.3, 5], seam: 2.3,
    legs: [[3.3, true], [0.8, false], [-1.8, false], [-4.3, false]],
    arms: [[-5, -1, "R", 2], [4.7, 1, "L", 1]],
  },
  back: {
    L: -5, R: 5, hat: 0, hw: 1, back: true,
    legs: [[-4, false], [-2, false], [1, false], [3, false]],
    arms: [[-4.9, -1, "R", 0], [4.9, 1, "L", 0]],
  },
};

/** The drawing for a heading in turns: 0 faces us, 0.25 looks right, 0.5 away, 0.75 left. */
export function spinView(a: number) {
  const eighth = wrap(Math.round(8 * a), 8);
  return { view: ["front", "q", "side", "qback", "back"][Math.min(eighth, 8 - eighth)], flip: eighth > 4 };
}

/** A turn from heading a0 to a1 between t0 and t1, smeared while it lasts. */
export function turn(t: number, t0: number, t1: number, a0: number, a1: number) {
  const k = ease(seg(t, t0, t1));
  return {
    ...spinView(lerp(a0, a1, k)),
    smear: t > t0 && t < t1 ? 0.55 * Math.sin(Math.PI * k) : 0,
    smearDir: 0,
  };
}
