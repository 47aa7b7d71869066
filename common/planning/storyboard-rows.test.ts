/*
 * Checks how a storyboard's rows are compared with an earlier state of them: which shots of a clip
 * have changed, and which number a clip goes by afterwards. A row holds the shot with its time
 * span, then its clip, then what is seen or heard.
 */
import { expect, test } from "vitest";
import { changedShots, clipNumbers } from "./storyboard-rows";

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
  // The second row is gone from the first clip in every case, so that clip reports the old row. In
  // the first case, 4–8.5 lasts 4.5 s just as 8–12.5 did, so the new shot number and start do not
  // count.
  const now = [BEFORE[0]!, row];
  expect(changedShots(BEFORE, now, 2)).toHaveLength(count);
  expect(changedShots(BEFORE, now, 1)).toEqual([BEFORE[1]]);
});

test("an empty row or column changes no clip, and one that is filled in those whose shots it says something of", () => {
  const wider = [...BEFORE.map(([time = "", ...cells]) => [time, "", ...cells, ""]), ["", "", "", "", ""]];
  const changed = () => [0, 1, 2].filter((clip) => changedShots(BEFORE, wider, clip).length > 0);
  expect(changed()).toEqual([]);
  // Index 4 is the added last column, and this row belongs to the second clip.
  wider[2]![4] = "玻璃声";
  expect(changed()).toEqual([2]);
});

test("a line is the same with another count, and not with other words", () => {
  const [before, recounted, other] = [
    "「趁热，快吃。」2.8s（14字）",
    "「趁热，快吃。」2.8s （4字）",
    "「趁热。」2.8s（14字）",
  ].map((line) => [["Shot 1｜0–4s", "Clip1", line]]);
  expect([recounted, other].map((now) => changedShots(before, now, 1).length)).toEqual([0, 1]);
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

/** Parts by the letters of their shots: "ab c" has two shots in its first clip and one in its second. */
const partsOf = (parts: string) =>
  parts
    .split(" ")
    .flatMap((shots, clip) =>
      [...shots].map((shot, at) => [
        `Shot ${clip}${at}｜${clip}–9s`,
        `Clip${clip + 1}｜${"起承转合"[clip]}`,
        `${shot}，接Shot ${clip}`,
      ]),
    );

// A clip that is gone keeps its number unless another clip now has it: in "ab d", d takes 2 and
// the lost c becomes 102. A part told anew in the same place keeps its number.
test.each([
  ["ab c d", "ab x c d", [1, 3, 4], "a part is added in the middle"],
  ["ab c d", "ab d", [1, 102, 2], "one is taken out"],
  ["ab c d", "ab c", [1, 2, 3], "the last one is taken out"],
  ["ab c d", "d c ab", [3, 2, 1], "two change places"],
  ["ab cd ef", "ab x cy ef", [1, 3, 4], "a shot is told anew beside a new part"],
  ["ab c d", "ab x d", [1, 2, 3], "a part is told anew"],
])("a clip is known by its shots when of %s comes %s", (before, now, numbers) => {
  expect([1, 2, 3].map(clipNumbers(partsOf(before), partsOf(now)))).toEqual(numbers);
});

test("a clip that was taken out never has the number of another one that was", () => {
  const rows = partsOf("ab c d").map((row) => row.with(1, row[1]!.replace("Clip3", "Clip102")));
  expect(
    [2, 102].map(
      clipNumbers(
        rows,
        partsOf("ab x").map((row) => row.with(1, row[1]!.replace("Clip2", "Clip3"))),
      ),
    ),
  ).toEqual([2, 102]);
  // Here ab takes number 2 and 102 already belongs to d, so c moves on to 202.
  expect([2, 102].map(clipNumbers(rows, partsOf("x ab")))).toEqual([202, 102]);
});
