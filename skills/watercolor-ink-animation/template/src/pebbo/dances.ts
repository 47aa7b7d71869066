/*
 * Turns film time into a pose on the beat and draws the character in it. move() samples the beat,
 * adds a `hit` that fades early in it, and passes both to one entry of the dance table. The entry
 * returns just the options it changes, which are laid over a neutral pose. dancer() hands the
 * result to pebbo().
 */
import { wrap } from "../core";
import { pebbo } from "./body";
import { armsAt, type Beat, beatSample } from "./emotion-table";
import type { PebboOptions } from "./options";
import { spinView } from "./views";

// biome-ignore format: a table
const DANCES: Record<string, (beat: Beat) => PebboOptions> = {
  bounce: ({ ab, hit, s1 }) => ({ dy: -1.6 * ab, sq: 0.12 * hit, ...armsAt(0.4, s1) }),
  hop: ({ ab, hit }) => ({ dy: -4 * ab, sq: 0.18 * hit, ...armsAt(0.3 + 1.1 * ab) }),
  roof: ({ ab, hit, s2 }) => ({ dy: -1.2 * ab, sq: 0.1 * hit, ...armsAt(1.25 + 0.3 * s2) }),
  sway: ({ hit, s1 }) => ({ dx: 3 * s1, rot: 0.12 * s1, sq: 0.08 * hit, ...armsAt(0.5, 0.6 * s1) }),
  spin({ bp, f, ab, hit }) {
    // Once round on the last beat of each bar.
    const ph = wrap(Math.floor(bp), 4) === 3 ? f : 0;
    // The smear is left out near both ends of the turn, where ph is close to 0 or 1, and spin sets
    // smearDir to 0 for streaks on both sides.
    const smear = ph > 0.1 && ph < 0.9 ? 0.5 : 0;
    return { ...spinView(ph), smear, smearDir: 0, dy: -3 * Math.sin(Math.PI * ph) - ab, sq: 0.1 * hit, ...armsAt(0.6 + ph) };
  },
  wave: ({ ab, hit, swing }) => ({ dy: -ab, aL: 1.1 + 0.5 * swing(4), aR: -0.2, sq: 0.08 * hit }),
  // Half a leg cycle a beat, so one foot of a pair comes down on each beat.
  walk: ({ bp, ab, s1 }) => ({ walk: bp / 2, dy: -0.6 * ab, ...armsAt(0, 0.3 * s1) }),
  run: ({ bp, s2, swing }) => ({ walk: 1.5 * bp, dy: -Math.abs(s2), rot: -0.08, ...armsAt(0, 0.8 * swing(3)) }),
  idle: ({ ab, hit }) => ({ dy: -0.5 * ab, sq: 0.05 * hit }),
  stomp: ({ s2, hit, side }) => ({ dy: -1.4 * Math.max(0, s2), sq: 0.2 * hit, rot: 0.06 * hit * side, ...armsAt(-0.3 + 0.9 * hit) }),
  shimmy: ({ ab, swing }) => ({ dx: 0.6 * swing(4), rot: 0.05 * swing(4), dy: -0.5 * ab, ...armsAt(0.9, 0.4 * swing(4)) }),
};
const DANCE_MIX = ["bounce", "roof", "sway", "spin", "hop", "wave"];

/** The pose of a dance on the beat. "mix" changes every two bars, beginning at `seed`. */
export function move(style: string, t: number, seed = 0): PebboOptions {
  const beat = beatSample(t);
  // With seed 1 at beat 17, floor(2.125 + 1) = 3 picks "spin".
  const dance = style === "mix" ? DANCE_MIX[wrap(Math.floor(beat.bp / 8 + seed), DANCE_MIX.length)] : style;
  // `hit` is 1 on the beat, 0.65 a tenth later and 0 from about 0.29 on. A style that is not in
  // the table leaves the neutral pose.
  const pose = DANCES[dance]?.({ ...beat, hit: Math.max(0, 1 - 3.5 * beat.f) });
  return { dy: 0, sq: 0, aL: 0.2, aR: 0.2, rot: 0, walk: null, dx: 0, ...pose };
}

/**
 * Options in `extra` replace those of the dance and are not added to them: a dy given here stops
 * the bouncing.
 */
export function dancer(x: number, y: number, u: number, style: string, t: number, extra: PebboOptions = {}) {
  pebbo(x, y, u, { ...move(style, t, extra.seed ?? 0), ...extra });
}
