import type { TrackLine } from "../../../common/records/stitch";
import { hundredths, sum } from "../../../common/values";
import { type Ffmpeg, from, type Work } from "../../media/ffmpeg";
import type { Bench, Source } from "../bench";
import type { Stretch } from "./timeline";

/* One reading of several lines, taken apart at its pauses: each line is heard where its shot is seen. */

const RATE = 8000;
/** Of the curve, in seconds. */
const STEP = 0.02;
const SHORTEST_PAUSE = 0.08;
/** What is left around the words of a line. */
const [LEAD, TAIL] = [0.08, 0.25];

interface Pause {
  start: number;
  end: number;
}

/** How loud each step of a sound is. */
async function curveOf(ffmpeg: Ffmpeg, { file }: Source, signal?: AbortSignal): Promise<number[]> {
  const chunks: Uint8Array[] = [];
  const plain = ["-map", "0:a:0", "-af", "aresample=async=1:first_pts=0", "-ac", "1", "-ar", String(RATE)];
  await ffmpeg.convert([...from(file), ...plain, "-f", "s16le", "pipe:1"], {
    signal,
    onBytes: (bytes) => void chunks.push(bytes),
  });
  const bytes = Buffer.concat(chunks);
  const size = RATE * STEP;
  return Array.from({ length: Math.floor(bytes.length / 2 / size) }, (_, step) => {
    const samples = Array.from({ length: size }, (_, at) => bytes.readInt16LE(2 * (step * size + at)));
    return Math.sqrt(sum(samples.map((sample) => sample ** 2)) / size);
  });
}

function quietBelow(curve: number[], limit: number): Pause[] {
  const pauses: Pause[] = [];
  let start = 0;
  for (const [step, loudness] of [...curve, Number.POSITIVE_INFINITY].entries()) {
    if (loudness < limit) continue;
    if ((step - start) * STEP >= SHORTEST_PAUSE) pauses.push({ start: start * STEP, end: step * STEP });
    start = step + 1;
  }
  return pauses;
}

/** The words of a sound, from the first to the last, with at least so many pauses; nothing when it has fewer. */
function pausesIn(curve: number[], count: number) {
  const ranked = curve.toSorted((a, b) => a - b);
  const at = (share: number) => ranked[Math.floor((ranked.length - 1) * share)] ?? 0;
  const speech = at(0.9);
  const noise = Math.max(at(0.05), speech / 300);
  for (let limit = Math.sqrt(speech * noise); limit < speech; limit *= 1.3) {
    const [start, end] = [
      curve.findIndex((one) => one >= limit),
      curve.findLastIndex((one) => one >= limit) + 1,
    ];
    const words = { start: start * STEP, end: end * STEP };
    const pauses = quietBelow(curve, limit).filter((one) => one.start > words.start && one.end < words.end);
    if (pauses.length >= count) return { words, pauses };
  }
  return undefined;
}

/** The pauses between parts of a text: each takes about its share of the time, and between two the reader breathes. */
function pausesBetween(lengths: number[], { start, end }: Pause, pauses: Pause[]): Pause[] {
  const long = pauses.map((one) => one.end - one.start).sort((a, b) => b - a);
  // Only speech grows with the text.
  const perSign = (end - start - sum(long.slice(0, lengths.length - 1))) / sum(lengths);
  // For each pause the best way there, from one part to the next.
  let costs = [0];
  let first = 0;
  let ends = [{ start, end: start }];
  const steps: number[][] = [];
  const strange = (from: Pause, to: Pause, part: number) => {
    const expected = lengths[part] * perSign;
    return ((to.start - from.end - expected) / (expected + 0.5)) ** 2;
  };
  /** `last` is the latest pause before. */
  function bestWay(to: Pause, part: number, last: number) {
    // Nobody takes that long over it; of a long reading, most pauses need not be tried.
    const longest = 4 * (lengths[part] * perSign + 1);
    let [cost, from] = [Number.POSITIVE_INFINITY, -1];
    for (let at = last; at >= first; at--) {
      if (from >= 0 && to.start - ends[at].end > longest) break;
      const whole = costs[at] + strange(ends[at], to, part);
      if (whole < cost) [cost, from] = [whole, at];
    }
    return { cost, from };
  }
  for (const part of lengths.slice(0, -1).keys()) {
    const ways = pauses.map((pause, at) => bestWay(pause, part, part === 0 ? 0 : at - 1));
    steps.push(ways.map(({ from }) => from));
    costs = ways.map(({ cost }, at) => cost - (pauses[at].end - pauses[at].start));
    ends = pauses;
    first = Math.max(0, costs.findIndex(Number.isFinite));
  }
  const taken: Pause[] = [];
  let { from } = bestWay({ start: end, end }, lengths.length - 1, ends.length - 1);
  for (const step of steps.reverse()) {
    if (from < 0) break;
    taken.unshift(pauses[from]);
    from = step[from];
  }
  return taken;
}

/** A line holds several sentences, and paragraphs, behind which a reader pauses longer than behind the line. */
const sentencesOf = (text: string) =>
  text
    .split(/(?<=[。！？!?…；;][”」』"']?)(?![。！？!?…；;”」』"'])|(?<=\.)(?=\s)|\n+/)
    .filter((one) => /[\p{L}\p{N}]/u.test(one));

/** The silences between the lines of a reading. */
function pausesOfLines(texts: string[], words: Pause, pauses: Pause[]): Pause[] {
  // Signs stand for pauses, which take about as long as a syllable.
  const lengthOf = (text: string) => text.replace(/\s/g, "").length || 1;
  const sentences = texts.map((text) => sentencesOf(text).map(lengthOf));
  const all = sentences.flat();
  if (pauses.length < all.length - 1 || sentences.some(({ length }) => length === 0))
    return pausesBetween(texts.map(lengthOf), words, pauses);
  const between = pausesBetween(all, words, pauses);
  return sentences
    .slice(0, -1)
    .map((_, line) => between[sum(sentences.slice(0, line + 1).map(({ length }) => length)) - 1]);
}

const middle = ({ start, end }: Pause) => (start + end) / 2;

/** The silence before each line, and after the last. Nothing when the reading cannot be taken apart. */
async function silencesAround(ffmpeg: Ffmpeg, source: Source, texts: string[], signal?: AbortSignal) {
  const found = pausesIn(await curveOf(ffmpeg, source, signal), texts.length - 1);
  if (!found) return undefined;
  const { words, pauses } = found;
  return [
    { start: 0, end: words.start },
    ...pausesOfLines(texts, words, pauses),
    { start: words.end, end: source.seconds },
  ];
}

/** When each line of a reading begins, in seconds; none when that cannot be heard. */
export const createLineTimes =
  ({ ffmpeg, open }: Pick<Bench, "ffmpeg" | "open">) =>
  async ({ url, lines }: { url: string; lines: string[] }, { signal }: Work = {}) => {
    const source = await open(url);
    const silences = source.hasSound ? await silencesAround(ffmpeg, source, lines, signal) : undefined;
    return { starts: silences?.slice(0, -1).map(({ end }) => hundredths(end)) ?? [] };
  };

/**
 * Nothing when the reading cannot be taken apart. A line that is longer than its shot moves the next one, and a line
 * begins early where those behind it would else be cut off by the film's end.
 */
export async function placeLines(
  ffmpeg: Ffmpeg,
  source: Source,
  lines: TrackLine[],
  seconds: number,
  signal?: AbortSignal,
): Promise<Stretch[] | undefined> {
  const edges = await silencesAround(
    ffmpeg,
    source,
    lines.map(({ text }) => text),
    signal,
  );
  if (!edges) return undefined;
  const read = lines.flatMap(({ at }, line) => {
    const [before, after] = edges.slice(line, line + 2);
    const start = Math.max(middle(before), before.end - LEAD);
    return at === undefined ? [] : { at, start, end: Math.min(middle(after), after.start + TAIL) };
  });
  const heard = read.toSorted((one, other) => one.at - other.at);
  const lengths = heard.map(({ start, end }) => end - start);
  let free = 0;
  return heard.map(({ at, ...stretch }, line) => {
    const latest = seconds - sum(lengths.slice(line));
    const wait = Math.max(0, Math.min(at, latest) - free);
    free += wait + lengths[line];
    return { ...stretch, wait };
  });
}
