/*
 * Translates a service status into the state of the pane's controls. Each paint function rewrites
 * its section from the status it is given and remembers nothing itself, so painting the last known
 * status again also undoes a switch that was flipped too early. What the user was doing is lost in
 * a repaint unless it is picked up first, as happens for the chosen old canvas and the focused
 * permission box. The pane's markup has to be in the document before any painting.
 */
import type { McpStatus } from "../../../common/channels/external-mcp";
import { escapeHtml } from "../markup";
import { element } from "../screens/selection";
import { EXTERNAL_MCP_PERMISSIONS } from "./agent-markup";

const DEFAULT_PORT = 17_680;

export const isOn = (id: string) => element(id)?.getAttribute("aria-checked") === "true";
export const setOn = (id: string, on: boolean) => element(id)!.setAttribute("aria-checked", String(on));

/**
 * `on` is judged by truthiness, so callers can hand over a token, a prompt or a config object
 * directly; an absent one disables the button.
 */
const enable = (id: string, on: unknown) => {
  element<HTMLButtonElement>(id)!.disabled = !on;
};
const show = (id: string, on: unknown) => {
  element(id)!.hidden = !on;
};
const write = (id: string, text: string) => {
  element(id)!.textContent = text;
};
const fill = (id: string, text: string) => {
  element<HTMLInputElement | HTMLTextAreaElement>(id)!.value = text;
};

type State = "running" | "off" | "error";
const BADGES: Record<State, string> = { running: "badge accent", off: "badge", error: "badge danger" };

/**
 * Replaces the whole class list, so the colour of the previous state cannot linger. That is why
 * each entry of `BADGES` repeats `badge`.
 */
export function mark(id: string, text: string, state: State): void {
  write(id, text);
  element(id)!.className = BADGES[state];
}

export const customAddress = (status: McpStatus | null): string =>
  status && !status.cloudAutomatic ? status.cloudUrl : "";

/**
 * A custom address does not count as ready even with a prompt; `cloudMark` handles it in its
 * `cloudUrl` branch.
 */
const cloudReady = (status: McpStatus) => status.cloudAutomatic && Boolean(status.cloudAgentPrompt);

export function paintLocal(status: McpStatus): void {
  const { enabled, running, port = DEFAULT_PORT, agentPrompt, workBuddyConfig } = status;
  setOn("externalMcpLocal", enabled);
  fill("externalMcpPort", String(port));
  // Setting the value by script fires no `input` event, so the button that belongs to a typed port
  // has to be hidden here.
  show("externalMcpPortApply", false);
  write("externalMcpAddress", `http://127.0.0.1:${port}/mcp`);
  // Enabled and running are separate facts: a service switched on with an occupied port has
  // `enabled` true and `running` false, and shows as an error, not as closed.
  if (running) mark("externalMcpStatus", "运行中", "running");
  else if (enabled) mark("externalMcpStatus", "服务未启动", "error");
  else mark("externalMcpStatus", "已关闭", "off");
  const connectable = running && workBuddyConfig;
  enable("externalMcpCopyConfig", connectable);
  enable("externalMcpRotate", connectable);
  fill("externalMcpPrompt", running ? agentPrompt : "");
  write("externalMcpCopyPrompt", connectable ? "复制本机接入指令" : "开启并复制指令");
}

/**
 * The first match wins, so a working request hides everything else and a ready relay shows as
 * running even beside a `cloudError`. That error only colours the later outcomes. Only an explicit
 * `false` in `cloudPublicVerified` asks for verification; an absent value reads as ready.
 */
function cloudMark(status: McpStatus, working: boolean): [string, State] {
  const trouble: State = status.cloudError ? "error" : "off";
  if (working) return ["正在连接中转", "off"];
  if (cloudReady(status))
    return [status.cloudPublicVerified === false ? "中转已连接，待 Agent 验证" : "云端中转已就绪", "running"];
  if (status.cloudUrl) return [status.running ? "自定义地址已配置" : "等待本机服务", trouble];
  if (status.cloudAccountRequired && !status.cloudSignedIn) return ["请先登录", trouble];
  return ["未生成地址", trouble];
}

/**
 * `working` locks start, stop, copy, token, rotate and claim whatever the status would allow.
 */
export function paintCloud(status: McpStatus, working: boolean): void {
  const { cloudUrl, cloudToken, cloudAgentPrompt } = status;
  const ready = cloudReady(status);
  enable("externalMcpCloudStart", !working);
  write("externalMcpCloudStart", working ? "正在生成…" : ready ? "复制云端接入指令" : "生成并复制云端指令");
  show("externalMcpCloudUrl", cloudUrl);
  write("externalMcpCloudUrl", cloudUrl);
  show("externalMcpCloudStop", cloudUrl);
  enable("externalMcpCloudStop", !working);
  fill("externalMcpCloudPrompt", cloudAgentPrompt || "");
  show("externalMcpCloudCopy", customAddress(status));
  enable("externalMcpCloudCopy", !working && cloudAgentPrompt);
  enable("externalMcpCloudToken", !working && cloudToken);
  enable("externalMcpCloudRotate", !working && cloudUrl);
  mark("externalMcpCloudStatus", ...cloudMark(status, working));

  const legacy = status.legacyProjects ?? [];
  const list = element<HTMLSelectElement>("externalMcpLegacyList")!;
  // Read before the options are replaced, because that resets the selection. It is restored below
  // only if the project is still listed.
  const chosen = list.value;
  show("externalMcpLegacy", legacy.length > 0);
  list.innerHTML = legacy
    .map(({ projectId, name }) => `<option value="${escapeHtml(projectId)}">${escapeHtml(name)}</option>`)
    .join("");
  if (legacy.some(({ projectId }) => projectId === chosen)) list.value = chosen;
  enable("externalMcpClaim", !working && legacy.length > 0);
}

export function paintAccess(status: McpStatus): void {
  const { allowAllProjects, grants, projects = [], cloudSignedIn } = status;
  // Only an explicit `false` restricts access; an absent setting counts as all.
  const all = allowAllProjects !== false;
  setOn("externalMcpAllProjects", all);
  // The service names the projects of an account; agents on this computer reach the others too.
  const reached = cloudSignedIn ? `本账号的 ${projects.length} 个项目` : "这台电脑上的项目";
  write(
    "externalMcpAllProjectsDesc",
    all
      ? `${cloudSignedIn ? "云端" : "本机"} Agent 可访问${reached}及以后新建的画布，支持读取、新建、写入、生成和导出。`
      : "云端 Agent 仅可访问下方选定的项目和权限。",
  );
  show("externalMcpGrants", !all);
  const table = element("externalMcpGrantsTable")!;
  // The focused box is about to be destroyed with the old table. Its label, such as "写入" followed
  // by the project name, identifies its successor, so a keyboard user keeps their place after a
  // tick is saved.
  const focused = table.contains(document.activeElement)
    ? document.activeElement?.getAttribute("aria-label")
    : null;
  const rows = projects.map(({ project_id: id, name }) => {
    const cells = EXTERNAL_MCP_PERMISSIONS.map(([permission, label]) => {
      const checked = grants?.[id]?.[permission] ? " checked" : "";
      return `<td><input type="checkbox" data-permission="${permission}" aria-label="${label} ${escapeHtml(name)}"${checked} /></td>`;
    });
    // The escaped id comes back decoded through `dataset.project`, where the change handler uses
    // it as the key in `grants`.
    return `<tr data-project="${escapeHtml(id)}"><th scope="row">${escapeHtml(name)}</th>${cells.join("")}</tr>`;
  });
  const columns = EXTERNAL_MCP_PERMISSIONS.map(([, label]) => `<th scope="col">${label}</th>`).join("");
  const none = cloudSignedIn
    ? "暂无本地项目。开启「允许访问全部画布」后，Agent 可新建画布。"
    : "登录后，可在这里按项目授权。";
  table.innerHTML = rows.length
    ? `<table><thead><tr><th scope="col">项目</th>${columns}</tr></thead><tbody>${rows.join("")}</tbody></table>`
    : `<p class="field-hint">${none}</p>`;
  if (focused) {
    const boxes = [...table.querySelectorAll("input")];
    boxes.find((box) => box.getAttribute("aria-label") === focused)?.focus({ preventScroll: true });
  }
}

export function paintOutput({ requireVideoApproval, exportDirectory }: McpStatus): void {
  setOn("externalMcpApproval", requireVideoApproval !== false);
  write("externalMcpExport", exportDirectory || "未选择");
  enable("externalMcpExportClear", exportDirectory);
}
