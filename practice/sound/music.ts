/*
 * Mixes a piece of music into one sample buffer, bar by bar: a chord for the pad, then up to four
 * plucked notes. Pitches and rhythm are drawn from a generator seeded with `seed`, so the order of
 * the draws shapes the result.
 */
import { createRandom } from "../drawing/random";

/** Degrees of a scale that sound well in any order. */
const PENTATONIC = [0, 2, 4, 7, 9, 12, 14, 16];
const CHORDS = [
  [0, 4, 7],
  [9, 12, 16],
  [5, 9, 12],
  [7, 11, 14],
];

/** A soft pad with a few plucked notes above it. */
export function music(seconds: number, seed: string, rate: number): Float32Array {
  const random = createRandom(`music|${seed}`);
  const samples = new Float32Array(Math.round(seconds * rate));
  const root = random.between(146, 196);
  // Twelve half steps double the frequency: with a root of 150 Hz, `pitch(12)` is 300 Hz.
  const pitch = (half: number) => root * 2 ** (half / 12);
  const bar = 2.4;

  /** Adds one tone; its loudness follows an attack and a decay. */
  function tone(start: number, length: number, frequency: number, loud: number, attack: number) {
    const [first, last] = [
      Math.floor(start * rate),
      Math.min(samples.length, Math.floor((start + length) * rate)),
    ];
    const step = (2 * Math.PI * frequency) / rate;
    for (let at = first; at < last; at += 1) {
      const time = (at - first) / rate;
      // The decay takes the last 60% of the tone: one of 1.1 s starts falling at 0.44 s.
      const swell = Math.min(1, time / attack) * Math.min(1, (length - time) / (length * 0.6));
      const phase = (at - first) * step;
      samples[at] += loud * swell * (Math.sin(phase) + 0.25 * Math.sin(phase * 2));
    }
  }

  for (let start = 0, index = random.whole(0, 3); start < seconds; start += bar, index += 1) {
    // At 1.4 bars, or 3.36 s, each chord overlaps the next by 0.96 s.
    for (const half of CHORDS[index % CHORDS.length]) tone(start, bar * 1.4, pitch(half), 0.055, 0.6);
    for (let beat = 0; beat < 4; beat += 1) {
      if (random.next() < 0.65)
        tone(start + (beat * bar) / 4, 1.1, pitch(12 + random.pick(PENTATONIC)), 0.07, 0.01);
    }
  }
  // Fades both ends over 0.4 s, or half of a shorter piece, so that it starts and ends at zero.
  const fade = Math.min(rate * 0.4, samples.length / 2);
  for (let at = 0; at < fade; at += 1) {
    samples[at] *= at / fade;
    samples[samples.length - 1 - at] *= at / fade;
  }
  return samples;
}
