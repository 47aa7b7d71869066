import { music } from "./music";
import { murmur, schedule } from "./speech";
import type { Line } from "./transcript";

const LEAD = 0.4;

/** Between quotation marks, or marked as dialogue, there perhaps after its speaker. */
const SPOKEN = /[“「『"]([^”」』"\n]{3,200})[”」』"]|<d>(?:\[[^\]]*\])?\s*([^<\n]{2,200})<\/d>/g;

/** What is said in a film: the spoken words of its prompt, fast enough to fit. */
export function lineIn(prompt: string, seconds: number): Line | null {
  const quotes = [...prompt.matchAll(SPOKEN)].map(([, quote, marked]) => quote ?? marked);
  const text = quotes
    .filter((quote) => /[\u4e00-\u9fff]{2}|\w+ \w+/.test(quote))
    .map((quote) => (/[。！？!?.]$/.test(quote) ? quote : `${quote}。`))
    .join("");
  if (!text) return null;
  const room = Math.max(1, seconds - LEAD * 2);
  return { text, speed: Math.min(2, Math.max(1, schedule(text).seconds / room)) };
}

/** Soft music; when somebody speaks, it steps back. */
export function soundtrack(line: Line | null, seconds: number, seed: string, rate: number): Float32Array {
  const track = music(seconds, seed, rate);
  if (!line) return track;
  const spoken = schedule(line.text, line.speed);
  const voice = murmur(spoken.marks, spoken.seconds, seed, rate);
  const lead = Math.round(LEAD * rate);
  return track.map((sample, at) => sample * 0.15 + (voice[at - lead] ?? 0));
}
