/*
 * Runs the arithmetic planners on small inputs and compares the cut times, strategies and
 * whole-second lengths they return. A source goes through planSegments, then toShots, then
 * validatePlan, while beats and script lines are checked on their segments directly. The cases
 * share no state, so their order is free.
 */
import { expect, it } from "vitest";
import { mergeBeats, planFromBeats, planFromScript } from "./beat-planner";
import { validatePlan } from "./plan-check";
import { toShots } from "./segment-plan";
import { planSegments, type SegmentOptions } from "./source-planner";

/** One long word between each two pauses. */
const pausesAt = (...times: number[]) =>
  [0, ...times].map((time, at) => ({ start: time + 0.5, end: times[at] ?? time + 1, word: "字" }));
/**
 * Only 0.1 s lies between two words, so the cuts expected below, 11.9 and 20.9, are ends of words.
 */
const unbroken = Array.from({ length: 30 }, (_, at) => ({ start: at, end: at + 0.9, word: "字" }));

// Pauses last half a second and a cut falls where one starts. In the last row the only pause, at
// 17, would leave a first segment above 15 s, so the cut goes to the middle, 22 / 2 = 11.
it.each<[string, SegmentOptions, number[], string, boolean?]>([
  ["between words", { duration: 30, words: unbroken }, [11.9, 20.9], "word", true],
  ["evenly", { duration: 30 }, [10, 20], "even"],
  ["at its one cut", { duration: 12, cuts: [5] }, [5], "scene"],
  ["not near its start", { duration: 12.4, cuts: [3.5] }, [], "single"],
  ["at pauses", { duration: 40, words: pausesAt(9.5, 19.5, 30.7) }, [9.5, 19.5, 30.7], "pause"],
  ["at a cut rather than a pause", { duration: 20, words: pausesAt(10), cuts: [11.5] }, [11.5], "scene"],
  ["off the middle of a tail", { duration: 20, words: pausesAt(8) }, [8], "pause"],
  ["late rather than in a line", { duration: 26, words: pausesAt(14.4) }, [14.4], "pause"],
  ["by force", { duration: 20, words: pausesAt(4) }, [10], "pause", true],
  ["never beyond the model's limit", { duration: 22, words: pausesAt(17) }, [11], "pause", true],
])("a source is cut %s", (_, options, cuts, strategy, midSentence = false) => {
  const plan = planSegments(options);
  expect(plan).toMatchObject({ cuts, strategy });
  expect(plan.segments[0].midSentence).toBe(midSentence);
  // Right cut times are not enough: the rows made from them must also stay within 15 s each.
  expect(
    validatePlan({ plan: { shots: toShots(plan), total: plan.total }, model: { maxSeconds: 15 } }).errors,
  ).toEqual([]);
});

const weighing = (...weights: number[]) => weights.map((weight) => ({ weight }));
// The seconds add up to the total in each row. With a limit of 12, the two heavy beats of the 36 s
// film stop at 12 and the light ones share the other 12 as 6 and 6.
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
  // Seven characters share 11 s: three get 11 × 3 / 7 = 4.7, rounded to 5, and four get the other
  // 6.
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
  // Rounding must not pile up: 189 / 20 is 9.45 s a line, and steps of a plain 9 s would be 8.55 s
  // early by the last one.
  const early = segments.map(({ start }, at) => Math.abs(start - (at * total) / count));
  expect(Math.max(...early)).toBeLessThanOrEqual(0.5);
  expect(segments.every(({ span, seconds }) => span === seconds && Number.isInteger(span))).toBe(true);
});

it("warns of a segment that speaks much faster than the film", () => {
  // 150 characters in 30 s make 300 a minute. The first two segments run at 375 and 450, hence
  // drifts of 0.25 and 0.5.
  const beats = [50, 60, 40].map((chars, at) => ({ text: "字".repeat(chars), seconds: at < 2 ? 8 : 14 }));
  expect(toShots(planFromBeats({ total: 30, beats })).slice(0, 2)).toMatchObject([
    { drift: 0.25, warn: false },
    { drift: 0.5, warn: true },
  ]);
});
