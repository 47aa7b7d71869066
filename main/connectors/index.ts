/*
 * Sets up the connector side of the main process and joins it to the window's channels and the
 * agent. The manager and the catalogue share one list of built-in servers, and the configuration
 * is loaded before the channel handlers are registered. Changes in the manager reach the agent
 * through the registry, which is not there until `join` is called.
 */
import { join } from "node:path";
import { connectors as channelsOf } from "../../common/channels/connectors";
import { trimmedText } from "../../common/values";
import type { ToolRegistry } from "../agent/types";
import type { MainChannels } from "../channels";
import { createBuiltinMcpServers, createConnectorCatalog } from "./catalogue";
import { serverId } from "./config";
import { connectConnector } from "./connect";
import { createMcpManager } from "./manager";
import { connectorSnapshot } from "./snapshot";
import { connectorRules, createConnectorTools } from "./tools";

interface ConnectorsOptions {
  channels: MainChannels;
  /** Opens an address with the system. */
  openUrl(url: string): Promise<unknown>;
  userData: string;
  log(line: string): void;
}

/** Outside applications and services that the agent works with, each only after the user's yes. */
export function createConnectors({ channels, openUrl, userData, log }: ConnectorsOptions) {
  const builtinServers = createBuiltinMcpServers();
  let registry: ToolRegistry | undefined;
  // Before `join` the optional call stops short and does not even evaluate its argument.
  // Afterwards it hands over the whole current list, not a difference.
  const refresh = () => void registry?.setToolGroup("mcp", manager.toolDefinitions());
  const configPath = join(userData, "mcp.json");
  const manager = createMcpManager({ configPath, builtinServers, log, onChanged: refresh });
  manager.loadConfig();
  const catalogue = createConnectorCatalog({ builtinMcpServers: builtinServers });

  const { handle } = channels;
  handle(channelsOf.list, async () => {
    const rows = await connectorSnapshot(manager, catalogue);
    return { ok: true, data: rows } as const;
  });
  handle(channelsOf.connect, (request) =>
    connectConnector(manager, { id: request?.id, userDataPath: userData }),
  );
  handle(channelsOf.disconnect, (request) => manager.disconnect(serverId(request?.id)));
  // The request supplies just an id; the address itself is taken from the catalogue's row, so a
  // window cannot have an address of its own opened.
  handle(channelsOf.openDownload, async (request) => {
    const refuse = (error: string) => ({ ok: false, error }) as const;
    const id = trimmedText(request?.id);
    const row = (await catalogue.probe()).find((one) => one.id === id);
    if (!row?.downloadUrl) return refuse("该软件没有配置官方下载地址");
    try {
      // A malformed address throws here and ends in the catch below, as does a failure of
      // `openUrl`. The protocol includes its colon, hence the comparison with "https:".
      const { protocol, href: url } = new URL(row.downloadUrl);
      if (protocol !== "https:") return refuse("下载地址不是安全的 HTTPS 链接");
      await openUrl(url);
      return { ok: true, data: { id, url } } as const;
    } catch (error) {
      return refuse((error as Error).message || "无法打开下载页");
    }
  });

  return {
    /** For the system prompt. */
    rules: () => connectorRules(manager),
    /** From now on the agent has the connectors' tools as they come and go. */
    join(agentTools: ToolRegistry) {
      // Set before the tools are handed over, so that later changes in the manager find the
      // registry.
      registry = agentTools;
      const tools = createConnectorTools({ manager, catalogue, userDataPath: userData });
      registry.setToolGroup("connectors", tools);
    },
    closeAll: manager.closeAll,
  };
}
