import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { onTestFinished, vi } from "vitest";

/** Refuses the first moves as the system does while another program has one of the files open. */
export function refuseMoves(platform: string, refusals: number) {
  const own = Object.getOwnPropertyDescriptor(process, "platform")!;
  Object.defineProperty(process, "platform", { ...own, value: platform });
  const { renameSync } = fs;
  let left = refusals;
  const moves = vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    left -= 1;
    if (left >= 0) throw Object.assign(new Error("operation not permitted"), { code: "EPERM" });
    renameSync(from, to);
  });
  const others = vi.spyOn(fs.promises, "rename").mockImplementation(async (from, to) => moves(from, to));
  syncBuiltinESMExports();
  onTestFinished(() => {
    Object.defineProperty(process, "platform", own);
    for (const mock of [moves, others]) mock.mockRestore();
    syncBuiltinESMExports();
  });
  return moves;
}

/** Refuses every removal, as Windows does while a virus scanner reads the file. */
export function refuseRemovals() {
  const held = Object.assign(new Error("resource busy or locked"), { code: "EBUSY" });
  const rm = vi.spyOn(fs.promises, "rm").mockRejectedValue(held);
  syncBuiltinESMExports();
  onTestFinished(() => {
    rm.mockRestore();
    syncBuiltinESMExports();
  });
  return rm;
}
