/*
 * Joins the catalogue's probed rows and the manager's servers into one list of summaries. A server
 * whose id is in the catalogue fills in that row; the others follow as custom entries. Both halves
 * get state, tool count and error from the same lookup.
 */
import type { ConnectorSummary } from "../../common/channels/connectors";
import type { ConnectorCatalog } from "./catalogue";
import type { McpManager } from "./manager";

/** All that can be connected: the catalogue, and then the user's own servers of `mcp.json`. */
export async function connectorSnapshot(
  manager: McpManager,
  catalogue: ConnectorCatalog,
): Promise<ConnectorSummary[]> {
  const rows = await catalogue.probe();
  // Read after the probe has been awaited, so the states are not older than it.
  const servers = manager.listServers();
  const connection = (id: string) => {
    const server = servers.find((one) => one.id === id);
    return {
      registered: manager.isPersisted(id),
      mcpConfigPath: manager.configPath,
      state: server?.state ?? "disconnected",
      toolCount: server?.tools.length ?? 0,
      error: server?.error ?? "",
    };
  };
  const known = rows.map(({ categoryLabel, configured, ...row }) => ({
    ...row,
    category: categoryLabel,
    configured: configured || servers.some(({ id }) => id === row.id),
    ...connection(row.id),
  }));
  const own = servers
    .filter(({ id }) => !rows.some((row) => row.id === id))
    .map(({ id, name, description, kind }) => ({
      id,
      name,
      category: "自定义",
      tagline: description,
      downloadUrl: "",
      integrationHint: "connect" as const,
      installed: true,
      path: "",
      configured: true,
      hint: "",
      transport: kind,
      port: 0,
      ...connection(id),
    }));
  return [...known, ...own];
}
