/*
 * Pairs each emotion name with a still face and a motion, both given as drawing options. `mood`
 * builds an entry whose `body` samples the beat at the asked time and hands that sample to the
 * motion, so an entry keeps no state between frames. `feel` reads an entry, lays the motion over
 * the face and the caller's options over both, while `emotions` also uses `take` and `fade` when
 * it changes from one entry to the next. Heights count upward as negative numbers, so a negative
 * dy lifts the body.
 */
import { BEAT, bpOf, ease, easeOut, frac, lerp, pulse, pulse2, TAU, wob, wrap } from "../core";
import type { PebboOptions } from "./options";

/** The beat at time t: s1 swings once in two beats, s2 once a beat, ab bounces, f is the phase, side is 1 on odd beats. */
export function beatSample(t: number) {
  const bp = bpOf(t);
  // The argument counts half waves in a beat: swing(0.25) needs eight beats for a full swing back
  // and forth, swing(4) makes two full swings within one beat.
  const swing = (halfWaves: number) => Math.sin(Math.PI * bp * halfWaves);
  const [s1, s2, side] = [swing(1), swing(2), wrap(Math.floor(bp), 2) ? 1 : -1];
  // `ab` is 0 on every whole beat and 1 halfway between, so a motion with dy of -ab stands on the
  // ground at the beat and is highest at the half beat.
  return { t, bp, swing, s1, s2, side, ab: Math.abs(s1), hit: pulse(t), f: frac(bp) };
}

export type Beat = ReturnType<typeof beatSample>;
/**
 * The inherited fields hold the still face, but `feel` copies only eyes, mouth, tint, emote,
 * tintK, blush, gloom and lid from it. A constant lookX or rot placed beside them would have no
 * effect, which is why even unmoving pose values are returned by `body`.
 */
export interface EmotionEntry extends PebboOptions {
  /**
   * Makes `emotions` take the emote away again between 1.4 and 1.8 after the key's start, unless
   * the key's own options name an emote.
   */
  fade?: boolean;
  /**
   * Its result is spread over the still face, so a face field returned here replaces the fixed one
   * for that frame.
   */
  body(t: number): PebboOptions;
}

/** Both arms at one angle, the left raised and the right lowered by `apart`. */
export const armsAt = (angle: number, apart = 0) => ({ aL: angle + apart, aR: angle - apart });

const mood = (face: Omit<EmotionEntry, "body">, motion: (beat: Beat) => PebboOptions): EmotionEntry => ({
  ...face,
  // The beat is sampled anew on each call, so times may be asked for in any order and the same
  // motion can serve several figures at once.
  body: (t) => motion(beatSample(t)),
});

/** A face, and a motion that keeps the body alive. `take` is the size of the start on entering; with `fade` the emote shows once. */
// biome-ignore format: a table
export const EMO: Record<string, EmotionEntry> = {
  neutral: mood({ eyes: "normal", take: 0.3 },
    ({ ab, hit, s1 }) => ({ dy: -0.25 * ab, sq: 0.03 * hit, ...armsAt(0.15, 0.05 * s1) })),
  happy: mood({ eyes: "happy", mouth: "smile", blush: 0.3, take: 0.6 },
    ({ ab, hit, s1 }) => ({ dy: -1.2 * ab, sq: 0.1 * hit, ...armsAt(0.4, 0.4 * s1) })),
  excited: mood({ eyes: "wide", mouth: "open", emote: "spark", take: 1 },
    ({ t, s2, swing }) => ({ dy: -2.4 * Math.abs(s2), sq: 0.16 * pulse2(t) - 0.06 * Math.abs(s2), ...armsAt(1, 0.5 * swing(4)) })),
  laugh: mood({ eyes: "squeeze", mouth: "laugh", blush: 0.45, take: 0.8 }, ({ t }) => {
    const shake = Math.abs(wob(t, 5));
    // sq runs from -0.04 at shake 0 to 0.04 at shake 1, so the body stretches and squashes about
    // its resting shape instead of staying pressed down.
    return { dy: -0.45 * shake, sq: 0.08 * shake - 0.04, rot: -0.07 + 0.03 * wob(t, 5), ...armsAt(-0.35 + 0.12 * shake) };
  }),
  love: mood({ eyes: "heart", mouth: "cat", blush: 0.8, tint: "rosy", tintK: 0.5, emote: "hearts", take: 0.7 },
    ({ ab, hit, s1, swing }) => ({ rot: 0.08 * swing(0.5), dx: 0.5 * swing(0.5), dy: -0.6 * ab, sq: 0.05 * hit, ...armsAt(-0.1, 0.15 * s1) })),
  shy: mood({ eyes: "look", mouth: "wobble", blush: 1, take: 0.3 }, ({ t, swing }) => ({
    lookX: -0.7, lookY: 0.8, sq: 0.06, rot: -0.05 + 0.02 * swing(0.5), dx: 0.15 * swing(0.5),
    aL: -0.55 + 0.15 * wob(t, 1.5), aR: -0.6 - 0.12 * wob(t, 1.5),
  })),
  proud: mood({ eyes: "closed", mouth: "smile", tint: "gold", tintK: 0.3, emote: "spark", take: 0.5 },
    ({ ab, hit, s1 }) => ({ sq: -0.1 - 0.03 * ab, dy: -0.3 * hit, rot: 0.02 * s1, ...armsAt(-0.9) })),
  smug: mood({ eyes: "narrow", mouth: "smirk", take: 0.4 },
    ({ ab, swing }) => ({ lookX: 0.4, rot: -0.06 + 0.03 * swing(0.5), dy: -0.2 * ab, aL: -0.5, aR: 0.5 + 0.15 * swing(0.5) })),
  relieved: mood({ eyes: "closed", mouth: "smile", emote: "sweat", take: 0.4 },
    ({ t, ab }) => ({ sq: 0.05 + 0.05 * wob(t, 0.35), dy: -0.15 * ab, ...armsAt(-0.7 + 0.1 * wob(t, 0.35)) })),
  sad: mood({ eyes: "sad", mouth: "frown", tint: "blue", tintK: 0.35, gloom: 0.35, emote: "cloud", take: 0.3 },
    ({ swing }) => ({ sq: 0.08 + 0.02 * swing(0.25), rot: 0.03 * swing(0.25), lookY: 0.5, ...armsAt(-0.75) })),
  cry: mood({ eyes: "cry", mouth: "wail", tint: "blue", tintK: 0.2, take: 0.8 }, ({ t, f, s1 }) => {
    // One sob a beat: the sine is 0 at both ends of the beat, so nothing jumps when f wraps. The
    // decay moves the peak forward to about a third of the beat, where sob is near 0.45 and the
    // body lifts by about 0.31.
    const sob = Math.sin(Math.PI * f) * Math.exp(-2 * f);
    return { sq: 0.14 * sob - 0.02, dy: -0.7 * sob, rot: 0.03 * s1, ...armsAt(0.9, 0.15 * wob(t, 6)) };
  }),
  angry: mood({ eyes: "angry", mouth: "teeth", tint: "flush", tintK: 0.45, emote: "anger", take: 0.8 },
    ({ t, hit }) => ({ dx: 0.1 * wob(t, 18), sq: 0.12 * hit, ...armsAt(-0.3 + 0.1 * hit) })),
  furious: mood({ eyes: "red", tint: "flush", tintK: 0.85, lid: 0.28, emote: "steam", take: 1.2 }, ({ t, hit, f }) => ({
    dx: 0.22 * wob(t, 20), rot: 0.025 * wob(t, 13), sq: 0.2 * hit, dy: -0.8 * Math.sin(Math.PI * f) * (1 - f),
    ...armsAt(1, 0.2 * wob(t, 9)),
  })),
  scared: mood({ eyes: "scared", mouth: "wobble", tint: "pale", tintK: 0.6, emote: "sweat", take: 1.1 }, ({ t }) => ({
    dx: 0.1 * wob(t, 22), sq: -0.06, aL: 1 + 0.08 * wob(t, 17), aR: 1 + 0.08 * wob(t, 19),
    lookX: 0.6 * Math.sign(Math.sin(2.3 * t)),
  })),
  surprised: mood({ eyes: "wide", mouth: "O", emote: "!", fade: true, take: 1.3 },
    ({ ab, s2 }) => ({ sq: -0.12, dy: -0.3 - 0.15 * ab, ...armsAt(1.1, 0.05 * s2) })),
  confused: mood({ eyes: ["narrow", "wide"], mouth: "wobble", emote: "?", take: 0.6 },
    ({ t, ab, swing }) => ({ rot: 0.1 * swing(0.25), aL: 0.1, aR: 1.5 + 0.15 * wob(t, 3), dy: -0.15 * ab })),
  thinking: mood({ eyes: "look", mouth: "flat", emote: "dots", take: 0.4 },
    ({ ab }) => ({ lookX: 0.5, lookY: -0.8, rot: 0.05, aR: 0.9, aL: -0.3 + 0.25 * ab, dy: -0.1 * ab })),
  idea: mood({ eyes: "shine", mouth: "grin", emote: "bulb", take: 1.1 },
    ({ ab, hit, s1, s2 }) => ({ dy: -ab, sq: -0.05 + 0.1 * hit, aR: 1.55 + 0.1 * s2, aL: 0.2 + 0.2 * s1 })),
  determined: mood({ eyes: "determined", mouth: "flat", take: 0.7 }, ({ ab, hit, f }) => ({
    rot: 0.06, sq: -0.04 + 0.06 * hit, dy: -0.3 * ab, aL: 0.1 + 0.7 * ab, aR: 0.1 + 0.7 * Math.abs(Math.cos(Math.PI * f)),
  })),
  sleepy: mood({ eyes: "sleepy", mouth: "o", emote: "zzz", take: 0.2 },
    ({ t }) => ({ sq: 0.05 + 0.05 * wob(t, 0.3), rot: 0.06 * Math.sin(0.8 * t), ...armsAt(-0.6) })),
  bored: mood({ eyes: "narrow", mouth: "flat", take: 0.2 }, ({ t, bp }) => {
    // Runs from 0 to 1 over four beats, so there is one sigh in that span.
    const inBar = frac(bp / 4);
    // Rises over the first 0.3 of the span, which is 1.2 beats, and falls over the remaining 0.7.
    // This needs `ease` to hold its end values outside 0 to 1. With sigh at 1, sq is 0.08 - 0.14 =
    // -0.06, a stretch, and it then sinks back to 0.08.
    const sigh = ease(inBar / 0.3) - ease((inBar - 0.3) / 0.7);
    return { lookX: -0.3, lookY: 0.4, sq: 0.08 - 0.14 * sigh, rot: -0.04, ...armsAt(-0.85, 0.05 * Math.sin(2 * t)) };
  }),
  nervous: mood({ eyes: "look", mouth: "wobble", tint: "pale", tintK: 0.2, emote: "sweat", take: 0.5 }, ({ t, s1, side }) => ({
    lookX: 0.8 * side, dx: 0.3 * s1, sq: 0.04, aL: -0.1 + 0.2 * wob(t, 5), aR: -0.1 + 0.2 * wob(t, 5, 1 / TAU),
  })),
  suspicious: mood({ eyes: "narrow", mouth: "flat", take: 0.4 },
    ({ t }) => ({ lookX: wob(t, 0.25), rot: -0.08 * wob(t, 0.25), dx: 0.4 * wob(t, 0.25), sq: 0.04, ...armsAt(-0.4) })),
  disgusted: mood({ eyes: "squeeze", mouth: "wobble", tint: "green", tintK: 0.5, take: 0.8 }, ({ bp }) => {
    // The phase is turned back into an age that restarts every second beat, so the shudder decays
    // at a rate set by time and not by the tempo.
    const age = 2 * BEAT * frac(bp / 2);
    // Starts from 0 because of the sine and is down to about a twentieth of its strength at age
    // 0.5. Only the shudder dies away; the lean in rot and dx stays.
    const shudder = Math.exp(-6 * age) * Math.sin(45 * age);
    return { rot: -0.1, dx: -0.3 + 0.15 * shudder, sq: 0.05, ...armsAt(0.7, 0.2 * shudder) };
  }),
  dizzy: mood({ eyes: "swirl", mouth: "wobble", emote: "stars", take: 0.7 }, ({ t }) => ({
    rot: 0.12 * wob(t, 0.8), dx: 0.7 * wob(t, 0.8), dy: -0.3 * Math.abs(wob(t, 0.8, 0.25)),
    ...armsAt(0.3, 0.6 * wob(t, 0.8 * 1.3)),
  })),
  cool: mood({ eyes: "shades", mouth: "smirk", emote: "music", take: 0.4 },
    ({ hit, s1 }) => ({ rot: 0.04 * hit, dy: -0.35 * hit, sq: 0.06 * hit, aL: -0.4, aR: 0.7 + 0.1 * s1 })),
  starstruck: mood({ eyes: "spark", mouth: "open", tint: "gold", tintK: 0.3, take: 1 },
    ({ t, s2, swing }) => ({ dy: -1.6 * Math.abs(s2), sq: 0.1 * pulse2(t), ...armsAt(1.1 + 0.35 * swing(4)) })),
  ko: mood({ eyes: "x", mouth: "wobble", tint: "pale", tintK: 0.3, emote: "stars", take: 1 },
    ({ t }) => ({ sq: 0.28 + 0.02 * Math.sin(3 * t), rot: 0.12, aL: -1, aR: -0.9 })),
  playful: mood({ eyes: "wink", mouth: "tongue", take: 0.6 }, ({ ab, hit, f, side }) => {
    // `side` changes sign on each beat, so starting at -side picks up exactly where the previous
    // beat ended. The crossing takes the first third of the beat, then the pose is held: with k at
    // 1, aL is 1.2 and aR is 0.1.
    const k = lerp(-side, side, easeOut(3 * f));
    return { dx: 0.8 * k, dy: -1.4 * ab, rot: 0.1 * k, sq: 0.1 * hit, ...armsAt(0.65, 0.55 * k) };
  }),
  mischief: mood({ eyes: "narrow", mouth: "grin", gloom: 0.3, take: 0.5 },
    ({ t }) => ({ lookX: 0.3, sq: 0.07, rot: 0.04, dy: -0.1 * Math.abs(wob(t, 4)), ...armsAt(-0.05, 0.15 * wob(t, 4)) })),
  hopeful: mood({ eyes: "shine", mouth: "cat", blush: 0.35, take: 0.5 },
    ({ ab, s1, swing }) => ({ sq: -0.06 - 0.02 * ab, dy: -0.25 * ab, lookY: -0.4, rot: 0.03 * swing(0.5), ...armsAt(0.5, 0.05 * s1) })),
};
