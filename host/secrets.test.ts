/*
 * Opens secret boxes over small keychains held in memory, and once over the Linux keyring with a
 * scripted `run`. The cases follow the key through its life: made and kept at the first start,
 * read at the next, and never replaced when the keychain fails to answer.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { type Keychain, openSecretBox, systemKeychain } from "./secrets";

/**
 * Boxes that are given the same `held` share one key, as two starts of the program do.
 */
const keychain = (held: { value: string | null }): Keychain => ({
  read: async () => held.value,
  write: async (value) => void (held.value = value),
});
async function open(keychain?: Keychain) {
  const box = openSecretBox(keychain, () => undefined);
  // Before this settles, every box says that it is not available.
  await box.opened;
  return box;
}

test("what one start sealed the next start opens, and nobody changes it unnoticed", async () => {
  const held = { value: null };
  const sealed = (await open(keychain(held))).encrypt("密钥 abc");
  const next = await open(keychain(held));
  expect(next.decrypt(sealed)).toBe("密钥 abc");
  const changed = Uint8Array.from(sealed);
  // The last byte belongs to the body, after 12 bytes of nonce and 16 of tag, so the tag no longer
  // fits.
  changed[changed.length - 1] ^= 1;
  expect(() => next.decrypt(changed)).toThrow();
  // 20 bytes hold the nonce and only 8 of the tag's 16.
  expect(() => next.decrypt(sealed.subarray(0, 20))).toThrow();
});

test("a keychain that does not answer never gets a new key, and one that forgets is not used", async () => {
  let written = false;
  const locked: Keychain = {
    read: () => Promise.reject(new Error("locked")),
    write: async () => void (written = true),
  };
  expect((await open(locked)).available()).toBe(false);
  expect(written).toBe(false);
  // The write succeeds, but reading back gives null instead of the new key, so the box drops it.
  const forgetful: Keychain = { read: async () => null, write: async () => undefined };
  expect((await open(forgetful)).available()).toBe(false);
  expect((await open()).available()).toBe(false);
});

test.runIf(process.platform === "linux")("a keyring that stays locked keeps its key", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  // It only has to be found on the path; `run` below answers in its place.
  writeFileSync(join(folder, "secret-tool"), "", { mode: 0o755 });
  vi.stubEnv("PATH", folder);
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "here");
  onTestFinished(() => void vi.unstubAllEnvs());
  const asked: string[] = [];
  // As the real program answers: it finds the key by its name and cannot read it.
  const run = async (_program: string, [verb]: string[]) => {
    // `lookup` ends with 1 and no error text, which could also mean that no key exists. The output
    // of `search` tells the two apart, and `store` must not follow.
    asked.push(verb);
    const stdout = Buffer.from(verb === "search" ? "[/1]\nlabel = K" : "");
    return { code: verb === "lookup" ? 1 : 0, stdout, stderr: "" };
  };
  expect((await open(systemKeychain({ service: "K", dataDir: folder, run }))).available()).toBe(false);
  expect(asked).not.toContain("store");
});
