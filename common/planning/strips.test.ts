/*
 * Pins which group key stripGroupKey draws from a title.
 */
import { expect, test } from "vitest";
import { stripGroupKey } from "./strips";

// In disc2 the "sc" stands inside a word, and in S3A a letter follows the digit.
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
