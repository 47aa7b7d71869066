/*
 * Runs `videoRefIssues` over small scenes with one film, one reference clip and sometimes a
 * picture, and compares a shortened form of its result. Each row of the table overrides a few
 * fields of a film that raises no issue by itself, so an issue that appears comes from the
 * override. Issues are reduced to the first six characters of their text and the labels of their
 * actions, which pins their order and their buttons but not the full wording.
 */
import { expect, test } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "./catalogue";
import { videoRefIssues } from "./reference-issues";
import { image, sceneOf } from "./scene.fixture";
import type { GenerationRecord } from "./types";

/**
 * The odd length of 10.6 s tells the exact length from the whole seconds offered on a button. 1080
 * by 1920 is exactly 9:16, the ratio of the default film.
 */
const clip = (fields: GenerationRecord = {}): GenerationRecord => ({
  id: "clip",
  type: "video",
  title: "舞",
  status: "ready",
  src: "kelvo-media://media/clip.mp4",
  durationSec: 10.6,
  mediaWidth: 1080,
  mediaHeight: 1920,
  ...fields,
});

/** The actions of each issue, by their labels. */
function issues(fields: GenerationRecord, source = clip(), picture?: GenerationRecord) {
  const node = {
    id: "v",
    type: "video",
    modelId: "video-fast",
    videoRatio: "9:16",
    videoSeconds: 5,
    ...fields,
  };
  // The edge from "face" is there even when no picture is passed; it then leads from no node and
  // adds no reference.
  const scene = sceneOf([node, source, ...(picture ? [picture] : [])], ["clip>v", "face>v"]);
  return videoRefIssues(scene, node).map(({ text, actions }) => [
    text.slice(0, 6),
    ...actions.map(({ label }) => label),
  ]);
}

// Columns are name, expected issues, film fields, clip and picture; an omitted clip falls back to
// the default one. The margin is half a second: 11 s stays within 10.6 + 0.5 = 11.1, while 12 s
// goes beyond it.
test.each<[string, string[][], GenerationRecord, GenerationRecord?, GenerationRecord?]>([
  ["half a second too long is nothing", [], { videoSeconds: 11 }],
  ["seconds without a reference", [["成片选了 1", "按 10s 出", "就要 12s"]], { videoSeconds: 12 }],
  ["wanted so", [["已允许超出参", "改回 10s"]], { videoSeconds: 12, allowRefOverrun: true }],
  [
    "never less than the shortest take",
    [["成片选了 5", "按 4s 出", "就要 5s"]],
    {},
    clip({ durationSec: 3 }),
  ],
  ["the shortest take", [["成片选了 4"]], { videoSeconds: 4 }, clip({ durationSec: 3 })],
  ["a film in segments", [], { videoSeconds: 40 }],
  ["another frame", [["参考视频是 ", "改成 9:16"]], { videoRatio: "16:9" }],
  ["a closer picture", [["参考图（10"]], {}, clip(), image("face", { mediaWidth: 1000, mediaHeight: 1000 })],
  ["a long reference", [["参考视频 2", "用长视频分段（整条 20s）"]], {}, clip({ durationSec: 20 })],
  ["nothing is known of it", [], { videoSeconds: 12 }, clip({ durationSec: 0, mediaWidth: 0 })],
  ["a model that takes no video", [], { modelId: "video-short", videoSeconds: 12 }],
  [
    "a character transfer goes on by itself",
    [["参考视频长 "], ["参考视频为 "]],
    { modelId: CHARACTER_TRANSFER_VIDEO_MODEL, videoSeconds: 12, videoOrientation: "landscape" },
  ],
  [
    "the end of a longer clip that a character transfer leaves out",
    [["参考视频长 "]],
    { modelId: CHARACTER_TRANSFER_VIDEO_MODEL, videoSeconds: 10, videoOrientation: "portrait" },
  ],
  [
    "half a second more than a character transfer makes is nothing",
    [],
    { modelId: CHARACTER_TRANSFER_VIDEO_MODEL, videoSeconds: 10, videoOrientation: "portrait" },
    clip({ durationSec: 10.5 }),
  ],
])("%s", (_, expected, fields, source, picture) => {
  expect(issues(fields, source, picture)).toEqual(expected);
});
