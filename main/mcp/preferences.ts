/*
 * Keeps the service's settings and its sealed tokens in one JSON file. On load a record goes
 * through migrate first and normalizePreferences second, so old meanings are settled before values
 * are checked; write stamps the version that makes migrate pass the record through. A load that
 * fails doesn't throw but returns what was filled in up to then, whereas normalizePreferences
 * throws at its caller for a bad port or cap.
 */
import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import type { McpGrants, McpPermission, McpPreferences } from "../../common/channels/external-mcp";
import { asText, type Fields, failureOf, isRecord } from "../../common/values";
import type { SecretStore } from "../base/secret-store";
import { normalizeCloudUrl } from "./cloud/address";

const DEFAULT_PORT = 17_680;
const SCHEMA_VERSION = 2;
const MAX_CREDITS = 1_000_000;
const PERMISSIONS: McpPermission[] = ["read", "write", "generate"];

/**
 * 32 bytes are 256 bits, at 6 bits a character 43 characters without padding; the class is the
 * base64url alphabet.
 */
const TOKEN_PATTERN = /^[\w-]{43}$/;
export const createToken = () => randomBytes(32).toString("base64url");

export interface Stored {
  preferences: McpPreferences;
  /** What agents on this computer identify themselves with; empty when there is none. */
  token: string;
  /** A device's own address from the cloud. One of an account never outlives the program. */
  cloud?: { url: string; token: string };
}

function normalizeGrants(value: unknown): McpGrants {
  if (!isRecord(value)) return {};
  const rights = Object.entries(value).flatMap(([id, grant]) => {
    if (id === "" || id.length > 120 || !isRecord(grant)) return [];
    // Just a literal true grants a right, and an entry with none is dropped: { read: true, write:
    // 1 } becomes read true, write and generate false.
    const flags = PERMISSIONS.map((permission) => [permission, grant[permission] === true] as const);
    return flags.some(([, allowed]) => allowed) ? [[id, Object.fromEntries(flags)]] : [];
  });
  return Object.fromEntries(rights);
}

function portOf(value: unknown): number {
  // Null or undefined takes the default, and "8080" passes as 8080, but an empty string turns into
  // 0 and is refused.
  const port = Number(value ?? DEFAULT_PORT);
  if (Number.isInteger(port) && port >= 1024 && port <= 65_535) return port;
  throw new Error("端口必须是 1024 到 65535 之间的整数");
}

function capOf(value: unknown): number | null {
  if (value === undefined || value === null || value === "") return null;
  // Null means no cap while 0 is a real cap. Text that is no number becomes NaN, fails both
  // comparisons and throws.
  const cap = Number(value);
  if (cap >= 0 && cap <= MAX_CREDITS) return cap;
  throw new Error("生图执行上限必须在 0 到 1000000 之间");
}

export function normalizePreferences(value: unknown): McpPreferences {
  const given = isRecord(value) ? value : {};
  const { allowAllProjects, exportDirectory } = given;
  return {
    enabled: given.enabled === true,
    port: portOf(given.port),
    allowAllProjects:
      typeof allowAllProjects === "boolean" ? allowAllProjects : !Object.hasOwn(given, "grants"),
    grants: normalizeGrants(given.grants),
    maxImageCredits: capOf(given.maxImageCredits),
    requireVideoApproval: given.requireVideoApproval !== false,
    exportDirectory: typeof exportDirectory === "string" ? exportDirectory : "",
  };
}

/** Older files knew no "all projects" and wrote "no cap" as 0; whoever had let agents in grants no more than before. */
function migrate(stored: Fields) {
  if (stored.schemaVersion) return stored;
  const { allowAllProjects, enabled, grants, maxImageCredits } = stored;
  // An unversioned file with enabled true or any grant gets allowAllProjects false, unless it
  // holds a boolean for it.
  const unused = enabled !== true && Object.keys(normalizeGrants(grants)).length === 0;
  return {
    ...stored,
    allowAllProjects: typeof allowAllProjects === "boolean" ? allowAllProjects : unused,
    maxImageCredits: Number(maxImageCredits) > 0 ? Number(maxImageCredits) : null,
  };
}

/** The settings of the service for outside agents, and its token, as one private file. */
export function createPreferencesFile(file: string, secrets: SecretStore, log: (line: string) => void) {
  return {
    load(withCloud = false): Stored {
      const stored: Stored = { preferences: normalizePreferences({}), token: "" };
      try {
        const data = JSON.parse(readFileSync(file, "utf8"));
        if (!isRecord(data)) throw new TypeError("not a record");
        // Set before the tokens are opened, so a failure there still leaves the user's preferences
        // in the result.
        stored.preferences = normalizePreferences(migrate(data));
        const token = secrets.open(asText(data.token));
        if (TOKEN_PATTERN.test(token)) stored.token = token;
        const url = withCloud ? normalizeCloudUrl(asText(data.cloudUrl)) : "";
        const cloudToken = url && secrets.open(asText(data.cloudToken));
        // A cloud token equal to the local one is not taken: the address stays and its token is
        // left blank.
        const isUsable = TOKEN_PATTERN.test(cloudToken) && cloudToken !== stored.token;
        if (url) stored.cloud = { url, token: isUsable ? cloudToken : "" };
      } catch (error) {
        // A file that isn't there yet is the normal first start and is not logged.
        const { code, name } = failureOf(error);
        if (code !== "ENOENT") log(`[kelvo:mcp] 无法加载本地 MCP 配置 ${code ?? name}`);
      }
      return stored;
    },
    write({ preferences, token, cloud }: Stored) {
      secrets.writeJsonAtomic(file, {
        schemaVersion: SCHEMA_VERSION,
        ...preferences,
        token: secrets.seal(token),
        cloudUrl: cloud?.url ?? "",
        cloudToken: secrets.seal(cloud?.token),
      });
    },
  };
}
