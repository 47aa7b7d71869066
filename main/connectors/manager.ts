/*
 * Keeps one connection per server id in a map and offers the tools of connected servers to the
 * agent as tool definitions. A connection becomes "connected" only after its transport has
 * started, the handshake is done, the tools are listed and the optional health check has passed.
 * Calls come back in by exposed name, which leads to the connection and to the server's own name
 * for the tool. The state in the shared map decides what is listed and callable, so the code
 * changes it before it awaits a transport's end or reports a change.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { cutTo, fieldsOf, isRecord, reasonOf, recordsOf, trimmedText } from "../../common/values";
import { catalogueLine } from "../base/tools/catalogue";
import type { ToolDefinition, ToolResult } from "../base/tools/record";
import { type ConfigOptions, createMcpConfig, type McpServer } from "./config";
import { createHttpTransport } from "./http";
import { oneLine, readArgs, sanitizeName, truncateResult } from "./outside-text";
import { McpClosedError, McpTimeoutError } from "./rpc";
import { createStdioTransport } from "./stdio";
import { type Transport, UNREACHED } from "./transport";

/**
 * Offered in the handshake, and also recorded as the version when a server names none.
 */
const PROTOCOL_VERSION = "2024-11-05";
const CLIENT_INFO = { name: "kelvo-design", version: "1.0.0" };
const INIT_TIMEOUT = 20_000;
const LIST_TIMEOUT = 20_000;
const HEALTH_TIMEOUT = 10_000;
const PING_TIMEOUT = 3000;
const GREETING_TIMEOUT = 10_000;
/**
 * Bounds a server that returns a new cursor with each page.
 */
const MAX_PAGES = 5;
const MAX_TOOLS_PER_SERVER = 60;

interface ConnectorTool {
  /** As the server calls it. */
  name: string;
  /** As the agent calls it; no two tools of any servers share one. */
  exposed: string;
  description: string;
  inputSchema: unknown;
}

type ConnectorState = "connecting" | "connected" | "disconnected" | "error";

/**
 * Starts as "connecting" and becomes "connected" or "error". A closing transport makes it
 * "disconnected". A new attempt puts a new object in the map instead of reviving this one.
 */
interface Connection {
  id: string;
  state: ConnectorState;
  error: string;
  tools: ConnectorTool[];
  serverInfo: unknown;
  protocolVersion: string;
  /**
   * Unset until open() has created it, so whoever stops a connection must allow for none.
   */
  transport?: Transport;
}

export interface McpManagerOptions extends ConfigOptions {
  /** A server came or went, also by itself: the agent's tools are not what they were. */
  onChanged?(): void;
  /** How long a call may take. */
  callTimeoutMs?: number;
}

export type McpManager = ReturnType<typeof createMcpManager>;

/** What the model reads of connectors' tools; more would leave no room for the conversation. */
const CATALOGUE_CHARS = 30_000;

/** Tools that say too much lose their arguments' descriptions, or can only be reached through `connector_call`. */
function withinLimit(tools: ToolDefinition[]): ToolDefinition[] {
  // Characters left, spent in the order of the tools. With 100 left, a tool whose full line has
  // 140 and whose line without descriptions has 90 is shown in the short form, and 10 stay.
  let left = CATALOGUE_CHARS;
  return tools.flatMap((tool) => {
    const args = Object.entries(tool.args).map(([name, spec]) => [name, { ...spec, desc: "" }]);
    const shown = [tool, { ...tool, args: Object.fromEntries(args) }].find(
      (one) => catalogueLine(one).length <= left,
    );
    // A dropped tool costs nothing, so a shorter one further on may still fit. It also stays in
    // its connection's list, where callTool finds it.
    if (!shown) return [];
    left -= catalogueLine(shown).length;
    return [shown];
  });
}

const refuse = (error: string) => ({ ok: false, error }) as const;

/** Connects the outside programs that the user has listed, one connection each, and calls their tools. */
export function createMcpManager(options: McpManagerOptions) {
  const { log, onChanged = () => {}, callTimeoutMs = 120_000 } = options;
  const config = createMcpConfig(options);
  const connections = new Map<string, Connection>();
  // Set once by closeAll and never reset; from then on connect refuses.
  let leaving = false;

  const connected = () => [...connections.values()].filter(({ state }) => state === "connected");

  function createTransport(server: McpServer, connection: Connection): Transport {
    const events = {
      log,
      onClose(reason: string) {
        // A failed connect sets "error" before it stops the transport. Without this line the stop
        // would replace the real cause with its own reason.
        if (connection.state === "error") return;
        // disconnect has already changed the state and told the listener, so the close that
        // follows from it is not announced a second time.
        const wasConnected = connection.state === "connected";
        Object.assign(connection, { state: "disconnected", error: reason });
        if (wasConnected) onChanged();
      },
    };
    return server.kind === "http"
      ? createHttpTransport({ ...events, url: server.url, headers: server.headers })
      : createStdioTransport({ ...events, ...server });
  }

  async function shakeHands(transport: Transport, connection: Connection, timeoutMs: number) {
    const { rpc, kind } = transport;
    const params = {
      protocolVersion: PROTOCOL_VERSION,
      // Over HTTP no stream stays open on which a server could ask for them.
      capabilities: kind === "stdio" ? { roots: { listChanged: false } } : {},
      clientInfo: CLIENT_INFO,
    };
    const answer = fieldsOf(await rpc.request("initialize", params, { timeoutMs }));
    connection.serverInfo = answer.serverInfo ?? { name: connection.id };
    connection.protocolVersion = trimmedText(answer.protocolVersion) || PROTOCOL_VERSION;
    // Sent only once the answer to `initialize` is in, and before any tool is listed.
    rpc.notify("notifications/initialized", {});
    // Many servers refuse whatever reaches them before they are through with this.
    await Promise.race([transport.heard(), sleep(GREETING_TIMEOUT, undefined, { ref: false })]);
  }

  // Both parts are reduced to a-z, 0-9 and underscores, so different names can meet: "get-note"
  // and "get_note" of server "app" both want `mcp_app_get_note`, and the second becomes
  // `mcp_app_get_note_2`. `own` is passed in because the server being opened is not yet among the
  // connected ones.
  function expose(id: string, name: string, own: ConnectorTool[]): string {
    const taken = new Set([...connected().flatMap(({ tools }) => tools), ...own].map((tool) => tool.exposed));
    const wanted = `mcp_${sanitizeName(id, "srv")}_${sanitizeName(name)}`;
    let exposed = wanted;
    for (let count = 2; taken.has(exposed); count += 1) exposed = `${wanted}_${count}`;
    return exposed;
  }

  // Follows the server's cursor from page to page until there is none, five pages are read or 60
  // tools are found. With 50 tools a page it stops after the second, at 100, and the cut at the
  // end leaves 60.
  async function discoverTools({ rpc }: Transport): Promise<Omit<ConnectorTool, "exposed">[]> {
    const found: Omit<ConnectorTool, "exposed">[] = [];
    let cursor: unknown;
    for (let page = 0; page < MAX_PAGES && found.length < MAX_TOOLS_PER_SERVER; page += 1) {
      const answer = fieldsOf(
        await rpc.request("tools/list", cursor ? { cursor } : {}, { timeoutMs: LIST_TIMEOUT }),
      );
      for (const tool of recordsOf(answer.tools)) {
        // An entry without a name in text could not be called, so it is passed over and the rest
        // of the page still counts.
        if (typeof tool?.name !== "string") continue;
        const { name, description, inputSchema } = tool;
        found.push({ name, description: oneLine(description, 400), inputSchema });
      }
      cursor = answer.nextCursor;
      if (!cursor) break;
    }
    return found.slice(0, MAX_TOOLS_PER_SERVER);
  }

  // Does nothing unless the server's settings name a tool. That tool must be among those
  // discoverTools kept. Throwing here makes the whole connect fail, as does a call that times out.
  async function checkHealth({ rpc }: Transport, { healthcheck }: McpServer, tools: { name: string }[]) {
    const { tool = "", args = {} } = healthcheck ?? {};
    if (!tool) return;
    if (!tools.some(({ name }) => name === tool)) throw new Error(`健康检查工具不存在：${tool}`);
    const call = { name: tool, arguments: args };
    const answer = fieldsOf(await rpc.request("tools/call", call, { timeoutMs: HEALTH_TIMEOUT }));
    if (answer.isError !== true) return;
    const detail = truncateResult(answer.content).slice(0, 900) || "外部软件未响应";
    throw new Error(`健康检查失败：${detail}`);
  }

  async function open(server: McpServer, connection: Connection) {
    const transport = createTransport(server, connection);
    // Stored before the start, so that connect's error path and disconnect can stop a transport
    // that is only half up.
    connection.transport = transport;
    await transport.start();
    // A time of 0 or none in the settings means the default.
    await shakeHands(transport, connection, server.initTimeoutMs || INIT_TIMEOUT);
    const tools = await discoverTools(transport);
    await checkHealth(transport, server, tools);
    // It may have gone, or been sent away, at the last moment.
    if (transport.closed) throw new McpClosedError(connection.error);
    // Pushed one by one, since expose must see the names already given to this server's earlier
    // tools.
    for (const tool of tools) {
      connection.tools.push({ ...tool, exposed: expose(server.id, tool.name, connection.tools) });
    }
  }

  /** An application behind an address that was started anew does not know the connection any more, and tells nobody. */
  async function isLost({ transport }: Connection): Promise<boolean> {
    // Only HTTP needs the question: a program on this computer reports its end through onClose.
    if (transport?.kind !== "http") return false;
    const ping = transport.rpc.request("ping", undefined, { timeoutMs: PING_TIMEOUT });
    // One that is busy, or does not know the question, is still there.
    return ping.then(
      () => false,
      ({ code }) => code === UNREACHED,
    );
  }

  // Answers with the existing connection if it still lives, otherwise builds a new one. An entry
  // in "error" or "disconnected" does not stand in the way and is replaced.
  async function connect(id: string) {
    const current = connections.get(id);
    // The ping takes time, in which another caller may have replaced the entry. The comparison
    // keeps this call from ending a newer connection.
    if (current?.state === "connected" && (await isLost(current)) && connections.get(id) === current) {
      await disconnect(id);
    }
    const server = config.servers().find((one) => one.id === id);
    // Checked after the ping, because the program may have begun to close meanwhile.
    if (leaving) return refuse("程序正在退出");
    if (!server) return refuse(`没有登记过的连接器 ${id}`);
    const { name } = server;
    if (!server.enabled) return refuse(`连接器 ${name} 已停用`);
    // Read again for the same reason. From here to the `set` below nothing is awaited, so two
    // calls at once cannot both start a connection: the second finds "connecting".
    const known = connections.get(id);
    if (known?.state === "connecting") return refuse("正在连接，请稍候");
    if (known?.state === "connected") {
      return { ok: true, data: { id, name, tools: known.tools.length, reused: true } } as const;
    }

    const connection: Connection = {
      id,
      state: "connecting",
      error: "",
      tools: [],
      serverInfo: { name: id },
      protocolVersion: PROTOCOL_VERSION,
    };
    connections.set(id, connection);
    try {
      await open(server, connection);
    } catch (failure) {
      const error = reasonOf(failure);
      // The failed entry stays in the map, so listServers can show its error. Tools that were
      // already pushed are taken out again.
      Object.assign(connection, { state: "error", error, tools: [] });
      await connection.transport?.stop();
      log(`[mcp] ${id} 连接失败：${error}`);
      return refuse(error);
    }
    Object.assign(connection, { state: "connected", error: "" });
    const { tools, serverInfo, protocolVersion } = connection;
    log(`[mcp] ${id} 已连接（${tools.length} 个工具）`);
    // Comes after the state change, since toolDefinitions counts only connected servers.
    onChanged();
    return {
      ok: true,
      data: {
        id,
        name,
        serverInfo,
        protocolVersion,
        toolCount: tools.length,
        tools: tools.map((tool) => ({ name: tool.name, description: tool.description.slice(0, 120) })),
      },
    } as const;
  }

  async function disconnect(id: string) {
    const connection = connections.get(id);
    if (connection) {
      // Nobody may call it while it ends.
      connections.delete(id);
      // Set before the stop, so that the transport's onClose does not take this for a loss and
      // report it again.
      connection.state = "disconnected";
      onChanged();
      await connection.transport?.stop();
    }
    // An unknown id gets the same answer, so disconnecting twice does no harm.
    return { ok: true, data: { id, state: "disconnected" } } as const;
  }

  async function callTool(exposedName: string, args?: unknown, signal?: AbortSignal): Promise<ToolResult> {
    const exposed = trimmedText(exposedName);
    const connection = connected().find(({ tools }) => tools.some((tool) => tool.exposed === exposed));
    const tool = connection?.tools.find((one) => one.exposed === exposed);
    if (!connection?.transport || !tool) {
      return refuse(`没有可用的连接器工具 ${exposed}（请先 connect_connector）`);
    }
    try {
      // Anything but an object of arguments is sent as an empty one; connector_call refuses such
      // input before it gets here.
      const call = { name: tool.name, arguments: isRecord(args) ? args : {} };
      const { rpc } = connection.transport;
      const answer = fieldsOf(await rpc.request("tools/call", call, { timeoutMs: callTimeoutMs, signal }));
      const text = truncateResult(answer.content);
      // A tool that reports its own failure still returns its text as data, with up to 600
      // characters of it as the error.
      const failed = answer.isError === true;
      return {
        ok: !failed,
        data: { connector: connection.id, tool: tool.name, text },
        error: failed ? cutTo(text, 600) || "外部工具返回错误" : "",
      };
    } catch (error) {
      const message = reasonOf(error);
      // The work may have been done all the same: whoever trusts the tool is asked before it is done twice.
      const unclear = { noRetrySameRequest: true };
      if (error instanceof McpTimeoutError)
        return { ...refuse(`外部软件响应超时：${message}`), code: "TIMEOUT", ...unclear };
      if (error instanceof McpClosedError)
        return { ...refuse(`连接已断开：${message}`), code: "NETWORK", ...unclear };
      const isUnreached = (error as { code?: unknown }).code === UNREACHED;
      return refuse(isUnreached ? `${message}。它若已重新启动，先用 connect_connector 重新连接` : message);
    }
  }

  // The config's members are passed through, and the tools rely on it for `servers()` and
  // `fileProblem()`.
  return {
    ...config,
    connect,
    disconnect,
    callTool,
    configPath: options.configPath,

    listServers: () =>
      config.servers().map((server) => {
        // Picked by name, so the address and headers of a server stay out of the listing.
        const { id, name, kind, enabled, description, source } = server;
        // A server that was never connected, or was disconnected, has no entry and gets these
        // defaults.
        const { state = "disconnected", error = "", tools = [] } = connections.get(id) ?? {};
        return { id, name, kind, enabled, description, source, state, error, tools };
      }),

    /** The tools of all connected servers, as the agent gets them. */
    toolDefinitions: (): ToolDefinition[] =>
      withinLimit(
        connected().flatMap(({ id, tools }) =>
          tools.map(({ name, exposed, description, inputSchema }) => ({
            name: exposed,
            title: `${id} · ${oneLine(name, 80)}`,
            description: `[外部连接器 ${id}] ${description || oneLine(name, 80)}。执行前需用户确认。`,
            args: readArgs(inputSchema),
            sideEffect: "external",
            mayRepeat: true,
            needsConfirm: true,
            resultLimit: 11_500,
            group: `mcp:${id}`,
            // Bound to the name, not to the connection: a definition still held after a disconnect
            // is refused by callTool instead of reaching a stopped transport.
            run: (args, { signal }) => callTool(exposed, args, signal),
          })),
        ),
      ),

    /** For the end of the program: all at once, since one that hangs must not cost the others their time. */
    async closeAll() {
      // Must come first, or a connect could add an entry after the keys below have been copied.
      leaving = true;
      await Promise.all([...connections.keys()].map(disconnect));
    },
  };
}
