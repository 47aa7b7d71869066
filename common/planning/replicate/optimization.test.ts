import { expect, it } from "vitest";
import { forLaterPrompts, withRetoldLines } from "./optimization";

const CARD = "甲：这样也好。\n乙：好。";
const COMPILED = '甲 says: "这样也好。"; 乙 says: "好。"';

it.each([
  ["a changed line", COMPILED.replace('"好。"', '"走吧。"'), "甲：这样也好。\n乙：走吧。"],
  ["lines that have changed places", '甲 says: "好。"; 乙 says: "这样也好。"', "甲：好。\n乙：这样也好。"],
  ["a caption in another text", '墙上写着："今日特价"。\n门上写着："请进"。', CARD],
])("%s in a prompt gives the right card", (_, prompt, card) => {
  expect(withRetoldLines(CARD, COMPILED, prompt)).toBe(card);
});

it("whom a prompt names by a number keeps their name when the pictures are counted anew", () => {
  const compiled = "<Subject 2>: Character (乙) from @图2, her face.\nsummary: <Subject 2>";
  expect(forLaterPrompts("@图2 推门进来", compiled)).toBe("乙 推门进来");
  expect(forLaterPrompts(compiled, compiled)).toBe("Character (乙), her face.\nsummary: 乙");
});
