/*
 * Builds an MP4 by writing its material to a temporary folder and joining it in one ffmpeg filter
 * graph. The background is a given video, else the references, else a drawn scene, and it ends
 * under the label back, over which the caption and the thumbnails are laid as trimmed plates.
 * Files are registered through a shared callback whose result is their place on the ffmpeg command
 * line, so the order of additions matters. The folder is removed even when a step fails.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Sharp } from "sharp";
import { ffmpeg } from "../ffmpeg";
import { soundtrack } from "../sound/soundtrack";
import type { Line } from "../sound/transcript";
import { toWav } from "../sound/wav";
import { caption } from "./caption";
import { paletteFor } from "./palettes";
import { loadSharp, svg, thumbnailsOf } from "./picture";
import { createRandom } from "./random";
import { BLEED, type Frame, paint } from "./scenes";

export interface ClipRequest extends Frame {
  prompt: string;
  seed: string;
  details: string;
  seconds: number;
  frameRate: number;
  references: Uint8Array[];
  /** What is said. */
  line: Line | null;
  /** Plays behind everything else, with its own sound. */
  video?: Uint8Array;
  /** The first two references are the first and the last frame. */
  frames?: boolean;
}

const SOUND_RATE = 32_000;

/** A short film of the asked length and size: a drawn scene in motion, or the references themselves. */
export async function drawClip(request: ClipRequest, target: string): Promise<void> {
  const { width, height, seconds, frameRate, references, video } = request;
  const dir = mkdtempSync(join(tmpdir(), "practice-clip-"));
  const inputs: string[] = [];
  // Returns the ffmpeg input number. Each call appends two entries, so after the first one 2 / 2 -
  // 1 gives 0; anything but such pairs in the list would shift the later numbers.
  const add = (name: string, bytes: Uint8Array) => {
    const file = join(dir, name);
    writeFileSync(file, bytes);
    inputs.push("-i", file);
    return inputs.length / 2 - 1;
  };
  // A still is decoded and converted once, then repeated.
  const still = (input: number, format = "yuva420p") =>
    `[${input}]format=${format},loop=-1:1,setpts=N/${frameRate}/TB,fps=${frameRate}`;
  const size = `scale=${width}:${height}:force_original_aspect_ratio=increase,crop=${width}:${height}`;

  try {
    const filters: string[] = [];
    if (video) {
      // The video has to be added first, because the sound mapping reads it as input 0 and its
      // path as inputs[1]. tpad repeats its last frame without end, so a short video still fills
      // the asked length.
      filters.push(`[${add("video", video)}]fps=${frameRate},${size},tpad=stop=-1:stop_mode=clone[back]`);
    } else if (references.length > 0) {
      filters.push(...(await glide(request, add, still)));
    } else {
      filters.push(...(await travel(request, add, still)));
    }
    // The caption plate is never null, so the film label mapped at the end exists. With thumbnails
    // too, back and plate0 make film0, then film0 and plate1 make film1.
    const plates = [await captionOf(request), await thumbnailStrip(request)].filter(
      (plate) => plate !== null,
    );
    for (const [index, plate] of plates.entries()) {
      filters.push(`${still(add(`plate${index}.png`, plate.bytes))}[plate${index}]`);
      const below = index === 0 ? "back" : `film${index - 1}`;
      filters.push(`[${below}][plate${index}]overlay=${plate.left}:${plate.top}[film${index}]`);
    }
    const film = `[film${plates.length - 1}]`;
    const sound = add(
      "sound.wav",
      toWav(soundtrack(request.line, seconds, request.seed, SOUND_RATE), SOUND_RATE),
    );
    const own = video && (await hasSound(inputs[1]));
    // The looped stills, the padded video and the apad sound have no end of their own, so -t is
    // what stops the encoding.
    await ffmpeg([
      ...inputs,
      ...["-filter_complex", filters.join(";"), "-map", film, "-map", own ? "0:a" : String(sound)],
      ...["-t", String(seconds), "-r", String(frameRate)],
      ...["-c:v", "libx264", "-preset", "ultrafast", "-crf", "24", "-pix_fmt", "yuv420p"],
      ...["-c:a", "aac", "-b:a", "128k", "-af", "apad", "-movflags", "+faststart", "-f", "mp4", target],
    ]);
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
}

type Add = (name: string, bytes: Uint8Array) => number;
type Still = (input: number, format?: string) => string;

/** The near half of the scene passes faster than the far half, as from a train. */
async function travel(request: ClipRequest, add: Add, still: Still): Promise<string[]> {
  const { width, height, prompt, seed, seconds } = request;
  const random = createRandom(`${prompt}|${seed}`);
  const wide = { width: Math.round(width * 1.15), height };
  const scene = paint(prompt, random, paletteFor(prompt, random), wide);
  // Rounding up gives the odd layer to the far half: 5 layers split into 3 and 2. A single layer
  // leaves the near half empty, and the background is then returned alone.
  const split = Math.ceil(scene.layers.length / 2);
  const edge = Math.round(wide.width * BLEED);
  const whole = { width: wide.width + edge * 2, height };
  const sharp = await loadSharp();
  const far = sharp(svg(wide, scene.sky + scene.layers.slice(0, split).join("")));
  const near = scene.layers.slice(split).join("");
  // For a width of 1000 the far picture is 1150 wide and the near one 1150 + 2 * 230 = 1610, so
  // they travel 150 and 610 pixels in the same time and both stop at their right edge.
  const [slow, fast] = [wide.width - width, whole.width - width];
  const drift = `crop=${width}:${height}:x='${slow}*t/${seconds}':y=0`;
  const back = `${still(add("far.png", await far.png({ compressionLevel: 1 }).toBuffer()), "yuv420p")},${drift}`;
  if (!near) return [`${back}[back]`];
  const front = await cut(sharp(svg(whole, `<g transform="translate(${edge} 0)">${near}</g>`)));
  return [
    `${back}[far]`,
    `${still(add("near.png", front.bytes))}[near]`,
    `[far][near]overlay=x='${front.left}-${fast}*t/${seconds}':y=${front.top}:eval=frame[back]`,
  ];
}

/** Only the drawn part of a layer: every transparent pixel would cost time in every frame. */
async function cut(layer: Sharp) {
  const sharp = await loadSharp();
  const { data, info } = await sharp(await layer.png({ compressionLevel: 1 }).toBuffer())
    .trim({ background: "#00000000", threshold: 1 })
    .png({ compressionLevel: 1 })
    .toBuffer({ resolveWithObject: true });
  // sharp reports a trimmed margin as a negative offset; negated, it is where the cut piece
  // belongs on the full picture, so -12 becomes left 12.
  return { bytes: data, left: -(info.trimOffsetLeft ?? 0), top: -(info.trimOffsetTop ?? 0) };
}

/** The first reference drifts slowly; between a first and a last frame one fades into the other. */
async function glide(request: ClipRequest, add: Add, still: Still): Promise<string[]> {
  const { width, height, seconds, references, frames } = request;
  const sharp = await loadSharp();
  const pictures = references.slice(0, frames ? 2 : 1);
  const margin = frames ? 1 : 1.12;
  const [wide, high] = [Math.round(width * margin), Math.round(height * margin)];
  const labels = await Promise.all(
    pictures.map(async (bytes, index) => {
      const picture = await sharp(bytes)
        .rotate()
        .resize(wide, high, { fit: "cover" })
        .flatten()
        .png({ compressionLevel: 1 })
        .toBuffer();
      const drift = `crop=${width}:${height}:x='(iw-ow)*t/${seconds}':y='(ih-oh)*(1-t/${seconds})'`;
      return `${still(add(`reference${index}.png`, picture), "yuv420p")},${drift}[picture${index}]`;
    }),
  );
  if (labels.length === 1) return [labels[0].replace("[picture0]", "[back]")];
  // A clip of 5 seconds fades for 3.8, starting at 0.5, and holds the last frame for the final
  // 0.7. The lower bound keeps very short clips from a zero or negative fade.
  const fade = Math.max(0.5, seconds - 1.2);
  return [...labels, `[picture0][picture1]xfade=duration=${fade}:offset=0.5[back]`];
}

async function captionOf(request: ClipRequest) {
  const sharp = await loadSharp();
  return cut(sharp(svg(request, caption(request.prompt, request.details, request))));
}

async function thumbnailStrip(request: ClipRequest) {
  if (request.references.length === 0) return null;
  const sharp = await loadSharp();
  return cut(sharp(svg(request, "")).composite(await thumbnailsOf(request.references, request)));
}

/**
 * Decodes a tenth of a second of the first audio stream. Without such a stream the mapping fails,
 * and any failure counts as no sound, so the clip falls back to the made soundtrack.
 */
async function hasSound(file: string): Promise<boolean> {
  const heard = await ffmpeg(["-i", file, "-map", "0:a:0", "-t", "0.1", "-f", "s16le", "-"]).catch(
    () => null,
  );
  return heard !== null;
}
