/*
 * Pins where `captionLines` ends each line in an upright picture, and that a wide one needs no
 * wrapping.
 */
import { expect, test } from "vitest";
import { captionLines } from "./caption-lines";

const upright = { w: 1080, h: 1920 };

// Ten family emojis at 1.25 each make 12.5, over the room, so they split evenly at 6.25.
test.each([
  ["今年的第一锅茶，北门桥头第二家，来喝一碗吧", ["今年的第一锅茶，", "北门桥头第二家，", "来喝一碗吧"]],
  ["限时特惠:9.9元(含杯)今天下午三点开始", ["限时特惠:9.9元(含杯)", "今天下午三点开始"]],
  ["短句\n\n第二行", ["短句", "", "第二行"]],
  ["  全场 50% 折扣", ["  全场 50% 折扣"]],
  ["summer sale, only on saturday", ["summer sale,", "only on saturday"]],
  [
    "看 https://example.com/an-address-without-an-end",
    ["看", "https://example.com", "/an-address-without-", "an-end"],
  ],
  [
    "👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧",
    ["👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧", "👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧👨‍👩‍👧"],
  ],
])("in an upright film %j has the lines %j", (text, lines) => {
  // Room here is 0.94 * 1080 / (52 * 1920 / 1080), about 10.98 font sizes; written breaks survive
  // any room, hence only the first line below.
  expect(captionLines({ text, fontSize: 52 }, upright)).toEqual(lines);
  expect(captionLines({ text: text.split("\n")[0], fontSize: 30 }, { w: 1920, h: 1080 })).toHaveLength(1);
});
