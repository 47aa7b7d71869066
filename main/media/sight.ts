import { readdir, readFile, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { Sharp } from "sharp";
import { runProgram } from "../base/run-program";
import { removeWork, temporaryFile, temporaryFolder } from "../base/work-files";
import { toDataUrl, upright } from "../gateway/image-compression";
import { noFfmpeg } from "./errors";
import { createFfmpeg, from } from "./ffmpeg";
import { FOR_JPEG, filterFor } from "./film-colours";
import { fontOption, pickFont } from "./font";
import type { Materials } from "./material";

export interface SightOptions {
  materials: Materials;
  /** Empty when there is no ffmpeg. */
  ffmpegPath: () => string;
  ffprobePath: () => string;
}

export interface MediaReference {
  /** How the prompt names it. */
  label: string;
  kind: string;
  src: string;
}

/** What a model that can see is shown of a reference. */
export interface VisionTarget {
  label: string;
  kind: "image" | "video";
  /** Pictures as data addresses; of a video its frames in order. */
  images: string[];
}

/** One picture of a film's moments in rows, each with its time. */
export interface ContactSheet {
  dataUrl: string;
  durationSec: number;
  /** Its moments end here; a long film goes on. */
  shownSec: number;
  width: number;
  height: number;
  hasAudio: boolean;
  frameCount: number;
  columns: number;
  rows: number;
}

const IMAGE_MAX_BYTES = 1600 * 1024;
const IMAGE_MAX_WIDTH = 1024;
/** Some models refuse a picture with a longer one, and the whole conversation with it. */
const LONGEST_SIDE = 8000;
const VIDEO_FRAME_COUNT = 6;
const VIDEO_LOOK_SECONDS = 30;
const SHEET_SECONDS = 45;
/** Longer films are shown in more moments. */
const SHORT_FILM_SECONDS = 12;
const FFMPEG_MS = 60_000;

const TYPES: Record<string, string> = {
  ".png": "image/png",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".bmp": "image/bmp",
};

/** Fails in the program's own words when it fails. */
async function run(program: string, args: string[], timeout = FFMPEG_MS) {
  const { code, stdout, stderr, timedOut } = await runProgram(program, args, { timeout, keep: 4000 });
  if (timedOut) throw new Error(`${basename(program)} 超时`);
  if (code !== 0) throw new Error(stderr.trim().slice(-300) || `${basename(program)} 退出码 ${code}`);
  return stdout;
}

const jpegOf = async (file: string) => toDataUrl(await readFile(file), "image/jpeg");

export type Sight = ReturnType<typeof createSight>;

/** Grey lets both dark and light drawings be seen; the others are for grey ones. */
const GROUNDS = [128, 255, 0];

/** The ground from which most of the drawing stands out. */
async function groundFor(picture: Sharp): Promise<number> {
  const small = picture.clone().resize(256, 256, { fit: "inside", withoutEnlargement: true });
  const pixels = await small.toColourspace("srgb").ensureAlpha().raw({ depth: "uchar" }).toBuffer();
  const lost = GROUNDS.map((ground) => {
    let sum = 0;
    for (let at = 0; at < pixels.length; at += 4) {
      const isNear = [0, 1, 2].every((channel) => Math.abs(pixels[at + channel]! - ground) < 50);
      if (isNear) sum += pixels[at + 3]!;
    }
    return sum;
  });
  return GROUNDS[lost.indexOf(Math.min(...lost))]!;
}

/**
 * As it is seen, as a JPEG, which knows no transparency. When nothing shines through and its top is up, one that may
 * keep its size goes as it is; of others it answers undefined.
 */
async function asSeen(file: string, mayKeepSize: boolean): Promise<string | undefined> {
  try {
    const { default: sharp } = await import("../../host/sharp");
    const picture = sharp(file);
    const { hasAlpha, orientation = 1, format, width, height } = await picture.metadata();
    const keepsSize = mayKeepSize && Math.max(width, height) <= LONGEST_SIDE;
    if (!hasAlpha && orientation === 1)
      return keepsSize && /^(jpeg|png|webp)$/.test(format)
        ? toDataUrl(await readFile(file), `image/${format}`)
        : undefined;
    const ground = await groundFor(picture);
    const size = { width: keepsSize ? LONGEST_SIDE : IMAGE_MAX_WIDTH, withoutEnlargement: true };
    const background = { r: ground, g: ground, b: ground };
    const seen = await picture.autoOrient().resize(size).flatten({ background }).jpeg().toBuffer();
    return toDataUrl(seen, "image/jpeg");
  } catch {
    return undefined;
  }
}

/** Pictures and films in the size and form in which they travel to a model that can see. */
export function createSight({ materials, ffmpegPath, ffprobePath }: SightOptions) {
  async function imageDataUrl(filePath: string, isGiven = false): Promise<string> {
    const extension = extname(filePath).toLowerCase();
    const small = await stat(filePath).then(
      ({ size }) => size <= IMAGE_MAX_BYTES,
      () => false,
    );
    if (small && /^\.jpe?g$/.test(extension)) {
      const bytes = await readFile(filePath);
      // A download of an unknown type bears this extension too.
      if (bytes[0] === 0xff && bytes[1] === 0xd8)
        return toDataUrl(await upright(bytes, "image/jpeg"), "image/jpeg");
    }
    const seen = await asSeen(filePath, isGiven && small);
    if (seen) return seen;
    const ffmpeg = ffmpegPath();
    if (!ffmpeg) {
      if (small && TYPES[extension]) return toDataUrl(await readFile(filePath), TYPES[extension]);
      throw noFfmpeg();
    }
    const output = temporaryFile("see", ".jpg");
    try {
      const scale = `scale=min(${IMAGE_MAX_WIDTH}\\,iw):-2`;
      await run(ffmpeg, ["-y", ...from(filePath), "-vf", scale, "-frames:v", "1", "-q:v", "4", output]);
      return await jpegOf(output);
    } finally {
      await removeWork(output);
    }
  }

  /** For the agent; empty when there is none. What comes as data is there to be read, as a screenshot is. */
  const imageFor = async (address: string): Promise<string> =>
    (await materials.withMaterial(address, (file) => imageDataUrl(file, /^data:/i.test(address)))) ?? "";

  const { inspect } = createFfmpeg({ ffmpegPath, ffprobePath });
  const factsOf = (filePath: string) => inspect(filePath).catch(() => undefined);

  async function videoFrameDataUrls(filePath: string): Promise<string[]> {
    const ffmpeg = ffmpegPath();
    if (!ffmpeg) throw noFfmpeg();
    const film = await factsOf(filePath);
    const span = Math.min(film?.seconds || VIDEO_LOOK_SECONDS, VIDEO_LOOK_SECONDS);
    const rate = Math.min(2, Math.max(0.2, VIDEO_FRAME_COUNT / Math.max(span, 1)));
    const folder = await temporaryFolder("see-frames");
    try {
      const filter = `${filterFor(film)},fps=${rate.toFixed(3)},scale=640:-2:${FOR_JPEG}`;
      const frames = ["-frames:v", String(VIDEO_FRAME_COUNT), "-q:v", "5", join(folder, "f_%02d.jpg")];
      await run(ffmpeg, ["-y", ...from(filePath), "-vf", filter, ...frames]);
      const names = (await readdir(folder)).filter((name) => name.endsWith(".jpg")).sort();
      if (names.length === 0) throw new Error("抽帧没有得到画面");
      return await Promise.all(names.map((name) => jpegOf(join(folder, name))));
    } finally {
      await removeWork(folder);
    }
  }

  async function contactSheet(filePath: string): Promise<ContactSheet> {
    const ffmpeg = ffmpegPath();
    if (!ffmpeg) throw noFfmpeg();
    const film = await factsOf(filePath);
    const seconds = film?.seconds ?? 0;
    const [columns, rows] = seconds > SHORT_FILM_SECONDS ? [4, 3] : [3, 2];
    const frameCount = columns * rows;
    const span = Math.max(1, Math.min(seconds || 10, SHEET_SECONDS));
    const rate = Math.min(2.5, Math.max(0.08, frameCount / span)).toFixed(3);
    const font = pickFont();
    const times = `drawtext=${font ? `${fontOption(font)}:` : ""}text='%{pts\\:hms}'`;
    const stamped = `${times}:x=8:y=8:fontsize=20:fontcolor=white:box=1:boxcolor=black@0.72:boxborderw=4`;
    const output = temporaryFile("grid", ".jpg");
    const draw = (...marks: string[]) => {
      const scale = `scale=${columns > 3 ? 360 : 440}:-2:${FOR_JPEG}`;
      const tile = `tile=${columns}x${rows}:padding=4:color=black`;
      const filter = [filterFor(film), `fps=${rate}`, scale, ...marks, tile].join();
      const input = ["-t", String(SHEET_SECONDS), ...from(filePath)];
      return run(ffmpeg, ["-y", ...input, "-vf", filter, "-frames:v", "1", "-q:v", "4", output]);
    };
    try {
      // Not every ffmpeg can write.
      await draw(stamped).catch(() => draw());
      const { width = 0, height = 0, hasSound = false } = film ?? {};
      const durationSec = Math.round(seconds * 100) / 100;
      const dataUrl = await jpegOf(output);
      return {
        dataUrl,
        durationSec,
        shownSec: span,
        width,
        height,
        hasAudio: hasSound,
        frameCount,
        columns,
        rows,
      };
    } finally {
      await removeWork(output);
    }
  }

  /** Shows what it can; a reference that cannot be read is left out. */
  async function materialTargets(references: MediaReference[], maxReferences = 4): Promise<VisionTarget[]> {
    const visible = references.filter(
      ({ label, src, kind }) => label && src && (kind === "image" || kind === "video"),
    );
    const targets: VisionTarget[] = [];
    for (const { label, src, kind } of visible.slice(0, maxReferences)) {
      const read = async (file: string) =>
        kind === "video" ? videoFrameDataUrls(file) : [await imageDataUrl(file)];
      const images = await materials.withMaterial(src, read).catch(() => null);
      if (images) targets.push({ label: String(label), kind: kind as VisionTarget["kind"], images });
    }
    return targets;
  }

  return { imageDataUrl, imageFor, videoFrameDataUrls, contactSheet, materialTargets };
}
