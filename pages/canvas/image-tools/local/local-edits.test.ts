/*
 * Checks the plain arithmetic behind cropping, turning and watermarking, which needs neither a
 * picture nor a canvas.
 */
import { expect, test } from "vitest";
import { cropArea, rotationAngle, watermarkPlaces } from "./local-edits";

test.each([
  [{ ratio: "1:1" }, [350, 0, 900, 900]],
  [{ ratio: "21:9" }, [0, 107, 1600, 686]],
  [{ ratio: "free" }, [0, 0, 1600, 900]],
  [{ crop_w: 0.01, ratio: "1:1" }, [0, 0, 80, 900]],
  [{ crop_x: 0.99 }, [1520, 0, 80, 900]],
  [{ crop_x: 0.5, crop_y: 0.5, crop_w: 0.9, crop_h: 0 }, [800, 450, 800, 450]],
])("a crop %o of 1600 × 900 keeps %o", (args, [x, y, width, height]) => {
  expect(cropArea(1600, 900, args)).toEqual({ x, y, width, height });
});

test("what a user has drawn on a very tall picture is cut out as it was drawn", () => {
  // Without isDrawn the height of 0.00315 would be raised to 0.05, which is 150 of the 3000 pixels
  // instead of 9.
  const drawn = { isDrawn: true, crop_x: 0.08, crop_y: 0.99, crop_w: 0.84, crop_h: 0.00315 };
  expect(cropArea(20, 3000, drawn)).toEqual({ x: 2, y: 2970, width: 17, height: 9 });
});

test("turns and watermarks have their usual form when nothing is said", () => {
  expect([undefined, 0, "x", -90, 180].map(rotationAngle)).toEqual([90, 90, 90, 270, 180]);
  expect(watermarkPlaces(undefined, 1000, 500, 40, 200)).toEqual([[768, 448]]);
  // From 40 the steps are 280 across and 140 down: x is 40, 320, 600, 880 and y is 40, 180, 320,
  // 460.
  expect(watermarkPlaces("tile", 1000, 500, 40, 200)).toHaveLength(4 * 4);
});
