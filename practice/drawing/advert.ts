/*
 * Makes a short film with speech out of still pictures. For each scene one picture is drawn as SVG
 * and saved as a numbered PNG, while its spoken line is copied into one shared sound track at the
 * scene's start. ffmpeg then joins pictures and sound into an MP4 at the path the caller gave. The
 * length of a scene ties the two together: it sets both the picture rate and the offset of each
 * line.
 */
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

/**
 * Draws around `x` in the figure's own units; the presenter has one at -6 and one at 6.
 */
const eye = (x: number) => `<ellipse cx="${x}" cy="-70" rx="4.400" ry="3" fill="#8a5a3c" opacity=".3"/>
  <ellipse cx="${x}" cy="-70" rx="3" ry="1.500" fill="#f6efe8" stroke="#2b2025" stroke-width=".5"/><circle cx="${x}" cy="-70" r="1.400" fill="#2b2025"/>
  <path d="M${x - 3.5}-74q3.500-1.800 7 0" fill="none" stroke="#3a2822" stroke-width="1.100" stroke-linecap="round"/>`;

/** With more of a face than the other drawn people have, so that a detector of faces is sure of her. */
const PRESENTER = `<defs><radialGradient id="skin" cy=".42" r=".62"><stop offset=".45" stop-color="#f0c6a6"/><stop offset="1" stop-color="#bd8865"/></radialGradient></defs>
  <path d="M-16-76C-16-96 16-96 16-76C20-60 19-50 21-38H-21C-19-50-20-60-16-76z" fill="#2b2025"/><path d="M-36 0C-36-32-22-45 0-45S36-32 36 0z" fill="#c8553f"/>
  <path d="M-6.500-58h13v14a6.500 6.500 0 0 1-13 0z" fill="#c9966f"/><ellipse cy="-69" rx="14" ry="18.500" fill="url(#skin)"/>
  <path d="M-16-68C-20-97 20-97 16-68C14-78 8-83 0-84-8-83-14-78-16-68z" fill="#2b2025"/>${eye(-6)}${eye(6)}
  <path d="M-1.600-69l-1.200 6.500h5.600L1.600-69z" fill="#c9966f" opacity=".55"/><path d="M-2.600-62.300q2.600 1.500 5.200 0" fill="none" stroke="#7d4c34" stroke-width=".9"/>
  <path d="M-4.800-58q4.800-1.800 9.600 0-4.800 4-9.600 0z" fill="#b5504a"/><path d="M-4.800-58q4.800 1.200 9.600 0" fill="none" stroke="#5e2724" stroke-width=".6"/>`;
/**
 * Made once, when the module loads, from a fixed seed.
 */
const BOTTLE = figureFor("瓶", PALETTES.dawn, createRandom("advert"));

/**
 * The order here is the order in the film, and the index names the PNG. `size` is the share of the
 * picture's width that 100 units of the figure take up.
 */
const SCENES = [
  { figure: PRESENTER, wall: "#e9e2d6", size: 0.8, line: "每天早上头发都毛躁得不行。" },
  { figure: BOTTLE, wall: "#27405c", size: 0.9, line: "这瓶精华抹两滴就顺滑了。" },
  { figure: PRESENTER, wall: "#cfe3dc", size: 0.8, line: "现在下单，还会多送一份旅行装。" },
];

export const ADVERT_SECONDS = SCENES.length * SCENE_SECONDS;
export const ADVERT_LINES = SCENES.map(({ line }) => line);

/** Three steady scenes, each with a spoken line: a person, the thing that she sells, and the person again. */
export async function drawAdvert(request: Frame & { prompt: string; details: string }, target: string) {
  const { width, height } = request;
  const sharp = await loadSharp();
  const dir = mkdtempSync(join(tmpdir(), "practice-advert-"));
  try {
    // 12 seconds at 32,000 samples make 384,000. The array starts as zeros, so what no line fills
    // is silence.
    const sound = new Float32Array(ADVERT_SECONDS * SOUND_RATE);
    for (const [index, { figure, wall, size, line }] of SCENES.entries()) {
      // Figures stand on y = 0 and rise into negative values, so moving them to this height puts
      // them on the floor. At a width of 720 and a size of 0.8 the scale is 5.76.
      const floor = height * 0.72;
      const scene = `<rect width="${width}" height="${height}" fill="${wall}"/>
        <rect y="${floor}" width="${width}" height="${height}" fill="#152638"/>
        <g transform="translate(${width / 2} ${floor}) scale(${(width * size) / 100})">${figure}</g>`;
      const picture = svg(request, scene + caption(request.prompt, request.details, request));
      await sharp(picture)
        .png({ compressionLevel: 1 })
        .toFile(join(dir, `${index}.png`));
      const said = soundtrack({ text: line, speed: 1 }, SCENE_SECONDS, "advert", SOUND_RATE);
      // Cut to 128,000 samples, so that a long line cannot run into the next scene or, in the last
      // one, past the end of the array, where `set` would throw. The second scene starts at sample
      // 128,000.
      sound.set(said.subarray(0, SCENE_SECONDS * SOUND_RATE), index * SCENE_SECONDS * SOUND_RATE);
    }
    writeFileSync(join(dir, "sound.wav"), toWav(sound, SOUND_RATE));
    // Each picture is one frame of 4 seconds. `tpad` repeats the last one, so the picture does not
    // end before the sound, and `-t` cuts the film back to 12 seconds.
    await ffmpeg([
      ...["-framerate", `1/${SCENE_SECONDS}`, "-i", join(dir, "%d.png"), "-i", join(dir, "sound.wav")],
      ...["-vf", "format=yuv420p,tpad=stop=1:stop_mode=clone,fps=12", "-t", String(ADVERT_SECONDS)],
      ...["-c:v", "libx264", "-preset", "ultrafast", "-crf", "24", "-c:a", "aac", "-b:a", "128k"],
      ...["-movflags", "+faststart", "-f", "mp4", target],
    ]);
  } finally {
    // Runs after a failure as well, so no pictures or sound are left behind.
    rmSync(dir, { recursive: true, force: true });
  }
}
