import type { Values } from "../../kit/turning/data";

export const DIGITS = ["f0", "f1", "f2", "f3", "thumb"];

/** `lift`, 0 to 1, is the strength of a wave that travels through the digits with `time`. */
export function follow(values: Values): Values {
  const [lift, time] = [Number(values.lift ?? 0), Number(values.time ?? 0)];
  const next: Values = {
    ...values,
    wrist: 3 * Math.sin(0.7 * time) * lift,
    thumb: 10 * Math.sin(0.5 * time) * lift,
  };
  for (const [f, tag] of DIGITS.entries()) {
    const curl = (0.5 * Math.sin(1.3 * time + 0.9 * f) + 0.5) * lift;
    for (let joint = 0; joint < 3; joint++) next[`${tag}.j${joint}`] = -5 + 10 * curl;
  }
  return next;
}
