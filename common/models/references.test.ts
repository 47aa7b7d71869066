/*
 * Checks which references a generation node sends, in which order and as which version, and what
 * the user is told about the rest. The tests build scenes from nodes and edges such as "a>v" and
 * ask several functions about the same scene, so that slots, row, prompt tokens and waiting
 * messages have to agree. Many of them change a node in place between two expectations, and the
 * later ones depend on these changes. Some pass a node that is not in the scene itself; its edges
 * are then found by its id alone.
 */
import { describe, expect, it } from "vitest";
import { restoreReferenceTokens } from "./prompt-labels";
import { generationPromptFor } from "./prompt-text";
import { referenceRow, tokenChips } from "./reference-row";
import { moveVideoSlot, videoImageReferences, videoVideoReferences } from "./references";
import { image, sceneOf } from "./scene.fixture";
import type { GenerationRecord } from "./types";
import { generationReferenceSignature, unusedUpstream, whyAwaited } from "./unused-inputs";

const audio = (id: string) => ({ id, type: "audio", title: id, src: `${id}.wav` });
const ids = (references: { id: string }[]) => references.map((reference) => reference.id);

describe("image slots", () => {
  const subject = {
    id: "s",
    type: "subject",
    title: "阿宁",
    members: [
      { id: "m1", name: "正面", src: "m1" },
      { id: "m2", name: "侧面", src: "m2" },
    ],
  };
  // "again" has the same address as the picture `image("a")`, so it disappears where that one is
  // wired. "voice" is audio and must not take an image slot.
  const node: GenerationRecord = {
    id: "v",
    type: "video",
    modelId: "video-fast",
    references: [
      { id: "again", src: "kelvo-media://media/a.png" },
      { id: "extra", src: "extra.png" },
      { id: "voice", src: "v.wav", kind: "audio" },
    ],
  };

  it("take wired pictures once and before those added by hand, members by their subject's name", () => {
    const scene = sceneOf(
      [node, image("a"), image("busy", { status: "generating" }), image("old"), subject],
      ["a>v", "busy>v", "a>v", "s>v", "~old>v", "gone>v"],
    );
    const slots = videoImageReferences(scene, node);
    // Of the edges, the doubled one counts once, and the unfinished picture, "~old" and the
    // missing node give nothing. The subject is replaced by its two members, and of the node's own
    // pictures only "extra" is left.
    expect(ids(slots)).toEqual(["a", "m1", "m2", "extra"]);
    expect(slots[0].origin).toBe("edge");
    expect(slots[1]).toMatchObject({ name: "阿宁 · 正面", subjectId: "s", subjectName: "阿宁" });
  });

  it.each(["image", "video"])(
    "of an %s show a wired picture as it is now, not as a copy took it along",
    (type) => {
      // The copy has an entry with the id of the wired picture but an older address. The two types
      // take different ways through `referenceRow`, and both must end with a single chip that has
      // the present address.
      const copy = { ...node, type, references: [{ id: "a", src: "before.png", kind: "image" as const }] };
      const scene = sceneOf([copy, image("a")], ["a>v"]);
      const now = "kelvo-media://media/a.png";
      expect(videoImageReferences(scene, copy).map(({ src }) => src)).toEqual([now]);
      expect(referenceRow(scene, copy)).toMatchObject([{ reference: { src: now } }]);
    },
  );

  it("of a film that is laid show somebody as they are now, also by another picture than the one that has gone", () => {
    const copyOf = (of: string) => ({ id: `lf-char-${of}`, of, subjectId: "s", src: "before.png" });
    // There are no edges here; the link is `subjectId`. "m2" is found by its `of`, and the copy of
    // the member that is gone gets "m1", the one not yet shown, instead of its old address.
    const shot = { ...node, references: [copyOf("m2"), copyOf("gone")] };
    expect(videoImageReferences(sceneOf([shot, subject], []), shot).map(({ src }) => src)).toEqual([
      "m2",
      "m1",
    ]);
  });

  it("follow the user's order, and a move stores all of it", () => {
    // Order keys consist of kind and id. Keys without a picture are passed over, and pictures
    // without a key follow in their usual order, here "b" and "extra".
    const shot = { ...node, videoRefOrder: ["image:c", "image:a", "image:gone"] };
    const scene = sceneOf([shot, image("a"), image("b"), image("c")], ["a>v", "b>v", "c>v"]);
    expect(ids(videoImageReferences(scene, shot))).toEqual(["c", "a", "b", "extra"]);
    // A slot that is already first cannot move further up: the call returns false. The next one
    // swaps "c" with "a" and writes the complete order, which also clears the key of the picture
    // that is gone.
    expect(moveVideoSlot(scene, shot, "image", "image:c", -1)).toBe(false);
    expect(moveVideoSlot(scene, shot, "image", "image:c", 1)).toBe(true);
    expect(shot.videoRefOrder).toEqual(["image:a", "image:c", "image:b", "image:extra"]);
  });

  it("of a workbench shot are only what it stores itself", () => {
    // With `plevikShot` set, the wired picture is ignored and so is the stored order: "again"
    // stays before "extra" although only "extra" is listed.
    const shot = { ...node, plevikShot: {}, videoRefOrder: ["image:extra"] };
    expect(ids(videoImageReferences(sceneOf([shot, image("b")], ["b>v"]), shot))).toEqual(["again", "extra"]);
  });
});

it("what was named or copied is sent as its node is now; the address beside it is for what is gone", () => {
  const noted = { viaPrompt: true, durationSec: 5 };
  const node: GenerationRecord = {
    id: "v",
    type: "video",
    modelId: "video-value",
    prompt: "@<ref:her> 走到门口，像 @<ref:clip>，背着 @<ref:bag>",
    references: [
      { ...noted, id: "her", src: "old.png" },
      { ...noted, id: "clip", src: "old.mp4", kind: "video" },
      { ...noted, id: "bag", src: "bag.png" },
    ],
  };
  const her = image("her", { src: "new.png" });
  // Without edges, the entries meet their nodes by id alone. "bag" has no node and therefore keeps
  // its stored address.
  const scene = sceneOf([node, her, { id: "clip", type: "video", src: "new.mp4", durationSec: 12 }]);
  // Taken before the node of "her" is changed, so that it can be compared with the state after a
  // new result.
  const signature = generationReferenceSignature(scene, node);
  expect(videoImageReferences(scene, node).map(({ src }) => src)).toEqual(["new.png", "bag.png"]);
  expect(videoVideoReferences(scene, node)).toMatchObject([{ src: "new.mp4", durationSec: 12 }]);
  // The prompt is emptied because chips named in it would be left out of the row. Images come
  // before the video, yet each index still points into `references`, which gives 0, 2, 1.
  expect(referenceRow(scene, { ...node, prompt: "" })).toMatchObject([
    { reference: { src: "new.png" }, manualIndex: 0 },
    { reference: { src: "bag.png" }, manualIndex: 2 },
    { reference: { src: "new.mp4" }, manualIndex: 1 },
  ]);
  expect(whyAwaited(scene, node)).toBe("");
  // The scene holds this same object, so the change takes effect without building the scene again.
  her.status = "generating";
  expect(whyAwaited(scene, node)).toBe("「her」还在生成，等它完成再提交");
  Object.assign(her, { src: "newer.png", status: "ready" });
  expect(generationReferenceSignature(scene, node)).not.toBe(signature);
  // A workbench shot is the exception: it keeps the addresses it has stored, although "her" has a
  // newer picture by now.
  const shot = { ...node, plevikShot: {} };
  expect(videoImageReferences(scene, shot).map(({ src }) => src)).toEqual(["old.png", "bag.png"]);
});

const coming = (type: string, fields: GenerationRecord = {}): GenerationRecord => ({
  id: "first",
  type,
  title: "前一段",
  status: "generating",
  ...fields,
});
const film = (modelId: string): GenerationRecord => ({ id: "v", type: "video", modelId, prompt: "她回头" });
const AWAITED = "「前一段」还在生成，等它完成再提交";

// Columns are name, source, node, waiting message and the reasons of unused inputs. The last two
// are independent: a reason can be shown without anything being waited for. An older result makes
// a difference by kind, since a film made anew goes along with its old clip, while a picture made
// anew is waited for.
it.each<[string, GenerationRecord, GenerationRecord, string, string[]]>([
  ["a film", coming("video"), film("video-prism"), AWAITED, ["视频还没生成完成"]],
  ["a speech", coming("audio"), film("video-fast"), AWAITED, ["音频还没生成完成"]],
  ["a picture", coming("image", { src: "old.png" }), film("video-fast"), AWAITED, ["图片还没生成完成"]],
  ["a voice", coming("audio"), { id: "v", type: "audio", modelId: "moss" }, AWAITED, ["音频还没生成完成"]],
  ["a film made anew", coming("video", { src: "old.mp4" }), film("video-prism"), "", []],
  ["a card that nobody makes", coming("video", { status: "empty" }), film("video-prism"), "", []],
  [
    "a film that the model does not take",
    coming("video"),
    film("video-short"),
    "",
    ["这个模型不吃参考视频，可以用它的首帧当参考图"],
  ],
  [
    "a shot that was reviewed without it",
    coming("image"),
    { ...film("x"), plevikShot: {} },
    "",
    ["图片还没生成完成"],
  ],
])(
  "what is connected and still being made is waited for, if it will go along: %s",
  (_, source, node, why, chips) => {
    const scene = sceneOf([node, source], ["first>v"]);
    expect(whyAwaited(scene, node)).toBe(why);
    expect(unusedUpstream(scene, node).map(({ reason }) => reason)).toEqual(chips);
  },
);

it("a film for which the model has no place left is not waited for, until it moves up", () => {
  // Three finished clips fill the places of this model, so the fourth would not be sent and need
  // not hold up the film. Put first in the order, it takes a place and has to be finished.
  const node = film("video-prism");
  const scene = sceneOf(
    [node, ...["1", "2", "3"].map(media.video), coming("video")],
    ["1>v", "2>v", "3>v", "first>v"],
  );
  expect(whyAwaited(scene, node)).toBe("");
  node.videoVideoOrder = ["video:first"];
  expect(whyAwaited(scene, node)).toBe(AWAITED);
});

it("a video model without reference videos shows none and says why", () => {
  const clip = { id: "clip", type: "video", title: "原片", src: "clip.mp4" };
  const node = (modelId: string) => ({ id: "v", type: "video", modelId });
  // Only the clip is in the scene, so one scene serves both models.
  const scene = sceneOf([clip], ["clip>v"]);
  expect(videoVideoReferences(scene, node("video-short"))).toEqual([]);
  expect(unusedUpstream(scene, node("video-short"))).toMatchObject([
    { id: "clip", reason: "这个模型不吃参考视频，可以用它的首帧当参考图" },
  ]);
  expect(ids(videoVideoReferences(scene, node("video-value")))).toEqual(["clip"]);
  expect(unusedUpstream(scene, node("video-value"))).toEqual([]);
});

/**
 * Also used by the test above, which works because a test's callback runs after the module has
 * been evaluated. The tables of `it.each` are evaluated at once and could not read it from there.
 */
const media: Record<string, (id: string) => GenerationRecord> = {
  image: (id) => image(id),
  audio,
  video: (id) => ({ id, type: "video", title: id, src: `${id}.mp4` }),
};

it.each([
  ["image", "video-frames", "最多 2 张参考图，这张排在后面用不上"],
  ["audio", "video-fast", "最多 3 段角色音频，这段排在后面用不上"],
  ["video", "video-prism", "最多 3 段参考视频，这段排在后面用不上"],
] as const)("the %s behind the limit is unused until it moves up", (kind, modelId, reason) => {
  const node: GenerationRecord = { id: "v", type: "video", modelId };
  // One more than the model takes: three pictures for two places, four clips or recordings for
  // three.
  const names = ["1", "2", "3", "4"].slice(0, kind === "image" ? 3 : 4);
  const scene = sceneOf(
    names.map((id) => media[kind](id)),
    names.map((id) => `${id}>v`),
  );
  const [before, last] = names.slice(-2);
  const unused = () => unusedUpstream(scene, node).map((input) => `${input.id} ${input.reason}`);
  expect(unused()).toEqual([`${last} ${reason}`]);
  // Moving the last one up swaps it with its neighbour, which now falls behind the limit and gets
  // the same reason.
  moveVideoSlot(scene, node, kind, `${kind}:${last}`, -1);
  expect(unused()).toEqual([`${before} ${reason}`]);
  // The segments of a long film share its pictures among them.
  node.videoSeconds = 40;
  expect(unused()).toHaveLength(kind === "image" ? 0 : 1);
});

it("a reference of the node's own that the model does not take says so, in the row as in the prompt", () => {
  const own = (id: string, kind: "image" | "video" | "audio") => ({ id, name: id, src: id, kind });
  // The model takes two images and no video or audio. "a" and "b" fill the two places, so "c",
  // "dance" and "voice" stay behind, while "gone" names nothing in the list.
  const node: GenerationRecord = {
    id: "v",
    type: "video",
    modelId: "video-frames",
    prompt: "@<ref:a> 遇见 @<ref:c>，照 @<ref:dance> 走 @<ref:gone>",
    references: [
      own("a", "image"),
      own("b", "image"),
      own("c", "image"),
      own("dance", "video"),
      own("voice", "audio"),
    ],
  };
  const scene = sceneOf([node]);
  const reasons = {
    c: "最多 2 张参考图，这张排在后面用不上",
    dance: "这个模型不吃参考视频，可以用它的首帧当参考图",
  };
  expect([...tokenChips(scene, node).values()].filter(({ idle }) => idle)).toMatchObject([
    { name: "c", idle: reasons.c },
    { name: "voice" },
    { name: "dance", idle: reasons.dance },
  ]);
  // "b" has the number 2 because "a" counts as the first picture even though its chip is in the
  // prompt. "c" and "dance" are named in the prompt too and have their reasons there.
  expect(referenceRow(scene, node)).toMatchObject([
    { reference: { id: "b" }, badge: { label: "2" } },
    { reference: { id: "voice" }, badge: { label: "未生效" }, title: "这个视频模型不接参考音频" },
  ]);
  // Tokens that are not sent vanish from the text for the model. Restoring a rewritten text puts
  // those of "c" and "dance" back at its end, so they are not lost by the rewriting; "gone" does
  // not return.
  expect(generationPromptFor(scene, node)).toContain("@图1 遇见 ，照 走");
  const rewritten = restoreReferenceTokens(scene, node, "@图1 走来", node.prompt!);
  expect(rewritten).toBe("@<ref:a> 走来 @<ref:c> @<ref:dance>");
  // With a model that takes them, the same tokens are sent. "c" becomes the third picture, since
  // "b" holds the second place without being named.
  node.modelId = "video-value";
  expect(generationPromptFor(scene, node)).toContain("@图1 遇见 @图3，照 @视频1 走");
});

describe("recordings of the cloning model", () => {
  // Two recordings compete for two roles, voice and emotion, and the picture fits neither. It is
  // therefore expected as the last unused input in each case.
  const scene = sceneOf([audio("a"), audio("b"), image("p")], ["a>n", "b>n", "p>n"]);
  const node = (fields: GenerationRecord = {}): GenerationRecord => ({
    id: "n",
    type: "audio",
    modelId: "indextts2-v1",
    ...fields,
  });
  const emotional = { audioEmotionMode: "使用情感参考音频" };

  // Each pair is a reason and the action offered with it, where an empty string means that there
  // is none. A recording that already has a role does not appear: once "a" is the voice and the
  // emotion mode is on, "b" serves as the emotion and neither is left over.
  it.each<[string, GenerationRecord, [string, string][]]>([
    [
      "nothing cloned",
      {},
      [
        ["先把这段音频克隆成音色，「开始生成」才会带上它", ""],
        ["音色和情感是两段音频：先克隆音色，再点这里把这段设为情感参考", "emotion"],
      ],
    ],
    [
      "cloned",
      { audioVoiceReferenceId: "a", audioVoiceId: "voice-1" },
      [["IndexTTS2 用已克隆的音色合成，这段音频还没生效；点这里让它当情感参考", "emotion"]],
    ],
    ["cloned, the other one gives the emotion", { audioVoiceReferenceId: "a", ...emotional }, []],
    [
      "the first was made the emotion reference",
      { audioEmotionReferenceId: "a", ...emotional },
      [["先把这段音频克隆成音色，「开始生成」才会带上它", ""]],
    ],
  ])("%s", (_, fields, reasons) => {
    const unused = unusedUpstream(scene, node(fields)).map(({ reason, action }) => [reason, action ?? ""]);
    expect(unused).toEqual([...reasons, ["音频只能念文本或表格，图片不会变成声音", ""]]);
  });
});

it("the card's row leaves out what stands in the prompt and numbers the rest as they are sent", () => {
  const node: GenerationRecord = {
    id: "v",
    type: "video",
    modelId: "video-fast",
    prompt: "@<ref:a> 走进来",
    references: [{ id: "own", src: "own.png" }],
  };
  const text = { id: "t", type: "text", title: "台词", text: "你好" };
  const scene = sceneOf(
    [image("a"), image("b"), text, image("late", { status: "queued" })],
    ["t>v", "a>v", "b>v", "late>v"],
  );
  // "a" stands in the prompt and has no chip here, but it keeps the first place, so "b" and "own"
  // are numbered 2 and 3. The queued picture takes no number and comes last.
  expect(referenceRow(scene, node)).toMatchObject([
    { chip: "text", text: "台词 · 2 字" },
    { chip: "media", reference: { id: "b" }, connected: true, manualIndex: -1, badge: { label: "2" } },
    { chip: "media", reference: { id: "own" }, connected: false, manualIndex: 0, badge: { label: "3" } },
    { chip: "unused", id: "late", reason: "图片还没生成完成" },
  ]);
});

it("the signature changes with a result and with the order, not with the prompt, and stays small", () => {
  // A picture held as a data URL has five million characters here. The signature must react to
  // such a source without containing it.
  const picture = image("a", { src: `data:image/png;base64,${"A".repeat(5_000_000)}` });
  const node: GenerationRecord = { id: "v", type: "video", modelId: "video-fast" };
  const scene = sceneOf([picture], ["a>v"]);
  const before = generationReferenceSignature(scene, node);
  expect(before.length).toBeLessThan(2000);
  node.prompt = "别的";
  expect(generationReferenceSignature(scene, node)).toBe(before);
  // With a single picture the sequence stays the same, yet the signature changes: the stored order
  // counts as such.
  node.videoRefOrder = ["image:a"];
  const ordered = generationReferenceSignature(scene, node);
  expect(ordered).not.toBe(before);
  picture.src = "kelvo-media://media/new.png";
  expect(generationReferenceSignature(scene, node)).not.toBe(ordered);
});
