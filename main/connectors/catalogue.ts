/*
 * Tells which connectors are present on this computer and builds the `mcp.json` entry for one of
 * them. The probe joins each catalogue row with the path found for its program and keeps the
 * result for a minute. Building an entry does not depend on the probe: it needs only the row, its
 * template and, for a managed connector, the matching built-in server. `createBuiltinMcpServers`
 * finds that server on disk, so its result has to be passed to the builder, and to the catalogue
 * if `configured` is to be true.
 */
import { existsSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { steadyNow } from "../../common/steady-time";
import { CATEGORY_LABEL, CONNECTOR_CATALOG, MCP_TEMPLATES } from "./catalogue-data";
import { resolveLocalPlaywrightMcpCli } from "./commands";
import { type BuiltinServer, type McpEntry, serverId } from "./config";
import { findProgram, type InstalledProgram, readInstalledSoftware } from "./installed";

const PROBE_TTL = 60_000;

/** A connector with what this computer says about it. */
interface ProbeRow {
  id: string;
  name: string;
  category: string;
  categoryLabel: string;
  tagline: string;
  downloadUrl: string;
  integrationHint: "download" | "connect";
  /**
   * True exactly when `path` is not empty.
   */
  installed: boolean;
  path: string;
  /** What the user does to make the connection work. */
  hint: string;
  transport: "stdio" | "http";
  port: number;
  /** The program brings its server. */
  configured: boolean;
}

interface ConnectorCatalogOptions {
  env?: NodeJS.ProcessEnv;
  builtinMcpServers?: BuiltinServer[];
  installedSoftware?: InstalledProgram[];
}

export type ConnectorCatalog = ReturnType<typeof createConnectorCatalog>;

/** The applications and services that can be connected, and which of them are on this computer. */
export function createConnectorCatalog(options: ConnectorCatalogOptions = {}) {
  const { env = process.env, builtinMcpServers = [], installedSoftware } = options;
  let rows: Promise<ProbeRow[]> | undefined;
  let probedAt = 0;

  async function look(): Promise<ProbeRow[]> {
    // An empty list counts as given; only when the option is absent is the system asked.
    const programs = installedSoftware ?? (await readInstalledSoftware());
    return CONNECTOR_CATALOG.map((row) => {
      const path = findProgram(row, programs, env);
      const { id, name, category, tagline, downloadUrl, integrationHint = "download", mcp } = row;
      return {
        id,
        name,
        category,
        categoryLabel: CATEGORY_LABEL[category] ?? "其他",
        tagline,
        downloadUrl,
        integrationHint,
        installed: path !== "",
        path,
        hint: mcp.downloadHint && !resolveLocalPlaywrightMcpCli() ? mcp.downloadHint : mcp.hint,
        transport: mcp.kind,
        port: mcp.defaultPort,
        configured: builtinMcpServers.some((server) => server.id === id),
      };
    });
  }

  return {
    catalog: CONNECTOR_CATALOG,
    categoryLabel: CATEGORY_LABEL,
    /** Only looks; nothing is started. */
    probe(force = false): Promise<ProbeRow[]> {
      // The promise itself is kept, so calls that come while a look is still running share it. Its
      // age counts from the start of the look: after 59999 ms the old rows are returned, at 60000
      // ms a new look begins.
      if (!rows || force || steadyNow() - probedAt >= PROBE_TTL) {
        probedAt = steadyNow();
        rows = look();
      }
      return rows;
    },
  };
}

/** The server for Blender, when another program has put it into the user's home folder. */
export function createBuiltinMcpServers({
  env = process.env,
}: {
  env?: NodeJS.ProcessEnv;
} = {}): BuiltinServer[] {
  // With `||` an empty variable is passed over like a missing one.
  const home = env.USERPROFILE || env.HOME || homedir();
  let names: string[] = [];
  try {
    names = readdirSync(home).filter((name) => name.startsWith(".hub-"));
  } catch {
    // Only the usual folder is left.
  }
  const windows = process.platform === "win32";
  // The plain folder goes first, and the first one with both the packages and the interpreter
  // wins. The names from the listing all begin with ".hub-", so ".hub" is not tried twice.
  for (const name of [".hub", ...names]) {
    const runtimes = join(home, name, "runtimes");
    const packages = join(runtimes, "python-packages/blender-mcp-official");
    const python = join(runtimes, windows ? "python/python.exe" : "python/bin/python3");
    if (!existsSync(packages) || !existsSync(python)) continue;
    // Windows needs these subfolders on `PYTHONPATH` too; those that do not exist are filtered out
    // below.
    const extras = windows
      ? ["win32", "win32\\lib", "pythonwin"].map((folder) => join(packages, folder))
      : [];
    return [
      {
        id: "blender",
        name: "Blender",
        kind: "stdio",
        enabled: true,
        command: python,
        args: ["-m", "blmcp"],
        healthcheck: { tool: "get_blendfile_summary_path_info", args: {} },
        env: {
          PYTHONPATH: [packages, ...extras.filter(existsSync)].join(delimiter),
          PYTHONNOUSERSITE: "1",
          PYTHONUTF8: "1",
          BLENDER_HOST: "127.0.0.1",
          BLENDER_PORT: "9876",
        },
        description: "官方 Blender MCP server（通过 Blender MCP Bridge 连接本机 9876 端口）",
      },
    ];
  }
  return [];
}

/**
 * `error` tells the two apart: once it is known to be undefined, TypeScript allows access to
 * `entry` and `manual`.
 */
type BuiltEntry =
  | { id: string; name: string; error: string }
  | { id: string; name: string; error?: undefined; entry: McpEntry; manual: string };

/** What goes into `mcp.json` for a connector. With `manual` the user has to complete it before it connects. */
export function buildConnectorMcpEntry(
  wanted: string,
  {
    builtinServers = [],
    userDataPath = "",
  }: { builtinServers?: BuiltinServer[]; userDataPath?: string } = {},
): BuiltEntry {
  const id = serverId(wanted);
  const row = CONNECTOR_CATALOG.find((one) => one.id === id);
  if (!row) return { id, name: id, error: `没有这个连接器：${id}` };
  const { name } = row;
  const template = MCP_TEMPLATES[id];
  if (!template) return { id, name, error: `${name} 还没有可自动登记的 MCP 配置` };
  const { manual = "", type, profile, initTimeoutMs } = template;

  // This has to come before the look at `type`: Blender's template has none and would otherwise be
  // given an HTTP address.
  if (template.managed) {
    const server = builtinServers.find((one) => one.id === id);
    if (!server) return { id, name, error: `尚未检测到 ${name} 的托管 MCP 服务，请先在连接器页面安装` };
    const { command, args = [], env = {}, healthcheck } = server;
    // The arguments and the environment are copied, so a change to the entry does not reach the
    // built-in server; `healthcheck` is the same object in both.
    const entry = {
      type: "stdio",
      command,
      args: [...args],
      env: { ...env },
      ...(healthcheck && { healthcheck }),
    };
    return { id, name, manual, entry };
  }
  if (type === "stdio") {
    const { command = "", args = [] } = template;
    // Flag and folder are separate arguments, so a space in the path needs no quoting. With
    // "/data" the folder is `/data/playwright-mcp-profile`; without `userDataPath` both are left
    // out and the server chooses its own.
    const folder = profile && userDataPath ? ["--user-data-dir", join(userDataPath, profile)] : [];
    const entry = {
      type,
      command,
      args: [...args, ...folder],
      env: {},
      ...(initTimeoutMs && { initTimeoutMs }),
    };
    return { id, name, manual, entry };
  }
  // Only templates for HTTP get this far. Canva and Apify bring their address, the others use
  // their port on this computer.
  const url = template.url ?? `http://127.0.0.1:${row.mcp.defaultPort}/mcp`;
  return { id, name, manual, entry: { type, url } };
}
