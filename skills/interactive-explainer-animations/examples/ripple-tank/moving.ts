// Where the moving parts stand. The build draws the start with it, and the page every frame after.
import { lineOnTop, type Plane, sideRing, translateAlong } from "../../kit/iso-kit";
import { mix, radians } from "../shared/numbers";
import type { Data } from "./data";
import type { RippleState } from "./model";

/** Degrees to either side of the middle of the frequency range. */
export const DIAL_SWING = 135;
export const [KNOB_H, METER_H] = [8, 3.4];
/** The radius on which the eccentric's pin circles. */
const THROW = 2.9;

export function poseOf(data: Data, { frequency, spacing, amplitude }: RippleState, phase: number) {
  const { P, range, boxTop, eccentric } = data;
  const bob = amplitude * Math.sin(phase);
  const [low, high] = range.frequency;
  const angle = radians(mix(-DIAL_SWING, DIAL_SWING, (frequency - low) / (high - low)));
  function hand([x, y]: Plane, from: number, to: number, height: number) {
    const at = (r: number): Plane => [x + r * Math.sin(angle), y - r * Math.cos(angle)];
    return lineOnTop(at(from), at(to), boxTop + height, P);
  }
  const pin = [THROW * Math.cos(phase), eccentric[1] + bob + THROW * Math.sin(phase)];
  return {
    transform: {
      "dipper-far": translateAlong(P, [0, -spacing / 2, bob]),
      "dipper-near": translateAlong(P, [0, spacing / 2, bob]),
      bar: translateAlong(P, [0, 0, bob]),
      motor: translateAlong(P, [0, 0, bob]),
    },
    d: {
      pointer: hand(data.knob, 1.4, 5.6, KNOB_H),
      needle: hand(data.meter, -2.2, 9.6, METER_H),
      eccentric: sideRing([eccentric[0] + 0.05, pin[0], pin[1]], 1.05, "x", P, 14),
    },
  };
}

export type Pose = ReturnType<typeof poseOf>;
