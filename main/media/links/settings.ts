import { join } from "node:path";
import { readJson } from "../../base/json-files";
import type { SecretStore } from "../../base/secret-store";

export interface LinkServiceOptions {
  userData: string;
  secrets: SecretStore;
  /** The service's lines; the mainland one is its mirror. */
  lines: { standard: string; mainland: string };
  env?: NodeJS.ProcessEnv;
}

export interface LinkServicePatch {
  /** Absent: the stored key stays. */
  apiKey?: string;
  baseUrl?: string;
  mainland?: boolean;
}

const withoutSlash = (address: unknown) =>
  String(address ?? "")
    .trim()
    .replace(/\/+$/, "");

const mask = (key: string) =>
  key.length > 10 ? `${key.slice(0, 6)}…${key.slice(-4)}` : key && `${key.slice(0, 3)}…`;

/** The user's account with the link service; its key leaves the main process only masked. */
export function createLinkService({ userData, secrets, lines, env = process.env }: LinkServiceOptions) {
  const file = join(userData, "tikhub.json");
  const envKey = (env.TIKHUB_API_KEY ?? "").trim();

  const readFile = () => (readJson(file) ?? {}) as Record<string, unknown>;

  function read() {
    const stored = readFile();
    const storedKey = secrets.open(stored.apiKey);
    const baseUrl = withoutSlash(stored.baseUrl) || withoutSlash(env.TIKHUB_BASE_URL) || lines.standard;
    return { storedKey, apiKey: storedKey || envKey, baseUrl };
  }

  function status() {
    const { storedKey, apiKey, baseUrl } = read();
    const keySource = storedKey ? "stored" : envKey ? "env" : "none";
    return {
      keyHint: mask(apiKey),
      keySource,
      baseUrl,
      mainland: baseUrl === lines.mainland,
      lines,
    } as const;
  }

  function save({ apiKey, baseUrl, mainland }: LinkServicePatch) {
    let line = withoutSlash(baseUrl) || read().baseUrl;
    if (mainland) line = lines.mainland;
    else if (mainland === false && !baseUrl && line === lines.mainland) line = lines.standard;
    // A key of the environment belongs there: it may change or go.
    const key = apiKey === undefined ? readFile().apiKey : apiKey.trim() === envKey ? "" : apiKey.trim();
    secrets.writeJsonAtomic(file, { apiKey: secrets.seal(key), baseUrl: line });
    return status();
  }

  /** Seals a key that an older version stored plain. */
  const migrate = () =>
    secrets.migrateJson(file, (data) => {
      if (!data.apiKey || secrets.isSealed(data.apiKey)) return 0;
      data.apiKey = secrets.seal(data.apiKey);
      return 1;
    });

  return { status, save, migrate };
}

export type LinkService = ReturnType<typeof createLinkService>;
