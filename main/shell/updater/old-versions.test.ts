import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeOldVersions } from "./old-versions";

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  return { ...real, rm: vi.fn(real.rm) };
});

test("a version whose removal is cut off does not look whole, and goes at the next start", async () => {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-versions-"));
  onTestFinished(() => rm(userData, { recursive: true }));
  const at = (version: string) => join(userData, "app", version);
  for (const version of ["old", "new"]) {
    mkdirSync(join(at(version), "main"), { recursive: true });
    writeFileSync(join(at(version), "main/index.js"), "");
  }
  vi.mocked(rm).mockRejectedValueOnce(new Error("killed"));
  await expect(removeOldVersions(userData, at("new"))).rejects.toThrow("killed");
  expect(readdirSync(at(""))).not.toContain("old");
  await removeOldVersions(userData, at("new"));
  expect(readdirSync(at(""))).toEqual(["new"]);
});
