// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { insertText } from "./insert";

/** "|" stands for the caret, or for both ends of the selection. */
test.each([
  ["|", "  一只 \n猫 ", "一只 猫|"],
  ["雨中|的街", "散步", "雨中散步|的街"],
  ["neon|light", "雨", "neon 雨 |light"],
  ["画|旧|面", "新", "画新|面"],
  ["画|旧|面", "  ", "画|旧|面"],
])("%j, spoken %j: %j", (before, spoken, after) => {
  const input = document.createElement("textarea");
  // Each earlier bar shifts later ones by one once removed: "画|旧|面" has bars at 1 and 3, which
  // become offsets 1 and 2. A single bar gives both ends.
  const [start, end = start] = [...before.matchAll(/\|/g)].map(({ index }, count) => index - count);
  input.value = before.replaceAll("|", "");
  input.setSelectionRange(start, end);
  expect(insertText(input, spoken)).toBe(before !== after);
  // The later bar goes in first, so it cannot shift the earlier offset.
  const carets = [...new Set([input.selectionStart, input.selectionEnd])].reverse();
  expect(carets.reduce((text, at) => `${text.slice(0, at)}|${text.slice(at)}`, input.value)).toBe(after);
});
