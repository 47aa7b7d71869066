import type { McpPreferences, McpReply, McpStatus } from "../../../common/channels/external-mcp";
import { copyPlainText } from "../clipboard";
import { askFirst } from "../question";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import {
  customAddress,
  isOn,
  mark,
  paintAccess,
  paintCloud,
  paintLocal,
  paintOutput,
  setOn,
} from "./agent-paint";
import { messageOf } from "./replies";
import { SITE_NAME } from "./site-name";

const UNDONE = "操作未完成，请重试。";
const REREAD_MS = 2500;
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

interface Step<Data> {
  run(): Promise<McpReply<Data>>;
  pending?: string;
  done?: string;
  /** Takes the data over; without it the new status is painted. */
  take?(data: Data): void | Promise<void>;
  /** Where the outcome is told. */
  line?: string;
}

/** The controls of the local service through which outside agents drive the workbench. */
export function installAgentPane(shell: Shell): void {
  const service = () => window.kelvoDesktop?.externalMcp;

  function bindAccountAgentPane(): void {
    const bridge = service();
    const pane = element("acctPane-agent");
    if (!bridge || !pane) return;

    let status: McpStatus | null = null;
    let queue: Promise<void> = Promise.resolve();
    let cloudAutoBusy = false;
    let cloudRefreshTimer: ReturnType<typeof setTimeout> | undefined;
    const field = (id: string) => element<HTMLInputElement>(id)!;

    function report(text: string, tone: "error" | "success" | "" = "", line = "externalMcpReport"): void {
      const target = element(line)!;
      target.textContent = text;
      target.dataset.tone = tone;
    }

    function paint(next: McpStatus): void {
      const moved =
        !status || status.cloudUrl !== next.cloudUrl || status.cloudAutomatic !== next.cloudAutomatic;
      status = next;
      const working = cloudAutoBusy || next.cloudStarting;
      for (const id of SETTINGS) field(id).disabled = false;
      paintLocal(next);
      if (moved) {
        field("externalMcpCloudAddress").value = customAddress(next);
        if (customAddress(next)) element<HTMLDetailsElement>("externalMcpCustom")!.open = true;
      }
      checkAddress();
      paintCloud(next, working);
      if (next.cloudError && !working) report(next.cloudError, "error", "externalMcpCloudReport");
      paintAccess(next);
      paintOutput(next);
      element("externalMcpReload")!.hidden = true;
      followRelay();
    }

    /** One after another in the order of the clicks; a failed one does not stop those behind it. */
    function runQueued<Data = McpStatus>(step: Step<Data>): Promise<void> {
      const { run, pending, done = "", take, line } = step;
      queue = queue.then(async () => {
        if (!pane!.isConnected) return;
        if (pending) report(pending, "", line);
        try {
          const reply = await run();
          if (!pane!.isConnected) return;
          if (isCanceled(reply)) return report("", "", line);
          if (!reply.ok || !reply.data) throw new Error((reply as { error?: string }).error || UNDONE);
          if (take) return await take(reply.data);
          const next = reply.data as unknown as McpStatus;
          paint(next);
          report(next.error || done, next.error ? "error" : "success", line);
        } catch (error) {
          if (!pane!.isConnected) return;
          // Puts back what was flipped ahead of the answer.
          if (status) paint(status);
          else {
            mark("externalMcpStatus", "读取失败", "error");
            element("externalMcpReload")!.hidden = false;
          }
          report(messageOf(error, UNDONE), "error", line);
        }
      });
      return queue;
    }

    /** Built when its turn comes, so that it keeps what the saves before it changed. */
    const save = (change: (now: McpStatus) => Partial<McpPreferences>) => () => {
      const {
        enabled,
        port,
        allowAllProjects,
        grants,
        maxImageCredits,
        requireVideoApproval,
        exportDirectory,
      } = status!;
      return bridge!.save({
        ...{
          enabled,
          port,
          allowAllProjects,
          grants,
          maxImageCredits,
          requireVideoApproval,
          exportDirectory,
        },
        ...change(status!),
      });
    };

    const press = (id: string, run: () => unknown) =>
      element(id)!.addEventListener("click", () => void run());

    /** A switch shows its new position at once; the failure path puts it back. */
    function flip(
      id: string,
      key: keyof McpPreferences,
      texts: Record<"on" | "off", [string, string]>,
    ): void {
      press(id, () => {
        const on = !isOn(id);
        setOn(id, on);
        if (id === "externalMcpAllProjects") element("externalMcpGrants")!.hidden = on;
        const [pending, done] = texts[on ? "on" : "off"];
        return runQueued({ run: save(() => ({ [key]: on })), pending, done });
      });
    }

    /** Copies and says how it went, unless the pane has gone meanwhile. */
    async function copy(
      text: string,
      done: string,
      failed: string,
      line?: string,
      toast = "",
    ): Promise<void> {
      const copied = await copyPlainText(text);
      if (!pane!.isConnected) return;
      report(copied ? done : failed, copied ? "success" : "error", line);
      if (copied && toast) shell.showToast(toast);
    }

    /* This machine */

    flip("externalMcpLocal", "enabled", {
      on: ["正在启动本地 MCP 服务…", "外部 Agent 接入已开启。"],
      off: ["正在关闭本地 MCP 服务…", "外部 Agent 接入已关闭。"],
    });

    function applyPort(): void {
      const port = Number(field("externalMcpPort").value);
      if (!Number.isInteger(port) || port < 1024 || port > 65_535) {
        report("端口必须是 1024 到 65535 之间的整数。", "error");
        return;
      }
      void runQueued({
        run: save(() => ({ port })),
        pending: "正在更新端口…",
        done: `端口已更新为 ${port}。`,
      });
    }
    press("externalMcpPortApply", applyPort);
    field("externalMcpPort").addEventListener("input", () => {
      element("externalMcpPortApply")!.hidden =
        !status || Number(field("externalMcpPort").value) === status.port;
    });
    onEnter("externalMcpPort", applyPort);

    press("externalMcpRotate", async () => {
      const question = "重置后，旧的一句话接入指令与配置将立即失效。要生成新令牌吗？";
      if (!(await askFirst(question, "生成新令牌", "danger"))) return;
      await runQueued({
        run: () => bridge.rotate(),
        pending: "正在重置令牌…",
        done: "已重置令牌，请重新复制本机接入指令或 JSON 配置。",
      });
    });
    press("externalMcpCopyConfig", () => {
      if (!status?.workBuddyConfig) return;
      const text = JSON.stringify(status.workBuddyConfig, null, 2);
      return copy(
        text,
        "已复制 MCP JSON 配置。",
        "剪贴板不可用，请重试。",
        undefined,
        "已复制 MCP JSON 配置",
      );
    });
    press("externalMcpCopyPrompt", () =>
      runQueued({
        pending: "正在准备接入指令…",
        async run() {
          if (status?.running && status.agentPrompt) return { ok: true, data: status };
          setOn("externalMcpLocal", true);
          return save(() => ({ enabled: true }))();
        },
        async take(next) {
          paint(next);
          if (next.error || !next.running || !next.agentPrompt)
            return report(next.error || "本地 MCP 服务未就绪，无法复制接入指令。", "error");
          await copy(
            next.agentPrompt,
            "已复制一句话接入指令，可直接发送给其他 Agent。",
            "剪贴板不可用，请手动全选上方文本框复制。",
            undefined,
            "已复制一句话接入指令",
          );
        },
      }),
    );

    /* The cloud */

    const cloudLine = "externalMcpCloudReport";

    function checkAddress(): void {
      const typed = field("externalMcpCloudAddress").value.trim();
      element<HTMLButtonElement>("externalMcpCloudSave")!.disabled =
        cloudAutoBusy || typed === "" || typed === customAddress(status);
    }
    function saveAddress(address: string): void {
      void runQueued({
        run: () => bridge!.saveCloud(address),
        pending: "正在更新云端 MCP 地址…",
        line: cloudLine,
        take(next) {
          paint(next);
          field("externalMcpCloudAddress").value = customAddress(next);
          checkAddress();
          report(
            next.cloudUrl
              ? "云端地址已保存。请确认 HTTPS 中转已转发到这台电脑。"
              : "已断开云端接入，旧云端令牌已失效。",
            "success",
            cloudLine,
          );
        },
      });
    }
    function saveTypedAddress(): void {
      const button = element<HTMLButtonElement>("externalMcpCloudSave")!;
      if (button.disabled) return;
      button.disabled = true;
      saveAddress(field("externalMcpCloudAddress").value.trim());
    }
    field("externalMcpCloudAddress").addEventListener("input", checkAddress);
    press("externalMcpCloudSave", saveTypedAddress);
    onEnter("externalMcpCloudAddress", saveTypedAddress);
    press("externalMcpCloudStop", () => saveAddress(""));

    function copyCloudPrompt(next: McpStatus): Promise<void> | void {
      if (!next.cloudAgentCopyPrompt)
        return report(next.cloudError || "接入指令尚不可用，请重新生成。", "error", cloudLine);
      return copy(
        next.cloudAgentCopyPrompt,
        "已复制接入指令和云端令牌。",
        "未能写入剪贴板，请重试。",
        cloudLine,
        "已复制接入指令和云端令牌",
      );
    }
    /** The token may have changed since the pane was painted. */
    const withFreshStatus = (use: (next: McpStatus) => Promise<void> | void) => () =>
      runQueued({
        run: () => bridge.status(),
        line: cloudLine,
        take(next) {
          paint(next);
          return use(next);
        },
      });
    press("externalMcpCloudCopy", withFreshStatus(copyCloudPrompt));
    press(
      "externalMcpCloudToken",
      withFreshStatus((next) =>
        next.cloudToken
          ? copy(
              next.cloudToken,
              "已复制云端令牌，请填入连接器凭据设置。",
              "剪贴板不可用，请重试。",
              cloudLine,
            )
          : report(next.cloudError || "云端令牌尚不可用，请重新生成。", "error", cloudLine),
      ),
    );

    press("externalMcpCloudStart", async () => {
      if (!status || cloudAutoBusy) return;
      if (status.cloudAutomatic && status.cloudAgentPrompt) return withFreshStatus(copyCloudPrompt)();
      cloudAutoBusy = true;
      paint(status);
      let started = false;
      await runQueued({
        run: () => bridge.startCloud(),
        pending: `正在连接 ${SITE_NAME} 并验证 MCP，请稍候。`,
        line: cloudLine,
        take(next) {
          started = true;
          cloudAutoBusy = false;
          paint(next);
          return copyCloudPrompt(next);
        },
      });
      if (!started && pane.isConnected) status = (await readStatus()) ?? status;
      cloudAutoBusy = false;
      if (pane.isConnected && !started) paint(status);
    });

    press("externalMcpCloudRotate", async () => {
      if (!status?.cloudUrl) return;
      if (!(await askFirst("重置后，已连接的云端 Agent 需要填入新令牌。要继续吗？", "重置", "danger")))
        return;
      await runQueued({
        run: () => bridge.rotateCloud(),
        pending: "正在重置云端令牌…",
        done: "云端令牌已重置，请更新连接器凭据。",
        line: cloudLine,
      });
    });
    press("externalMcpClaim", () => {
      const projectId = element<HTMLSelectElement>("externalMcpLegacyList")!.value;
      if (!projectId) return;
      return runQueued({
        run: () => bridge.claimProject(projectId),
        pending: "正在确认画布归属…",
        done: "画布已绑定当前账号。",
        line: cloudLine,
      });
    });

    /** Outside of the queue; a failed read counts as none. */
    async function readStatus(): Promise<McpStatus | null> {
      const reply = await bridge!.status().catch(() => null);
      return reply?.ok ? reply.data : null;
    }

    /** The relay comes and goes by itself while it is starting or ready. */
    function followRelay(): void {
      if (cloudRefreshTimer || cloudAutoBusy || !(status?.cloudStarting || status?.cloudAutomatic)) return;
      const mayGoOn = () => pane!.isConnected && !cloudAutoBusy;
      cloudRefreshTimer = setTimeout(async () => {
        const next = mayGoOn() ? await readStatus() : null;
        cloudRefreshTimer = undefined;
        if (!mayGoOn()) return;
        const news = (["cloudStarting", "cloudAutomatic", "cloudUrl", "cloudError"] as const).some(
          (key) => next && next[key] !== status?.[key],
        );
        if (next && news) paint(next);
        else followRelay();
      }, REREAD_MS);
    }

    /* Canvases and files */

    flip("externalMcpAllProjects", "allowAllProjects", {
      on: ["正在更新画布权限…", "已允许访问全部画布，包括以后新建的画布。"],
      off: ["正在更新画布权限…", "已切换为按项目单独授权。"],
    });
    element("externalMcpGrantsTable")!.addEventListener("change", (event) => {
      const box = event.target as HTMLInputElement;
      const project = box.closest<HTMLElement>("[data-project]")?.dataset.project;
      const { permission } = box.dataset;
      if (!project || !permission) return;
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
        run: () => bridge.pickExportDirectory(),
        async take({ path }) {
          const reply = await save(() => ({ exportDirectory: path }))();
          if (!reply.ok) throw new Error((!reply.canceled && reply.error) || "保存导出目录失败");
          if (!pane.isConnected) return;
          paint(reply.data);
          const { error } = reply.data;
          report(error || "导出目录已保存。", error ? "error" : "success");
        },
      }),
    );

    for (const id of ["externalMcpPrompt", "externalMcpCloudPrompt"]) {
      press(id, () => element<HTMLTextAreaElement>(id)!.select());
    }
    const reload = () => runQueued({ run: () => bridge.status() });
    press("externalMcpReload", reload);
    for (const id of SETTINGS) field(id).disabled = true;
    void reload();
  }

  /** A build without the service refuses the question; its pane is then not offered. */
  async function askForAgentService(): Promise<void> {
    const answer = await service()
      ?.status()
      .catch(() => undefined);
    shell.agentServiceAnswers = answer !== undefined;
    const tab = element("acctTab-agent");
    if (tab) tab.hidden = !shell.agentServiceAnswers;
  }

  Object.assign(shell, { agentServiceAnswers: false, bindAccountAgentPane });
  void askForAgentService();
}

const isCanceled = (reply: any) => Boolean(reply?.canceled || reply?.data?.canceled);

function onEnter(id: string, run: () => void): void {
  element(id)!.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    run();
  });
}
