import { expect, test } from "vitest";
import { createMadeFiles, type MadeFilesOptions } from "./made-files";

test("a speech that could not be made anew is no success, though its card has the earlier one", async () => {
  const data = {
    id: "v",
    type: "audio",
    status: "error",
    src: "kelvo-media://media/old.mp3",
    error: "音色不可用",
  };
  const canvas = { call: async () => ({ ok: true, data }) };
  const { spoken } = createMadeFiles({ canvas } as unknown as MadeFilesOptions);
  const never = new AbortController().signal;
  expect(await spoken("v", "海报", async () => undefined, never)).toEqual({ made: [], error: "音色不可用" });
});
