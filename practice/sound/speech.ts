import { createRandom, hash } from "../drawing/random";

/** One syllable or word with its time in seconds. */
export interface Mark {
  word: string;
  /** Where the word stands in its text. */
  at: number;
  start: number;
  end: number;
}

/** [first, second and third formant in Hz] of a, o, e, i, u. */
const VOWELS = [
  [800, 1250, 2600],
  [520, 900, 2500],
  [480, 1600, 2450],
  [300, 2250, 3000],
  [330, 750, 2350],
];
/** The four tones of Mandarin as a pitch at the start, the middle and the end. */
const TONES = [
  [1.16, 1.16, 1.15],
  [0.92, 1.02, 1.2],
  [0.94, 0.8, 0.98],
  [1.24, 1.05, 0.84],
];
const PAUSES: Record<string, number> = { "，": 0.24, ",": 0.24, "、": 0.16, "；": 0.3, "：": 0.26, "…": 0.3 };
const WAVE = 512;

/** How long each syllable takes: the rhythm of a text is its own, which is also how it is recognised again. */
export function schedule(text: string, speed = 1): { marks: Mark[]; seconds: number } {
  const marks: Mark[] = [];
  let time = 0.12;
  let place = 0;
  const pieces = text.match(/[A-Za-z']+|\d|[\u4e00-\u9fff]|[。！？!?.\n，,、；：…]|./gsu) ?? [];
  pieces.forEach((word, index) => {
    const at = place;
    place += word.length;
    const syllables = /^[A-Za-z']+$/.test(word)
      ? Math.max(1, word.match(/[aeiouy]+/gi)?.length ?? 1)
      : /^[\d\u4e00-\u9fff]$/.test(word)
        ? 1
        : 0;
    if (syllables === 0) {
      time += (/[。！？!?.\n]/.test(word) ? 0.42 : (PAUSES[word] ?? 0.02)) / speed;
      return;
    }
    const length = (syllables * (0.15 + ((hash(`${word}${index}`) % 100) / 100) * 0.13)) / speed;
    marks.push({ word, at, start: time, end: time + length });
    time += length;
  });
  return { marks, seconds: time + 0.15 };
}

/** A friendly murmur: vowels and tones without words, in a voice of its own for every `voice`. */
export function murmur(marks: Mark[], seconds: number, voice: string, rate: number): Float32Array {
  const samples = new Float32Array(Math.ceil(seconds * rate));
  const random = createRandom(`voice|${voice}`);
  const pitch = random.pick([118, 132, 188, 205, 222]) * random.between(0.94, 1.06);
  const colour = random.between(0.92, 1.1);
  const waves = VOWELS.map((formants) => periodOf(formants, pitch, colour));
  for (const { word, start, end } of marks) {
    const seed = hash(word);
    const [from, middle, to] = TONES[seed % 4];
    const wave = waves[(seed >>> 4) % waves.length];
    const next = waves[(seed >>> 7) % waves.length];
    const [first, last] = [Math.floor(start * rate), Math.min(samples.length, Math.floor(end * rate))];
    const attack = rate * 0.022;
    const release = (last - first) * 0.45;
    let phase = 0;
    for (let at = first; at < last; at += 1) {
      const part = (at - first) / (last - first);
      const bend = part < 0.5 ? from + (middle - from) * part * 2 : middle + (to - middle) * (part - 0.5) * 2;
      phase += (pitch * bend * WAVE) / rate;
      const point = Math.floor(phase) % WAVE;
      const loud = Math.min(1, (at - first) / attack, (last - at) / release);
      samples[at] += 0.3 * loud * (wave[point] * (1 - part) + next[point] * part);
    }
  }
  return samples;
}

/** One period of a vowel: its overtones are loud near the formants. */
function periodOf(formants: number[], pitch: number, colour: number): Float32Array {
  const wave = new Float32Array(WAVE);
  for (let tone = 1; tone * pitch < 3600; tone += 1) {
    const frequency = tone * pitch;
    const loud = formants.reduce((sum, formant, index) => {
      const distance = (frequency - formant * colour) / (90 + index * 60);
      return sum + 1 / (1 + distance * distance) / (index + 1);
    }, 0.5 / tone);
    for (let at = 0; at < WAVE; at += 1) wave[at] += loud * Math.sin((2 * Math.PI * tone * at) / WAVE);
  }
  const peak = Math.max(...wave.map(Math.abs));
  return wave.map((value) => value / peak);
}
