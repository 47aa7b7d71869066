/*
 * Checks what a node tells its user before a generation: whether it may be submitted, how long its
 * text counts, what material is missing and what it will cost. Each case passes its node "n"
 * straight to the rule; the scene holds only the nodes around it, and wires ending in "n" connect
 * them.
 */
import { describe, expect, it } from "vitest";
import { quotaLabelForNode } from "./card-texts";
import { image, sceneOf } from "./scene.fixture";
import { canSubmitGeneration, missingReferenceNotice, promptCounter, refVideoIssue } from "./submit-rules";
import type { GenerationRecord } from "./types";

/**
 * The image helper sets src and status "ready", without which a wired picture is not taken as a
 * reference. The video needs only its src.
 */
const nodes = [
  image("a"),
  { id: "words", type: "text", text: "你好" },
  { id: "blank", type: "text", text: " " },
  { id: "c", type: "video", src: "c.mp4" },
];
const TRANSFER = "minimax_h3_zm_titim";

describe("a node may be submitted", () => {
  // Blank text counts as none, whether typed or wired. 2049 characters are one more than the
  // speech model takes. The last transfer has both its picture and its video, so the subject alone
  // blocks it.
  it.each<[string, GenerationRecord, string[], boolean]>([
    ["an image with a prompt", { type: "image", prompt: "雨" }, [], true],
    ["an image with one reference and no prompt", { type: "image" }, ["a>n"], true],
    ["an image with wired text", { type: "image" }, ["words>n"], true],
    ["an image with blank text", { type: "image", prompt: " " }, ["blank>n"], false],
    ["speech of wired text alone", { type: "audio" }, ["words>n"], true],
    ["speech of nothing", { type: "audio" }, ["blank>n"], false],
    [
      "speech beyond the model's limit",
      { type: "audio", modelId: "indextts2-v1", prompt: "字".repeat(2049) },
      [],
      false,
    ],
    ["frames without a frame", { type: "video", modelId: "video-frames", prompt: "雨" }, [], false],
    ["frames with one", { type: "video", modelId: "video-frames" }, ["a>n"], true],
    ["a transfer with its material", { type: "video", modelId: TRANSFER }, ["a>n", "c>n"], true],
    ["a transfer without its video", { type: "video", modelId: TRANSFER, prompt: "换" }, ["a>n"], false],
    [
      "a transfer of something unnameable",
      { type: "video", modelId: TRANSFER, videoSubjectToReplace: "狗" },
      ["a>n", "c>n"],
      false,
    ],
  ])("%s: %o", (_, node, wires, allowed) => {
    expect(canSubmitGeneration(sceneOf(nodes, wires), { id: "n", ...node })).toBe(allowed);
  });
});

// Speech counts one typed and two wired characters, and the rule adds two more. The transfer
// leaves out the wired words, the reference token and the space before it, and counts the emoji as
// one, though its string length is two.
it("the counter counts what its limit is about", () => {
  const scene = sceneOf(nodes, ["words>n"]);
  expect(promptCounter(scene, { id: "n", type: "image", prompt: "雨@<ref:a>" }).label).toBe("9/7500");
  expect(promptCounter(scene, { id: "n", type: "audio", modelId: "indextts2-v1", prompt: "雨" }).label).toBe(
    "5/2048",
  );
  expect(
    promptCounter(scene, { id: "n", type: "video", modelId: TRANSFER, prompt: "😀 @<ref:x>" }).label,
  ).toBe("1/2048");
});

// A wired picture drops its half of the transfer's notice. For frames, a wired video does not
// stand in for the picture and adds a sentence of its own. A model that requires nothing gives an
// empty string.
it("the notice names what is missing", () => {
  const notice = (modelId: string, ...wires: string[]) =>
    missingReferenceNotice(sceneOf(nodes, wires), { id: "n", type: "video", modelId });
  expect(notice(TRANSFER)).toBe("必填素材缺少至少一张角色参考图和一段参考视频。点 + 上传，或从画布连线。");
  expect(notice(TRANSFER, "a>n")).toBe("必填素材缺少一段参考视频。点 + 上传，或从画布连线。");
  expect(notice("video-frames", "c>n")).toBe(
    "还差参考图 · 点左上角 + 或从画布连一张 · 第 1 张是首帧，第 2 张是尾帧。" +
      "连着的视频这个版本不接收，换支持参考视频的版本，或者取它的首帧当参考图。",
  );
  expect(notice("video-fast")).toBe("");
});

// Both limits are inclusive and compared before rounding: 1.6 is too short although the message
// shows it as 2. An unknown length raises no issue.
it.each([
  [1.6, "这段只有 2 秒，短于 2 秒下限"],
  [15.3, "这段有 15 秒，超过 15 秒上限"],
  [2, ""],
  [15, ""],
  [undefined, ""],
])("a reference video of %s s", (durationSec, issue) => {
  expect(refVideoIssue({ id: "c", src: "c", durationSec })).toBe(issue);
});

it.each<[GenerationRecord, string]>([
  [{ type: "image", modelId: "gpt-image-2.6-sunburst", count: 3 }, "3 张图片额度 · 约 3 点"],
  [
    { type: "video", modelId: "video-fast", videoTier: "1080p", videoSeconds: 10 },
    "10 秒视频额度 · 约 12 点",
  ],
  [{ type: "video", modelId: TRANSFER, videoSeconds: 10 }, "10 秒视频额度"],
  [{ type: "video", modelId: "video-fast", videoSeconds: 60 }, "分段使用视频额度"],
  [{ type: "audio" }, "使用文本额度"],
])("%o costs %s", (node, label) => {
  expect(quotaLabelForNode(sceneOf([]), { id: "n", ...node })).toBe(label);
});

// Each picture costs 2 plus 0.5 for both references beyond the included one, so 3, and two
// pictures make 6.
it("quotes the pictures that a model charges for", () => {
  const pricing = { credits_per_image: 2, included_ref_images: 1, extra_ref_credits: 0.5 };
  const scene = sceneOf([], [], {
    catalog: { image: [{ id: "m", displayName: "M", pricing }], video: [], audio: [] },
  });
  const references = ["a", "b", "c"].map((id) => ({ id, name: id, src: id, kind: "image" as const }));
  const node = { id: "n", type: "image", modelId: "m", count: 2, references };
  expect(quotaLabelForNode(scene, node)).toBe("2 张图片额度 · 约 6 点");
});
