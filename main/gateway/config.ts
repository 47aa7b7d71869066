import { existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import type { KeyEdit, KeyRow, MiraboPublicConfig } from "../../common/channels/mirabo";
import { asText, isRecord } from "../../common/values";
import { damagedName, readJson } from "../base/json-files";
import { noteSecret } from "../base/redact";
import type { SecretStore } from "../base/secret-store";
import { applyKeyEdit } from "./key-edit";
import { DEAD } from "./key-pool";
import type { ConfigPatch, MiraboConfig } from "./types";

export interface ConfigurationOptions {
  userData: string;
  mediaDir: string;
  secrets: SecretStore;
  /** The maker's own gateway and speech gateway; both end in "/v1". */
  defaultBaseUrl: string;
  defaultMossBaseUrl: string;
  keyConcurrency: number;
  keyRank: (key: string) => number;
  env?: NodeJS.ProcessEnv;
}

const texts = (list: unknown) => (Array.isArray(list) ? list.map(asText).filter(Boolean) : []);
const unique = (list: string[]) => [...new Set(list)].filter(Boolean);

/** An endpoint as it is stored and used: without trailing slashes, ending in "/v1" once. */
export const endpointAddress = (address: string) =>
  `${address.trim().replace(/\/+$/, "").replace(/\/v1$/, "")}/v1`;

/** A MOSS key's health never mixes with that of a gateway key of the same text. */
const mossSlotKey = (key: string) => `moss:${key}`;

/** Enough to tell keys apart, never enough to use one. */
const maskKey = (key: string) =>
  key.length > 12 ? `${key.slice(0, 5)}…${key.slice(-4)}` : `${key.slice(0, key.length >> 2)}…`;

/** The gateway's settings file, the keys of the environment, and what pages may see of both. */
export function createConfiguration(options: ConfigurationOptions) {
  const { secrets, defaultBaseUrl, defaultMossBaseUrl, keyConcurrency, env = process.env } = options;
  const configPath = join(options.userData, "mirabo.json");
  const listeners: (() => void)[] = [];
  let cached: MiraboConfig | undefined;
  /** The file holds what could not be read, perhaps for a locked keychain: no site shows a key a second time. */
  let unread = false;

  const environmentKeys = (list: string | undefined, single: string | undefined) =>
    new Set(unique([...(list ?? "").split(",").map((key) => key.trim()), single ?? ""]).map(noteSecret));
  const envKeySet = () => environmentKeys(env.KELVO_MIRABO_KEYS, env.KELVO_MIRABO_KEY || env.MIRABO_API_KEY);
  const mossEnvKeySet = () => environmentKeys(env.MOSS_API_KEYS, env.MOSS_API_KEY);

  /** The account's keys stand alone: what the environment adds would be charged to somebody else. */
  const poolOf = (owner: string, stored: string[]) => unique(owner ? stored : [...envKeySet(), ...stored]);

  function keySourceOf(pool: string[], stored: string[]): MiraboConfig["keySource"] {
    if (stored.some((key) => pool.includes(key))) return "stored";
    return pool.length ? "env" : "none";
  }

  function readConfig(): MiraboConfig {
    if (cached) return cached;
    const read = readJson(configPath);
    const file = isRecord(read) ? read : {};
    const { decryptFailures } = secrets.stats();
    const listed = texts(file.apiKeys);
    const stored = secrets.openList(listed.length ? listed : texts([file.apiKey]));
    const accountKeyOwner = typeof file.accountKeyOwner === "string" ? file.accountKeyOwner : "";
    const apiKeys = poolOf(accountKeyOwner, stored);
    const address = (value: unknown, fallback: string) =>
      typeof value === "string" && value.trim() ? endpointAddress(value) : fallback;
    cached = {
      apiKeys,
      apiKey: apiKeys[0] ?? "",
      accountKeys: secrets.openMap(file.accountKeys),
      orphanKeys: secrets.openList(file.orphanKeys),
      accountKeyOwner,
      baseUrl: address(file.baseUrl, defaultBaseUrl),
      mossKeys: unique([...mossEnvKeySet(), ...secrets.openList(file.mossApiKeys)]),
      mossBaseUrl: address(file.mossBaseUrl, defaultMossBaseUrl),
      mossRoute: "gateway",
      rawSeedAudio: isRecord(file.seedAudio) ? file.seedAudio : null,
      keySource: keySourceOf(apiKeys, stored),
    };
    const isSealedShut = secrets.stats().decryptFailures > decryptFailures;
    unread = isSealedShut || (!isRecord(read) && existsSync(configPath));
    return cached;
  }

  function writeConfig(patch: ConfigPatch): MiraboPublicConfig {
    const current = readConfig();
    const environment = envKeySet();
    const mossEnvironment = mossEnvKeySet();
    const notInherited = (key: string) => !environment.has(key);

    const accountKeyOwner = patch.accountKeyOwner ?? current.accountKeyOwner;
    const single = typeof patch.apiKey === "string" ? patch.apiKey.trim() : "";
    const given = Array.isArray(patch.apiKeys) ? texts(patch.apiKeys) : single ? [single] : undefined;
    const own = current.accountKeyOwner ? current.apiKeys : current.apiKeys.filter(notInherited);
    // An account's own key is kept although the environment names it too: its pool holds nothing else.
    const apiKeys = accountKeyOwner ? (given ?? own) : (given ?? own).filter(notInherited);

    const mossGiven = Array.isArray(patch.mossApiKeys) ? texts(patch.mossApiKeys) : current.mossKeys;
    const mossKeys = mossGiven.filter((key) => !mossEnvironment.has(key));
    const accountKeys = isRecord(patch.accountKeys)
      ? Object.fromEntries(
          Object.entries(patch.accountKeys)
            .filter(([name]) => name)
            .map(([name, list]) => [name, texts(list)]),
        )
      : current.accountKeys;
    const orphanKeys = Array.isArray(patch.orphanKeys) ? texts(patch.orphanKeys) : current.orphanKeys;
    const baseUrl = patch.baseUrl?.trim() ? endpointAddress(patch.baseUrl) : current.baseUrl;
    const mossBaseUrl = patch.mossBaseUrl?.trim() ? endpointAddress(patch.mossBaseUrl) : current.mossBaseUrl;

    if (unread) renameSync(configPath, damagedName(configPath));
    unread = false;
    secrets.writeJsonAtomic(configPath, {
      apiKeys: secrets.sealList(apiKeys),
      accountKeys: secrets.sealMap(accountKeys),
      orphanKeys: secrets.sealList(orphanKeys),
      accountKeyOwner,
      // The default may be another one at the next start; only a choice is kept.
      baseUrl: baseUrl === defaultBaseUrl ? undefined : baseUrl,
      mossApiKeys: secrets.sealList(mossKeys),
      mossBaseUrl: mossBaseUrl === defaultMossBaseUrl ? undefined : mossBaseUrl,
      mossRoute: "gateway",
      seedAudio: current.rawSeedAudio ?? undefined,
    });

    const pool = poolOf(accountKeyOwner, apiKeys);
    cached = {
      ...current,
      apiKeys: pool,
      apiKey: pool[0] ?? "",
      accountKeys,
      orphanKeys,
      accountKeyOwner,
      baseUrl,
      mossKeys: unique([...mossEnvironment, ...mossKeys]),
      mossBaseUrl,
      keySource: keySourceOf(pool, apiKeys),
    };
    for (const listener of listeners) listener();
    return publicConfig();
  }

  const rowOf = (key: string, slotKey = key): KeyRow => ({
    hint: maskKey(key),
    dead: options.keyRank(slotKey) === DEAD,
  });

  /** What a page may know: it renders the user's content, so a key held there could leak. */
  function publicConfig(): MiraboPublicConfig {
    const { apiKeys, mossKeys, mossBaseUrl, mossRoute, keySource, baseUrl } = readConfig();
    const { available, backend, decryptFailures } = secrets.stats();
    return {
      hasKey: apiKeys.length > 0,
      keyHint: apiKeys.length === 1 ? maskKey(apiKeys[0]) : `${apiKeys.length} 个密钥`,
      keyCount: apiKeys.length,
      keyList: apiKeys.map((key) => rowOf(key)),
      keyConcurrency,
      mossKeyCount: mossKeys.length,
      mossKeyList: mossKeys.map((key) => rowOf(key, mossSlotKey(key))),
      mossKeyConcurrency: keyConcurrency,
      mossBaseUrl,
      mossRoute,
      keySource,
      baseUrl,
      mediaDir: options.mediaDir,
      configPath,
      secrets: { encrypted: available, backend, decryptFailures },
    };
  }

  /** Seals what an older version stored plain; runs before anything reads the configuration. */
  function migrateSecrets() {
    const result = secrets.migrateJson(configPath, (data) => {
      let changed = 0;
      const sealAll = (list: unknown) =>
        texts(list).map((key) => {
          const sealed = secrets.seal(key);
          if (sealed !== key) changed += 1;
          return sealed;
        });
      for (const name of ["apiKeys", "orphanKeys", "mossApiKeys"]) {
        if (Array.isArray(data[name])) data[name] = sealAll(data[name]);
      }
      if (typeof data.apiKey === "string" && data.apiKey) [data.apiKey] = sealAll([data.apiKey]);
      if (isRecord(data.accountKeys)) {
        for (const [name, list] of Object.entries(data.accountKeys)) {
          if (Array.isArray(list)) data.accountKeys[name] = sealAll(list);
        }
      }
      return changed;
    });
    if (result.migrated) {
      cached = undefined;
      for (const listener of listeners) listener();
    }
    return result;
  }

  return {
    readConfig,
    envKeySet,
    writeConfig,
    publicConfig,
    migrateSecrets,
    editKeys: (edit: KeyEdit) => writeConfig(applyKeyEdit(readConfig(), edit ?? {})),
    onChanged: (listener: () => void) => void listeners.push(listener),
  };
}
