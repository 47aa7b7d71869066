// The modes that write an MP4.
import { readFileSync } from "node:fs";
import { isFile } from "../../_shared/files";
import { encodeDrawn, encodeFolder } from "../../_shared/film/encode";
import { framesFolder, isFrameCacheCurrent } from "../../_shared/film/frame-cache";
import { frameName, storedFrames } from "../../_shared/film/frames";
import { type Arguments, refusal, type Stretch, stretchIn } from "./arguments";
import { frameCount, outsideOf } from "./pictures";
import type { PageWork } from "./studio-page";

const SETTINGS = "src/config.js";
/**
 * Texts are matched as well as comments so that a // inside quotes is not taken for a comment.
 * Replacing with $1 puts a text back and leaves nothing of a comment.
 */
const TEXT_OR_COMMENT = /((["'`])(?:\\.|(?!\2)[^\\])*\2)|\/\/[^\n]*|\/\*.*?\*\//gs;

/** A match in the settings, which are read without running them. */
const inSettings = (settings: string, pattern: RegExp) =>
  settings.replace(TEXT_OR_COMMENT, "$1").match(pattern);

/**
 * Reads up to the quote that opened the value and then drops the backslashes of escaped
 * characters. Undefined when no quoted audio is set.
 */
export const musicIn = (settings: string) =>
  inSettings(settings, /\baudio["']?\s*:\s*(["'`])(.*?)\1/)?.[2].replace(/\\(.)/g, "$1");

/** 0 when it is no plain number. */
const durationIn = (settings: string) =>
  Number(inSettings(settings, /\bduration["']?\s*:\s*(\d+(?:\.\d+)?)\s*[,}]/)?.[1] ?? 0);

/**
 * An --audio on the command line overrides the project's even when it is bare, which means no
 * music, just like "none".
 */
const namedMusic = (args: Arguments, ofProject: string | undefined) => {
  const file = args.has("audio") ? args.text("audio") : ofProject;
  return file && file !== "none" ? file : undefined;
};

function checkMusic(file: string | undefined) {
  if (file && !isFile(file)) throw refusal(`audio file not found: ${file}`);
}

/**
 * A single number counts from the start: "20" becomes "0:20", which is also the default for a bare
 * --sample. Unlike args.stretch, this refuses equal ends.
 */
export function sampleStretch(args: Arguments): Stretch {
  const text = args.text("sample") ?? "20";
  const stretch = stretchIn(text.includes(":") ? text : `0:${text}`);
  if (stretch && stretch[1] > stretch[0] && stretch[0] >= 0) return stretch;
  throw refusal("--sample takes seconds (--sample=20) or a stretch (--sample=10.4:30.4)");
}

export function clip(args: Arguments, fps: number, ffmpeg: string, sample?: Stretch): PageWork {
  // A sample comes before --range, and that before --clip. A bare --clip is legal and means the
  // whole video, but args.stretch would refuse its empty value, so text is asked first.
  const stretch = sample ?? args.stretch("range") ?? (args.text("clip") ? args.stretch("clip") : undefined);
  const out = args.name("out") ?? (sample ? "out/sample.mp4" : "out/clip.mp4");
  return async (open) => {
    const studio = await open();
    const { length, starts } = studio;
    const [from, wanted] = stretch ?? [0, length];
    if (wanted > length) console.log(`note: clipped to the video's length (${length} s)`);
    const to = Math.min(wanted, length);
    // 2 to 4.5 s at 24 fps makes 60 frames. A stretch that starts beyond the end gives a negative
    // count and is refused.
    const count = Math.round((to - from) * fps);
    if (count < 1) throw outsideOf([from, to], length);
    // Only the open page knows the project's music, so the file is checked here, still before the
    // first frame is drawn.
    const file = namedMusic(args, studio.audio);
    checkMusic(file);

    const began = Date.now();
    const msEach = (done: number) => (Date.now() - began) / done;
    async function draw(i: number) {
      // Frame i counts from the start of the stretch, not of the video. The music is given the
      // same "from", which keeps sound and picture together.
      const frame = await studio.jpeg(from + i / fps, 0.93);
      if (i % 24 === 0 || i === count - 1)
        console.log(`frame ${i + 1}/${count}  ${Math.round(msEach(i + 1))} ms/frame`);
      return frame;
    }
    await encodeDrawn(draw, { ffmpeg, out, fps, count, music: file ? { file, from } : undefined });
    console.log(`wrote ${out}`);
    if (!sample) return;

    // Taken after encoding, so the average includes it. At 250 ms, 1440 frames come to 6.0
    // minutes.
    const [ms, full] = [msEach(count), frameCount(length, fps)];
    const list =
      starts.length > 0 ? `${starts.map((start) => Number(start.toFixed(2))).join(", ")} s` : "none";
    console.log(
      `sample done: ${from}–${to} s of ${length} s, ${Math.round(ms)} ms/frame. Stopped here (the full video was not rendered).`,
    );
    console.log(
      `full video: ${full} frames ≈ ${((full * ms) / 60_000).toFixed(1)} min to render (one worker) once every shot is built.`,
    );
    console.log(
      `shots registered so far start at: ${list} — compare with STORYBOARD.md to see what is still missing.`,
    );
  };
}

export async function encode(args: Arguments, fps: number, ffmpeg: string): Promise<void> {
  const out = args.name("out") ?? "out/video.mp4";
  // Frames drawn at another rate or for another loop would encode without complaint into a wrong
  // film, so they are refused first.
  if (!isFrameCacheCurrent(".", { fps, loop: args.name("loop") })) {
    throw refusal(
      "rendered frames are missing a current cache manifest; run `render --frames` again before encoding",
    );
  }
  // Encoding opens no page, so the settings are read as text. Without the file there is no project
  // music and no known duration.
  const settings = isFile(SETTINGS) ? readFileSync(SETTINGS, "utf8") : "";
  const file = namedMusic(args, musicIn(settings));
  const { count, firstMissing } = storedFrames(framesFolder("."));
  if (count === 0) throw refusal("no frames in out/frames: render them first with  render --frames");
  // A gap would shift all later frames against the music.
  if (firstMissing !== undefined) {
    throw refusal(
      `frame ${firstMissing} (out/frames/${frameName(firstMissing)}) is missing; run \`render --frames\` again before encoding`,
    );
  }
  checkMusic(file);
  console.log(`encoding ${count} frames → ${out}${file ? ` with ${file}` : ""}`);
  await encodeFolder(framesFolder("."), { ffmpeg, out, fps, count, music: file ? { file } : undefined });
  console.log(`wrote ${out}${file ? "" : "  (NO AUDIO: no --audio and no PROJECT.audio in src/config)"}`);
  // An interrupted run leaves the film's beginning, which encodes as well as the whole.
  const whole = args.has("loop") ? 0 : frameCount(durationIn(settings), fps);
  // The film is written all the same; this only warns. 60 s at 24 fps should have 1440 frames, so
  // 900 are reported. With a loop, or a duration that is no plain number, the whole counts as 0
  // and nothing is said.
  if (count < whole)
    console.log(
      `NOT THE WHOLE FILM: ${count} of ${whole} frames; run \`render --frames\` again for the rest`,
    );
}
