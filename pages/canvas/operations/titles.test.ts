/*
 * Pins down when an incoming picture takes an existing one's place, judged by slot number and
 * remaining title, and which titles get a number in the grid of references.
 */
import { expect, test } from "vitest";
import { gridSlot, shouldReplaceSlotImageNode } from "./titles";

test.each([
  ["@图1", "图01", true],
  ["@图1_夜", "@图1：夜", true],
  ["@图3_场景_1", "@图3_场景_2", false],
  ["@图5_Clip01_KF1", "@图5_Clip04_KF1", false],
  ["@图10", "@图10", false],
  ["夜景", "夜景", false],
])("%s is replaced by %s: %s", (existing, incoming, replaced) => {
  expect(shouldReplaceSlotImageNode(existing, incoming)).toBe(replaced);
});

test("a keyframe that names a reference stands with its shot", () => {
  expect([gridSlot("@图2 夜"), gridSlot("@图2_Clip01_KF1"), gridSlot("@图10")]).toEqual([2, 0, 0]);
});
