/*
 * Checks the time budget and the failure handling of note taking, with a clock that moves only
 * when the fake model is called.
 */
import { expect, test } from "vitest";
import { testClock } from "./chat.fixture";
import { createOptimizeReferences } from "./optimize-references";

test("notes are taken one by one while there is time, and a failed one is left out", async () => {
  const clock = testClock();
  const said = ["", "红伞", "蓝伞"];
  const { understandReferences } = createOptimizeReferences({
    clock,
    sight: {
      materialTargets: async (references) =>
        references.map(({ label }) => ({ label, kind: "image" as const, images: [""] })),
    },
    async complete() {
      // Calls start at 0, 45 and 90 seconds, within the 100 allowed. Before the fourth the clock
      // stands at 135, so 图4 is never asked about.
      clock.pass(45_000);
      const text = said.shift()!;
      // The empty first entry makes the call for 图1 fail.
      if (!text) throw new Error("busy");
      return { text, model: "", credits: null, filtered: false };
    },
  });
  const references = ["图1", "图2", "图3", "图4"].map((label) => ({
    label,
    kind: "image" as const,
    src: "x",
  }));
  const endpoint = { apiKey: "", apiKeys: [], baseUrl: "" };
  const notes = await understandReferences(references, 4, { endpoint, chargeId: null });
  expect(notes.split("\n").slice(1)).toEqual(["- @图2：红伞", "- @图3：蓝伞"]);
});
