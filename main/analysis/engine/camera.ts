import type { CameraTelemetry } from "../../../common/records/decomposition";
import { sum } from "../../../common/values";
import { CAMERA_PRIMITIVE_ZH, rounded } from "../words";
import { median } from "./flow";
import type { Step } from "./watch";

/** The least that is seen as a move, in a second: shares of the picture's long side, of its size, and degrees. */
const NOTICED = { pan: 0.015, zoom: 0.015, roll: 1.5 };
/** Pixels by which the shift jumps from step to step in a very unsteady hand. */
const FULL_SHAKE = 1.2;
const HANDHELD = 0.45;

export const mean = (values: number[]) => sum(values) / (values.length || 1);

/** How a speed develops from the first third to the last. */
export function easingOf(speeds: number[]): string {
  if (speeds.length < 6) return "constant";
  const third = speeds.length / 3;
  const [first, middle, last] = [0, 1, 2].map((part) => mean(speeds.slice(part * third, (part + 1) * third)));
  if (middle > 1.6 * Math.max(first, last)) return "burst";
  if (last > 1.6 * first) return "ease_in";
  return first > 1.6 * last ? "ease_out" : "constant";
}

/**
 * What the camera does in a shot. A flat picture does not tell a zoom from a dolly or a pan from a truck, so only
 * the first of each is ever said.
 */
export function cameraOf(
  steps: Step[],
  look: { side: number; sourceSide: number; hasTracks: boolean },
): CameraTelemetry {
  const rate = (name: "shiftX" | "shiftY" | "growth" | "turn") =>
    mean(steps.map((step) => step[name] / (step.end - step.start)));
  // The camera goes against the picture.
  const [right, down] = [-rate("shiftX") / look.side, -rate("shiftY") / look.side];
  const [pan, zoom, roll] = [Math.hypot(right, down), rate("growth"), (-rate("turn") * 180) / Math.PI];
  const jumps = steps
    .slice(1)
    .map(({ shiftX, shiftY }, index) =>
      Math.hypot(shiftX - steps[index].shiftX, shiftY - steps[index].shiftY),
    );
  const shakeLevel = Math.min(1, median(jumps) / FULL_SHAKE);

  const sideways = Math.abs(right) >= Math.abs(down);
  const [first, second] = [
    {
      name: sideways ? (right > 0 ? "pan_right" : "pan_left") : down > 0 ? "tilt_down" : "tilt_up",
      strength: pan / NOTICED.pan,
      speed: (step: Step) => Math.hypot(step.shiftX, step.shiftY),
    },
    {
      name: zoom > 0 ? "zoom_in" : "zoom_out",
      strength: Math.abs(zoom) / NOTICED.zoom,
      speed: (step: Step) => Math.abs(step.growth),
    },
    {
      name: roll > 0 ? "roll_cw" : "roll_ccw",
      strength: Math.abs(roll) / NOTICED.roll,
      speed: (step: Step) => Math.abs(step.turn),
    },
  ].sort((a, b) => b.strength - a.strength);

  const stray = mean(steps.map((step) => step.stray));
  const moves = first.strength >= 1;
  function primitiveOf(): string {
    if (shakeLevel >= HANDHELD && first.strength < 4) return "handheld_follow";
    if (!moves) return look.hasTracks || stray > 0.02 ? "static_with_subject_motion" : "static";
    return second.strength >= Math.max(1, first.strength * 0.7) ? "smooth_move" : first.name;
  }
  const primitive = primitiveOf();
  // A picture that is only pushed about leaves nothing that its move does not explain.
  const unexplained = Math.max(median(steps.map(({ residue }) => residue)) / 0.4, stray / 0.05, shakeLevel);
  return {
    primitive,
    primitiveZh: CAMERA_PRIMITIVE_ZH.get(primitive) ?? "",
    speed: !moves ? "static" : first.strength < 4 ? "slow" : first.strength < 11 ? "medium" : "fast",
    speedCurve: moves ? easingOf(steps.map(first.speed)) : "constant",
    shakeLevel: rounded(shakeLevel, 2),
    zoomPerS: rounded(zoom, 4),
    panPxPerS: rounded(pan * look.sourceSide, 1),
    panDirDeg: pan < NOTICED.pan ? 0 : rounded((Math.atan2(down, right) * 180) / Math.PI, 1),
    rotDegPerS: rounded(roll, 2),
    localMotionRatio: rounded(stray, 3),
    kenburnsScore: moves ? rounded(Math.max(0, 1 - unexplained), 3) : 0,
  };
}
