/*
 * Recognises pictures by a print of their brightness steps and puts their measured size and
 * colours into words. `remember` stores a print with its prompt in the store's state, and `look`
 * compares a fresh print with those stored. Both use `printOf`, so a change to it or to `SIDE`
 * makes the stored prints incomparable.
 */
import { loadSharp } from "../drawing/picture";
import { readReference } from "../references";
import type { Store } from "../store";

const REMEMBERED = 300;
/**
 * Serves twice: a print has 16 × 16 = 256 bits, and two prints that differ in at most 16 of them
 * count as the same picture.
 */
const SIDE = 16;

export interface Sight {
  /** What the picture was drawn from, when it was drawn here. */
  prompt?: string;
  description: string;
}

export type Eyes = ReturnType<typeof createEyes>;

/** Looks at pictures: its own are recognised after any scaling and re-encoding, others are described by their colours. */
export function createEyes({ state }: Store) {
  return {
    async remember(picture: Uint8Array, prompt: string) {
      const print = await printOf(picture);
      // The newest stands first, so `find` meets the latest prompt first and the cut drops the
      // oldest. The print is awaited before the state is read, so two calls at once do not
      // overwrite each other's entry.
      state.pictures = [{ print, prompt: prompt.slice(0, 600) }, ...state.pictures].slice(0, REMEMBERED);
    },

    async look(address: string): Promise<Sight | null> {
      const bytes = await readReference(address);
      if (!bytes) return null;
      // Bytes that cannot be decoded as a picture give null, like an address that cannot be read.
      try {
        const print = await printOf(bytes);
        const known = state.pictures.find((picture) => distance(picture.print, print) <= SIDE);
        return { prompt: known?.prompt, description: await describe(bytes) };
      } catch {
        return null;
      }
    },
  };
}

/** One bit for each place where the picture gets brighter from left to right. */
async function printOf(bytes: Uint8Array): Promise<string> {
  const sharp = await loadSharp();
  // `rotate()` without an angle applies the orientation stored in the file. One column more than
  // `SIDE` is needed because each bit compares two neighbours: 17 values give 16 bits.
  const grey = await sharp(bytes)
    .rotate()
    .greyscale()
    .resize(SIDE + 1, SIDE, { fit: "fill" })
    .raw()
    .toBuffer();
  let print = "";
  for (let row = 0; row < SIDE; row += 1) {
    for (let column = 0; column < SIDE; column += 1) {
      const at = row * (SIDE + 1) + column;
      // The margin keeps faint noise in flat areas from setting bits: 100 to 102 gives 0, 100 to
      // 103 gives 1.
      print += grey[at + 1] > grey[at] + 2 ? "1" : "0";
    }
  }
  return print;
}

const distance = (one: string, other: string) =>
  [...one].reduce((sum, bit, index) => sum + (bit === other[index] ? 0 : 1), 0);

async function describe(bytes: Uint8Array): Promise<string> {
  const sharp = await loadSharp();
  const image = sharp(bytes).rotate();
  const { width = 1, height = 1 } = await image.metadata();
  const { dominant, channels } = await image.stats();
  // Only the first three channels count, which leaves out transparency.
  const light = channels.slice(0, 3).reduce((sum, channel) => sum + channel.mean, 0) / 3;
  const spread = channels.slice(0, 3).reduce((sum, channel) => sum + channel.stdev, 0) / 3;
  const shape = width > height * 1.15 ? "横向构图" : height > width * 1.15 ? "竖向构图" : "方形构图";
  const tone = light > 165 ? "整体明亮通透" : light > 90 ? "明暗均衡柔和" : "整体深沉安静";
  const contrast = spread > 62 ? "对比鲜明" : "对比克制";
  return `${shape}，以${colourOf(dominant.r, dominant.g, dominant.b)}为主色，${tone}，${contrast}`;
}

function colourOf(red: number, green: number, blue: number): string {
  const [most, least] = [Math.max(red, green, blue), Math.min(red, green, blue)];
  // Nearly equal channels are named as greys. This also keeps `span` from being zero in the
  // divisions below.
  if (most - least < 28) return most > 190 ? "浅灰白" : most > 90 ? "中性灰" : "近黑的深灰";
  const deep = most < 120 ? "深" : most > 210 ? "浅" : "";
  const span = most - least;
  const turn =
    most === red
      ? (green - blue) / span
      : most === green
        ? 2 + (blue - red) / span
        : 4 + (red - green) / span;
  const names = ["红色", "橙黄色", "黄绿色", "绿色", "青色", "天蓝色", "蓝色", "紫色", "玫红色"];
  // `turn` is the hue in sixths of the circle, and adding 6 lifts the negative ones. Pure blue has
  // turn 4, and 4 / 6 × 9 = 6 picks 蓝色.
  return deep + names[Math.floor((((turn + 6) % 6) / 6) * names.length) % names.length];
}
