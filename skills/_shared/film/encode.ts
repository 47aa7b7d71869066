// JPEG frames into an MP4, from a folder or as they are drawn.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, renameSync, rmSync } from "node:fs";
import { join, parse, resolve } from "node:path";
import type { Writable } from "node:stream";
import { mediaInput } from "../programs";

export interface Film {
  ffmpeg: string;
  out: string;
  fps: number;
  /** How many frames it has. */
  count: number;
  /** `from` is where in the file the film begins. */
  music?: { file: string; from?: number };
}

/** Lets `write` make a file under another name, so that a failure leaves the earlier one. */
export async function replacing(out: string, write: (draft: string) => Promise<unknown>): Promise<void> {
  const { dir, name, ext } = parse(resolve(out));
  const draft = join(dir, `.${name}.${process.pid}.part${ext}`);
  mkdirSync(dir, { recursive: true });
  try {
    await write(draft);
    renameSync(draft, out);
  } finally {
    rmSync(draft, { force: true });
  }
}

function soundArgs({ music, count, fps }: Film): string[] {
  if (!music) return [];
  const length = String(count / fps);
  const stretch = music.from === undefined ? [] : ["-ss", String(music.from), "-t", length];
  const mapped = ["-map", "0:v", "-map", "1:a", "-c:a", "aac", "-b:a", "192k"];
  // Padded and cut to the picture: short music must not end the film.
  return [...stretch, ...mediaInput(resolve(music.file)), ...mapped, "-af", "apad", "-t", length];
}

/** The agent's commands are ended after five minutes, and an encode cannot be continued: a long film must be quick. */
const LONG_FILM = 1000;

const pictureArgs = ({ count }: Film, preset: string, crf: string) => [
  ...["-c:v", "libx264", "-preset", count > LONG_FILM ? "veryfast" : preset, "-crf", crf],
  ...["-vf", "scale=out_range=tv,format=yuv420p", "-color_range", "tv", "-movflags", "+faststart"],
];

async function runFfmpeg(
  ffmpeg: string,
  args: string[],
  feed?: (pipe: Writable) => Promise<void>,
): Promise<void> {
  const child = spawn(ffmpeg, ["-y", "-loglevel", "error", ...args], {
    stdio: ["pipe", "inherit", "inherit"],
    windowsHide: true,
  });
  // A pipe that breaks is explained by the exit code.
  child.stdin.on("error", () => {});
  await once(child, "spawn");
  const closed = once(child, "close");
  try {
    await feed?.(child.stdin);
  } catch (error) {
    child.kill("SIGKILL");
    await closed;
    throw error;
  }
  child.stdin.end();
  const [code, signal] = await closed;
  if (code !== 0) throw new Error(`${ffmpeg} exited ${code ?? signal}`);
}

/** The folder holds `count` frames from number 0, without a gap (see `storedFrames`). */
export function encodeFolder(folder: string, film: Film): Promise<void> {
  const pattern = join(resolve(folder).replaceAll("%", "%%"), "f%05d.jpg");
  const input = ["-stats", "-framerate", String(film.fps), "-i", pattern];
  return replacing(film.out, (draft) =>
    runFfmpeg(film.ffmpeg, [...input, ...soundArgs(film), ...pictureArgs(film, "slow", "17"), draft]),
  );
}

/** Asks `draw` for one frame after the other, never further ahead than ffmpeg takes them. */
export function encodeDrawn(draw: (index: number) => Promise<Buffer>, film: Film): Promise<void> {
  const input = ["-f", "image2pipe", "-framerate", String(film.fps), "-c:v", "mjpeg", "-i", "-"];
  async function feed(pipe: Writable) {
    for (let index = 0; index < film.count && pipe.writable; index++) {
      const frame = await draw(index);
      await new Promise((taken) => pipe.write(frame, taken));
    }
  }
  return replacing(film.out, (draft) =>
    runFfmpeg(film.ffmpeg, [...input, ...soundArgs(film), ...pictureArgs(film, "medium", "18"), draft], feed),
  );
}
