import { BOILN } from "./clock";
import { lcg } from "./numbers";

let boilStream = lcg(0);
let steadyStream = lcg(0);

function streamOf(text: string) {
  let seed = 2166136261;
  for (const letter of text) seed = Math.imul(seed ^ letter.codePointAt(0)!, 16777619);
  return lcg(seed);
}

/** Restarts the wobble from a key of its own, so that what is painted next does not depend on what came before. */
export function boilSeed(key: string | number) {
  boilStream = streamOf(`${key}@${BOILN}`);
  steadyStream = streamOf(`${key}`);
}

/** The next hand-drawn offset, between -j and j. */
export const jit = (j: number) => (2 * boilStream() - 1) * j;

/** Chance for one mark. It takes a single number from the stream, so a longer stroke does not disturb the next. */
export const markChance = () => lcg(boilStream() * 2 ** 32);

/** The same, but alike in every boil step: for what is too large to wobble without flickering. */
export const steadyChance = () => lcg(steadyStream() * 2 ** 32);

/** How many mascots without a `boilKey` this frame has drawn. */
export let PEBBO_N = 0;
export const nextPebbo = () => ++PEBBO_N;

export function resetBoil() {
  PEBBO_N = 0;
  boilSeed("frame");
}
