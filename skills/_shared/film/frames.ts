// A folder of numbered frames that several pages fill, and that a later run completes.
import { readdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Anything smaller is no picture. */
const SMALLEST_FRAME = 1000;

export const frameName = (index: number) => `f${String(index).padStart(5, "0")}.jpg`;

const hasFrame = (folder: string, index: number) =>
  (statSync(join(folder, frameName(index)), { throwIfNoEntry: false })?.size ?? 0) >= SMALLEST_FRAME;

export const numbersFrom = (first: number, last: number) =>
  Array.from({ length: Math.max(0, last - first + 1) }, (_, i) => first + i);

/** The frames up to the last one there, and the first that is missing among them: ffmpeg would end the film at it. */
export function storedFrames(folder: string): { count: number; firstMissing?: number } {
  const numbers = readdirSync(folder).flatMap((name) => name.match(/^f(\d{5,})\.jpg$/)?.[1] ?? []);
  const count = numbers.reduce((most, number) => Math.max(most, Number(number) + 1), 0);
  return { count, firstMissing: numbersFrom(0, count - 1).find((index) => !hasFrame(folder, index)) };
}

/** Each worker opens its own tool and claims item after item. After a failure nothing more is claimed. */
export async function shareWork<Item, Tool>(
  items: Item[],
  workers: number,
  open: (worker: number) => Promise<Tool>,
  work: (tool: Tool, item: Item) => Promise<void>,
): Promise<void> {
  let next = 0;
  async function worker(number: number) {
    try {
      const tool = await open(number);
      while (next < items.length) await work(tool, items[next++]);
    } catch (error) {
      next = items.length;
      throw error;
    }
  }
  await Promise.all(numbersFrom(0, Math.min(workers, items.length) - 1).map(worker));
}

export interface FrameRun {
  folder: string;
  first: number;
  last: number;
  workers: number;
  /** Opens a worker's page; what it answers draws the frame of a number as a JPEG. */
  open(worker: number): Promise<(index: number) => Promise<Buffer>>;
}

/** Renders those frames from `first` to `last` that the folder lacks, and prints its progress. */
export async function renderMissingFrames({ folder, first, last, workers, open }: FrameRun): Promise<void> {
  const all = numbersFrom(first, last);
  const todo = all.filter((index) => !hasFrame(folder, index));
  console.log(
    `${todo.length} frames to render (${all.length - todo.length} already done), ${workers} workers`,
  );
  const began = Date.now();
  let done = 0;
  await shareWork(todo, workers, open, async (draw, index) => {
    const file = join(folder, frameName(index));
    writeFileSync(`${file}.tmp`, await draw(index));
    renameSync(`${file}.tmp`, file);
    if (++done % 24 !== 0 && done !== todo.length) return;
    const ms = (Date.now() - began) / done;
    const minutes = ((todo.length - done) * ms) / 60_000;
    console.log(
      `frame ${done}/${todo.length}  ${Math.round(ms)} ms/frame effective  eta ${minutes.toFixed(1)} min`,
    );
  });
}
