// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { startCanvas } from "../canvas.fixture";

test("a speech whose recording is another one is not read in the old one's voice", async () => {
  const { canvas } = await startCanvas({});
  const recording = canvas.addNode("audio", { src: "老周.mp3", status: "ready" })!;
  const speech = canvas.addNode("audio", { audioVoiceId: "v", audioVoiceReferenceId: recording.id })!;
  canvas.putMedium(recording, { src: "林夏.mp3" });
  expect([speech.audioVoiceId, speech.audioVoiceReferenceId]).toEqual(["", recording.id]);
});
