/*
 * Checks that a speech whose remake failed is not passed off as new, and that pictures are treated
 * differently. The canvas is a single prepared answer.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createMadeFiles, type MadeFilesOptions } from "./made-files";

test("a speech that could not be made anew is no success, though its card has the earlier one", async () => {
  // The card carries both an error and a source. The source is the earlier speech, so it must not
  // be returned as made.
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

test.each([
  ["audio", "ready", 1],
  ["audio", "error", 0],
  // Another try may have failed, and the picture is there.
  ["image", "error", 1],
])("after a restart, of an order whose %s card is %s, %s files are sent", async (type, status, count) => {
  const mediaDir = mkdtempSync(join(tmpdir(), "made-files-"));
  // The file has to exist, because a node whose file is missing resolves to an empty path and
  // would be dropped whatever its status.
  writeFileSync(join(mediaDir, "made.bin"), "");
  const data = { id: "v", type, status, src: "kelvo-media://media/made.bin", isAgents: true };
  const { landedFor } = createMadeFiles({
    canvas: { call: async () => ({ ok: true, data }) },
    arrived: async () => undefined,
    places: () => ({ mediaDir, allowedRoots: [] }),
  } as unknown as MadeFilesOptions);
  // Only the ids of the made nodes are given.
  const order = { made: ["v"] } as Parameters<typeof landedFor>[0];
  const { files } = await landedFor(order, "海报", new AbortController().signal);
  expect(files).toHaveLength(count);
});
