/*
 * Runs the document reader against real child processes. The worker is bundled into a temporary
 * folder before the tests, since the reader spawns a built script. One test sends a file and a
 * buffer through and checks that the error's class and code survive the way back; the other sets
 * tight limits on time or memory.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { beforeAll, expect, test } from "vitest";
import { DocError } from ".";
import { createDocumentReader } from "./reader";

const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
const script = join(folder, "worker.mjs");
beforeAll(async () => {
  const entryPoints = [join(import.meta.dirname, "worker.ts")];
  await build({ entryPoints, outfile: script, bundle: true, platform: "node", format: "esm" });
});

test("a document is read apart, and its failure stays one of documents", async () => {
  const reader = createDocumentReader({ script });
  const file = join(folder, "a.md");
  writeFileSync(file, "# 文");
  expect(await reader.extractDocumentText(file)).toMatchObject({ text: "# 文", extension: "md", bytes: 5 });
  const failure = await reader
    .extractDocumentTextFromBuffer(Buffer.from("x"), "a.doc")
    .catch((error) => error);
  expect(failure).toBeInstanceOf(DocError);
  expect(failure.code).toBe("LEGACY_OFFICE");
});

test.each([
  ["takes too long", { timeout: 25 }],
  ["takes too much memory", { memory: 100 }],
])("a document that %s is given up while everything else goes on", async (_what, limits) => {
  const reader = createDocumentReader({ script, ...limits });
  let goesOn = false;
  // The reader stretches its timeout with size: 60,000,000 bytes are about 11.4 times 5 MB, so 25
  // ms become 287.
  const reading = reader.extractDocumentTextFromBuffer(Buffer.alloc(60_000_000, "a\r"), "a.txt");
  // This callback can run only while the event loop is free.
  setImmediate(() => (goesOn = true));
  await expect(reading).rejects.toMatchObject({ name: "DocError", code: "TOO_LARGE" });
  expect(goesOn).toBe(true);
});
