import { expect, it } from "vitest";
import { mergeBeats, planFromBeats, planFromScript } from "./beat-planner";

const weighing = (...weights: number[]) => weights.map((weight) => ({ weight }));
it.each([
  [{ total: 60 }, [30, 30]],
  [{ total: 30, beats: [{ seconds: 6 }, { seconds: 12 }, { seconds: 12 }] }, [6, 12, 12]],
  [{ total: 60, modelMax: 15, beats: weighing(30, 10, 10, 10) }, [15, 15, 15, 15]],
  [{ total: 30, beats: weighing(100, 1, 1) }, [22, 4, 4]],
  [{ total: 30, beats: weighing(1, 1, 1, 1) }, [8, 7, 8, 7]],
  [{ total: 36, modelMax: 12, beats: weighing(1, 1, 20, 20) }, [6, 6, 12, 12]],
  [{ total: 30, modelMax: 15, beats: Array(10).fill({}), maxCount: 6 }, [5, 5, 5, 5, 5, 5]],
  [{ total: 0 }, []],
])("beats %j last %j", (options, seconds) => {
  expect(planFromBeats(options).segments.map((segment) => segment.seconds)).toEqual(seconds);
});

it("a script's length is shared out by its lines, and no line is lost", () => {
  const beats = ["一二", "三", "四五六", "七"].map((line, at) => ({ line, prompt: `图${at}` }));
  expect(planFromScript({ total: 11, beats }).segments).toMatchObject([
    { text: "一二三", prompt: "图0 图1", seconds: 5 },
    { text: "四五六七", prompt: "图2 图3", seconds: 6 },
  ]);
  expect(mergeBeats([{ line: "Hello." }, { line: "Bye" }], 1)[0].line).toBe("Hello. Bye");
});

it.each([
  [20, 189],
  [14, 132],
  [9, 76],
])("%i equal lines over %i s: each picture comes with its words", (count, total) => {
  const beats = Array.from({ length: count }, () => ({ line: "一二三四五六" }));
  const { segments } = planFromScript({ total, modelMax: 15, beats });
  const early = segments.map(({ start }, at) => Math.abs(start - (at * total) / count));
  expect(Math.max(...early)).toBeLessThanOrEqual(0.5);
  expect(segments.every(({ span, seconds }) => span === seconds && Number.isInteger(span))).toBe(true);
});
