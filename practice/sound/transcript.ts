/*
 * Recognises speech by rhythm rather than by words: it decodes the audio, reduces it to a loudness
 * curve and compares that with the timing `schedule` gives for each known line. Only a text in
 * `lines` can therefore be found, and only with the speed it was spoken at. Matches are then cut
 * into sentences with times in the recording.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ffmpeg } from "../ffmpeg";
import { curveOf, find } from "./recognise";
import { type Mark, schedule } from "./speech";

/** A text that was spoken here once. */
export interface Line {
  text: string;
  speed: number;
}

export interface Transcript {
  seconds: number;
  segments: { text: string; start: number; end: number; marks: Mark[] }[];
}

const RATE = 8000;
/**
 * Seconds of audio that ffmpeg reads; the rest of a longer recording is ignored.
 */
const LONGEST = 600;

/** Which of the known lines a recording holds, in any encoding, whole or in part, one after another. */
export async function transcribe(audio: Uint8Array, lines: Line[]): Promise<Transcript> {
  const samples = await decode(audio);
  const { curve, start } = curveOf(samples, RATE);
  const heard = lines
    .flatMap((line) => {
      const spoken = schedule(line.text, line.speed).marks;
      const found = find(curve, spoken);
      if (!found) return [];
      // Moves the schedule onto the recording's clock. If the curve starts at 1 s, the offset is 0
      // and the first mark stands at 0.12 s, the shift is 0.88 s and that mark lands on 1 s.
      const shift = start + found.offset - spoken[0].start;
      const marks = spoken
        .map((mark) => ({ ...mark, start: mark.start + shift, end: mark.end + shift }))
        .filter((mark) => mark.end > 0 && mark.start < samples.length / RATE);
      return marks.length > 0 ? [{ line, marks, score: found.score }] : [];
    })
    .sort((one, other) => other.score - one.score);

  const segments: Transcript["segments"] = [];
  // The best score comes first and claims its time; a later match that overlaps it is dropped.
  for (const { line, marks } of heard) {
    const [from, to] = [Math.max(0, marks[0].start), marks.at(-1)!.end];
    if (segments.some((other) => from < other.end && to > other.start)) continue;
    segments.push(...sentencesOf(line.text, marks));
  }
  return {
    seconds: samples.length / RATE,
    segments: segments.sort((one, other) => one.start - other.start),
  };
}

function sentencesOf(text: string, marks: Mark[]): Transcript["segments"] {
  const groups: Mark[][] = [];
  marks.forEach((mark, index) => {
    const before = marks[index - 1];
    // A new sentence starts when the text between two neighbouring marks holds an end mark or a
    // line break.
    if (!before || /[。！？!?\n]/.test(text.slice(before.at, mark.at))) groups.push([]);
    groups.at(-1)!.push(mark);
  });
  return groups.map((group) => {
    const [first, last] = [group[0], group.at(-1)!];
    // Takes closing punctuation and quotes along; the pattern also matches nothing, so there is
    // always a result.
    const [closing] = text.slice(last.at + last.word.length).match(/^[^\p{L}\p{N}]*/u)!;
    return {
      text: text.slice(first.at, last.at + last.word.length + closing.length).trim(),
      start: Math.max(0, first.start),
      end: last.end,
      marks: group,
    };
  });
}

/** Music lives mostly below the overtones that carry the murmur's rhythm. */
async function decode(audio: Uint8Array): Promise<Int16Array> {
  const dir = mkdtempSync(join(tmpdir(), "practice-audio-"));
  try {
    const file = join(dir, "audio");
    writeFileSync(file, audio);
    const filter = ["-af", "highpass=f=1500,highpass=f=1500"];
    const format = ["-ar", String(RATE), "-ac", "1", "-f", "s16le", "-"];
    const pcm = await ffmpeg(["-t", String(LONGEST), "-i", file, "-vn", ...filter, ...format]);
    // Sixteen-bit samples need an even number of bytes, so 7 would be cut to 6; the copy also
    // starts at offset 0, as Int16Array needs an aligned start.
    return new Int16Array(pcm.buffer.slice(pcm.byteOffset, pcm.byteOffset + (pcm.length & ~1)));
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
}
