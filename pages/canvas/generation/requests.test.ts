// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { CanvasNode } from "../core/types";
import { audioPayloadFor } from "./audio-request";
import { startCanvas } from "./canvas.fixture";
import { videoPayloadFor } from "./video-request";

/**
 * Counting starts at 0, so audio1 is the second sound; the extra fields come last and win over the
 * defaults.
 */
const reference = (kind: "image" | "audio" | "video", place: number, fields = {}) => ({
  id: `${kind}${place}`,
  name: `${kind}${place}`,
  src: `kelvo-media://media/${kind}${place}`,
  kind,
  ...fields,
});
const many = (kind: "image" | "audio", count: number) =>
  Array.from({ length: count }, (_, place) => reference(kind, place));

async function payload(fields: Partial<CanvasNode>) {
  const { canvas } = await startCanvas();
  const node = canvas.addNode("video", { prompt: "风", ...fields })!;
  canvas.ensureGeneration(node);
  return videoPayloadFor(node, canvas);
}

test("a film request carries what its model reads, in slot order", async () => {
  const references = [...many("image", 9), ...many("audio", 3)];
  const { request } = await payload({ modelId: "video-film", references, videoSeed: 7, videoTier: "768p" });
  expect(request).toMatchObject({ kind: "h3-multimode", resolution: "768p横", ratio: "16:9", seed: 7 });
  expect(request.refImages).toHaveLength(9);
  // Of nine pictures the first eight are characters and the ninth is the scene, so the order of
  // the references decides the role.
  expect(request.refSlots?.map(({ role }) => role)).toEqual([...Array(8).fill("character"), "scene"]);
  expect(request.audioRoles?.map(({ role }) => role)).toEqual(["character_1", "character_2", "character_3"]);
  expect(request.client).toEqual({ nodeId: expect.any(String), projectName: "甲" });
});

// The last column is the length expected in the request: 60 is cut to 15, and 12 to 10 by a
// reference of 10.2 seconds, unless overrunning is allowed.
test.each<[string, Partial<CanvasNode>, number]>([
  ["the length of a long film never leaves", { videoSeconds: 60 }, 15],
  [
    "no longer than the film that it follows",
    { videoSeconds: 12, references: [reference("video", 0, { durationSec: 10.2 })] },
    10,
  ],
  [
    "unless the user insists",
    { videoSeconds: 12, allowRefOverrun: true, references: [reference("video", 0, { durationSec: 10 })] },
    12,
  ],
])("seconds: %s", async (_, fields, seconds) => {
  const { request } = await payload({ modelId: "video-fast", ...fields });
  // The request carries its length under two names, which must agree.
  expect([request.seconds, request.duration]).toEqual([seconds, seconds]);
});

test("a batch run is refused what the card would refuse", async () => {
  // The helper is async, so what the request builder throws arrives as a rejection.
  await expect(payload({ modelId: "video-frames" })).rejects.toThrow("至少需要 1 张参考图（ref_image_0）");
});

test("speech is requested in the words of its model", async () => {
  const { canvas } = await startCanvas();
  const request = (fields: Partial<CanvasNode>) => {
    // The node is returned beside the request because its model is changed on the way, which a
    // check below looks at.
    const node = canvas.addNode("audio", { prompt: "起风了", ...fields })!;
    canvas.ensureGeneration(node);
    return { node, request: audioPayloadFor(node, canvas) };
  };
  // An empty seed is left out of the request, whereas "0" is a real seed and must arrive as the
  // number 0; a plain truth test on the number would lose it.
  expect(request({ audioSeed: "" }).request).not.toHaveProperty("seed");
  expect(request({ audioSeed: "0" }).request).toMatchObject({ seed: 0, prompt: "起风了" });

  // A node saved with this older model id is sent under another model, and its voice description
  // goes out trimmed.
  const old = request({ modelId: "speech-2.8-hd", audioVoiceDesc: " 低沉 " });
  expect(old.request).toMatchObject({ model: "qwen-audio-3.1-tts-next", voiceDesc: "低沉" });
  expect(old.node.model).toBe("Qwen TTS");

  const emotion = { modelId: "indextts2-v1", audioVoiceId: "v", audioEmotionMode: "使用情感参考音频" };
  expect(() => request(emotion)).toThrow("情感参考音频不见了");
  // With two sounds attached and none named for the emotion, the second one is taken, audio1.
  expect(request({ ...emotion, references: many("audio", 2) }).request).toMatchObject({
    voiceId: "v",
    emotionAudio: "kelvo-media://media/audio1",
  });
});
