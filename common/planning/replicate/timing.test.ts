/*
 * Checks how a film's time is divided into clips and shots: the seconds one clip may last, the
 * moments to cut at, the fitting of shots onto a clip and the split of a source into segments.
 * Each function is called directly with literal input, and the cases share only constant shot
 * lists. The expected numbers pin rounding and limits, so a change to either shows up here first.
 */
import { describe, expect, it } from "vitest";
import { fillSceneCuts } from "./scene-cuts";
import { planSourceSegments } from "./source-segments";
import { fitShotsToDuration, workshopClipSeconds } from "./timing";

// An empty string means nothing was asked and gives the longest take, while null becomes 0 and is
// raised to 4. Fractional bounds shrink inwards: 5.2 to 10.8 allows 6 to 10.
it.each([
  ["", undefined, 15],
  ["long", undefined, 15],
  [7.5, undefined, 8],
  [null, undefined, 4],
  [2, { min: 5.2, max: 10.8 }, 6],
  [30, { min: 5.2, max: 10.8 }, 10],
  [30, { min: 2, max: 30 }, 15],
])("a clip asked as %j within %j lasts %i s", (asked, range, seconds) => {
  expect(workshopClipSeconds(asked, range)).toBe(seconds);
});

describe("cuts on scene changes", () => {
  it.each([
    ["the most even of the real ones", [5, 9.5, 16, 21], 24, 3, 15, [9.5, 16]],
    ["the long rest halved", [10], 24, 3, 15, [10, 17]],
    ["none that leaves a part too long", [6, 12], 24, 3, 10, [6, 15]],
    ["none inside the guards", [3, 12.34, 22], 24, 4, 8, [6.17, 12.34, 18.17]],
    ["even ones without any", [], 24, 3, 15, [8, 16]],
    ["even ones where the parts do not fit", [5], 10, 3, 0, [3.33, 6.67]],
  ])("takes %s", (_, cuts, total, count, max, expected) => {
    expect(fillSceneCuts(cuts, total, count, 4, max)).toEqual(expected);
  });

  it("keeps to real cuts and to the limits in a long, heavily cut film", () => {
    // Cuts lie 2 s apart from 1.5 to 599.5, so 75 parts averaging 8 s can all end on real ones.
    const real = Array.from({ length: 300 }, (_, at) => 2 * at + 1.5);
    const cuts = fillSceneCuts(real, 600, 75, 4, 15);
    const parts = [...cuts, 600].map((end, at) => end - (cuts[at - 1] ?? 0));
    expect(cuts).toHaveLength(74);
    expect(cuts.every((cut) => real.includes(cut))).toBe(true);
    expect(parts.every((part) => part >= 4 && part <= 15)).toBe(true);
  });
});

describe("shots on a clip's length", () => {
  // The weights are 2, 3 and 5. Over 8 s they get 1.6, 2.4 and 4; with the second one edited it
  // keeps its 3 s, and the first gets 2/7 of the other 5, rounded to 1.4.
  const shots = [{ durationSec: 2 }, { startSec: 7, endSec: 10 }, { durationSec: 5 }];

  it.each([
    [-1, [1.6, 4, 8]],
    [1, [1.4, 4.4, 8]],
  ])("with shot %i edited they end at %j", (edited, ends) => {
    const fitted = fitShotsToDuration(shots, 8, edited);
    expect(fitted.map(({ endSec }) => endSec)).toEqual(ends);
    expect(fitted.map(({ startSec }) => startSec)).toEqual([0, ...ends.slice(0, -1)]);
  });

  it("gives each of very many shots some time", () => {
    // Tenths would give only 150 ticks for 200 shots, so the bounds go to hundredths.
    const fitted = fitShotsToDuration(Array(200).fill({}), 15);
    expect(fitted.every(({ durationSec }) => durationSec > 0)).toBe(true);
    expect(fitted.at(-1)).toMatchObject({ index: 200, endSec: 15 });
  });
});

describe("segments of a source", () => {
  const shots = [
    { startSec: 0, endSec: 7.7, visual: "a" },
    { startSec: 7.7, endSec: 15.5, visual: "b" },
    { startSec: 15.5, endSec: 23.3, visual: "c" },
  ];

  it.each([
    [shots, 23, [7.7, 15.5, 23.3], [8, 8, 8]],
    [shots, 30, [7.7, 15.5, 23.3, 30], [8, 8, 8, 7]],
    [[], 3, [3], [4]],
    [[], 0, [], []],
  ])("case %#", (list, durationSec, ends, seconds) => {
    const segments = planSourceSegments({ shots: list, durationSec });
    expect(segments.map(({ sourceEnd }) => sourceEnd)).toEqual(ends);
    expect(segments.map((segment) => segment.seconds)).toEqual(seconds);
  });

  it("shares a cut line out between whole words", () => {
    const long = { startSec: 0, endSec: 16, visual: "a", spoken: "“One two, three four five six!”" };
    const parts = planSourceSegments({ shots: [long] }).flatMap((segment) => segment.shots);
    expect(parts.map(({ spoken }) => spoken)).toEqual(["“One two, three", "four five six!”"]);
    expect(parts[1]).toMatchObject({ visual: "a", index: 1, startSec: 0, endSec: 8, sourceStart: 8 });
  });

  it("refuses a model that makes only longer takes", () => {
    // A minimum of 16 against the ceiling of 15 leaves an empty range.
    expect(() => planSourceSegments({ shots, durationRange: { min: 16 } })).toThrow("4–15 秒");
  });
});
