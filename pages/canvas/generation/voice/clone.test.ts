// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { startCanvas } from "../canvas.fixture";

test("a speech whose recording is another one is not read in the old one's voice", async () => {
  const { canvas } = await startCanvas({});
  const recording = canvas.addNode("audio", { src: "老周.mp3", status: "ready" })!;
  const speech = canvas.addNode("audio", { audioVoiceId: "v", audioVoiceReferenceId: recording.id })!;
  // Putting another medium into the node is what triggers the hook that clears voices; the node
  // and its id stay the same.
  canvas.putMedium(recording, { src: "林夏.mp3" });
  // The voice id goes, but the link to the recording stays, so the speech still knows which node
  // its sample comes from.
  expect([speech.audioVoiceId, speech.audioVoiceReferenceId]).toEqual(["", recording.id]);
});

test("a new voice does not hide those that could not be read before it", async () => {
  const { canvas } = await startCanvas();
  const [old, made] = ["奶奶", "末班车"].map((name) => ({ id: name, name }));
  const audioVoices = vi.fn().mockResolvedValue([made, old]);
  // These two rejections are served before the default answer: calls one and two fail, and from
  // the third on both voices come back.
  for (const _ of ["the card opens", "the voice is ordered"])
    audioVoices.mockRejectedValueOnce(new Error("503"));
  Object.assign(canvas.bridge!.mirabo, { audioVoices, createAudioVoice: async () => made });
  const sample = { id: "s", kind: "audio" as const, name: "样本.wav", src: "kelvo-media://media/a.wav" };
  const speech = {
    modelId: "indextts2-v1",
    picker: "params",
    references: [sample],
    audioVoiceName: made.name,
  };
  canvas.renderGenerationPanel(canvas.addNode("audio", speech)!);
  await vi.waitFor(() => expect(audioVoices).toHaveBeenCalledTimes(1));
  document.querySelector<HTMLElement>("[data-generation-action='clone-voice']")!.click();
  const offered = () => document.querySelector("#audioVoiceSelect")!.textContent;
  // The clone request returns `made` alone, so `old` can get into the select only if the list is
  // asked for again after the failures.
  await vi.waitFor(() => expect(offered()).toContain(old.name));
});
