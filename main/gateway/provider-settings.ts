import { join, resolve } from "node:path";
import { fieldsOf, isRecord } from "../../common/values";
import { readJson } from "../base/json-files";
import type { SecretStore } from "../base/secret-store";

export interface VideoProviderSettings {
  gateway: { key: string; baseUrl: string };
}

const withoutSlash = (address: string) => address.trim().replace(/\/+$/, "");

const mask = (token: string) =>
  token.length > 12
    ? `${token.slice(0, 6)}…${token.slice(-4)}`
    : token.slice(0, 4) + (token === "" ? "" : "…");

/**
 * The video gateway's own address and token, kept for tasks from before video moved to the account's keys. The file
 * also holds old credentials of the user's that nothing reads any more; every rewrite carries them over.
 */
export function createProviderSettings({ userData, secrets }: { userData: string; secrets: SecretStore }) {
  const file = join(resolve(userData), "video-providers.json");
  let cached: VideoProviderSettings | undefined;

  const readFile = () => {
    const data = readJson(file);
    return isRecord(data) ? data : {};
  };

  function readProviders(): VideoProviderSettings {
    if (cached) return cached;
    const { gateway } = readFile();
    cached = {
      gateway: {
        key: secrets.open(fieldsOf(gateway).key),
        baseUrl: withoutSlash(String(fieldsOf(gateway).baseUrl ?? "")),
      },
    };
    return cached;
  }

  function publicProviders() {
    const { key, baseUrl } = readProviders().gateway;
    return { gateway: { baseUrl, hasKey: key !== "", keyHint: mask(key) } };
  }

  function writeProviders({ baseUrl, key }: { baseUrl?: unknown; key?: unknown }) {
    const stored = readFile();
    const gateway = {
      baseUrl: typeof baseUrl === "string" ? withoutSlash(baseUrl) : readProviders().gateway.baseUrl,
      key: secrets.seal(typeof key === "string" ? key.trim() : fieldsOf(stored.gateway).key),
    };
    secrets.writeJsonAtomic(file, { ...stored, gateway });
    cached = undefined;
    return publicProviders();
  }

  /** Seals a plain token in place, once. */
  function migrateProviders() {
    const result = secrets.migrateJson(file, ({ gateway }) => {
      if (!isRecord(gateway) || !gateway.key || secrets.isSealed(gateway.key)) return 0;
      gateway.key = secrets.seal(gateway.key);
      return 1;
    });
    if (result.migrated) cached = undefined;
    return result;
  }

  /** Undefined when no address is set. */
  function gatewayConfig() {
    const { key: token, baseUrl } = readProviders().gateway;
    return baseUrl ? { baseUrl, token } : undefined;
  }

  return { readProviders, publicProviders, writeProviders, migrateProviders, gatewayConfig };
}
