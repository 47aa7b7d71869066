/*
 * Pins down the table of layouts, the geometry of the cuts and the tolerant reading of a stored
 * history.
 */
import { expect, test } from "vitest";
import { parseStoredEntries } from "./entries";
import { COUNTS, cellRectangles, held, isAllowed, RATIOS } from "./grid";

test("each ratio allows its layouts, and others are held to the nearest", () => {
  const layouts = COUNTS.flatMap((rows) => COUNTS.map((cols) => ({ rows, cols })));
  const allowed = RATIOS.map(
    (cell_ratio) => layouts.filter((one) => isAllowed({ ...one, cell_ratio })).length,
  );
  // Out of 25 layouts for each ratio, in the order of RATIOS.
  expect(allowed).toEqual([15, 17, 17, 17, 15]);
  expect(held({ rows: 3, cols: -3, cell_ratio: "1:1" }, "cols").cols).toBe(2);
  // Five columns at 16:9 need four or five rows, so one row rises to four.
  expect(held({ rows: 1, cols: 5, cell_ratio: "16:9" }, "rows").rows).toBe(4);
});

test.each([
  [1536, 1024, 3, 0, [0, 0, 506, 335]],
  [1536, 1024, 3, 8, [1030, 688, 506, 335]],
  [1024, 1024, 5, 12, [414, 414, 192, 192]],
  [640, 480, 1, 0, [0, 0, 640, 480]],
])("%i × %i in %i by as many: frame %i", (width, height, count, index, expected) => {
  // Frame 12 of 5 × 5 in 1024 is the middle one: 2 × 204 + 6 = 414, and 204 - 12 = 192 remain.
  expect(Object.values(cellRectangles(width, height, { rows: count, cols: count })[index])).toEqual(expected);
});

test("a picture too small for its frames is refused", () => {
  expect(() => cellRectangles(2, 300, { rows: 3, cols: 3 })).toThrow("invalid image size");
  // 36 / 3 leaves 12 pixels, and the middle frame loses 6 on either side.
  expect(() => cellRectangles(36, 300, { rows: 3, cols: 3 })).toThrow("too large for cell size");
});

test("a stored history is read field by field", () => {
  const hdSubs = { 1: { status: "creating" }, 2: { status: "success" }, x: {} };
  const entries = parseStoredEntries([{ id: "a", gridSetting: { rows: "4" }, hdSubs }, { id: "b" }, null]);
  expect(entries).toMatchObject([{ gridSetting: { rows: 3, cols: 3, cell_ratio: "16:9" } }]);
  // The unfinished one turns into failed; the success without an address and the key "x" are gone.
  expect(entries[0].hdSubs).toEqual({ 1: { status: "failed" } });
});
