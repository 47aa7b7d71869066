/*
 * Checks the planning of long films stage by stage: finding events, dividing the film into shots,
 * validating the plan and reviewing the finished film. The cases are mostly tables of small inputs
 * with compact strings as expectations, so a row shows the whole outcome at a glance. Later stages
 * partly run on real output of earlier ones: planOf passes built events to the planner, and two
 * rows of the validation table use its plans. Many rows sit just on either side of a threshold, so
 * changing a tolerance in the code shows up here.
 */
import { describe, expect, it } from "vitest";
import { reviewBuild } from "./build-review";
import { buildEvents } from "./events";
import { type PlanCheckInput, validatePlan } from "./plan-check";
import { planShots, type ShotPlanOptions, summarize } from "./shot-planner";

/**
 * Two words with silence between them: the first ends at `time`, the second begins `gap` seconds
 * later. pauseAt(10) is silent from 10 to 10.5.
 */
const pauseAt = (time: number, gap = 0.5) => [
  { start: time - 0.2, end: time, word: "a" },
  { start: time + gap, end: time + gap + 0.2, word: "b" },
];

describe("the events of a film of 20 s", () => {
  // A row holds the film's evidence and the expected "end label" of its events in order. The two
  // breaths pin the pause threshold between 0.34 s and 0.36 s, and the cuts at 0.6 and 19.4 show
  // that the margins include their limits.
  it.each<[string, Parameters<typeof buildEvents>[0], string[]]>([
    ["cuts at its very ends do not count", { sceneCuts: [0.6, 19.4] }, ["20 片尾"]],
    [
      "a pause joins a nearby cut",
      { sceneCuts: [10.8], transcript: { words: pauseAt(10) } },
      ["10.8 原片剪辑点", "20 片尾"],
    ],
    [
      "a breath is no pause",
      { transcript: { words: [...pauseAt(5, 0.34), ...pauseAt(5.74, 0.36)] } },
      ["5.74 气口", "20 片尾"],
    ],
    ["a fragment joins the event before it", { sceneCuts: [5, 6.3] }, ["6.3 原片剪辑点", "20 片尾"]],
    [
      "a cut stays where it is, whatever pause follows it",
      { sceneCuts: [1.4, 9], transcript: { words: [...pauseAt(4), ...pauseAt(10.5)] } },
      ["4 气口", "9 原片剪辑点", "20 片尾"],
    ],
    [
      "a new scene beats a hand-over",
      {
        samples: [
          { time: 0, scene: "厨房" },
          { time: 8, scene: "街头", handoff: "有人进来" },
        ],
      },
      ["8 换场迹象", "20 片尾"],
    ],
    ["a sentence ends one", { transcript: { segments: [{ end: 9 }] } }, ["9 语义段末", "20 片尾"]],
  ])("%s", (_, film, ends) => {
    // The row can override the duration, but none does, so the last event ends at 20.
    const { events } = buildEvents({ duration: 20, ...film });
    expect(events.map(({ end, boundary }) => `${end} ${boundary.label}`)).toEqual(ends);
  });

  // The columns are the frame times, the source cuts and the scene expected for each of the two
  // events.
  it.each([
    ["each by one of its own", [1.67, 8.33, 11.67], [], ["厨房", "街头"]],
    ["not by one right before them", [1.67, 7.8, 9], [8], ["厨房", "街头"]],
    ["by the next one's where there is no other", [8.33, 15], [], ["街头", "街头"]],
  ])("are told %s where a frame shows another scene", (_, times, sceneCuts, scenes) => {
    // Frames before 8 s show the kitchen, later ones the street. Only the frame at 8.33 reports a
    // hand-over, so the middle row relies on its cut at 8: the frame at 7.8 is nearer to it than
    // the one at 9, yet must not name the second event.
    const samples = times.map((time) => ({
      time,
      scene: time < 8 ? "厨房" : "街头",
      handoff: time === 8.33 ? "进门" : "",
    }));
    const { events } = buildEvents({ duration: 20, samples, sceneCuts });
    expect(events.map(({ scene }) => scene)).toEqual(scenes);
  });

  it("are told by their frame, else their speech, and say what was missing", () => {
    // Twenty characters are cut to sixteen and an ellipsis.
    const seen = buildEvents({ duration: 20, samples: [{ time: 1, observed: "字".repeat(20) }] });
    expect(seen.events[0]).toMatchObject({ title: `${"字".repeat(16)}…`, role: "开场", confidence: 0.9 });
    // A gap of 0.1 s is no pause, so both words fall into one event and make up its title.
    const heard = buildEvents({ duration: 20, transcript: { words: pauseAt(3, 0.1) } });
    expect(heard.events[0]).toMatchObject({ title: "a b", role: "台词推进", chars: 2 });
    expect([seen.mode, heard.mode, heard.notes]).toEqual([
      "visual",
      "structural",
      [expect.stringContaining("没有画面")],
    ]);
  });
});

/**
 * Plans a film from source cuts and from `changes`, frames that merely report a change of picture
 * and so give weaker places to split.
 */
function planOf(duration: number, sceneCuts: number[], options: ShotPlanOptions, changes: number[] = []) {
  const { events } = buildEvents({
    duration,
    sceneCuts,
    samples: changes.map((time) => ({ time, change: "变" })),
  });
  // The options come last, so a case can replace the limit of 15 s.
  return planShots({ duration, events, modelMax: 15, ...options });
}

describe("the generations", () => {
  // A row holds the arguments of planOf, each shot's "end reason", the strategy and a fragment of
  // the notes. For 33 s with a limit of 30, splitting at the limit would leave 3 s, hence 16.5
  // twice. For 30 s with cuts at 6 and 8, the second cut is skipped and the rest is split 15 s
  // after the first, at 21.
  it.each<[Parameters<typeof planOf>, string, string, string?]>([
    [[26, [12], { singleMax: 30 }], "12 event, 26 end", "event"],
    [[12, [3.5], { singleMax: 30 }], "12 end", "single", "1 处内容断点"],
    [[20, [3], {}], "15 model-limit, 20 end", "model-limit", "15s 处按模型上限切开"],
    [[40, [], {}, [14, 28]], "14 model-limit, 28 model-limit, 40 end", "model-limit", "14s 按模型上限断开"],
    [[30, [6, 8], {}], "6 event, 21 model-limit, 30 end", "events+model-limit", "跳过 8s"],
    [[33, [], { modelMax: 30 }], "16.5 rebalanced, 33 end", "rebalanced", "33s 的尾段"],
    [[32, [29], { modelMax: 30 }], "16 rebalanced, 32 end", "rebalanced"],
    [[30, [10, 14], { modelMax: 30, maxShots: 2 }], "14 event, 30 end", "event", "段数超过 2"],
    [[26, [5, 10, 20], { multiShot: true }], "10 event, 20 event, 26 end", "multi-shot"],
    [[31, [], { modelMax: 40, shotMaxSeconds: 30, multiShot: true }], "30 model-limit, 31 end", "multi-shot"],
  ])("of %j end at %s", (film, ends, strategy, note = "") => {
    const plan = planOf(...film);
    expect(plan.shots.map(({ end, cutReason }) => `${end} ${cutReason}`).join(", ")).toBe(ends);
    expect(plan.strategy).toBe(strategy);
    // Rows without a note compare with "", which any text contains.
    expect(plan.notes.join()).toContain(note);
  });

  it("cover their span, and keep inner cuts", () => {
    // A hundredth over a whole second is tolerated, two ask for one second more, and a film of 2 s
    // is raised to 4.
    expect([22.01, 22.02, 2].map((span) => planOf(span, [], { modelMax: 30 }).shots[0].seconds)).toEqual([
      22, 23, 4,
    ]);
    // The cut at 5 lies inside the first shot, which ends at 10 and therefore covers two events.
    const plan = planOf(26, [5, 10, 20], { multiShot: true });
    expect(plan.shots[0]).toMatchObject({
      cuts: [{ at: 5, offset: 5, label: "原片剪辑点" }],
      eventIds: ["ev-1", "ev-2"],
    });
    // The ends at 10 and 20 count as source cuts; the film's own end does not, and the cut at 5 is
    // listed separately.
    expect(summarize(plan)).toBe("4 个内容事件 · 3 段 · 2 处原片剪辑点 · 段内 1 个剪辑点");
  });
});

/**
 * A valid first shot of 5 s followed by the one under test. `more` is spread last, so it can
 * replace the start without moving the end, which is how the gap of 0.06 s arises.
 */
const two = (span: number, seconds: number, more = {}) => ({
  shots: [
    { start: 0, end: 5, span: 5, seconds: 5 },
    { start: 5, end: 5 + span, span, seconds, ...more },
  ],
});

// Pairs of rows enclose the tolerances: 12.05 s in a take of 12 passes and 12.4 does not; 15.05 s
// fits a reference window of 15 and 15.06 does not; 39 characters in 6 s pass and 40 are too
// dense.
it.each<[PlanCheckInput, string[]]>([
  [{}, ["NO_SHOTS"]],
  [{ plan: two(12.05, 12), target: 17.2 }, []],
  [{ plan: two(12.4, 12), target: 17.7 }, ["COVERAGE", "SHOT_TRUNCATE 1"]],
  [{ plan: two(3, 3, { start: 5.06 }) }, ["GAP", "SHOT_TOO_SHORT 1"]],
  [{ plan: two(12, 12), model: { maxSeconds: 15, tierMax: 10 } }, ["SHOT_TOO_LONG 1"]],
  [{ plan: two(15.05, 16), caps: { refVideoMaxSeconds: 15 }, refs: { videos: 1, images: 20 } }, []],
  [
    { plan: two(15.06, 16), caps: { refVideoMaxSeconds: 15, maxRefVideos: 0 }, refs: { videos: 1 } },
    ["REF_VIDEO_UNSUPPORTED", "REF_WINDOW 1"],
  ],
  [
    { plan: two(6, 6), caps: { maxRefVideos: 1, maxRefImages: 0 }, refs: { videos: 2, images: 1 } },
    ["REF_VIDEO_COUNT", "REF_IMAGE_COUNT"],
  ],
  [{ plan: two(6, 6), caps: { refImageRequired: true }, refs: { images: 0 } }, ["REF_IMAGE_REQUIRED"]],
  [{ plan: two(6, 6, { chars: 39 }), audio: { mode: "narration", ttsAvailable: false } }, ["NO_TTS"]],
  [
    { plan: two(6, 6, { chars: 40 }), audio: { mode: "original", hasSourceAudio: false } },
    ["NO_SOURCE_AUDIO", "DIALOGUE_DENSE 1"],
  ],
  [{ plan: planOf(20, [], {}) }, ["MODEL_LIMIT_CUT", "NO_EVIDENCE_CUT"]],
  [{ plan: planOf(12, [6], { multiShot: true }) }, ["MULTISHOT", "SINGLE_SHOT"]],
])("the check before generating, case %#", (input, codes) => {
  const { ok, errors, warnings, infos } = validatePlan(input);
  // The expected codes follow this order of severity, so moving a check to another level can break
  // a row even if its code stays.
  const found = [...errors, ...warnings, ...infos];
  // A negative index belongs to a finding about the whole plan, which is listed without a number.
  expect(found.map(({ code, shotIndex }) => (shotIndex < 0 ? code : `${code} ${shotIndex}`))).toEqual(codes);
  // Warnings and infos leave the plan usable.
  expect(ok).toBe(errors.length === 0);
});

// Against a plan of two shots of 15 s, a film of 30.5 s and a shot of 15.5 s still pass, while
// 30.7 s and a shot of 13 s are reported. An empty result counts one failure, though the missing
// sound is listed as well.
it.each([
  [{ durationSec: 30.5, audioSec: 30, segments: 2, shotDurations: [15.5, 15] }, "技术项全部通过", []],
  [{ durationSec: 30.7, audioSec: 30 }, "2 项需要复看", ["计划 30s，实际 30.7s", "音轨 30s 短于画面 30.7s"]],
  [
    { durationSec: 30, audioSec: 30, segments: 1, shotDurations: [15, 13] },
    "2 项需要复看",
    ["计划 2 段，实际缝合 1 段", "第 2 段与计划差 2s"],
  ],
  [{}, "1 项失败", ["读不出成片时长", "没有检测到音轨"]],
])("the review of %j", (result, summary, details) => {
  const review = reviewBuild({
    plan: { total: 30, shots: [{ span: 15 }, { span: 15 }] },
    result,
    audioExpected: true,
  });
  expect(review).toMatchObject({ summary, ok: details.length === 0 });
  // Compares the details of the checks that did not pass, in their order.
  expect(review.checks.filter(({ level }) => level !== "ok").map(({ detail }) => detail)).toEqual(details);
});
