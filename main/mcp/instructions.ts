import { HOST } from "./endpoint";

/** How an MCP client is told to connect; the form that their settings files share. */
export const connectionRecord = (port: number, token: string) => ({
  mcpServers: {
    "kelvo-design": {
      type: "http",
      url: `http://${HOST}:${port}/mcp`,
      headers: { Authorization: `Bearer ${token}` },
    },
  },
});

/** The same for an agent that sets itself up. */
export function agentPrompt(record: object, allowAllProjects: boolean): string {
  const connect =
    "请使用以下配置接入本机正在运行的 Kelvo Design 画布 MCP 服务（Streamable HTTP）。将配置合并到 MCP 配置文件的 mcpServers 后启用，再调用 kelvo_list_projects 查看获准访问的画布。";
  const create = allowAllProjects ? "「允许访问全部画布」开启时，可调用 kelvo_create_project 新建画布。" : "";
  return `${connect}${create} ${JSON.stringify(record)}`;
}
