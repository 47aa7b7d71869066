import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ffmpeg } from "../ffmpeg";
import { soundtrack } from "../sound/soundtrack";
import { toWav } from "../sound/wav";
import { caption } from "./caption";
import { PALETTES } from "./palettes";
import { loadSharp, svg } from "./picture";
import { createRandom } from "./random";
import type { Frame } from "./scenes";
import { figureFor } from "./subjects";

const SCENE_SECONDS = 4;
const SOUND_RATE = 32_000;

/** Always the same, and large: a detector of faces is not sure of small drawn ones. */
const SCENES = [
  { subject: "姑娘", wall: "#e9e2d6", size: 1.7, line: "每天早上头发都毛躁得不行。" },
  { subject: "瓶", wall: "#27405c", size: 0.9, line: "这瓶精华抹两滴就顺滑了。" },
  { subject: "姑娘", wall: "#cfe3dc", size: 1.7, line: "现在下单还送旅行装。" },
];

export const ADVERT_SECONDS = SCENES.length * SCENE_SECONDS;
export const ADVERT_LINES = SCENES.map(({ line }) => line);

/** Three steady scenes, each with a spoken line: a person, the thing that she sells, and the person again. */
export async function drawAdvert(request: Frame & { prompt: string; details: string }, target: string) {
  const { width, height } = request;
  const sharp = await loadSharp();
  const dir = mkdtempSync(join(tmpdir(), "practice-advert-"));
  try {
    const sound = new Float32Array(ADVERT_SECONDS * SOUND_RATE);
    for (const [index, { subject, wall, size, line }] of SCENES.entries()) {
      const figure = figureFor(subject, PALETTES.dawn, createRandom("advert"));
      const floor = height * (size > 1 ? 1.05 : 0.68);
      const scene = `<rect width="${width}" height="${height}" fill="${wall}"/>
        <rect y="${floor}" width="${width}" height="${height}" fill="#152638"/>
        <g transform="translate(${width / 2} ${floor}) scale(${(width * size) / 100})">${figure}</g>`;
      const picture = svg(request, scene + caption(request.prompt, request.details, request));
      await sharp(picture).png({ compressionLevel: 1 }).toFile(join(dir, `${index}.png`));
      const said = soundtrack({ text: line, speed: 1 }, SCENE_SECONDS, "advert", SOUND_RATE);
      sound.set(said.subarray(0, SCENE_SECONDS * SOUND_RATE), index * SCENE_SECONDS * SOUND_RATE);
    }
    writeFileSync(join(dir, "sound.wav"), toWav(sound, SOUND_RATE));
    await ffmpeg([
      ...["-framerate", `1/${SCENE_SECONDS}`, "-i", join(dir, "%d.png"), "-i", join(dir, "sound.wav")],
      ...["-vf", "format=yuv420p,tpad=stop=1:stop_mode=clone,fps=12", "-t", String(ADVERT_SECONDS)],
      ...["-c:v", "libx264", "-preset", "ultrafast", "-crf", "24", "-c:a", "aac", "-b:a", "128k"],
      ...["-movflags", "+faststart", "-f", "mp4", target],
    ]);
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
}
