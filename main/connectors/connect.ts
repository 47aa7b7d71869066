import { buildConnectorMcpEntry, createBuiltinMcpServers } from "./catalogue";
import { serverId } from "./config";
import type { McpManager } from "./manager";

type Connected = Awaited<ReturnType<McpManager["connect"]>>;
type ConnectReply =
  | Extract<Connected, { ok: true }>
  | {
      ok: false;
      error: string;
      stage?: "registration" | "manual" | "connect";
      data?: { id: string; path: string; entry?: object };
    };

/** Connects a server of `mcp.json`; one that only the catalogue knows is written there first. */
export async function connectConnector(
  manager: McpManager,
  { id: wanted, userDataPath }: { id: unknown; userDataPath: string },
): Promise<ConnectReply> {
  const id = serverId(wanted);
  if (!id) return { ok: false, error: "缺少连接器 id" };
  // Built-in servers are listed without standing in the file.
  if (manager.listServers().some((server) => server.id === id)) return manager.connect(id);

  const built = buildConnectorMcpEntry(id, { builtinServers: createBuiltinMcpServers(), userDataPath });
  if (built.error !== undefined) {
    // It may well stand in the file, for all that the user can see.
    const error = [built.error, manager.fileProblem()].filter(Boolean).join("\n");
    return { ok: false, error, stage: "registration" };
  }
  const { name, entry, manual } = built;
  const registered = manager.register({ id, name, entry });
  if (!registered.ok) return { ...registered, stage: "registration" };
  const { path } = registered.data;
  if (manual) {
    const error = `已把 ${name} 写入 mcp.json，但还需要补全启动命令：${manual}`;
    return { ok: false, error, stage: "manual", data: registered.data };
  }
  const reply = await manager.connect(id);
  return reply.ok ? reply : { ...reply, stage: "connect", data: { id, path } };
}
