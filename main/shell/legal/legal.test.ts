/*
 * Checks how a stored consent is judged and that it outlives the store that wrote it. Each service
 * runs on real preferences in a temporary folder, so that tests share no record.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createPreferences } from "../preferences";
import { createLegalService } from ".";

const dir = () => mkdtempSync(join(tmpdir(), "kelvo-"));
const log = () => {};
const service = (preferences: ReturnType<typeof createPreferences>) =>
  createLegalService({ preferences, contact: "a@b.example", log });

test.each([
  [undefined, false, false],
  [{ version: "", acceptedAt: "2026-01-01T00:00:00.000Z" }, false, false],
  [{ version: "2025-01-01" }, false, true],
  [{ version: "2026-11-26" }, true, false],
])("consent to %o counts as accepted %s, stale %s", (stored, accepted, stale) => {
  const preferences = createPreferences({ dir: dir(), log });
  // The first row stores nothing and stands for a program in which nobody has agreed yet.
  if (stored) preferences.patch("legal", stored);
  expect(service(preferences).status()).toMatchObject({ version: "2026-11-26", accepted, stale });
});

test("consent is still there after a restart", () => {
  // Both stores get this one folder; a second call of dir would give the later one an empty
  // folder.
  const folder = dir();
  const { acceptedAt } = service(createPreferences({ dir: folder, log })).accept();
  expect(Date.now() - Date.parse(acceptedAt)).toBeLessThan(60_000);
  expect(service(createPreferences({ dir: folder, log })).status()).toMatchObject({
    accepted: true,
    acceptedAt,
  });
});
