/*
 * Puts generation records through the normaliser and the model switches and checks the fields left
 * on them. Both work in place, so the record handed in is the one examined afterwards, and the
 * order of calls matters: where the final frame is of interest, a switch is followed by the
 * normaliser. Normalising a second time must change nothing, which is tested on records of many
 * origins and on combinations of model, tier and ratio. The remaining cases cover what is derived
 * from a record or a size: the summary line, the pixel size of an image and the name of a ratio.
 */
import { describe, expect, it } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_VIDEO_CAPS } from "./catalogue";
import { ensureGeneration } from "./generation-record";
import { closestVideoRatioFromSize, imageSizeFor, ratioLabelFromSize } from "./image-size";
import { paramsLabel, switchGenerationModel, switchToValueDirect, switchVideoModel } from "./model-switch";
import { sceneOf } from "./scene.fixture";
import type { CatalogEntry, GenerationRecord } from "./types";

const scene = sceneOf([]);
/**
 * The id doubles as the display name unless a case gives another, so a message that quotes the
 * name needs its own.
 */
const entry = (id: string, fields: Partial<CatalogEntry> = {}): CatalogEntry => ({
  id,
  displayName: id,
  ...fields,
});

describe("the normaliser", () => {
  // Several rows hang on the order inside the normaliser. The withdrawn model is replaced first,
  // and its 1 s is then raised to the new minimum of 4. Zero seconds count as no wish and become
  // the default 5. An empty longform object is enough to mark a segment, which holds 40 s down to
  // 15. The stored 480p横 has to be read before defaults are filled in, since video-short by itself
  // stands upright. A picture's measured size, 1080 × 1920, outweighs the 1:1 written on its
  // record.
  it.each<[string, GenerationRecord, GenerationRecord]>([
    [
      "a withdrawn video model gives way to the default one, with parameters that it takes",
      { type: "video", modelId: "old", videoTier: "464x832", videoSeconds: 1, videoRatio: "7:1" },
      { modelId: "video-fast", model: "极速版 Flex", videoTier: "768p", videoSeconds: 4, videoRatio: "16:9" },
    ],
    [
      "a local model stays while the gateway does not list it",
      { type: "image", modelId: "nano-banana-2.1" },
      { modelId: "nano-banana-2.1", model: "Nano Banana 2.1", imageSize: "1024x1024", count: 1, prompt: "" },
    ],
    [
      "a picture keeps its shape",
      { type: "image", imageRatio: "1:1", mediaWidth: 1080, mediaHeight: 1920 },
      { imageRatio: "9:16", imageSize: "576x1024" },
    ],
    ["seconds are whole", { type: "video", modelId: "video-fast", videoSeconds: 7.6 }, { videoSeconds: 8 }],
    ["no seconds", { type: "video", modelId: "video-fast", videoSeconds: 0 }, { videoSeconds: 5 }],
    [
      "a film's length stays",
      { type: "video", modelId: "video-fast", videoSeconds: 40 },
      { videoSeconds: 40 },
    ],
    [
      "not on a segment",
      { type: "video", modelId: "video-fast", videoSeconds: 40, longform: {} },
      { videoSeconds: 15 },
    ],
    [
      "an older project knows its frame only from the wire value",
      { type: "video", modelId: "video-short", videoResolution: "480p横" },
      { videoTier: "480p", videoOrientation: "landscape", videoRatio: "16:9", videoResolution: "480p横" },
    ],
    [
      "where the frame is an orientation, the ratio follows",
      { type: "video", modelId: "video-film", videoOrientation: "portrait", videoRatio: "21:9" },
      { videoRatio: "9:16", videoResolution: "768p竖", videoStyleMode: 1 },
    ],
    [
      "where it is a ratio, the orientation follows",
      { type: "video", modelId: "video-turbo", videoOrientation: "landscape", videoRatio: "9:16" },
      { videoOrientation: "portrait", videoResolution: "768p竖" },
    ],
    [
      "speech of an older project",
      {
        type: "audio",
        modelId: "speech-2.8-hd",
        audioFormat: "pcm",
        audioSampleRate: 48000,
        audioEmotion: "whisper",
      },
      {
        modelId: "speech-2.8-hd",
        audioFormat: "mp3",
        audioSampleRate: 32000,
        audioEmotion: "",
        audioVolume: 100,
      },
    ],
    [
      "a segment in a tier of another model",
      { type: "video", modelId: "video-prism", videoTier: "1440p", longform: { span: 10 } },
      { videoTier: "768p" },
    ],
    ["a pitch that nobody chose", { type: "audio", modelId: "seed-audio-1.0" }, { audioPitch: 0 }],
    ["withdrawn speech", { type: "audio", modelId: "speech-02-hd" }, { modelId: "qwen-audio-3.1-tts-next" }],
  ])("%s", (_, given, expected) => {
    const node = ensureGeneration(scene, { id: "n", ...given });
    // Only the fields named in the row are compared; whatever else the normaliser fills in is left
    // open.
    expect(node).toMatchObject(expected);
    // The copy is necessary because the normaliser returns the very object it was given. Without
    // it the next line would compare the node with itself and could not fail.
    const once = structuredClone(node);
    expect(ensureGeneration(scene, node)).toEqual(once);
  });

  it("is idempotent for every model, tier and frame", () => {
    for (const [modelId, caps] of Object.entries(KELVO_VIDEO_CAPS)) {
      // The added 999p stands for a tier outside the model's list, so the replacement of a tier is
      // run for every model as well.
      for (const videoTier of [...(caps.tiers ?? []).map((tier) => tier.id), "999p"]) {
        for (const videoRatio of ["16:9", "9:16", "1:1", "5:1", undefined]) {
          // 200 s leaves the length to the ceiling, which is worked out after tier and ratio. If
          // either of them still moved on the second run, the length could move with it.
          const node = { id: "n", type: "video", modelId, videoTier, videoRatio, videoSeconds: 200 };
          const once = structuredClone(ensureGeneration(scene, node));
          expect(ensureGeneration(scene, node)).toEqual(once);
        }
      }
    }
  });

  it("speaks new audio with the shell's model when the catalogue has it, and leaves the name of cut-out sound", () => {
    const catalog = {
      image: [],
      video: [],
      audio: [entry("qwen-audio-3.1-tts-next"), entry("seed-audio-1.0")],
    };
    // The shell's model is second in the list, so it can only come from the scene's preference;
    // falling back on the first entry would give the other one.
    const shell = sceneOf([], [], { catalog, audioModelId: "seed-audio-1.0" });
    expect(ensureGeneration(shell, { type: "audio" }).modelId).toBe("seed-audio-1.0");
    // The label from the scene replaces the name x although the model is known. It concerns the
    // displayed name, not the model id.
    const cut = sceneOf([], [], { derivedAudioSourceLabel: () => "分离音轨" });
    expect(ensureGeneration(cut, { type: "audio", modelId: "indextts2-v1", model: "x" }).model).toBe(
      "分离音轨",
    );
  });
});

describe("a model switch", () => {
  it("takes the new video model's defaults and leaves the references", () => {
    const node: GenerationRecord = {
      type: "video",
      modelId: "video-film",
      model: "质量版",
      videoTier: "1088p",
      videoSeconds: 12,
      videoRatio: "21:9",
      videoAudioOrder: ["audio:1", "audio:2"],
      references: [
        { id: "a", src: "a" },
        { id: "v", src: "v", kind: "video" },
        { id: "s", src: "s", kind: "audio" },
        { id: "b", src: "b", kind: "image" },
        { id: "c", src: "c" },
      ],
    };
    // The message quotes the old name, 质量版, so that has to be read before the switch overwrites
    // it.
    expect(switchVideoModel(scene, node, entry("video-frames", { displayName: "首尾帧 Frames" }))).toBe(
      "已切换到 首尾帧 Frames（原 质量版）",
    );
    expect(node).toMatchObject({
      videoTier: "768p",
      videoSeconds: 5,
      videoRatio: "16:9",
      videoResolution: "768P",
    });
    expect(node.videoAudioOrder).toEqual(["audio:1", "audio:2"]);
    expect(node.references?.map(({ id }) => id)).toEqual(["a", "v", "s", "b", "c"]);
    // The node already has this model. The entry carries a different display name here, and still
    // there is nothing to report: the id decides.
    expect(switchVideoModel(scene, node, entry("video-frames"))).toBe("");
  });

  // Marks a shape as picked by the user, which a ratio alone cannot tell when it equals the
  // model's default.
  const chosen = { videoShapeChosen: true };
  // Without the mark, a ratio survives if it differs from the default it started under: 9:16 on
  // video-fast stays, while 16:9 gives way to the upright default of video-short. In the second
  // row 9:16 is also the default of the model in between, and must not be taken for that model's
  // own on the next switch. A picked ratio that the model lacks is lost for good: 21:9 becomes
  // 9:16, then 16:9.
  it.each<[string, GenerationRecord, string[], string[]]>([
    ["given by a picture", { videoRatio: "9:16" }, ["video-value", "video-film"], ["9:16 portrait"]],
    [
      "kept on the way through a model that has it anyway",
      { videoRatio: "9:16" },
      ["video-short", "video-value"],
      ["9:16 portrait"],
    ],
    [
      "picked, though it is the usual one",
      { videoRatio: "16:9", ...chosen },
      ["video-short"],
      ["16:9 landscape"],
    ],
    ["picked among six", { videoRatio: "3:4", ...chosen }, ["video-frames"], ["3:4 portrait"]],
    ["that came with the model", { videoRatio: "16:9" }, ["video-short"], ["9:16 portrait"]],
    [
      "that the model does not have",
      { videoRatio: "21:9", ...chosen },
      ["video-short", "video-fast"],
      ["9:16 portrait", "16:9 landscape"],
    ],
  ])("a shape %s", (_, shape, models, shapes) => {
    const node: GenerationRecord = { id: "v", type: "video", modelId: "video-fast", ...shape };
    // The same node walks through the models one after another, so each step starts from what the
    // last one left.
    const seen = models.map((model) => {
      switchVideoModel(scene, node, entry(model));
      ensureGeneration(scene, node);
      return `${node.videoRatio} ${node.videoOrientation}`;
    });
    // Equal shapes collapse into one, so a single expected entry means that it held at every step.
    expect([...new Set(seen)]).toEqual(shapes);
  });

  // The film's own shape wins over an unmarked 9:16, but not over one that the user picked.
  it.each<[string, [number, number], GenerationRecord, string]>([
    ["a lying film", [1280, 720], {}, "16:9"],
    ["a lying film beside an upright photo", [1280, 720], { videoRatio: "9:16" }, "16:9"],
    ["a lying film that is to be upright", [1280, 720], { videoRatio: "9:16", ...chosen }, "9:16"],
    ["an upright film", [720, 1280], {}, "9:16"],
  ])("to the one that exchanges people leaves %s its shape", (_, [mediaWidth, mediaHeight], shape, ratio) => {
    const film: GenerationRecord = { id: "f", type: "video", src: "f.mp4", mediaWidth, mediaHeight };
    const node: GenerationRecord = { id: "v", type: "video", modelId: "video-fast", ...shape };
    const wired = sceneOf([film, node], ["f>v"]);
    const reference = { id: "file", kind: "video", src: "f.mp4", mediaWidth, mediaHeight } as const;
    // The copy is made before the loop, which changes the node. The two records then get the same
    // film by different routes, a wire and an attached file, and must end in the same ratio.
    const fromFile: GenerationRecord = { ...node, references: [reference] };
    for (const [where, one] of [
      [wired, node],
      [sceneOf([fromFile]), fromFile],
    ] as const) {
      switchVideoModel(where, one, entry(CHARACTER_TRANSFER_VIDEO_MODEL));
      ensureGeneration(where, one);
    }
    expect([node.videoRatio, fromFile.videoRatio]).toEqual([ratio, ratio]);
  });

  it("to the value version keeps the length and the shape that were asked for", () => {
    // An ordinary switch falls back on the new model's usual length, as 12 s became 5 above. This
    // one must carry the 24 s over, since that length is the reason for switching.
    const node: GenerationRecord = {
      type: "video",
      modelId: "video-fast",
      videoSeconds: 24,
      videoRatio: "9:16",
    };
    expect(switchToValueDirect(scene, node)).toContain("性价比版");
    expect(node).toMatchObject({ videoSeconds: 24, videoRatio: "9:16" });
  });

  it("draws a part of a layout in its planned frame, however it came out", () => {
    const node: GenerationRecord = { type: "image", imageRatio: "9:16", mediaWidth: 1024, mediaHeight: 1536 };
    // The picture came out at 1024 × 1536, which is 2:3. Being laid out keeps that from being
    // measured, so the planned 9:16 also sets the size.
    ensureGeneration(sceneOf([], [], { isLaidOut: () => true }), node);
    expect([node.imageRatio, node.imageSize]).toEqual(["9:16", "576x1024"]);
  });

  it("keeps an image node's first references", () => {
    const references = ["1", "2", "3"].map((id) => ({ id, src: id }));
    const node: GenerationRecord = { type: "image", modelId: "x", imageRatio: "4:3", references };
    switchGenerationModel(node, entry("y", { maxRefImages: 2 }));
    expect(node.references?.map(({ id }) => id)).toEqual(["1", "2"]);
    // A limit of zero does not empty the list: the two references left by the previous switch
    // stay.
    switchGenerationModel(node, entry("z", { maxRefImages: 0 }));
    expect(node.references).toHaveLength(2);
  });
});

it.each<[GenerationRecord, string]>([
  [{ type: "video", modelId: "video-value", videoRatio: "16:9", videoSeconds: 30 }, "768P · 16:9 · 30s"],
  [{ type: "video", modelId: "video-film", videoOrientation: "portrait" }, "768p竖 · 真人文戏 · 4s"],
  [{ type: "image", imageTier: "4K", imageQuality: "high", count: 3 }, "1:1 · 4K · 高 · ×3"],
  [{ type: "audio", modelId: "indextts2-v1" }, "与音色参考音频相同"],
  [
    { type: "audio", modelId: "speech-2.8-hd", generatedVoiceId: "v", audioEmotion: "happy" },
    "复用音色 · 开心 · mp3",
  ],
  [{ type: "audio", modelId: "seed-audio-1.0" }, "wav · 24000 Hz"],
  [{ type: "text", params: "旧" }, "旧"],
])("summary of %o", (node, summary) => {
  // These records have not been normalised, so the summary fills gaps by itself: an image without
  // a ratio reads 1:1, and a film without a length 4s.
  expect(paramsLabel(scene, node)).toBe(summary);
});

it.each([
  ["16:9", "1024x576"],
  ["21:9", "1024x432"],
  ["1:4", "256x1024"],
  ["12:5", "1024x432"],
  ["40:1", "1024x256"],
  ["?", "1024x1024"],
])("an image in %s is %s", (imageRatio, size) => {
  // The longer side is 1024 and the shorter agrees with rounding to a multiple of 16: 21:9 gives
  // 438.9 and 12:5 gives 426.7, and both become 432. 40:1 would leave 25.6 and is held at 256. An
  // unreadable ratio gives a square.
  expect(imageSizeFor({ imageRatio, imageTier: "1k" })).toBe(size);
});

it.each([
  [1024, 1024, "1:1"],
  [1366, 768, "16:9"],
  [1920, 800, "12:5"],
  [1234, 567, "2.18:1"],
  [0, 100, ""],
  [-16, 9, ""],
])("%i × %i reads as %s", (width, height, label) => {
  // 1366 / 768 is 1.779, near enough to 16:9 to take its name. 1234 / 567 is near no named ratio
  // and is written as 2.18:1. A side of zero or less has no label.
  expect(ratioLabelFromSize(width, height)).toBe(label);
});

// 1920 / 800 is 2.4, closest to 21:9 at 2.33. Among the given frames an unreadable one such as
// wide is passed over for 16:9, but is returned when there is nothing else. Without a usable size
// the answer is empty.
it("finds the frame nearest to a source", () => {
  expect([
    closestVideoRatioFromSize(1080, 1920),
    closestVideoRatioFromSize(1440, 1080),
    closestVideoRatioFromSize(1920, 800),
    closestVideoRatioFromSize(1920, 800, ["wide", "9:16", "16:9"]),
    closestVideoRatioFromSize(1920, 800, ["wide"]),
    closestVideoRatioFromSize(0, 800),
  ]).toEqual(["9:16", "4:3", "21:9", "16:9", "wide", ""]);
});
