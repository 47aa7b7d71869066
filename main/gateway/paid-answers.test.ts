/*
 * Checks that a paid answer whose first write to disk failed is stored later by the retry timer,
 * using fake time and a real temporary folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createPaidAnswers } from "./paid-answers";

test("a paid picture that a full disk kept from being noted is noted when there is room again", async () => {
  // A plain file stands where the folder should be, so writes beneath it fail until it is removed.
  const blocked = join(mkdtempSync(join(tmpdir(), "kelvo-paid-")), "data");
  writeFileSync(blocked, "");
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const open = () => createPaidAnswers(join(blocked, "pending.json"), Date.now);
  const parameters = { layerDecomposition: false, model: "m", size: "1x1", quality: "medium" };
  const answer = { data: { data: [{ url: "https://x.test/a.png" }] }, parameters, createdAt: Date.now() };
  open().note("ticket", answer);
  await vi.advanceTimersByTimeAsync(60_000);
  rmSync(blocked);
  await vi.advanceTimersByTimeAsync(60_000);
  // Opening anew reads the file, so this cannot pass on memory alone.
  expect(open().get("ticket")).toEqual(answer);
});
