/*
 * Connects the pane's controls to the local service. Installing only puts a binder on the shell;
 * each call of it makes a new desk, registers the painter, attaches the listeners, locks the
 * settings and queues the first read. A change is sent through the desk's queue and the status
 * that comes back is painted, so what stays on screen is the service's answer and not the click.
 * The pane's markup must be in the document before binding.
 */
import { askFirst } from "../question";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { bindCloudAccess } from "./agent-cloud";
import { type AgentDesk, createAgentDesk, field, onEnter, press } from "./agent-desk";
import { isOn, paintAccess, paintLocal, paintOutput, setOn } from "./agent-paint";

/** Nothing can be set before the service has said how things stand. */
const SETTINGS = [
  "externalMcpLocal",
  "externalMcpAllProjects",
  "externalMcpApproval",
  "externalMcpPort",
  "externalMcpCopyPrompt",
  "externalMcpCloudAddress",
  "externalMcpExportPick",
];

/** The controls of the local service through which outside agents drive the workbench. */
export function installAgentPane(shell: Shell): void {
  shell.bindAccountAgentPane = () => {
    const bridge = window.kelvoDesktop?.externalMcp;
    const pane = element("acctPane-agent");
    if (!bridge || !pane) return;
    const desk = createAgentDesk(shell, bridge, pane);
    // Runs on each paint, including the one that restores the last status after a failure. A
    // failed first read has no status to paint, so the settings stay locked and the reload button
    // appears.
    desk.onPaint((next) => {
      for (const id of SETTINGS) field(id).disabled = false;
      paintLocal(next);
      paintAccess(next);
      paintOutput(next);
      element("externalMcpReload")!.hidden = true;
    });
    bindLocalAccess(desk);
    bindCloudAccess(desk);
    bindRights(desk);

    for (const id of ["externalMcpPrompt", "externalMcpCloudPrompt"]) {
      press(id, () => element<HTMLTextAreaElement>(id)!.select());
    }
    const reload = () => desk.runQueued({ run: () => bridge.status() });
    press("externalMcpReload", reload);
    for (const id of SETTINGS) field(id).disabled = true;
    void reload();
  };
}

/** Agents on this machine. */
function bindLocalAccess({ bridge, status, paint, report, runQueued, save, flip, copy }: AgentDesk): void {
  flip("externalMcpLocal", "enabled", {
    on: ["正在启动本地 MCP 服务…", "外部 Agent 接入已开启。"],
    off: ["正在关闭本地 MCP 服务…", "外部 Agent 接入已关闭。"],
  });

  // An empty field gives `Number("")`, which is 0, and is then refused by the range check.
  const typedPort = () => Number(field("externalMcpPort").value);
  function applyPort(): void {
    const port = typedPort();
    if (!Number.isInteger(port) || port < 1024 || port > 65_535) {
      report("端口必须是 1024 到 65535 之间的整数。", "error");
      return;
    }
    const done = `端口已更新为 ${port}。`;
    void runQueued({ run: save(() => ({ port })), pending: "正在更新端口…", done });
  }
  press("externalMcpPortApply", applyPort);
  onEnter("externalMcpPort", applyPort);
  field("externalMcpPort").addEventListener("input", () => {
    // Offered only for a port that differs from the last painted one: with 17680 painted, typing
    // 17681 shows the button and typing 17680 again hides it.
    element("externalMcpPortApply")!.hidden = !status() || typedPort() === status()!.port;
  });

  press("externalMcpRotate", async () => {
    const question = "重置后，旧的一句话接入指令与配置将立即失效。要生成新令牌吗？";
    // Asked before queueing, so an open question does not hold up other requests.
    if (!(await askFirst(question, "生成新令牌", "danger"))) return;
    await runQueued({
      run: () => bridge.rotate(),
      pending: "正在重置令牌…",
      done: "已重置令牌，请重新复制本机接入指令或 JSON 配置。",
    });
  });

  press("externalMcpCopyConfig", () => {
    const config = status()?.workBuddyConfig;
    if (!config) return;
    return copy(JSON.stringify(config, null, 2), {
      done: "已复制 MCP JSON 配置。",
      failed: "剪贴板不可用，请重试。",
      toast: "已复制 MCP JSON 配置",
    });
  });

  press("externalMcpCopyPrompt", () =>
    runQueued({
      pending: "正在准备接入指令…",
      async run() {
        const now = status();
        // Judged when the step's turn comes, so a start queued just before is taken into account.
        // A service that already runs needs no save; its known status is wrapped as a reply to
        // pass the checks in `runQueued`.
        if (now?.running && now.agentPrompt) return { ok: true, data: now };
        setOn("externalMcpLocal", true);
        return save(() => ({ enabled: true }))();
      },
      async take(next) {
        // Painted before copying, because the failure text sends the user to the text area, which
        // must hold the prompt by then.
        paint(next);
        // A successful save does not mean a running service: on an occupied port the reply is `ok`
        // but carries an error and no prompt.
        if (next.error || !next.running || !next.agentPrompt)
          return report(next.error || "本地 MCP 服务未就绪，无法复制接入指令。", "error");
        await copy(next.agentPrompt, {
          done: "已复制一句话接入指令，可直接发送给其他 Agent。",
          failed: "剪贴板不可用，请手动全选上方文本框复制。",
          toast: "已复制一句话接入指令",
        });
      },
    }),
  );
}

/** Which canvases agents reach, and what they may do there. */
function bindRights({ bridge, pane, paint, report, runQueued, save, flip }: AgentDesk): void {
  flip("externalMcpAllProjects", "allowAllProjects", {
    on: ["正在更新画布权限…", "已允许访问全部画布，包括以后新建的画布。"],
    off: ["正在更新画布权限…", "已切换为按项目单独授权。"],
  });
  // Listeners run in the order they were added, so `flip` has already set the new position when
  // this one reads it. The table appears without waiting for the save, and a failure repaints it
  // away.
  press("externalMcpAllProjects", () => {
    element("externalMcpGrants")!.hidden = isOn("externalMcpAllProjects");
  });
  // Listens on the container because each paint replaces the boxes inside it.
  element("externalMcpGrantsTable")!.addEventListener("change", (event) => {
    const box = event.target as HTMLInputElement;
    const project = box.closest<HTMLElement>("[data-project]")?.dataset.project;
    const { permission } = box.dataset;
    if (!project || !permission) return;
    // Taken now, since a repaint may replace the box before the queued save is built.
    const { checked } = box;
    void runQueued({
      run: save(({ grants }) => ({
        grants: { ...grants, [project]: { ...grants?.[project], [permission]: checked } },
      })),
      pending: "正在保存项目权限…",
      done: "项目权限已保存。",
    });
  });

  flip("externalMcpApproval", "requireVideoApproval", {
    on: ["正在保存视频确认设置…", "已开启提交视频前弹窗确认。"],
    off: ["正在保存视频确认设置…", "已关闭视频生成弹窗确认。"],
  });
  press("externalMcpExportClear", () =>
    runQueued({
      run: save(() => ({ exportDirectory: "" })),
      pending: "正在清除导出目录…",
      done: "已清除导出目录。",
    }),
  );
  press("externalMcpExportPick", () =>
    runQueued({
      pending: "等待选择导出目录…",
      // The reply carries a path and no status, hence the `take`. A cancelled choice ends in
      // `runQueued`, which clears the report and saves nothing.
      run: () => bridge.pickExportDirectory(),
      async take({ path }) {
        // Called directly, because this code already runs inside the queue: awaiting another
        // `runQueued` here would wait for a step that cannot start until this one ends.
        const reply = await save(() => ({ exportDirectory: path }))();
        // Lands in the catch of `runQueued`, which repaints the last status and shows the message.
        if (!reply.ok) throw new Error((!reply.canceled && reply.error) || "保存导出目录失败");
        if (!pane.isConnected) return;
        paint(reply.data);
        const { error } = reply.data;
        report(error || "导出目录已保存。", error ? "error" : "success");
      },
    }),
  );
}
