/*
 * Checks how a video node's model, tier, frame, references and stored choices turn into the limits
 * on offer and the values that are sent. Most cases name a model from the built-in catalogue and
 * hand over a bare node; those about references build a scene whose wires end in the node "v". A
 * few put a model of their own into the shared catalogue tables, which are cleared after each
 * test.
 */
import { afterEach, describe, expect, it } from "vitest";
import { KELVO_VIDEO_CAPS, LONGFILM_UPSTREAM_CAP } from "./catalogue";
import { image, sceneOf } from "./scene.fixture";
import type { CatalogEntry, GenerationRecord, Pricing, VideoCaps } from "./types";
import {
  longfilmDurationRequest,
  longfilmNodeRealMax,
  pickVideoMode,
  videoBillableSeconds,
  videoDurationOptions,
  videoMode,
  videoOrientationOf,
  videoPixelLabel,
  videoPlannedSeconds,
  videoResolutionValue,
  videoSecondsRange,
  videoSizeValue,
  videoTierMaxSeconds,
  videoTierOf,
} from "./video-rules";

const scene = sceneOf([]);
/**
 * The id must stay "v", since wires such as "a>v" point at it. The fields are spread last, so a
 * case can replace even the modelId.
 */
const video = (modelId: string, fields: GenerationRecord = {}): GenerationRecord => ({
  id: "v",
  type: "video",
  modelId,
  ...fields,
});

/** Models that exist only here. */
const withCaps = (caps: VideoCaps) => {
  // There is one slot, so a second call within a test replaces the first record.
  KELVO_VIDEO_CAPS["test-model"] = caps;
  return "test-model";
};
// Both tables are module state; without this, a cap set in one test would still apply in the next.
afterEach(() => {
  delete KELVO_VIDEO_CAPS["test-model"];
  delete LONGFILM_UPSTREAM_CAP["test-model"];
});
const duration = (min: number, max: number) => ({ min, max, default: min });

// The order is the pick, the stored wire value, then the default, and a tier counts only if the
// model offers it. 1088p is not offered here, so 480p is read out of "480p横".
it.each<[string, GenerationRecord, string]>([
  ["the pick", { videoTier: "480p", videoResolution: "768p横" }, "480p"],
  [
    "an impossible pick falls back to what is stored",
    { videoTier: "1088p", videoResolution: "480p横" },
    "480p",
  ],
  ["an unreadable value to the default", { videoResolution: "464*832px" }, "768p"],
])("tier: %s", (_, fields, tier) => {
  expect(videoTierOf(scene, video("video-short", fields))).toBe(tier);
});

// The explicit pick beats the stored resolution, which beats the ratio. Of the ratios only 9:16
// means portrait, so a square frame counts as landscape.
it.each<[GenerationRecord, string]>([
  [{ videoOrientation: "landscape", videoResolution: "768p竖" }, "landscape"],
  [{ videoResolution: "768p竖" }, "portrait"],
  [{ videoRatio: "1:1" }, "landscape"],
  [{ videoRatio: "9:16" }, "portrait"],
])("orientation of %o is %s", (fields, orientation) => {
  expect(videoOrientationOf(fields)).toBe(orientation);
});

describe("the longest take", () => {
  it("depends on the tier", () => {
    expect(videoSecondsRange(scene, video("video-value", { videoTier: "1080p" }))).toEqual([4, 15]);
    expect(videoSecondsRange(scene, video("video-value", { videoTier: "720p" }))).toEqual([4, 30]);
    // A bare record without type or tier works too, and the range does not depend on the seconds
    // already picked.
    expect(videoSecondsRange(scene, { modelId: "video-value", videoSeconds: 1 })).toEqual([4, 30]);
  });

  // A ceiling of 0 means that the tier sets no limit. The image rule applies only at 720p and
  // 768p; the 15 at 1080p is that tier's own maximum.
  it.each<[string, string[], GenerationRecord, number]>([
    ["from an image in 16:9", ["a>v"], {}, 0],
    ["without an image", [], {}, 15],
    ["with a voice", ["a>v", "s>v"], {}, 15],
    ["with a video", ["a>v", "c>v"], {}, 15],
    ["upright", ["a>v"], { videoRatio: "9:16" }, 15],
    ["at 480p the rule is silent", [], { videoTier: "480p" }, 0],
    ["at 1080p too", [], { videoTier: "1080p" }, 15],
  ])("of the action model %s", (_, wires, fields, ceiling) => {
    // All three nodes are in every scene, but only the wired ones count as references.
    const around = sceneOf(
      [image("a"), { id: "s", type: "audio", src: "s" }, { id: "c", type: "video", src: "c" }],
      wires,
    );
    expect(videoTierMaxSeconds(around, video("video-prism", fields))).toBe(ceiling);
  });

  // For [2, 60] the lower end is raised to 4 and the upper cut to 30. The separate seconds_max has
  // no such cut, so its 60 stays.
  it.each<[string, Pricing | undefined, [number, number]]>([
    ["a range is held between 4 and 30", { seconds_range: [2, 60] }, [4, 30]],
    ["older bounds only from below", { seconds_min: 2, seconds_max: 60 }, [4, 60]],
    ["nothing known", undefined, [4, 15]],
  ])("of a model without a record: %s", (_, pricing, range) => {
    const entry: CatalogEntry = { id: "new", displayName: "new", pricing };
    const around = sceneOf([], [], { catalog: { image: [], video: [entry], audio: [] } });
    expect(videoSecondsRange(around, video("new"))).toEqual(range);
  });

  it("is the smallest of promise, tier and measurement, and at least 4", () => {
    const id = withCaps({
      duration: duration(4, 30),
      tiers: [
        { id: "768p", label: "", maxSeconds: 15 },
        { id: "480p", label: "" },
      ],
    });
    // At 768p the smallest of 30, 15 and 20 is 15. At 480p the tier has no limit, and its 0 is
    // left out rather than taken as the minimum, which leaves 20.
    LONGFILM_UPSTREAM_CAP[id] = 20;
    expect(longfilmNodeRealMax(scene, video(id, { videoTier: "768p" }))).toBe(15);
    expect(longfilmNodeRealMax(scene, video(id, { videoTier: "480p" }))).toBe(20);
    expect(longfilmNodeRealMax(scene, video("unknown"))).toBe(15);
    // A promise of 2 seconds is lifted to 4, although the measured cap of 20 is still set.
    expect(longfilmNodeRealMax(scene, video(withCaps({ duration: duration(1, 2) })))).toBe(4);
  });
});

describe("lengths on offer", () => {
  // Length, first and last are enough to pin down a list that runs in steps of one second.
  const ends = (options: number[]) => [options.length, options[0], options.at(-1)];
  it("run on into films made in segments, except for segments and character transfer", () => {
    // 4 to 120 inclusive makes 117 entries.
    expect(ends(videoDurationOptions(scene, video("video-fast")))).toEqual([117, 4, 120]);
    const segment = { longform: {}, videoSeconds: 20 };
    // A segment's list ends at the longest take, 15, but its own stored 20 is added so that it
    // stays selectable. The 130 below exceeds the longest film of 120 and is not added.
    expect(videoDurationOptions(scene, video("video-fast", segment)).slice(-2)).toEqual([15, 20]);
    expect(ends(videoDurationOptions(scene, video("video-fast", { ...segment, videoSeconds: 130 })))).toEqual(
      [12, 4, 15],
    );
  });

  it("ask for a film only beyond one take", () => {
    const request = (seconds: number) =>
      longfilmDurationRequest(scene, video("video-fast", { videoSeconds: seconds }));
    // 15 is still one take and gives 0; 16 is the first length that needs a film.
    expect([request(15), request(16)]).toEqual([0, 16]);
  });
});

// The clip lasts 10.6 seconds and the tolerance is half a second: 12 exceeds 11.1 and is cut to
// the whole 10, while 11 stays. Insisting lifts this hold but not the model's maximum, so 60
// becomes 15.
it.each<[string, GenerationRecord, number]>([
  ["held to the reference video", { videoSeconds: 12 }, 10],
  ["within half a second nothing is held back", { videoSeconds: 11 }, 11],
  [
    "held to a video that was pasted into the prompt",
    { videoSeconds: 12, references: [{ id: "pasted", src: "p", kind: "video" }] },
    8,
  ],
  ["the user insists", { videoSeconds: 12, allowRefOverrun: true }, 12],
  ["a film's length never goes out as one take", { videoSeconds: 60, allowRefOverrun: true }, 15],
  ["a character transfer may go on", { videoSeconds: 12, modelId: "minimax_h3_zm_titim" }, 12],
])("seconds sent: %s", (_, fields, seconds) => {
  const clips = [
    { id: "c", type: "video", src: "c", durationSec: 10.6 },
    { id: "pasted", type: "video", src: "p", durationSec: 8 },
  ];
  // The pasted case gets no wire, so its 8 second film is the one that is followed. The reference
  // has no length of its own; the 8 comes from the node with the same id.
  const around = sceneOf(clips, fields.references ? [] : ["c>v"]);
  expect(videoPlannedSeconds(around, video("video-fast", fields))).toBe(seconds);
  // Billed and sent seconds agree because each case stores a length and none is a pose transfer.
  expect(videoBillableSeconds(around, video("video-fast", fields))).toBe(seconds);
});

// The form depends on the model's family: tier with an orientation sign, tier with (1:1) where a
// square is supported, or the tier in capitals. An unknown model takes the last form with the
// fallback tier 768p.
it.each<[string, GenerationRecord, string]>([
  ["video-film", { videoTier: "1088p", videoOrientation: "portrait" }, "1088p竖"],
  ["video-turbo", { videoTier: "480p", videoRatio: "1:1" }, "480p(1:1)"],
  ["video-short", { videoRatio: "1:1", videoOrientation: "portrait" }, "768p竖"],
  ["video-fast", { videoTier: "720p" }, "720P"],
  ["unknown", {}, "768P"],
])("%s with %o is sent as %s", (modelId, fields, value) => {
  expect(videoResolutionValue(scene, video(modelId, fields))).toBe(value);
});

it("sizes follow the frame", () => {
  const at = (videoRatio: string, videoOrientation = "") =>
    video("video-fast", { videoTier: "720p", videoRatio, videoOrientation });
  // 16:9 swaps the stored portrait size. The square keeps the area: the root of 720 × 1280 is 960.
  expect(["9:16", "16:9", "1:1"].map((ratio) => videoSizeValue(scene, at(ratio)))).toEqual([
    "720x1280",
    "1280x720",
    "960x960",
  ]);
  // Without a known tier the size falls back to 720 by 1280, and a ratio other than 1:1 or 16:9
  // leaves it upright. The label below stays empty instead of showing that fallback.
  expect(videoSizeValue(scene, video("unknown", { videoRatio: "4:3" }))).toBe("720x1280");
  expect(videoPixelLabel(scene, at("9:16", "portrait"))).toBe("720 × 1280");
  expect(videoPixelLabel(scene, at("1:1"))).toBe("960 × 960");
  expect(videoPixelLabel(scene, video("unknown"))).toBe("");
});

it("a pose transfer is billed by its reference", () => {
  const id = withCaps({ kind: "motion", duration: duration(4, 15), maxRefVideos: 1 });
  const clip = (durationSec?: number) =>
    sceneOf([{ id: "c", type: "video", src: "c", durationSec }], ["c>v"]);
  // 7.6 is rounded to 8. A clip of unknown length is billed as 5, not as the model's default of 4.
  expect(videoBillableSeconds(clip(7.6), video(id))).toBe(8);
  expect(videoBillableSeconds(clip(), video(id))).toBe(5);
});

it("a content mode keeps what the new type can keep", () => {
  const node = video("video-film", { videoStyleMode: 4 });
  pickVideoMode(node, { type: "漫剧" });
  expect(videoMode(node)).toMatchObject({ id: 6, act: "武戏" });
  // Each pick writes its result to the node, so this one starts from mode 6 and takes act and
  // texture from there; the way back therefore ends at 2, not at the original 4.
  pickVideoMode(node, { type: "真人" });
  expect(videoMode(node)).toMatchObject({ id: 2, realistic: false });
});
