/*
 * Checks that secrets are sealed and opened again, that whatever a store has handled vanishes from
 * texts, and that settings files are migrated whole or not at all. A fake box stands in for the
 * system's encryption. The noted secrets live in the redaction module, shared by every store and
 * test here, so a key handled by one store is redacted without asking it.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { redacted } from "./redact";
import { createSecretStore, type SecretBox } from "./secret-store";

/**
 * The key plays the part of a machine: a box with another key throws on decrypting, as for a value
 * sealed elsewhere.
 */
const box = (key = "k"): SecretBox => ({
  available: () => true,
  encrypt: (text) => Buffer.from(`${key}:${text}`),
  decrypt(bytes) {
    const text = Buffer.from(bytes).toString();
    if (!text.startsWith(`${key}:`)) throw new Error("sealed elsewhere");
    return text.slice(key.length + 1);
  },
});

const file = (content: string) => {
  const path = join(mkdtempSync(join(tmpdir(), "kelvo-")), "settings.json");
  writeFileSync(path, content);
  return path;
};
/**
 * Changes the data in place and answers how many values it sealed; on 0 `migrateJson` writes
 * nothing.
 */
const sealKey = (store: ReturnType<typeof createSecretStore>) => (data: any) => {
  if (!data.key || store.isSealed(data.key)) return 0;
  data.key = store.seal(data.key);
  return 1;
};

test("what the store has held is taken out of any text, whatever stands around it", () => {
  const key = "sk-team-Ab12_cd-34";
  const sealed = createSecretStore(box()).seal(key);
  const other = "plainly-kept-secret";
  // Even a store without a box notes a plain value on opening it.
  createSecretStore().open(other);
  // After "token" the general pattern for keys does not match, so only the noted secret can be
  // found there. "task-force" holds "sk-" but is no key.
  const told = [JSON.stringify({ m: `a\n${key}` }), `token${key}`, `${other}!`, "task-force-of-the-day"];
  expect(told.map(redacted)).toEqual([
    '{"m":"a\\n[REDACTED]"}',
    "token[REDACTED]",
    "[REDACTED]!",
    "task-force-of-the-day",
  ]);
  expect(createSecretStore(box()).open(sealed)).toBe(key);
});

test("what the store has held is found in another case, and as addresses and JSON write it", () => {
  const key = createSecretStore().open("pa+ss/wort=Grün");
  const address = encodeURIComponent(key);
  // The last one is escaped twice and is found after two rounds of unescaping; three are made at
  // most.
  const told = [key.toUpperCase(), address, address.toLowerCase(), encodeURIComponent(address)];
  const inJson = JSON.stringify({ m: key }).replace("/", "\\/").replace("+", "\\u002b");
  expect(told.map((one) => redacted(`?k=${one}&n=1`))).toEqual(told.map(() => "?k=[REDACTED]&n=1"));
  expect(redacted(inJson)).toBe('{"m":"[REDACTED]"}');
  // Where no secret turns up, the text keeps its escapes instead of becoming "100% A".
  expect(redacted("100%25 \\u0041")).toBe("100%25 \\u0041");
});

test("a sealed value opens again, and only where it was sealed", () => {
  const store = createSecretStore(box());
  const sealed = store.seal("abc");
  expect(sealed).toMatch(/^enc:v1:/);
  // What bears the prefix already is not sealed twice.
  expect(store.seal(sealed)).toBe(sealed);
  expect(store.open(sealed)).toBe("abc");
  expect(store.openList([sealed, "plain", ""])).toEqual(["abc", "plain"]);

  const elsewhere = createSecretStore(box("other"));
  // The foreign value opens as empty, and lists drop empty entries.
  expect(elsewhere.openList([sealed, "plain"])).toEqual(["plain"]);
  expect(elsewhere.stats().decryptFailures).toBe(1);
});

test("without encryption a secret is kept plain, and one positive answer holds", () => {
  let answer = false;
  const store = createSecretStore({ ...box(), available: () => answer });
  expect(store.seal("abc")).toBe("abc");
  expect(store.backend()).toBe("none");
  answer = true;
  const sealed = store.seal("abc");
  // Only a yes is remembered: the earlier no was asked again, but this one is not heard any more.
  answer = false;
  expect(store.open(sealed)).toBe("abc");
});

test("a migration seals in place once, and a failed one leaves the file untouched", () => {
  const store = createSecretStore(box());
  const path = file('{"key":"abc","other":1}');
  expect(store.migrateJson(path, sealKey(store))).toEqual({ ok: true, migrated: true, changed: 1 });
  expect(store.open(JSON.parse(readFileSync(path, "utf8")).key)).toBe("abc");
  expect(store.migrateJson(path, sealKey(store))).toEqual({ ok: true, migrated: false, changed: 0 });

  const foreign = createSecretStore(box("other")).seal("x");
  // The key could be sealed, but the foreign value beside it does not open, so nothing is written.
  const mixed = `{"key":"abc","old":"${foreign}"}`;
  const stuck = file(mixed);
  expect(store.migrateJson(stuck, sealKey(store)).reason).toBe("roundtrip-failed");
  expect(readFileSync(stuck, "utf8")).toBe(mixed);
  // Valid JSON that is no object is refused before the transform runs.
  expect(store.migrateJson(file("12"), sealKey(store)).reason).toBe("bad-shape");
  expect(store.migrateJson(file("{"), sealKey(store)).reason).toBe("absent-or-unreadable");
});
