/*
 * Runs the exported functions on short prompts in Chinese and English and compares exact results.
 * Several cases chain them as a later prompt would: ownWords collects the changes, its result goes
 * in again as the earlier ones, and then withoutLines or optimizationOrder words what is left.
 */
import { expect, it } from "vitest";
import { forLaterPrompts, optimizationOrder, ownWords, withoutLines, withRetoldLines } from "./optimization";

/**
 * The second line is also the end of the first, so a search that began again at the top would
 * change the wrong one.
 */
const CARD = "甲：这样也好。\n乙：好。";
const COMPILED = '甲 says: "这样也好。"; 乙 says: "好。"';

it.each([
  ["a changed line", COMPILED.replace('"好。"', '"走吧。"'), "甲：这样也好。\n乙：走吧。"],
  ["lines that have changed places", '甲 says: "好。"; 乙 says: "这样也好。"', "甲：好。\n乙：这样也好。"],
  ["a caption in another text", '墙上写着："今日特价"。\n门上写着："请进"。', CARD],
])("%s in a prompt gives the right card", (_, prompt, card) => {
  expect(withRetoldLines(CARD, COMPILED, prompt)).toBe(card);
});

// The first prompt defines nobody, so the name comes from the compiled text; the second brings its
// own definition.
it("whom a prompt names by a number keeps their name when the pictures are counted anew", () => {
  const compiled = "<Subject 2>: Character (乙) from @图2, her face.\nsummary: <Subject 2>";
  expect(forLaterPrompts("@图2 推门进来", compiled)).toBe("乙 推门进来");
  expect(forLaterPrompts(compiled, compiled)).toBe("Character (乙), her face.\nsummary: 乙");
});

// The removal is in English and the addition in Chinese, so they do not cancel out: both are told,
// with the rule that the later one wins.
it("what was written into a prompt and taken out again in a model's words is told in this order", () => {
  const first = ownWords("他走来。", "他走来。他撑开伞。", []);
  const own = ownWords("A man comes. He opens an umbrella.", "A man comes.", first);
  const shot = { draft: "", own, language: "zh", voice: "", hasLine: false, references: [], maxChars: 9 };
  expect(optimizationOrder(shot)).toMatch(
    /^手工补充：他撑开伞。\s+手工删去：He opens an umbrella\.\s+以上改动有矛盾时，以后面的为准。/,
  );
});

it("what was written of a product is gone once its user takes it out, also in the words that a model has copied", () => {
  const first = ownWords("夜里。", "夜里。Product anchor (红杯) 冒着热气。");
  expect(ownWords("夜里。红杯 冒着热气。", "夜里。", first)).toEqual([]);
});

/**
 * The module does not export its own copy, so the two texts must be kept equal.
 */
const MAYBE_LINE = "（引号里若是台词，以上文的台词为准；若是画面上的字，照写）";
it.each([
  ["the line that it replaces", '甲 says: "进来。"', '甲 says: "请进。"', ""],
  ["one that was changed in its translation", '甲 says: "Come in."', '甲 says: "Come on in."', ""],
  [
    "the former line, but not how it is said",
    '甲 says: "进来。"',
    '甲 whispers: "进来。"',
    "甲 whispers: （上文的台词）",
  ],
  ["no sign", "门开着。", "门上写着：“进来”。", `门上写着：“进来”。${MAYBE_LINE}`],
  [
    "no sign that was corrected",
    "门上写着：“小店”。",
    "门上写着：“大店”。",
    `门上写着：“大店”。${MAYBE_LINE}`,
  ],
])("a new line on the card sends away %s", (_, compiled, prompt, told) => {
  // This earlier sign keeps one change in the list, so at(-1) finds an entry even when the new
  // line is sent away. It also quotes “小店”, which keeps the corrected sign from counting as a
  // replaced line.
  const earlier = [{ written: ["门上有“小店”。"], dropped: [] }];
  const own = ownWords(`夜里。${compiled}`, `夜里。${prompt}`, earlier);
  expect(withoutLines(own, "甲：进来。").at(-1)!.written.join()).toBe(told || `门上有“小店”。${MAYBE_LINE}`);
});
