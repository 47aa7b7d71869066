/*
 * Checks how a video card presents its length, from the slider and its locks to the quote for a
 * film split into segments. A node record and a small scene go in; the control, planner entry,
 * cost strip, submit button and hint come out and are compared in the wording that the user reads.
 * The later groups test the rules beneath: how many segments, how long each may be, which model
 * makes them and when one take will do. An empty scene is shared, while nodes are built afresh
 * because unlocking changes them in place.
 */
import { describe, expect, it } from "vitest";
import { KELVO_VIDEO_CAPS } from "./catalogue";
import {
  durationControl,
  longfilmEntry,
  replicateTimeLabel,
  submitForm,
  unlockDuration,
  videoCostStrip,
} from "./duration-control";
import {
  computeLongfilmSegmentMax,
  evaluateDirect30sShortcut,
  longfilmRefShotCount,
  resolveLongfilmShotModel,
} from "./longfilm";
import { longfilmDurationHint, longfilmQuote } from "./longfilm-quote";
import { image, sceneOf } from "./scene.fixture";
import type { GenerationRecord } from "./types";

const scene = sceneOf([]);
/**
 * The fields are spread last, so a case can replace the model or the prompt. No length is set
 * here, which leaves the fallback to the functions under test.
 */
const video = (fields: GenerationRecord = {}): GenerationRecord => ({
  id: "v",
  type: "video",
  modelId: "video-fast",
  prompt: "雨夜追车",
  ...fields,
});

describe("the duration section", () => {
  it("marks where one take ends", () => {
    // On a slider that starts at 4 and goes up by one, 15 is option 11 and the first option beyond
    // one take is 12. (12 − 0.5) / 116 × 100 gives 9.91, so the mark stands halfway between the
    // two stops.
    expect(durationControl(scene, video({ videoSeconds: 15 }))).toMatchObject({
      index: 11,
      splitMark: "9.91",
    });
    // Zero is falsy, so the current length falls back to the first option, 5 for this model; the
    // last resort of 4 is for an empty list.
    const transfer = durationControl(scene, video({ modelId: "minimax_h3_zm_titim", videoSeconds: 0 }));
    expect(transfer).toMatchObject({ current: 5, splitMark: null });
  });

  it.each<[string, GenerationRecord, string]>([
    [
      "of a re-shot one without a span",
      { replicate: { lockedSeconds: true } },
      "这一镜取自原片，时长 6s 由原片决定；要换节奏就换台词或重新分镜，不在这里改秒数。",
    ],
    [
      "of a source's piece",
      { longform: { start: 12.5, end: 78 } },
      "这一段取自原片 0:12.5 → 1:18.0，时长 6s 由原片决定；缝合时按计划时长精确裁齐，不在这里改秒数。",
    ],
    [
      "of a plan's",
      { longform: { kind: "prompt" } },
      "这一段按分镜计划切在，时长 6s 由分镜计划决定；缝合时按计划时长精确裁齐，不在这里改秒数。",
    ],
  ])("explains the fixed length %s, until it is given its own", (_, marker, note) => {
    // The spread is shallow: unlocking a re-shot node writes into the marker object of the table
    // row itself, so a row is good for one run.
    const node = video({ videoSeconds: 6, ...marker });
    // A span is printed only when the end lies after the start, so markers without moments leave
    // it out. 78 s is 780 tenths, which reads as 1:18.0.
    expect(durationControl(scene, node)).toMatchObject({ locked: true, note });
    unlockDuration(node);
    expect(durationControl(scene, node).locked).toBe(false);
  });

  it("leads to the planners only where the slider does not", () => {
    expect(longfilmEntry(scene, video())?.text).toBe("要超过 15 秒？拆成「长片」逐段生成再缝合");
    expect(longfilmEntry(scene, video({ videoSeconds: 40 }))).toBeNull();
    expect(longfilmEntry(scene, video({ src: "x", durationSec: 31 }))?.text).toBe(
      "原片 31s，超过 30 秒？用「长视频」分段重拍",
    );
    // The source's length is rounded before it is compared, so 30.4 counts as 30, while 30.5 would
    // become 31 and be offered the planner.
    expect(longfilmEntry(scene, video({ src: "x", durationSec: 30.4 }))).toBeNull();
  });

  it("rounds a label's tenths into its minutes", () => {
    // Rounding is done once, on the total tenths: 59.96 s becomes 600 tenths and carries into the
    // minute. Rounding after the split would print 0:60.0.
    expect([0, 59.96, 125.04].map(replicateTimeLabel)).toEqual(["0:00.0", "1:00.0", "2:05.0"]);
  });
});

describe("a film made in segments", () => {
  it("is quoted by what it is made from", () => {
    // The node is handed over beside the scene, not placed in it; the wire c>v refers to it by its
    // id.
    const quote = (fields: GenerationRecord, wires: string[] = []) =>
      longfilmQuote(
        sceneOf([{ id: "c", type: "video", src: "c" }], wires),
        video({ videoSeconds: 40, ...fields }),
      );
    expect(quote({ videoSeconds: 15 })).toBeNull();
    // 40 / 15 rounds up to 3 segments, and 40 / 3 rounds to 13 seconds each, so count times
    // average need not equal the target.
    expect(quote({})).toEqual({ target: 40, count: 3, avg: 13, modelMax: 15, shotModelId: "video-fast" });
    // With a shot marker in the prompt this model's limit rises to 30. 40 / 30 would need only 2
    // segments, but the count stays at 3.
    expect(quote({ modelId: "video-value", prompt: "[Shot 1] 开门" })).toMatchObject({
      count: 3,
      modelMax: 30,
    });
    expect(quote({ modelId: "video-value" })).toMatchObject({ modelMax: 15 });
    expect(quote({ modelId: "video-film" }, ["c>v"])).toMatchObject({ shotModelId: "video-fast" });
  });

  it("shows the same numbers on the strip, the button and the hint", () => {
    const node = video({ videoSeconds: 40 });
    expect(videoCostStrip(scene, node)).toEqual(["768p · 3 段 × 约 13 秒", "使用视频额度"]);
    expect(submitForm(scene, node)).toMatchObject({
      splits: true,
      title: expect.stringMatching(/^至少 3 段.*40 秒/),
    });
    expect(longfilmDurationHint(scene, node)).toMatchObject({
      text: "超过单段上限 15s：拆约 3 段生成，再缝成 40s",
    });
    // No director plans fewer.
    expect(longfilmDurationHint(scene, video({ videoSeconds: 30 })).text).toContain("拆约 3 段");
    expect(videoCostStrip(scene, video({ videoSeconds: 8 }))[0]).toBe("768p · 8 秒");
    expect(submitForm(scene, video({ videoSeconds: 8 })).splits).toBe(false);
  });

  it.each([
    [0, 15, 1],
    [12, 15, 1],
    [16, 15, 2],
    [100, 15, 7],
    [10, 4, 3],
  ])("%i s in segments of at most %i s: %i", (seconds, max, count) => {
    // A division rounded up, with one as its floor: 100 / 15 is 6.67 and gives 7, and zero seconds
    // still give 1. The quote's higher minimum does not apply here.
    expect(longfilmRefShotCount(seconds, max)).toBe(count);
  });
});

describe("one take after all", () => {
  const capsTable = KELVO_VIDEO_CAPS;
  it.each([
    ["it fits", { targetSeconds: 15 }, "split-only", ""],
    ["nothing makes 31 s", { targetSeconds: 31 }, "split-only", ""],
    [
      "an image is enough",
      { modelId: "video-prism", tier: "768P", targetSeconds: 24 },
      "prism-add-image",
      "添加参考图直出 切性价比版直出 24s",
    ],
    [
      "it has an image",
      { modelId: "video-prism", refImagesCount: 1, targetSeconds: 24 },
      "switch-value-30s",
      "切性价比版单段直出 24s",
    ],
    ["it is the value version", { modelId: "video-value", targetSeconds: 20 }, "split-only", ""],
    ["too many videos", { modelId: "video-fast", refVideosCount: 2, targetSeconds: 20 }, "split-only", ""],
  ])("%s", (_, given, kind, labels) => {
    const advice = evaluateDirect30sShortcut({ ...given, capsTable });
    // The labels are joined in order, so adding an image must come before the switch to the value
    // version.
    expect([advice.kind, advice.actions.map(({ label }) => label).join(" ")]).toEqual([kind, labels]);
  });
});

describe("the model of the segments", () => {
  const choose = (given: Parameters<typeof resolveLongfilmShotModel>[0]) => {
    // The default table stands before the spread so that a case can put its own in its place.
    const { modelId, forced, continuationEngine } = resolveLongfilmShotModel({
      capsTable: KELVO_VIDEO_CAPS,
      ...given,
    });
    return [modelId, forced, continuationEngine];
  };
  it("is the user's own unless it lacks what the mode needs", () => {
    expect(choose({ nodeModelId: "video-film" })).toEqual(["video-film", false, "none"]);
    expect(choose({ nodeModelId: "video-film", mode: "chain" })).toEqual([
      "video-prism",
      true,
      "ref2va-tail",
    ]);
    expect(choose({ nodeModelId: "video-film", source: "ref" })).toEqual(["video-fast", true, "ref2va-tail"]);
    expect(choose({ nodeModelId: "video-frames" })).toEqual(["video-prism", true, "none"]);
    expect(choose({ nodeModelId: "video-fast", blockedIds: ["video-fast"] })).toEqual([
      "video-prism",
      true,
      "none",
    ]);
    expect(choose({ nodeModelId: "minimax_h3_zm_titim" })[0]).toBe("video-prism");
  });
  it("relays frames when none can continue, and is never empty", () => {
    const capsTable = { "video-frames": KELVO_VIDEO_CAPS["video-frames"] };
    expect(choose({ nodeModelId: "x", mode: "hybrid", capsTable })).toEqual([
      "video-frames",
      true,
      "frames-legacy",
    ]);
    // Even without a single model to choose from, an id comes back, and it is not reported as
    // forced.
    expect(choose({ capsTable: {} })).toEqual(["video-fast", false, "none"]);
  });

  it.each([
    ["a long take from images", {}, 30],
    ["continuing a clip", { mode: "hybrid" as const }, 15],
    ["upright", { ratio: "9:16" }, 15],
    ["forced to split", { forceSplit: true }, 15],
    ["measured", { upstreamCaps: { "video-prism": 12 } }, 12],
  ])("may be given segments: %s", (_, given, max) => {
    const shot = { shotModelId: "video-prism", capsTable: KELVO_VIDEO_CAPS };
    // The first and the last row differ only in the upstream cap, which brings the 30 s down to
    // 12.
    expect(computeLongfilmSegmentMax({ ...shot, ...given })).toBe(max);
  });
});

it("an image wired in lifts the action model's limit while the user drags", () => {
  // 24 s lies between the 15 s of one take without an image and the 30 s with one, so the wire
  // alone decides whether the hint is active.
  const node = video({ modelId: "video-prism", videoSeconds: 24 });
  expect(longfilmDurationHint(scene, node).actions[0]).toEqual({
    action: "reference",
    label: "添加参考图直出",
  });
  expect(longfilmDurationHint(sceneOf([image("a")], ["a>v"]), node).active).toBe(false);
});
