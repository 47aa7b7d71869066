/*
 * Measures the width of rendered text with and without its curly quotes, so that wide quotes and
 * uneven ones show up as numbers.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { textPicture } from "./text-picture";

const SIZE = 40;
const widthOf = async (text: string) =>
  (await sharp(await textPicture({ text, size: SIZE, border: 0 })).metadata()).width;
/** How wide each quote and apostrophe is, in font sizes. */
async function markOf(text: string) {
  const pieces = text.split(/[‘’“”]/);
  // Splitting at n marks gives n + 1 pieces, so the width the marks add is divided by n, then by
  // the font size.
  return ((await widthOf(text)) - (await widthOf(pieces.join("")))) / (pieces.length - 1) / SIZE;
}

test.each(["I don’t know", "so “good” it is", "走吧 don’t stop，快", "他说：\nI don’t know"])(
  "%j has no gaps",
  async (text) => expect(await markOf(text)).toBeLessThan(0.6),
);

test("the quotes of a Chinese line are of one kind, whatever stands in them", async () => {
  const [latin, chinese] = [await markOf("买“618 Pro”和"), await markOf("买“双十一”和")];
  expect(latin).toBeCloseTo(chinese, 1);
});
