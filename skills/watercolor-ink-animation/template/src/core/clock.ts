import { PROJECT } from "../config";
import { frac } from "./numbers";

export const DUR = PROJECT.duration;
export const BEAT = 60 / PROJECT.bpm;
export const OFF = PROJECT.offset ?? 0;

/** The time of the frame that is being drawn. */
export let T = 0;
/** The boil step: all linework wobbles when it changes, twelve times a second. */
export let BOILN = 0;

export function setClock(t: number) {
  T = t;
  // The same frame's time may come as 1/3 + 1/4 or as 7/12.
  BOILN = Math.floor(t * 12 + 1e-6);
}

export const bpOf = (t: number) => (t - OFF) / BEAT;
export const beatN = (t: number) => Math.floor(bpOf(t));
/** 1 on each beat, dying away before the next. */
export const pulse = (t: number, sharpness = 6) => Math.exp(-sharpness * frac(bpOf(t)));
/** The same on every half beat. */
export const pulse2 = (t: number, sharpness = 6) => Math.exp(-sharpness * frac(2 * bpOf(t)));
