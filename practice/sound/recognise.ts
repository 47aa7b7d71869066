import type { Mark } from "./speech";

/** Loudness in steps of this many seconds: enough to tell one text's rhythm from another's. */
const STEP = 0.04;
const SURE = 0.88;
/** A text of fewer steps resembles a piece of almost anything; it must fill the recording. */
const SHORT = 40;

export interface Heard {
  /** Where the first word begins in the curve; negative when the recording starts in the middle of the text. */
  offset: number;
  score: number;
}

/** The loudness curve of a recording, evened out so that encoders and volume do not matter. */
export function curveOf(samples: Int16Array, rate: number) {
  const size = Math.round(rate * STEP);
  const curve = new Float32Array(Math.floor(samples.length / size));
  for (let step = 0; step < curve.length; step += 1) {
    let energy = 0;
    for (let at = step * size; at < (step + 1) * size; at += 1) energy += samples[at] * samples[at];
    curve[step] = Math.log(1 + Math.sqrt(energy / size) / 60);
  }
  const loud = Math.max(...curve) * 0.25;
  const first = curve.findIndex((value) => value > loud);
  const last = curve.findLastIndex((value) => value > loud);
  return { curve: curve.slice(first, last + 1), start: first * STEP };
}

/** What the curve of a spoken text looks like, from its first word to its last: dipping between syllables. */
function shapeOf(marks: Mark[]): Float32Array {
  const fine = 4;
  const begin = marks[0].start;
  const energy = new Float32Array(Math.ceil((marks.at(-1)!.end - begin) / STEP));
  for (const { start, end } of marks) {
    for (let at = Math.floor(((start - begin) / STEP) * fine); at < ((end - begin) / STEP) * fine; at += 1) {
      const time = begin + ((at + 0.5) * STEP) / fine;
      const loud = Math.max(0, Math.min(1, (time - start) / 0.022, (end - time) / ((end - start) * 0.45)));
      const step = Math.floor(at / fine);
      if (step < energy.length) energy[step] += (loud * loud) / fine;
    }
  }
  return energy.map((value) => Math.log(1 + Math.sqrt(value) * 60));
}

/** Where in the recording, if anywhere, the text is spoken. */
export function find(curve: Float32Array, marks: Mark[]): Heard | null {
  if (marks.length === 0) return null;
  const shape = shapeOf(marks);
  // The shorter of the two slides along the longer: a recording may be a piece of the speech.
  const inside = curve.length >= shape.length;
  const [long, short] = inside ? [curve, shape] : [shape, curve];
  if (short.length < 8 || (shape.length < SHORT && curve.length > shape.length * 1.5)) return null;
  const { mean, spread } = measure(short, 0, short.length);
  let best: Heard | null = null;
  for (let shift = 0; shift <= long.length - short.length; shift += 1) {
    const part = measure(long, shift, short.length);
    let sum = 0;
    for (let at = 0; at < short.length; at += 1) sum += short[at] * long[shift + at];
    const alike = (sum / short.length - mean * part.mean) / (spread * part.spread || 1);
    // A few syllables fit into many a long text; the text that they fill is the likelier one.
    const score = alike * (0.9 + (0.1 * short.length) / shape.length);
    if (score > (best?.score ?? SURE)) best = { score, offset: (inside ? shift : -shift) * STEP };
  }
  return best;
}

function measure(values: Float32Array, from: number, length: number) {
  let [sum, squares] = [0, 0];
  for (let at = from; at < from + length; at += 1) {
    sum += values[at];
    squares += values[at] * values[at];
  }
  const mean = sum / length;
  return { mean, spread: Math.sqrt(Math.max(0, squares / length - mean * mean)) };
}
