// Turns a knowledge film's project into stills, a caption report or an MP4.
import { readFileSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { fieldsIn, isFile } from "../../_shared/files";
import { callPage } from "../../_shared/film/browser";
import { encodeDrawn, replacing } from "../../_shared/film/encode";
import { framesFolder, prepareFrameCache } from "../../_shared/film/frame-cache";
import { frameName, renderMissingFrames } from "../../_shared/film/frames";
import { CommandError, messageOf, printJson, runAsProgram } from "../../_shared/front";
import { type Options, readOptions } from "../../_shared/options";
import { findFfmpeg } from "../../_shared/programs";
import { grab, withFilm } from "./film-page";

const USAGE = `render-film.mjs <project> [options]
  (nothing)            out/film.mp4; run it again after an interruption: finished frames are kept
  --from 30 --to 40    that stretch alone; its frames count towards the whole film
  --draft              the cut of 20 s, out/draft.mp4
  --stills 3,25,44     out/still-<time>s.png
  --captions           every caption with its width; one over 1560 is drawn smaller
  --audio <file>  --out <file>  --fps 30  --width 1920  --workers 2`;
const SWITCHES = ["draft", "captions", "help"];
/**
 * `main` refuses a name that is not in this list, so a new option has to be added here too.
 */
const KNOWN = [...SWITCHES, "from", "to", "stills", "audio", "out", "fps", "width", "workers"];
const DRAFT_SECONDS = 20;

/**
 * Both bounds are allowed values; a number outside them is an error and is not moved to the
 * nearest bound.
 */
function numberIn(options: Options, name: string, fallback: number, least: number, most: number): number {
  const value = options.number(name, fallback);
  if (value < least || value > most)
    throw new CommandError(`--${name} needs a number from ${least} to ${most}`);
  return value;
}

/**
 * Only a number above 0 is accepted, as the frame count and the bounds of --from and --to are
 * derived from it.
 */
function durationOf(root: string): number {
  const file = join(root, "src/storyboard.json");
  const { duration } = fieldsIn(readFileSync(file, "utf8"));
  if (typeof duration === "number" && duration > 0) return duration;
  throw new CommandError(`${file} must be JSON with a duration in seconds`);
}

function writeStills(root: string, query: string, list = "") {
  // An empty text would turn into 0, so it is made NaN, which fails the test below. Both `3,,44`
  // and a missing list are thus refused instead of giving a still of the start.
  const times = list.split(",").map((text) => Number(text.trim() || Number.NaN));
  if (!times.every((t) => t >= 0)) throw new CommandError("--stills needs seconds, such as 3,25,44");
  // One page draws the stills one after another, at quality 1 instead of the default 0.93.
  return withFilm(root, query, async (open) => {
    const page = await open();
    for (const t of times) {
      const out = join(root, `out/still-${t}s.png`);
      await replacing(out, async (draft) => writeFile(draft, await grab(page, t, 1)));
      console.log(`wrote ${out}`);
    }
  });
}

/**
 * Checks the options, the music and ffmpeg before a browser is started, so a mistake shows at once
 * and not after the frames are drawn.
 */
async function writeFilm(root: string, query: string, options: Options) {
  const isDraft = options.has("draft");
  const duration = isDraft ? DRAFT_SECONDS : durationOf(root);
  const fps = numberIn(options, "fps", 30, 1, 120);
  const workers = numberIn(options, "workers", 2, 1, 16);
  const [from, to] = [
    numberIn(options, "from", 0, 0, duration),
    numberIn(options, "to", duration, 0, duration),
  ];
  // Frames are numbered from the start of the film, also for a stretch. From 30 to 40 s at 30 fps,
  // `first` is 900 and `count` is 300, so the last frame is 1199 and the one at 40 s is not
  // included.
  const first = Math.round(from * fps);
  const count = Math.round(to * fps) - first;
  if (count < 1) throw new CommandError("there is no frame between --from and --to");
  // The music starts at the time of the first frame, not at --from itself: 1.01 s at 30 fps rounds
  // to frame 30, so the sound starts at 1 s, in step with the picture.
  const music = options.has("audio")
    ? { file: resolve(options.text("audio") ?? ""), from: first / fps }
    : undefined;
  if (music && !isFile(music.file)) throw new CommandError(`music not found: ${music.file}`);
  const ffmpeg = findFfmpeg();
  if (!ffmpeg) throw new CommandError("ffmpeg not found; set FFMPEG_PATH", 2);
  // A stretch carries its times in the name, such as film-30-40s.mp4, so it does not replace the
  // whole film.
  const name = `${isDraft ? "draft" : "film"}${to - from < duration ? `-${from}-${to}s` : ""}.mp4`;
  const film = { ffmpeg, fps, count, music, out: resolve(options.text("out") ?? join(root, "out", name)) };

  await withFilm(root, query, async (openFilm) => {
    // Opens a page of its own at each call and returns the function that draws a frame on it by
    // number.
    async function open() {
      const page = await openFilm();
      return (index: number) => grab(page, index / fps);
    }
    // The draft is not kept in frames: it would take the place of the whole film's.
    const draw = isDraft
      ? await open()
      : (index: number) => readFile(join(framesFolder(root), frameName(index)));
    if (!isDraft) {
      // The query holds the width and height, so the cache is told of the picture's size as well
      // as the frame rate. This comes before the rendering, and the rendering before the encoding,
      // because `draw` reads the frames from this folder.
      prepareFrameCache(root, { fps, loop: query });
      await renderMissingFrames({
        folder: framesFolder(root),
        first,
        last: first + count - 1,
        workers,
        open,
      });
    }
    // Numbers here start at 0 for the stretch; adding `first` turns them into numbers of the whole
    // film, so 0 becomes 900 for a stretch from 30 s at 30 fps.
    await encodeDrawn((index) => draw(first + index), film);
  });
  console.log(`wrote ${film.out}`);
}

/**
 * Help is answered before anything is checked, so it needs no project. If several kinds of output
 * are asked for, stills go before captions, and captions before the film.
 */
function main(args: string[]) {
  const options = readOptions(args, SWITCHES);
  if (options.has("help")) return console.log(USAGE);
  const unknown = options.names().find((name) => !KNOWN.includes(name));
  if (unknown) throw new CommandError(`unknown option --${unknown}; see --help`);
  const root = resolve(options.words[0] ?? ".");
  if (!isFile(join(root, "src/index.html"))) throw new CommandError(`no src/index.html in ${root}`);
  // An MP4 needs even sides.
  const width = numberIn(options, "width", 1920, 320, 7680);
  // Both sides are rounded to the nearest even number: a width of 1001 becomes 1002, and its
  // height of 563.06 becomes 564.
  const [w, h] = [width, (width * 9) / 16].map((side) => 2 * Math.round(side / 2));
  // The page learns of the draft through the query, so the option changes what the page is asked
  // for and not only the length of the film.
  const query = `w=${w}&h=${h}${options.has("draft") ? "&draft=1" : ""}`;
  if (options.has("stills")) return writeStills(root, query, options.text("stills"));
  if (!options.has("captions")) return writeFilm(root, query, options);
  return withFilm(root, query, async (open) => printJson(await callPage(await open(), "captionReport")));
}

// An error of the page brings its stack along.
await runAsProgram(import.meta.url, main, (error) => console.error(messageOf(error).split("\n")[0]));
