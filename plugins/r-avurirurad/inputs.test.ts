// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createInputs } from "./inputs";

// Covers which fields are sent by successive calls to inject. The fake canvas reads the connected
// object at each call, so changing it between calls stands for the user connecting something else.
test("what is connected comes in when it has changed, and not whenever a picture lands", async () => {
  const connected = { image: ["a"], text: ["海边日出"] };
  const getIncomingResources = async ({ type }: { type: string | string[] }) =>
    type === "image" ? connected.image.map((url) => ({ url })) : connected.text.map((text) => ({ text }));
  const send = vi.fn();
  const inputs = createInputs(
    { canvas: { getIncomingResources } } as never,
    { ui: {}, _dispatch: (_event: string, payload: object) => send(payload) } as never,
  );
  const hears = async () => {
    // Cleared first, so that each list holds what this one injection sent and nothing from earlier
    // ones.
    send.mockClear();
    await inputs.inject();
    return send.mock.calls.flat();
  };
  expect(await hears()).toEqual([{ connectedPrompt: "海边日出", referenceImages: ["a"] }]);
  expect(await hears()).toEqual([]);
  connected.text = ["雪夜"];
  expect(await hears()).toEqual([{ connectedPrompt: "雪夜" }]);
  connected.image = [];
  // Emptying the images is a change too and is sent as an empty list. The prompt comes along here
  // although it is the same as before.
  expect(await hears()).toEqual([{ connectedPrompt: "雪夜", referenceImages: [] }]);
});
