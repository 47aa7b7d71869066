/*
 * Pins down how texts are matched: longestKept must give the first of equally long stretches and
 * stay quick on long repetitive texts, and partsOf must treat a reference mark as one whole.
 */
import { expect, test } from "vitest";
import { longestKept, partsOf } from "./places";

test.each([
  ["nothing in common", "甲乙", "丙丁", [0, 0, 0]],
  ["two as long ones", "甲乙x丙丁", "丙丁y甲乙", [0, 3, 2]],
  ["one that stands there twice", "x甲乙", "甲乙丙甲乙", [1, 0, 2]],
  ["one that repeats itself", "甲乙甲乙丙", "乙甲乙甲乙丙", [0, 1, 5]],
  ["one within another that comes back", "乙丙", "甲乙甲乙丙", [0, 3, 2]],
])("the longest stretch that two texts have, with %s, is the first", (_, was, text, [at, now, length]) => {
  expect(longestKept(was, text)).toEqual({ at, now, length });
});

// The repetition is the hard case, with a stretch of 88,000 signs to find.
test("texts of 90,000 signs are compared before anybody has to wait, also where they repeat themselves", () => {
  const text = "她坐在窗边，慢慢喝茶。".repeat(8000);
  const longest = { at: 2, now: 0, length: text.length };
  expect(longestKept(`x。${text}`, text)).toEqual(longest);
}, 5000);

test("another picture is new as a whole, whatever its id has in common with the old one's", () => {
  // Both ids end in the same ten signs, which alone would pass for kept text.
  const [own, drawn] = ["@<ref:reference-mb7k21u04h>", "@<ref:node-6-mb7k21u04h>"];
  const written = `人物照 ${drawn} 画。妈妈坐在火车上`;
  const parts = partsOf(written, written.replace(drawn, own), [{ kind: "shown", text: "妈妈坐在火车上" }]);
  expect(parts.map(({ typed }) => typed)).toEqual([own, "", ""]);
});
