import { expect, test } from "vitest";
import { gridSlot, shouldReplaceSlotImageNode, stripGroupKey } from "./titles";

test.each([
  ["Clip02_KF1", "Clip02"],
  ["东京 shot-007", "Shot07"],
  ["sc.105", "Scene105"],
  ["S03_KF1", "Scene03"],
  ["镜头3 · KF2", "镜头03"],
  ["第 12 幕", "镜头12"],
  ["disc2", ""],
  ["S3A", ""],
  [undefined, ""],
])("%s stands with the shot %s", (title, key) => {
  expect(stripGroupKey(title)).toBe(key);
});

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
