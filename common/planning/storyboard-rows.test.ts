import { expect, test } from "vitest";
import { changedShots } from "./storyboard-rows";

const BEFORE = [
  ["Shot 1｜0–4s", "Clip1｜对账", "她抬头"],
  ["Shot 2｜4–8s", "Clip1｜对账", "他转身"],
  ["Shot 3｜8–12.5s", "Clip2｜实测", "杯子倒了"],
];

test.each([
  ["a shot before it is gone", ["Shot 2｜4–8.5s", "Clip2｜实测", "杯子倒了"], 0],
  ["it lasts longer", ["Shot 3｜8–13s", "Clip2｜实测", "杯子倒了"], 1],
  ["it shows something else", ["Shot 3｜8–12.5s", "Clip2｜实测", "杯子还在"], 1],
])("a clip is to be written anew when its own shots are others: %s", (_, row, count) => {
  const now = [BEFORE[0]!, row];
  expect(changedShots(BEFORE, now, 2)).toHaveLength(count);
  expect(changedShots(BEFORE, now, 1)).toEqual([BEFORE[1]]);
});

test("an empty row or column changes no clip, and one that is filled in those whose shots it says something of", () => {
  const wider = [...BEFORE.map(([time = "", ...cells]) => [time, "", ...cells, ""]), ["", "", "", "", ""]];
  const changed = () => [0, 1, 2].filter((clip) => changedShots(BEFORE, wider, clip).length > 0);
  expect(changed()).toEqual([]);
  wider[2]![4] = "玻璃声";
  expect(changed()).toEqual([2]);
});

test("a text that has gone to another column is a change", () => {
  const [before, now] = [
    ["玻璃碎了", ""],
    ["", "玻璃碎了"],
  ].map((cells) => [
    ["Shot 1｜0–4s", "Clip1", ...cells],
    ["Shot 2｜4–8s", "Clip1", "她抬头", "风声"],
  ]);
  expect(changedShots(before, now, 1)).toEqual([now![0]]);
});
