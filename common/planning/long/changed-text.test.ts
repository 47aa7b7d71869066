/*
 * Feeds edited versions of SNOW to linesInPlace, with fewer or more lines than planned.
 */
import { expect, test } from "vitest";
import { linesInPlace } from "./changed-text";

/**
 * 下雪了。 stands here twice, so its words alone cannot tell which line it fills.
 */
const SNOW = ["下雪了。", "孩子们跑出来，堆雪人。", "下雪了。", "老人推开窗，笑了。"];

test.each([
  [
    "a line that comes again, and another in place of the next",
    ["下雪了。", "谁也没有想到。", "老人推开窗，笑了。"],
    ["下雪了。", "谁也没有想到。", "", "老人推开窗，笑了。"],
  ],
  [
    "lines that are broken at a comma",
    ["下雪了。", "孩子们，", "跑出来堆雪人。", "下雪了。", "老人推开窗，", "笑了。"],
    ["下雪了。", "孩子们，\n跑出来堆雪人。", "下雪了。", "老人推开窗，\n笑了。"],
  ],
])("%s stay in their places", (_, now, expected) => {
  expect(linesInPlace(SNOW, now.join("\n"))).toEqual(expected);
});
