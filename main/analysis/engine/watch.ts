import { mkdir } from "node:fs/promises";
import { clamp } from "../../../common/values";
import { type Ffmpeg, type Film, from } from "../../media/ffmpeg";
import { FOR_JPEG } from "../../media/film-colours";
import type { SceneSample } from "../../video/split/scan";
import { type Flow, flowBetween, type Grey } from "./flow";

export type Step = Flow & { start: number; end: number };

export interface Watched {
  seconds: number;
  /** Of the grey pictures. */
  size: { width: number; height: number };
  frames: (SceneSample & { brightness: number })[];
  steps: Step[];
}

const GREY_SIDE = 192;
const STEPS_PER_SECOND = 10;
const MAX_RATE = 30;
const STILL_SIDE = 384;
export const STILLS_PER_SECOND = 4;

function sizeOf({ width, height }: Film, side: number) {
  const scaled = (length: number) =>
    Math.max(2, Math.round((length * side) / Math.max(width, height) / 2) * 2);
  return { width: scaled(width), height: scaled(height) };
}

/** Sees a film once: grey pictures are measured as they come, and a few in colour are kept in the folder. */
export async function watch(
  ffmpeg: Ffmpeg,
  film: Film & { file: string },
  options: { seconds: number; stills: string; onSecond(second: number): void },
): Promise<Watched> {
  const rate = Math.min(MAX_RATE, film.fps >= 1 ? film.fps : MAX_RATE);
  const stride = Math.max(1, Math.round(rate / STEPS_PER_SECOND));
  const [size, still] = [sizeOf(film, GREY_SIDE), sizeOf(film, STILL_SIDE)];
  const area = size.width * size.height;
  const frames: Watched["frames"] = [];
  const steps: Step[] = [];
  let before: Uint8Array | undefined;
  let marked: Grey | undefined;
  // In the first moment nothing tells yet how much the film moves.
  let lastChanges = [rate > STEPS_PER_SECOND ? Number.POSITIVE_INFINITY : 0];

  function see(pixels: Uint8Array) {
    const time = frames.length / rate;
    const earlier = before ?? pixels;
    let [light, change] = [0, 0];
    for (let at = 0; at < area; at += 1) {
      light += pixels[at];
      change += Math.abs(pixels[at] - earlier[at]);
    }
    change /= area;
    // A change counts as far as it is more than those before. The last alone would not do: in a film that repeats
    // pictures to fill its frame rate, every step of a pan follows a standstill.
    const score = clamp((change - Math.max(...lastChanges)) / 100, 0, 1);
    if (frames.length % stride === 0) {
      const grey = { ...size, pixels };
      if (marked) steps.push({ ...flowBetween(marked, grey), start: time - stride / rate, end: time });
      marked = grey;
    }
    if (frames.length % Math.round(rate * 10) === 0) options.onSecond(time);
    frames.push({ time, score, brightness: light / area });
    [before, lastChanges] = [pixels, [...lastChanges.slice(-2), change]];
  }

  let filling = new Uint8Array(area);
  let filled = 0;
  function onBytes(bytes: Uint8Array) {
    for (let at = 0; at < bytes.length; ) {
      const piece = bytes.subarray(at, at + area - filled);
      filling.set(piece, filled);
      at += piece.length;
      filled += piece.length;
      if (filled < area) continue;
      see(filling);
      [filling, filled] = [new Uint8Array(area), 0];
    }
  }

  const graph = [
    `[0:V:0]${film.colours.filter},fps=${rate}:start_time=0,split[one][other]`,
    `[one]scale=${size.width}:${size.height}:flags=area,format=gray[grey]`,
    `[other]fps=${STILLS_PER_SECOND}:round=up:eof_action=pass,scale=${still.width}:${still.height}:flags=bilinear:${FOR_JPEG},setsar=1[stills]`,
  ];
  await mkdir(options.stills, { recursive: true });
  await ffmpeg.convert(
    [
      ...["-t", String(options.seconds), ...from(film.file), "-filter_complex", graph.join(";")],
      ...["-map", "[grey]", "-f", "rawvideo", "pipe:1"],
      ...["-map", "[stills]", "-q:v", "4", "-pix_fmt", "yuvj420p", "-start_number", "0", "%d.jpg"],
    ],
    { seconds: options.seconds, cwd: options.stills, onBytes },
  );
  if (frames.length === 0) throw new Error("这个文件里没有画面");
  return { seconds: frames.length / rate, size, frames, steps };
}
