/*
 * Pins which option is taken when nobody answers a question, which skills allow that, and how an
 * option's label is cleaned for display.
 */
import { expect, test } from "vitest";
import { cleanDisplayLabel } from "../../../common/option-label";
import { isAutoSelectSkill, pickRecommendedOption } from "./idle-choice";

test("only the guided video skills answer for an absent user", () => {
  expect(["duanju-daihuo", " fozu-qifu ", "web-search", ""].map(isAutoSelectSkill)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test.each<[string, any, string | undefined]>([
  ["a badge wins", { options: ["换一批创意", "甲", { label: "乙", badge: "推荐" }] }, "乙"],
  ["a star comes next", { options: ["甲", "★ 乙方案"] }, "★ 乙方案"],
  ["else the first that moves on", { options: ["🔄 换一批", "⚡ 一键直出", "甲"] }, "甲"],
  ["a badge cannot make a redraw win", { options: [{ label: "重抽", badge: "推荐" }, "甲"] }, "甲"],
  [
    "a shortcut hides behind a number",
    { options: ["1. 采纳推荐，后面一键直出", "2. 采纳甲，一键直出", "甲"] },
    "甲",
  ],
  ["a shortcut in the middle", { options: ["剧本确认并一键直出", "确认剧本"] }, "确认剧本"],
  ["nothing moves on", { options: ["换一批", "需要调整"] }, "换一批"],
  ["an option with only an id", { options: [{ id: "a1" }, 5, ""] }, "a1"],
  ["an idea is drawn", { header: "抽一组祝福创意", options: ["甲", "乙", "丙"] }, "丙"],
  ["a slider wins", { slider: { min: 5, max: 20, value: 40, unit: "s" }, options: ["甲"] }, "20s"],
  ["a slider without a value", { slider: { min: 5, max: 20 } }, "5"],
  ["an open question waits", { options: [] }, undefined],
])("%s", (_, question, answer) => {
  // Chance is fixed at 0.9, which among three ideas lands on the last, 丙. The slider's 40 is held
  // to its maximum and gives 20s; without a value its minimum is taken. Where no option moves on,
  // the first is still answered.
  expect(pickRecommendedOption(question, () => 0.9)?.answer).toBe(answer);
});

// A leading number goes only where it marks a place in a list: "01.3D 卡通" loses its "01.", while
// "1.5 倍速度" and "07:30 日出" keep theirs as part of the text. A lone star stays, so that label does
// not become empty.
test.each([
  ["★ 1. 雨夜重逢", "雨夜重逢"],
  ["① 90后的青春", "90后的青春"],
  ["2、甲", "2、甲"],
  ["9:16 竖屏", "9:16 竖屏"],
  ["30 秒短片", "30 秒短片"],
  ["03 人间烟火", "人间烟火"],
  ["01.3D 卡通", "3D 卡通"],
  ["1、3D 卡通", "3D 卡通"],
  ["2）9:16 竖屏", "9:16 竖屏"],
  ["07:30 日出", "07:30 日出"],
  ["1.5 倍速度", "1.5 倍速度"],
  ["3 个分镜", "3 个分镜"],
  ["2 男 1 女", "2 男 1 女"],
  ["★", "★"],
])("%s is shown as %s", (label, shown) => {
  expect(cleanDisplayLabel(label)).toBe(shown);
});
