import { asText, type Fields, isRecord, reasonOf } from "../../common/values";
import type { SecretBox } from "../../host";
import { readJson, writeFileAtomic } from "./json-files";
import { noteSecret } from "./redact";

export type { SecretBox };

export interface MigrationResult {
  ok: boolean;
  migrated: boolean;
  changed: number;
  reason?: string;
}

const PREFIX = "enc:v1:";

const BACKENDS: Partial<Record<NodeJS.Platform, string>> = { win32: "dpapi", darwin: "keychain" };

const isSealed = (value: unknown): value is string => typeof value === "string" && value.startsWith(PREFIX);

/** Settings files keep their secrets private to the user and no older copy of them. */
function writeJsonAtomic(file: string, data: unknown) {
  writeFileAtomic(file, JSON.stringify(data, null, 2), 0o600);
}

export type SecretStore = ReturnType<typeof createSecretStore>;

/**
 * Seals single values before they reach the disk. Where the system offers no encryption a value is stored plain
 * rather than lost, and `stats` tells the interface so.
 */
export function createSecretStore(box?: SecretBox) {
  let confirmed = false;
  let decryptFailures = 0;

  function encryptionAvailable(): boolean {
    if (confirmed) return true;
    try {
      confirmed = box?.available() === true;
    } catch {
      confirmed = false;
    }
    return confirmed;
  }

  const backend = () => (encryptionAvailable() ? (BACKENDS[process.platform] ?? "libsecret") : "none");

  function seal(value: unknown): string {
    const text = asText(value);
    if (text === "" || isSealed(text)) return text;
    noteSecret(text);
    if (!encryptionAvailable()) return text;
    try {
      return PREFIX + Buffer.from(box!.encrypt(text)).toString("base64");
    } catch {
      return text;
    }
  }

  /** A value that cannot be opened reads as empty: a secret that is gone. */
  function open(value: unknown): string {
    const text = asText(value);
    if (!isSealed(text)) return noteSecret(text);
    try {
      if (encryptionAvailable())
        return noteSecret(box!.decrypt(Buffer.from(text.slice(PREFIX.length), "base64")) ?? "");
    } catch {
      // Sealed elsewhere, or damaged.
    }
    decryptFailures += 1;
    return "";
  }

  const eachOf = (change: (value: unknown) => string) => (list: unknown) =>
    Array.isArray(list) ? list.map(change).filter((text) => text !== "") : [];
  const eachIn = (change: (list: unknown) => string[]) => (map: unknown) =>
    isRecord(map)
      ? Object.fromEntries(
          Object.entries(map)
            .filter(([name]) => name !== "")
            .map(([name, list]) => [name, change(list)]),
        )
      : {};
  const sealList = eachOf(seal);
  const openList = eachOf(open);

  function opensWhole(value: unknown): boolean {
    if (isSealed(value)) return open(value) !== "";
    if (typeof value !== "object" || value === null) return true;
    return Object.values(value).every(opensWhole);
  }

  /** Seals the plain secrets of an existing file; in every failure the file stays byte for byte as it was. */
  function migrateJson(file: string, transform: (data: Fields) => unknown): MigrationResult {
    const stay = (ok: boolean, reason?: string): MigrationResult => ({
      ok,
      migrated: false,
      changed: 0,
      ...(reason === undefined ? {} : { reason }),
    });
    if (!encryptionAvailable()) return stay(false, "no-encryption");
    const data = readJson(file);
    if (data === undefined) return stay(true, "absent-or-unreadable");
    if (typeof data !== "object" || data === null) return stay(false, "bad-shape");
    let changed: number;
    try {
      changed = Number(transform(data as Fields));
    } catch (error) {
      return stay(false, `transform-failed:${reasonOf(error)}`);
    }
    if (!changed) return stay(true);
    if (!opensWhole(data)) return stay(false, "roundtrip-failed");
    try {
      writeJsonAtomic(file, data);
    } catch (error) {
      return stay(false, `write-failed:${reasonOf(error)}`);
    }
    return { ok: true, migrated: true, changed };
  }

  return {
    PREFIX,
    encryptionAvailable,
    backend,
    stats: () => ({ available: encryptionAvailable(), backend: backend(), decryptFailures }),
    isSealed,
    seal,
    open,
    sealList,
    openList,
    sealMap: eachIn(sealList),
    openMap: eachIn(openList),
    writeJsonAtomic,
    migrateJson,
  };
}
