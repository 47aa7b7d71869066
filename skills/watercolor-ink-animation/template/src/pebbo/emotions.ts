/*
 * Turns a list of timed emotion keys into the options for one moment. `emotions` finds the current
 * key, asks `feel` for it and for the key before, cross-fades the two while the change is fresh,
 * then adds squash, shut eyes and the emote's strength on top. Everything follows from t and the
 * keys, with no memory of earlier calls.
 */
import { backOut, ease, lerp, mixCol, seg, take } from "../core";
import { EMO } from "./emotion-table";
import { type PebboOptions, tintCols } from "./options";

export type EmotionKey = [start: number, name: string, over?: PebboOptions];

const emotionNamed = (name: string) => EMO[name] ?? EMO.neutral;

/** The options of one emotion as it moves at time t, under `over`. */
export function feel(name: string, t: number, over: PebboOptions = {}): PebboOptions {
  const entry = emotionNamed(name);
  const { eyes, mouth = null, tint = null, emote = null, tintK = 1, blush = 0, gloom = 0, lid = 0 } = entry;
  return { eyes, mouth, tint, emote, tintK, blush, gloom, lid, ...entry.body(t), ...over };
}

/** The pose settles with an overshoot, the colours blend without one. */
function crossFade(before: PebboOptions, now: PebboOptions, age: number): PebboOptions {
  const [settled, blended] = [backOut(age / 0.4), ease(age / 0.3)];
  // The tint is already mixed into the three colours set below, so it is cleared here; otherwise
  // `tintCols` would apply it a second time.
  const faded: PebboOptions = { ...now, tint: null };
  for (const name of ["dy", "sq", "aL", "aR", "rot", "dx", "lookX", "lookY"] as const) {
    const rest = name === "aL" || name === "aR" ? 0.2 : 0;
    faded[name] = lerp(before[name] ?? rest, now[name] ?? rest, settled);
  }
  const [from, to] = [tintCols(before), tintCols(now)];
  for (const name of ["col", "dk", "lt"] as const) faded[name] = mixCol(from[name], to[name], blended);
  for (const name of ["blush", "gloom", "lid"] as const) {
    faded[name] = lerp(Number(before[name] ?? 0), Number(now[name] ?? 0), blended);
  }
  return faded;
}

/** Plays [start, emotion, over] keys. Each change is acted: a squash, the new face behind shut eyes, a start. */
export function emotions(t: number, keys: EmotionKey[], o: { take?: number | null } = {}): PebboOptions {
  // Keys must be in order of start and there must be at least one. Before the first start the
  // first key is used, with a negative age.
  let i = 0;
  while (i + 1 < keys.length && keys[i + 1][0] <= t) i++;
  const [start, name, over] = keys[i];
  const [previous, next] = [keys[i - 1], keys[i + 1]];
  const age = t - start;
  const before = previous && feel(previous[1], t, previous[2]);
  let now = feel(name, t, over);
  if (before && age < 0.5) now = crossFade(before, now, age);

  for (const key of [previous && keys[i], next]) {
    if (!key) continue;
    const { sq, dy } = take(t, key[0], (emotionNamed(key[1]).take ?? 0.6) * (o.take ?? 1));
    now.sq = (now.sq ?? 0) + sq;
    now.dy = (now.dy ?? 0) + dy;
  }
  // The eyes close over the last 0.1 before the next key and open over 0.14 after a change: 0.05
  // ahead gives 0.5, the change itself 1.
  now.squint = Math.max(now.squint ?? 0, next ? 1 - (next[0] - t) / 0.1 : 0, before ? 1 - age / 0.14 : 0);

  const fades = emotionNamed(name).fade && !over?.emote;
  const carriesOn = now.emote && before?.emote === now.emote;
  now.emoteK = carriesOn ? 1 : seg(age, 0.06, 0.32) * (fades ? 1 - seg(age, 1.4, 1.8) : 1);
  now.emoteAge = age;
  return now;
}
