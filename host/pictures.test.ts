/*
 * Runs real pictures, made on the spot with sharp, through `measure` and `convert`. The results
 * are measured or decoded again, so the checks rest on the encoded bytes and not on what was asked
 * for.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { createPictures } from "./pictures";

const clear = { r: 0, g: 0, b: 0, alpha: 0 };

test("a picture is measured and scaled as it is shown, and what is none says so", async () => {
  const pictures = createPictures();
  // Stored as 40 by 20; orientation 6 means a quarter turn, so it is shown as 20 by 40.
  const turned = await sharp({ create: { width: 40, height: 20, channels: 3, background: "#ff0000" } })
    .jpeg()
    .withMetadata({ orientation: 6 })
    .toBuffer();
  expect(await pictures.measure(turned)).toEqual({ width: 20, height: 40, format: "jpeg" });
  // Only the width is given: 20 by 40 becomes 10 by 20, which also shows that the turn comes
  // before the scaling.
  const small = await pictures.convert(turned, { width: 10, format: "png" });
  expect(await pictures.measure(small)).toEqual({ width: 10, height: 20, format: "png" });
  expect(await pictures.measure(Buffer.from("no picture"))).toBeNull();
  await expect(pictures.convert("/missing.png", { format: "png" })).rejects.toThrow();

  // Clear pixels whose hidden colour is black: without the white ground, a jpeg would show them
  // black.
  const glass = await sharp({ create: { width: 2, height: 2, channels: 4, background: clear } })
    .png()
    .toBuffer();
  const { data } = await sharp(await pictures.convert(glass, { format: "jpeg" }))
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Jpeg is lossy, so white need not come back as exactly 255.
  expect(data[0]).toBeGreaterThan(250);
});

test("a file that was replaced is shown as it is now", async () => {
  const { convert } = createPictures();
  const file = join(mkdtempSync(join(tmpdir(), "kelvo-pictures-")), "photo.webp");
  const shown = [];
  for (const background of ["#000000", "#ffffff"]) {
    const picture = sharp({ create: { width: 8, height: 8, channels: 3, background } });
    writeFileSync(file, await picture.webp().toBuffer());
    // Path, size and format stay the same and only the content differs, so a result remembered by
    // path would make both equal.
    shown.push(await convert(file, { format: "png" }));
  }
  expect(shown[0].equals(shown[1])).toBe(false);
});
