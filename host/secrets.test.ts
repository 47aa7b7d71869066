import { expect, test } from "vitest";
import { type Keychain, openSecretBox } from "./secrets";

const keychain = (held: { value: string | null }): Keychain => ({
  read: async () => held.value,
  write: async (value) => void (held.value = value),
});
const quiet = () => undefined;

test("what one start sealed the next start opens, and nobody changes it unnoticed", async () => {
  const held = { value: null };
  const sealed = (await openSecretBox(keychain(held), quiet)).encrypt("密钥 abc");
  const next = await openSecretBox(keychain(held), quiet);
  expect(next.decrypt(sealed)).toBe("密钥 abc");
  const changed = Uint8Array.from(sealed);
  changed[changed.length - 1] ^= 1;
  expect(() => next.decrypt(changed)).toThrow();
  expect(() => next.decrypt(sealed.subarray(0, 20))).toThrow();
});

test("a keychain that does not answer never gets a new key, and one that forgets is not used", async () => {
  let written = false;
  const locked: Keychain = {
    read: () => Promise.reject(new Error("locked")),
    write: async () => void (written = true),
  };
  expect((await openSecretBox(locked, quiet)).available()).toBe(false);
  expect(written).toBe(false);
  const forgetful: Keychain = { read: async () => null, write: async () => undefined };
  expect((await openSecretBox(forgetful, quiet)).available()).toBe(false);
  expect((await openSecretBox(undefined, quiet)).available()).toBe(false);
});
