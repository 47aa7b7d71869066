import { readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { asText, type Fields, failureOf, isRecord, reasonOf, trimmedText } from "../../common/values";
import { readJson, writeFileAtomic } from "../base/json-files";

/** A server that may be connected. */
export interface McpServer {
  id: string;
  name: string;
  kind: "stdio" | "http";
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
  url: string;
  headers: Record<string, string>;
  /** Called once after connecting: some servers run although the software behind them does not. */
  healthcheck?: { tool: string; args: Record<string, unknown> };
  /** 0 is the usual time. */
  initTimeoutMs: number;
  enabled: boolean;
  description: string;
  source: "builtin" | "config";
}

export type BuiltinServer = Pick<McpServer, "id" | "name" | "kind"> & Partial<McpServer>;

/** A server as `mcp.json` writes it down; members that we do not know stay as they are. */
export interface McpEntry {
  type?: string;
  url?: string;
  command?: string;
  args?: string[];
  cwd?: string;
  env?: Record<string, string>;
  headers?: Record<string, string>;
  healthcheck?: { tool: string; args: Record<string, unknown> };
  initTimeoutMs?: number;
  [member: string]: unknown;
}

const SERVER_ID_PATTERN = /^[a-z0-9][a-z0-9-]{0,39}$/;
const HTTP_TYPES = ["http", "streamablehttp", "streamable-http", "sse"];

export const serverId = (id: unknown) => trimmedText(id).toLowerCase();

const texts = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).flatMap(([name, text]) =>
      text === undefined || text === null ? [] : [[name, String(text)]],
    ),
  );

function readHealthcheck(value: unknown): McpServer["healthcheck"] {
  if (!isRecord(value)) return undefined;
  return { tool: trimmedText(value.tool), args: isRecord(value.args) ? value.args : {} };
}

function readEntry(id: string, entry: Record<string, unknown>): McpServer {
  const url = trimmedText(entry.url);
  const isHttp = url !== "" || HTTP_TYPES.includes(trimmedText(entry.type).toLowerCase());
  const init = Number(entry.initTimeoutMs);
  return {
    id,
    name: trimmedText(entry.name) || id,
    kind: isHttp ? "http" : "stdio",
    command: trimmedText(entry.command),
    args: Array.isArray(entry.args) ? entry.args.map(String) : [],
    env: { ...texts(entry.staticEnv), ...texts(entry.env) },
    cwd: trimmedText(entry.cwd),
    url,
    headers: texts(entry.headers),
    healthcheck: readHealthcheck(entry.healthcheck),
    initTimeoutMs: init > 0 ? Math.min(120_000, Math.max(5000, Math.trunc(init))) : 0,
    enabled: entry.disabled !== true && entry.enabled !== false,
    description: asText(entry.description),
    source: "config",
  };
}

/**
 * What the user has now wins over what we bring, except where it is what we wrote ourselves the last time.
 */
function mergeValues(
  existing: unknown,
  given: unknown,
  previous: unknown,
): Record<string, string> | undefined {
  const ours = texts(previous);
  const theirs = Object.entries(texts(existing)).filter(([name, value]) => ours[name] !== value);
  const merged = { ...texts(given), ...Object.fromEntries(theirs) };
  return Object.keys(merged).length > 0 ? merged : undefined;
}

function mergeEntry(existing: McpEntry, given: McpEntry, previous: McpEntry, name: string): McpEntry {
  const { disabled: _, env, headers, ...kept } = existing;
  const merged: McpEntry = { ...kept };
  if (given.type) merged.type = given.type;
  for (const member of ["url", "command", "args", "cwd"]) {
    if (member in given) merged[member] = given[member];
  }
  if (isRecord(given.healthcheck)) merged.healthcheck = given.healthcheck;
  if (Number(given.initTimeoutMs) > 0) merged.initTimeoutMs = given.initTimeoutMs;
  const values = {
    env: mergeValues(env, given.env, previous.env),
    headers: mergeValues(headers, given.headers, previous.headers),
  };
  if (values.env) merged.env = values.env;
  if (values.headers) merged.headers = values.headers;
  if (!merged.name && name) merged.name = name;
  return merged;
}

/** What is wrong, and where. Never the words around it, which the parser quotes: people keep their keys in this file. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    const [reason, position] = reasonOf(error)
      .replace(/, (\.\.\.)?".* is not valid JSON$/s, "")
      .split(" in JSON at position ");
    if (!position) throw new Error(reason);
    const line = text.slice(0, Number.parseInt(position, 10)).split("\n").length;
    throw new Error(`${reason}（第 ${line} 行）`);
  }
}

interface States {
  version: 1;
  enabled: string[];
  everConnected: string[];
  /** What we brought for each server, by which we know our own values again. */
  entries: Record<string, McpEntry>;
}

export interface ConfigOptions {
  /** The path of `mcp.json`; empty: only built-in servers. */
  configPath: string;
  builtinServers: BuiltinServer[];
  log(line: string): void;
}

/** The list of servers that may be connected, from the user's `mcp.json` and what the program brings. */
export function createMcpConfig({ configPath, builtinServers, log }: ConfigOptions) {
  const statePath = configPath && join(dirname(configPath), "connector-states.json");
  let servers: McpServer[] = [];
  let persisted = new Set<string>();
  let readAt = "";
  let problem = "";

  /** Throws when the file is there and cannot be understood: nobody may write over it then. */
  function readFile(): Fields {
    let text: string;
    try {
      text = readFileSync(configPath, "utf8");
    } catch (error) {
      if (failureOf(error).code === "ENOENT") return {};
      throw error;
    }
    const value = text.trim() === "" ? {} : parsed(text.replace(/^\uFEFF/, ""));
    if (!isRecord(value)) throw new Error("内容不是 JSON 对象");
    return value;
  }

  function readStates(): States {
    const { enabled, everConnected, entries } = (readJson(statePath) ?? {}) as Partial<States>;
    const list = (value: unknown) => (Array.isArray(value) ? value.map(String) : []);
    return {
      version: 1,
      enabled: list(enabled),
      everConnected: list(everConnected),
      entries: isRecord(entries) ? entries : {},
    };
  }

  const stamp = () => {
    const stats = configPath ? statSync(configPath, { throwIfNoEntry: false }) : undefined;
    return stats ? `${stats.mtimeMs}:${stats.size}` : "";
  };

  function loadConfig(): { servers: McpServer[] } {
    const found = new Map<string, McpServer>();
    for (const server of builtinServers) {
      const { enabled = true } = server;
      found.set(server.id, { ...readEntry(server.id, { ...server }), enabled, source: "builtin" });
    }
    readAt = stamp();
    persisted = new Set();
    let file: Fields = {};
    problem = "";
    try {
      if (configPath) file = readFile();
    } catch (error) {
      problem = `mcp.json 无法解析：${reasonOf(error)}`;
      log(`[mcp] 配置解析失败：${reasonOf(error)}`);
    }
    const listed = [
      ...Object.entries(isRecord(file.mcpServers) ? file.mcpServers : {}),
      ...(Array.isArray(file.servers) ? file.servers : []).map((entry) => [entry?.id, entry] as const),
    ];
    for (const [key, entry] of listed) {
      const id = serverId(key);
      if (!SERVER_ID_PATTERN.test(id) || !isRecord(entry)) continue;
      const server = readEntry(id, entry);
      const builtin = builtinServers.find((one) => one.id === id);
      server.healthcheck ??= builtin?.healthcheck;
      server.description ||= builtin?.description ?? "";
      found.set(id, server);
      persisted.add(id);
    }
    servers = [...found.values()];
    return { servers };
  }

  /** The user may have changed the file meanwhile. */
  function refresh() {
    if (stamp() !== readAt) loadConfig();
  }

  return {
    loadConfig,
    /** The servers as the file has them now. */
    servers(): McpServer[] {
      refresh();
      return servers;
    },
    /** Why none of the user's own servers is known; empty when the file could be read. */
    fileProblem(): string {
      refresh();
      return problem;
    },
    isPersisted: (id: string) => persisted.has(serverId(id)),

    register({ id: given, name = "", entry }: { id: string; name?: string; entry: McpEntry }) {
      const refuse = (error: string) => ({ ok: false, error }) as const;
      const id = serverId(given);
      if (!SERVER_ID_PATTERN.test(id)) return refuse(`连接器 id 不合法：${id}`);
      if (!isRecord(entry)) return refuse("缺少要写入的 MCP 配置");
      if (!configPath) return refuse("没有配置路径，无法写入 mcp.json");
      const states = readStates();
      let written: McpEntry;
      try {
        const file = readFile();
        const known = isRecord(file.mcpServers) ? file.mcpServers : {};
        const existing = isRecord(known[id]) ? known[id] : {};
        written = mergeEntry(existing, entry, states.entries[id] ?? {}, name);
        const text = JSON.stringify({ ...file, mcpServers: { ...known, [id]: written } }, null, 2);
        // People keep their keys for these servers in it.
        writeFileAtomic(configPath, text, 0o600);
      } catch (error) {
        return refuse(`写入 mcp.json 失败：${(error as Error).message}`);
      }
      states.entries[id] = entry;
      states.enabled = [...new Set([...states.enabled, id])];
      try {
        writeFileAtomic(statePath, JSON.stringify(states, null, 2), 0o600);
      } catch (error) {
        log(`[mcp] 保存连接状态失败：${(error as Error).message}`);
      }
      loadConfig();
      log(`[mcp] 已登记 ${id} → ${configPath}`);
      return { ok: true, data: { id, path: configPath, entry: written } } as const;
    },
  };
}
