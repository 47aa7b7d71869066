// What drives the scene. The build compiles and audits these very functions, and the page runs them.
import type { Point3 } from "../../kit/iso-kit";
import type { Values } from "../../kit/turning/data";
import { radians, smooth } from "../shared/numbers";

/** How far each joint of the middle finger bends at full lift, in degrees. */
export const JOINTS = { mcp: -22, pip: -14, dip: -9 };
export const PAWL_SWING = 4;
export const TAP_SECONDS = 4;

const FALL = 11.3;
/** When the pod has fallen from its socket to the dial's face. */
const FLIGHT = 0.79888;
/** The pod tumbles about the point this far above its origin. */
const PIVOT = 1;

export function follow(values: Values): Values {
  const [dial, lift] = [Number(values.dial ?? 0), Number(values.lift ?? 0)];
  return {
    ...values,
    wheel: -dial / 4,
    pawl: PAWL_SWING * Math.sin(radians(10 * dial)),
    "f2.mcp": JOINTS.mcp * lift,
    "f2.pip": JOINTS.pip * lift,
    "f2.dip": JOINTS.dip * lift,
  };
}

/** The finger's lift, 0 to 1. */
export function tapAt(time: number) {
  const phase = ((time % TAP_SECONDS) + TAP_SECONDS) % TAP_SECONDS;
  return smooth(0.4, 1.3, phase) * (1 - smooth(2.2, 3.3, phase));
}

/** The pod's pose on the dial: one flip through the air, then a skid. Null while it sits in its socket. */
export function breakAt(time: number): { R: number[]; t: Point3 } | null {
  if (!(time > 0)) return null;
  const landed = time >= FLIGHT;
  const skid = landed ? 1 - Math.exp(-(time - FLIGHT) / 0.25) : 0;
  const y = 16 * Math.min(time, FLIGHT) + 1.5 * skid;
  const z = landed ? -FALL : 25 * time - 49 * time * time;
  const [flip, yaw] = [2 * Math.PI * smooth(0, FLIGHT, time), radians(40 * skid)];
  const [cf, sf, cy, sy] = [Math.cos(flip), Math.sin(flip), Math.cos(yaw), Math.sin(yaw)];
  const R = [cy, -sy * cf, sy * sf, sy, cy * cf, -cy * sf, 0, sf, cf];
  return { R, t: [-R[2] * PIVOT, y - R[5] * PIVOT, z + PIVOT - R[8] * PIVOT] };
}
