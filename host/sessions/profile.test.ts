import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { settleProfile } from "./profile";

test("a profile that a browser has used keeps what is its own, and one that cannot be read stays as it is", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-profile-"));
  const state = join(folder, "Local State");
  const preferences = join(folder, "Default", "Preferences");
  mkdirSync(join(folder, "Default"));
  writeFileSync(state, '{"os_crypt":{"encrypted_key":"k"},"auth":{"other":1}}');
  writeFileSync(preferences, '{"profile":');
  try {
    await settleProfile(folder);
    expect(readFileSync(preferences, "utf8")).toBe('{"profile":');
    expect(JSON.parse(readFileSync(state, "utf8"))).toEqual({
      os_crypt: { encrypted_key: "k" },
      auth: { other: 1, schemes: "ntlm,negotiate" },
    });
  } finally {
    rmSync(folder, { recursive: true });
  }
});
