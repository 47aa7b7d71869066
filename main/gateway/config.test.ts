/*
 * Tests how the gateway's configuration merges, stores and shows its keys, working on a real
 * settings file in a temporary folder. `open` may write that file first and hands out three views
 * of it: a configuration that remembers what it read, fresh ones over the same folder, and the
 * plain JSON on disk. Comparing them shows whether a change reached the file or only the memory.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createSecretStore } from "../base/secret-store";
import { createTestCore, testBox } from "./gateway.fixture";

const GATEWAY = "http://gateway.test";

function open(stored?: unknown, env: NodeJS.ProcessEnv = {}) {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-config-"));
  const file = join(userData, "mirabo.json");
  if (stored) writeFileSync(file, JSON.stringify(stored));
  // A new core starts without a cached configuration, so what it reports must come from the file
  // or from `env`.
  const again = (gateway = GATEWAY) => createTestCore(gateway, { userData, env }).config;
  return { file, config: again(), again, onDisk: () => JSON.parse(readFileSync(file, "utf8")) };
}

test("the pool joins the environment's keys and the stored ones, and the file never holds the former", () => {
  const { config, again, onDisk } = open(
    { apiKey: "old", seedAudio: { voice: 1 } },
    { KELVO_MIRABO_KEYS: " a , ,b", KELVO_MIRABO_KEY: "c", MIRABO_API_KEY: "ignored" },
  );
  // The blank between the commas is dropped, and MIRABO_API_KEY counts only when KELVO_MIRABO_KEY
  // is missing. "old" comes from the single `apiKey`, as the file has no list.
  expect(config.readConfig()).toMatchObject({ apiKeys: ["a", "b", "c", "old"], keySource: "stored" });
  // "a" is already an environment key, so the write filters it out and only "new" joins "old" on
  // disk.
  config.editKeys({ addKeys: "new\na" });
  expect(readableKeys(onDisk())).toEqual(["old", "new"]);
  expect(JSON.stringify(onDisk())).not.toMatch(/"(?:old|new)"/);
  expect(onDisk()).toMatchObject({ mossRoute: "gateway", seedAudio: { voice: 1 } });
  expect(again().readConfig()).toEqual(config.readConfig());
});

const readableKeys = (file: any) => createSecretStore(testBox).openList(file.apiKeys);

test("an account's pool holds its own keys alone, even one that the environment names too", () => {
  const env = { KELVO_MIRABO_KEY: "desktop" };
  const { config, again } = open(undefined, env);
  config.writeConfig({ apiKeys: ["desktop"], accountKeyOwner: "ann" });
  expect(again().readConfig()).toMatchObject({ apiKeys: ["desktop"], keySource: "stored" });
  // The patch names no owner, so "ann" stays and the environment's key remains outside the pool.
  config.writeConfig({ apiKeys: ["other"] });
  expect(again().readConfig().apiKeys).toEqual(["other"]);
  // Without an owner the environment's key comes first again, followed by the account's last
  // stored key.
  config.writeConfig({ accountKeyOwner: "" });
  expect(again().readConfig().apiKeys).toEqual(["desktop", "other"]);
});

test("keys in a file that cannot be read are set aside before it is written again", () => {
  const { file, config, onDisk } = open();
  // The file is read at the first `readConfig` and not on creation, so this damage is still
  // noticed.
  writeFileSync(file, '{"apiKeys": ["paid",');
  expect(config.readConfig().apiKeys).toEqual([]);
  config.writeConfig({ apiKeys: ["new"] });
  // The second write must not set the file aside again, or the good file would replace the copy
  // that holds "paid".
  config.writeConfig({ apiKeys: ["newer"] });
  expect(readFileSync(file.replace(".json", ".damaged.json"), "utf8")).toContain("paid");
  expect(readableKeys(onDisk())).toEqual(["newer"]);
});

test("keys that a locked keychain keeps shut are set aside before the file is written again", () => {
  const { file, config } = open();
  config.writeConfig({ apiKeys: ["paid"] });
  // This store lacks the test's box, so it cannot open what the first one sealed, though both work
  // on the same file.
  const locked = createTestCore(GATEWAY, { userData: dirname(file), secrets: createSecretStore() }).config;
  expect(locked.readConfig().apiKeys).toEqual([]);
  locked.writeConfig({ apiKeys: ["new"] });
  const aside = readFileSync(file.replace(".json", ".damaged.json"), "utf8");
  expect(readableKeys(JSON.parse(aside))).toEqual(["paid"]);
});

test("a chosen gateway is kept, while the default one follows the settings", () => {
  const { config, again } = open();
  config.writeConfig({ apiKeys: ["a"] });
  // A base address equal to the default is left out of the file, so the next start takes up the
  // new default.
  expect(again("http://moved.test/").readConfig().baseUrl).toBe("http://moved.test/v1");
  config.editKeys({ baseUrl: " http://mine.test/v1// " });
  expect(again("http://moved.test").readConfig().baseUrl).toBe("http://mine.test/v1");
});

// In the first row the full-width semicolon and the line break separate keys as the comma does,
// and the repeated "x" counts once. In the last, an index past the end and blank text change
// nothing.
test.each([
  [[], { addKeys: "x,y；z\nx", removeIndex: 3 }, ["x", "y", "z"]],
  [["x", "y"], { addKeys: "z", removeIndex: 0 }, ["y", "z"]],
  [["x"], { clearKeys: true, apiKey: "n m" }, ["n", "m"]],
  [["x"], { apiKeys: ["p", "", "p"], apiKey: "x" }, ["p", "x"]],
  [["x"], { removeIndex: 1, addKeys: "  " }, ["x"]],
])("from %j the edit %j leaves %j", (before, edit, after) => {
  const { config } = open();
  config.writeConfig({ apiKeys: before });
  config.editKeys(edit);
  expect(config.readConfig().apiKeys).toEqual(after);
});

test("a page sees masked keys and which of them failed", () => {
  const { config } = open({ apiKeys: ["sk-0123456789abcdef", "short"], mossApiKeys: ["short"] });
  config.markKeyFailed("short", 401);
  // A 500 says nothing against the key, so only the 401 above leaves a dead one.
  config.markKeyFailed("sk-0123456789abcdef", 500);
  const view = config.publicConfig();
  expect(view).toMatchObject({ keyHint: "2 个密钥", hasKey: true, keyConcurrency: 0 });
  expect(view.keyList.map(({ dead }) => dead)).toEqual([false, true]);
  // Five characters shifted right by two leave one to show. The same text is dead as a gateway key
  // but not here, since a MOSS key's health is looked up under "moss:short".
  expect(view.mossKeyList).toEqual([{ hint: "s…", dead: false }]);
  expect(JSON.stringify(view)).not.toMatch(/0123456789abcdef|short/);
});

test("plain keys of an older file are sealed once and stay usable", () => {
  const { config, onDisk } = open({ apiKeys: ["a", ""], apiKey: "b", accountKeys: { ann: ["c"] } });
  // The three are "a", "b" and "c"; the empty entry is dropped without being counted.
  expect(config.migrateSecrets()).toMatchObject({ migrated: true, changed: 3 });
  expect(JSON.stringify(onDisk())).not.toMatch(/"[abc]"/);
  expect(config.migrateSecrets()).toMatchObject({ ok: true, migrated: false });
  // "b" is sealed as well but not read, because a list with entries takes precedence over the
  // single `apiKey`.
  expect(config.readConfig()).toMatchObject({ apiKeys: ["a"], accountKeys: { ann: ["c"] } });
});
