import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { beforeAll, describe, expect, it } from "vitest";
import { createMediaFolder } from "../gateway/media-folder";
import { createFfmpeg } from "../media/ffmpeg";
import { createMaterials } from "../media/material";
import { runProgram } from "../shell/run-program";
import { createVideoTools } from ".";

const mediaDir = mkdtempSync(join(tmpdir(), "kelvo-video-"));
const ffmpeg = createFfmpeg({ ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" });
const tools = createVideoTools({
  folder: createMediaFolder(mediaDir),
  materials: createMaterials({ mediaDir: () => mediaDir, galleryFile: async () => "" }),
  ffmpeg,
});
const at = (name: string) => `kelvo-media://media/${name}`;

async function film(
  name: string,
  look: { color: string; size: string; rate: number; seconds: number },
  ...more: string[]
) {
  const { color, size, rate, seconds } = look;
  const picture = ["-f", "lavfi", "-i", `color=${color}:size=${size}:rate=${rate}:duration=${seconds}`];
  const sound = ["-f", "lavfi", "-i", `sine=frequency=440:duration=${seconds}`];
  const { code, stderr } = await runProgram("ffmpeg", [
    ...picture,
    ...(more.includes("-an") ? [] : sound),
    ...more,
    join(mediaDir, name),
  ]);
  if (code !== 0) throw new Error(stderr);
}

/** The mean colour of one picture, and how loud the film is around it. */
async function at2(file: string, seconds: number) {
  const picture = join(mediaDir, `look-${Math.random()}.png`);
  await runProgram("ffmpeg", ["-ss", String(seconds), "-i", file, "-frames:v", "1", picture]);
  const { channels } = await sharp(picture).stats();
  const heard = await runProgram("ffmpeg", [
    ...["-ss", String(seconds), "-t", "0.2", "-i", file, "-af", "volumedetect", "-vn", "-f", "null", "-"],
  ]);
  const volume = Number(/max_volume: (-?[\d.]+)/.exec(heard.stderr)?.[1] ?? -99);
  return {
    colour: channels
      .slice(0, 3)
      .map(({ mean }) => Math.round(mean / 255))
      .join(""),
    loud: volume > -40,
  };
}

beforeAll(async () => {
  await film("red.mp4", { color: "red", size: "320x180", rate: 24, seconds: 2 });
  await film("blue.webm", { color: "blue", size: "180x320", rate: 30, seconds: 1 }, "-an");
  await film(
    "lime.mov",
    { color: "lime", size: "640x361", rate: 25, seconds: 1.5 },
    "-c:v",
    "mpeg4",
    "-c:a",
    "pcm_s16le",
  );
});

describe("a stitched film", () => {
  it("plays clips of any kind one after another, with the sound that each has", async () => {
    const before = readFileSync(join(mediaDir, "red.mp4"));
    const clips = ["red.mp4", "blue.webm", "lime.mov"].map((name) => ({ url: at(name) }));
    const told: number[] = [];
    const made = await tools.stitchClips({ clips }, { onProgress: (share) => told.push(share) });
    expect(made).toMatchObject({ durationSec: 4.5, width: 640, height: 360, segments: 3, audioMuxed: true });
    expect([
      await at2(made.filePath, 1),
      await at2(made.filePath, 2.5),
      await at2(made.filePath, 3.5),
    ]).toEqual([
      { colour: "100", loud: true },
      { colour: "000", loud: false },
      { colour: "010", loud: true },
    ]);
    expect(told.at(-1)).toBeGreaterThan(0.8);
    expect(told).toEqual([...told].sort((a, b) => a - b));
    expect(readFileSync(join(mediaDir, "red.mp4")).equals(before)).toBe(true);
    const decoded = await runProgram("ffmpeg", ["-v", "warning", "-i", made.filePath, "-f", "null", "-"]);
    expect(decoded.stderr).toBe("");
  });
});
