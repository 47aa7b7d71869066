// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { KELVO_CATALOG, LEGACY_IMAGE_MODEL_ALIASES } from "../../common/models/catalogue";
import { openPage } from "../../tests/support/page";

/**
 * Storage is read after the page has opened, so a test sees both the choice in the state and
 * whether a replaced id was written back.
 */
const chosen = async (defaults: Record<string, unknown>) => {
  const { state } = await openPage({ stored: { "kelvo-default-models": defaults } });
  const stored = JSON.parse(localStorage.getItem("kelvo-default-models")!);
  return { state, stored };
};

test("withdrawn default models give way to their successors, unusable ones to the built-in choice", async () => {
  const renamed = await chosen({ chat: "gemini-4-argon", image: "doubao-seedream-5-0-flash-260915" });
  expect(renamed.state).toMatchObject({ v3ModelIndex: 1, imageModelId: "doubao-seedream-5-5-261028" });
  expect(renamed.stored).toEqual({ chat: "gemini-4-hydrogen", image: "doubao-seedream-5-5-261028" });

  // Whoever made one of them the default would get another model at the next start, at another price.
  expect(KELVO_CATALOG.image.filter(({ id }) => id in LEGACY_IMAGE_MODEL_ALIASES)).toEqual([]);

  // A number is taken as a position in the chat list, and the defaults in the state then hold the
  // id found there.
  const byIndex = await chosen({ chat: 2 });
  expect(byIndex.state).toMatchObject({ v3ModelIndex: 2, defaultModels: { chat: "kimi-k3.1-pro" } });

  // A plain lookup of "__proto__" in an alias object would find its prototype, and 7 is no string.
  // None of the four may reach the state, which keeps its built-in choices.
  const unusable = await chosen({ chat: "__proto__", image: "z-image", video: 7, audio: "gone" });
  expect(unusable.state).toMatchObject({
    v3ModelIndex: 0,
    imageModelId: "gpt-image-2.6-sunburst",
    videoModelId: "video-fast",
    audioModelId: "qwen-audio-3.1-tts-next",
  });
});
