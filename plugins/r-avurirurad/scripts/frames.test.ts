/*
 * Checks that exportToCanvas passes stored frame addresses on untouched, in a single request with
 * the grid's columns.
 */
import { expect, test } from "vitest";
import type { Entry } from "./entries";
import { createFrames } from "./frames";

test("frames that are stored go to the canvas as they are, all in one request", async () => {
  const asked: object[] = [];
  const insertImagesAsGroup = async (wish: { sources: string[] }) => {
    asked.push(wish);
    return { ids: wish.sources, count: wish.sources.length };
  };
  const subImageUrls = ["1", "2", "3", "4"].map((name) => `kelvo-media://media/${name}.png`);
  const entry = { id: "board", gridSetting: { rows: 2, cols: 2, cell_ratio: "16:9" }, subImageUrls };
  // Only what this path needs is faked.
  const { exportToCanvas } = createFrames({
    canvas: { insertImagesAsGroup },
    warn: () => () => null,
  } as never);
  expect(await exportToCanvas(entry as Entry, "separate")).toBe("已插入 4 张子图到画布");
  // Matching against a one-element array also proves that there was no second request.
  expect(asked).toMatchObject([{ sources: subImageUrls, columns: 2 }]);
});
