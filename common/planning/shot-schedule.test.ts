/*
 * Checks the way from a film's length and speech to timed shots with their lines, and then the
 * edits made to a draft of them. Small builders make transcripts with exact word times, so each
 * expected cut or line can be worked out by hand. The draft functions change the draft they are
 * given, which is why each test builds its own.
 */
import { describe, expect, it } from "vitest";
import { soundOf } from "../prompts/structured-prompt";
import { changeReplicateShotCount, type PlanDraft, setReplicateCut, setShotLine } from "./plan-draft";
import { planShotSchedule, type ScheduleOptions, sliceDialogueText } from "./shot-schedule";

/** Four characters a second, with a pause after each of these moments. */
const speech = (total: number, ...pauses: number[]) => ({
  segments: [],
  words: Array.from({ length: total }, (_, at) => ({
    start: pauses.includes(at) ? at + 0.4 : at,
    end: at + 1,
    word: "四个字啊",
  })),
});
/**
 * The default range stands before the spread, so that a case can replace it.
 */
const plan = (options: Omit<ScheduleOptions, "range"> & Partial<ScheduleOptions>) =>
  planShotSchedule({ range: [4, 15], ...options });

// The wished count is the length over 8 s, rounded: 35 s gives 4 shots of 8.75. With 7 s and takes
// of 4 to 6, one shot would be too long, so two short ones win. The strategy names where the
// candidates came from, even if none fits: a lone pause at 2 s ends in even cuts but is still
// "pause".
it.each<[Parameters<typeof plan>[0], string, number[]]>([
  [{ duration: 0 }, "empty", []],
  [{ duration: 35 }, "even", [8.75, 17.5, 26.25, 35]],
  [{ duration: 3 }, "even", [3]],
  [{ duration: 7, range: [4, 6] }, "even", [3.5, 7]],
  [{ duration: 40, range: [4, 30], targetSeconds: 20, maxSecondsCap: 15 }, "even", [13.33, 26.67, 40]],
  [{ duration: 24, range: [1, 15], transcript: speech(24, 2, 7, 17) }, "pause", [7, 17, 24]],
  [{ duration: 24, transcript: speech(24, 2) }, "pause", [8, 16, 24]],
  [
    { duration: 16, transcript: { ...speech(16), segments: [{ start: 0, end: 6, text: "" }] } },
    "segment",
    [6, 16],
  ],
  [{ duration: 16, transcript: speech(16, 7), preferCuts: [10] }, "scene", [10, 16]],
  [{ duration: 16, transcript: speech(16, 7), preferCuts: [10], preferDialogue: true }, "pause", [7, 16]],
])("schedule %#", (options, strategy, ends) => {
  const { shots, strategy: found } = plan(options);
  expect([found, shots.map(({ end }) => end)]).toEqual([strategy, ends]);
});

it("cuts where both shots keep the film's pace", () => {
  // Silent for four seconds in the middle: only the cut at 6 would leave all the silence to one shot.
  const words = speech(16, 8).words.filter(({ start }) => start < 6 || start >= 10);
  // This adds 8 as a candidate. A cut there leaves 24 characters in 8 s on both sides, 180 a
  // minute like the whole film; a cut at 6 would give 240 and 144.
  const segments = [{ start: 0, end: 8, text: "" }];
  expect(
    plan({ duration: 16, transcript: { words, segments } }).shots.map(({ end, warn }) => [end, warn]),
  ).toEqual([
    [8, false],
    [16, false],
  ]);
});

it.each([
  [4, "Hello world! Bye."],
  [2.5, "Hello world"],
  [3.3, "Hello world。Bye"],
])("the line until %d s is %s", (end, line) => {
  // "Bye" has its middle at 3.25, so a cut at 3.3 keeps it. The sentence runs to 3.8, more than
  // 0.18 s past that cut, so the line is built from words, and the gap of 0.7 s becomes a full
  // stop.
  const words = [
    { start: 0, end: 1, word: "Hello" },
    { start: 1, end: 2, word: "world" },
    { start: 2.7, end: 3.8, word: "Bye" },
  ];
  expect(
    sliceDialogueText({ words, segments: [{ start: 0, end: 3.8, text: " Hello world! Bye." }] }, 0, end),
  ).toBe(line);
});

/** Each sentence is said from its second on, a character in a fifth of one. */
function said(...sentences: [number, string][]) {
  const segments = sentences.map(([start, text]) => ({ start, end: start + soundOf(text).length / 5, text }));
  const words = segments.flatMap(({ start, text }) =>
    [...soundOf(text)].map((word, at) => ({ word, start: start + at / 5, end: start + (at + 1) / 5 })),
  );
  return { words, segments };
}

// The second sentence has 15 characters from 13.5 to 16.5. At 14 s only 2 lie before the cut,
// which is few enough to move the whole sentence to the later shot; at 15.2 s they part 8 to 7,
// and it is split.
it.each([
  [14, "贵是贵点。", "我妈用了半年锅底还是跟新的一样"],
  [15.2, "贵是贵点，我妈用了半年锅底", "还是跟新的一样"],
  [16.2, "贵是贵点，我妈用了半年锅底还是跟新的一样", ""],
  [12.9, "贵是贵点", "我妈用了半年，锅底还是跟新的一样"],
])("a cut at %d s loses no word of a sentence that reaches over it", (cut, before, after) => {
  const speech = said([12.3, "贵是贵点。"], [13.5, "我妈用了半年，锅底还是跟新的一样"]);
  expect([sliceDialogueText(speech, 0, cut), sliceDialogueText(speech, cut, 20)]).toEqual([before, after]);
});

it("a sentence whose end is timed too early gives its last word to one shot only", () => {
  const speech = said([0, "下午四点还烫嘴。"], [2, "真的。"]);
  // The sentence now seems to end before the cut and differs from the shot's words by 2
  // characters, which is tolerated. Only the check against the neighbouring word shows that it
  // also holds what the next shot says.
  speech.segments[0].end = 1;
  expect([sliceDialogueText(speech, 0, 1.1), sliceDialogueText(speech, 1.1, 4)]).toEqual([
    "下午四点还",
    "烫嘴，真的",
  ]);
});

it("what is said after a pause stays in its shot, also where it ends a sentence", () => {
  const [first, last] = [
    said([0.2, "这家面馆开了二十年，四点就起来熬汤，一碗牛肉面，"]),
    said([6.8, "十二块。"]),
  ];
  // The last 3 of 24 characters would be few enough to be drawn back into the first shot. The
  // pause from 4.4 to 6.8 s prevents that.
  const words = [...first.words, ...last.words];
  const segments = [
    { start: 0.2, end: 7.4, text: "这家面馆开了二十年，四点就起来熬汤，一碗牛肉面，十二块。" },
  ];
  expect(sliceDialogueText({ words, segments }, 0, 6.6)).toBe("这家面馆开了二十年四点就起来熬汤一碗牛肉面");
  expect(sliceDialogueText({ words, segments }, 6.6, 12)).toBe("十二块");
});

describe("a draft", () => {
  function draftOf(duration: number, more: Partial<PlanDraft> = {}): PlanDraft {
    const schedule = plan({ duration });
    const draft: PlanDraft = { ...schedule, plan: schedule, ...more };
    for (const [at, shot] of draft.plan.shots.entries()) {
      setShotLine(draft, at, `第${at + 1}句`);
      shot.prompt = `画面${at + 1}`;
    }
    return draft;
  }
  const shown = ({ plan: { shots } }: PlanDraft) => shots.map(({ end, text }) => `${end} ${text}`);

  // The neighbouring cuts are at 8 and 24, and both shots must last 4 to 15 s, so this cut can
  // move only between 12 and 20.
  it.each([
    [9, 12],
    [30, 20],
    [16.01, 16],
  ])("has its cut at 16 s dragged to %d s stop at %d s, and the lines stay", (time, cut) => {
    const draft = draftOf(32);
    expect(setReplicateCut(draft, 1, time)).toBe(cut !== 16);
    expect(shown(draft)).toEqual(["8 第1句", `${cut} 第2句`, "24 第3句", "32 第4句"]);
  });

  it.each([
    [false, 10],
    [true, 11],
  ])("that covers its spans (%s) asks 10.4 s as %i", (coversSpans, seconds) => {
    const draft = draftOf(32, { coversSpans });
    setReplicateCut(draft, 0, 10.4);
    expect(draft.plan.shots[0].seconds).toBe(seconds);
    expect(draft.plan.shots.map(({ cutLabel }) => cutLabel)).toEqual([
      "手动调整",
      "手动调整",
      undefined,
      "片尾",
    ]);
  });

  // Joining puts both lines and both descriptions into one shot. Splitting it again leaves the
  // text with the earlier half, and the new shot starts empty. Halving a shot of 7 s would give
  // 3.5, and joining two of 8 s would give 16, so both are refused with a message.
  it("loses no line and no description when shots are added and joined", () => {
    const draft = draftOf(21);
    changeReplicateShotCount(draft, -1);
    expect(shown(draft)).toEqual(["14 第1句\n第2句", "21 第3句"]);
    expect(draft.plan.shots[0].prompt).toBe("画面1；画面2");
    changeReplicateShotCount(draft, 1);
    expect(shown(draft)).toEqual(["7 第1句\n第2句", "14 ", "21 第3句"]);
    expect(changeReplicateShotCount(draft, 1)).toBe("最长的一段只有 7s，再切就短于 4s 下限了");
    expect(changeReplicateShotCount(draftOf(32), -1)).toContain("都会超过 15s");
  });
});
