// The modes that write pictures.
import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { replaceFile } from "../../_shared/files";
import { bytesOfDataUrl } from "../../_shared/film/browser";
import { framesFolder, prepareFrameCache } from "../../_shared/film/frame-cache";
import { numbersFrom, renderMissingFrames, shareWork } from "../../_shared/film/frames";
import { type Arguments, refusal, type Stretch } from "./arguments";
import type { OpenStudio, PageWork } from "./studio-page";

/**
 * Only builds the error; the caller throws it.
 */
export const outsideOf = ([from, to]: Stretch, length: number) =>
  refusal(`nothing to render: ${from}–${to} s is outside the video (0–${length} s)`);

/** Binary fractions make 2.2 s at 25 fps a hair more than 55 frames. */
export const frameCount = (length: number, fps: number) => Math.ceil(length * fps - 1e-9);

/**
 * Makes the folders on the way, so --out may name one that does not exist yet.
 */
function save(file: string, bytes: Buffer) {
  mkdirSync(dirname(file), { recursive: true });
  replaceFile(file, bytes);
}

/**
 * Opens a page only to learn the length and closes it before the workers open their own. The
 * length is a plain number by then, so it outlives the page.
 */
async function lengthOf(open: OpenStudio): Promise<number> {
  const probe = await open();
  await probe.close();
  return probe.length;
}

export function sheet(args: Arguments, fps: number): PageWork {
  const strip = args.stretch("strip");
  // Whole frames, both ends included: 2.0:2.5 at 24 fps gives frames 48 to 60, thirteen pictures.
  // The "!" holds because render picks this mode only when --strip or --sheet is given.
  const times = strip
    ? numbersFrom(Math.round(strip[0] * fps), Math.round(strip[1] * fps)).map((i) => i / fps)
    : args.times("sheet")!;
  const cols = args.count("cols") ?? (strip ? 6 : 3);
  const width = args.count("w") ?? (strip ? 320 : 640);
  const [crop, at] = [args.crop("crop") ?? null, args.place("crop-at") ?? null];
  const out = args.name("out") ?? "out/sheet.jpg";
  return async (open) => {
    const { url, ms } = await (await open()).sheet(times, cols, width, crop, at);
    save(out, bytesOfDataUrl(url));
    console.log(`${out}  (${times.length} frames)  ms/frame: ${ms.join(" ")}`);
  };
}

export function stills(args: Arguments): PageWork {
  const times = args.times("stills")!;
  const out = args.name("out") ?? "out/stills";
  return async (open) => {
    const studio = await open();
    console.log("GPU:", await studio.gpuInfo());
    for (const t of times) {
      const began = Date.now();
      // 1.2 s becomes t1_20.png, with no second dot in the name.
      const file = join(out, `t${t.toFixed(2).replace(".", "_")}.png`);
      save(file, await studio.png(t));
      console.log(`${file}  ${Date.now() - began} ms`);
    }
  };
}

export function png(args: Arguments, fps: number): PageWork {
  const [range, loop] = [args.stretch("range"), args.name("loop")];
  const workers = args.count("workers") ?? 3;
  const out = args.name("out") ?? (loop ? `out/loop_${loop}` : "out/png");
  return async (open) => {
    const length = await lengthOf(open);
    const [from, to] = range ?? [0, length];
    const count = Math.round((to - from) * fps);
    if (count < 1) throw outsideOf([from, to], length);
    const began = Date.now();
    // Numbers start at 0 whatever the range: with --range=2:4, f0000.png shows second 2. Each
    // worker draws in a page of its own.
    await shareWork(
      numbersFrom(0, count - 1),
      workers,
      (worker) => open(`#${worker}`),
      async (studio, i) =>
        save(join(out, `f${String(i).padStart(4, "0")}.png`), await studio.png(from + i / fps)),
    );
    // Elapsed time shared among all frames, so with several workers it is less than one frame
    // really takes.
    console.log(`${count} frames → ${out}  (${Math.round((Date.now() - began) / count)} ms/frame)`);
  };
}

/**
 * Here the numbers count from the start of the video, unlike in png, so that ranges rendered one
 * after another fit into the same folder and encode can join them.
 */
export function frames(args: Arguments, fps: number): PageWork {
  const [range, loop] = [args.stretch("range"), args.name("loop")];
  const workers = args.count("workers") ?? 1;
  return async (open) => {
    const length = await lengthOf(open);
    const first = Math.round((range?.[0] ?? 0) * fps);
    // The last frame itself is drawn, hence the 1 taken off: 2:4 at 24 fps gives 48 to 95. An end
    // beyond the video is cut to its length.
    const last = Math.min(frameCount(length, fps), Math.round((range?.[1] ?? length) * fps)) - 1;
    // Before the cache is prepared, which may discard every frame.
    if (last < first) throw outsideOf(range ?? [0, length], length);
    // encode later compares the same fps and loop, so both have to be recorded as they were used
    // for drawing.
    prepareFrameCache(".", { fps, loop });
    await renderMissingFrames({
      folder: framesFolder("."),
      first,
      last,
      workers,
      // Runs for a worker and answers its draw function, which keeps using that one page.
      async open(worker) {
        const studio = await open(`#${worker}`);
        return (i) => studio.jpeg(i / fps, 0.94);
      },
    });
  };
}
