/*
 * Wires up the controls through which an agent on another computer gets access. The desk brings
 * the bridge, the last status, the painting and a queue; commands run through that queue and paint
 * the status they get back. Each painting calls the hook registered here, which updates the
 * address field and the messages and starts followRelay. That one reads again after a pause,
 * outside of the queue, and paints only on news, which closes the circle. cloudAutoBusy holds this
 * reading back while an automatic address is being made.
 */
import type { McpStatus } from "../../../common/channels/external-mcp";
import { askFirst } from "../question";
import { element } from "../screens/selection";
import { type AgentDesk, field, onEnter, press } from "./agent-desk";
import { customAddress, paintCloud } from "./agent-paint";
import { SITE_NAME } from "./site-name";

const REREAD_MS = 2500;
/**
 * The place where this section's messages appear, handed to report and to the queue.
 */
const line = "externalMcpCloudReport";

/** The way in for an agent on another computer: the gateway's relay, or an address of the user's own. */
export function bindCloudAccess(desk: AgentDesk): void {
  const { bridge, pane, status, paint, report, runQueued, copy } = desk;
  /** The pane is having the automatic address made. */
  let cloudAutoBusy = false;
  // Set from the start of the pause until its read has ended, so that only one such round is under
  // way.
  let cloudRefreshTimer: ReturnType<typeof setTimeout> | undefined;

  desk.onPaint((next, before) => {
    // The field is refilled only when the address or its origin changed; a painting for other
    // reasons keeps what is being typed.
    if (before?.cloudUrl !== next.cloudUrl || before?.cloudAutomatic !== next.cloudAutomatic) {
      field("externalMcpCloudAddress").value = customAddress(next);
      if (customAddress(next)) element<HTMLDetailsElement>("externalMcpCustom")!.open = true;
    }
    // Comes after the refill, because it compares the field with the known status.
    checkAddress();
    const working = cloudAutoBusy || next.cloudStarting;
    paintCloud(next, working);
    // An error is held back while a connection is still being made.
    if (next.cloudError && !working) report(next.cloudError, "error", line);
    followRelay();
  });

  function checkAddress(): void {
    const typed = field("externalMcpCloudAddress").value.trim();
    // Saving needs a typed address that differs from the present one, and no automatic start under
    // way.
    element<HTMLButtonElement>("externalMcpCloudSave")!.disabled =
      cloudAutoBusy || typed === "" || typed === customAddress(status());
  }

  // An empty address disconnects, which is how the stop button uses it.
  function saveAddress(address: string): void {
    void runQueued({
      run: () => bridge.saveCloud(address),
      pending: "正在更新云端 MCP 地址…",
      line,
      take(next) {
        paint(next);
        // The hook skips the field when the address stays the same, so it is filled here in any
        // case, replacing what was typed.
        field("externalMcpCloudAddress").value = customAddress(next);
        checkAddress();
        const done = next.cloudUrl
          ? "云端地址已保存。请确认 HTTPS 中转已转发到这台电脑。"
          : "已断开云端接入，旧云端令牌已失效。";
        report(done, "success", line);
      },
    });
  }
  function saveTypedAddress(): void {
    const button = element<HTMLButtonElement>("externalMcpCloudSave")!;
    // Enter in the field leads here without touching the button, so its disabled state is checked
    // by hand. Disabling it next stops a second save before the first has answered.
    if (button.disabled) return;
    button.disabled = true;
    saveAddress(field("externalMcpCloudAddress").value.trim());
  }
  field("externalMcpCloudAddress").addEventListener("input", checkAddress);
  press("externalMcpCloudSave", saveTypedAddress);
  onEnter("externalMcpCloudAddress", saveTypedAddress);
  press("externalMcpCloudStop", () => saveAddress(""));

  /** The token may have changed since the pane was painted. */
  const withFreshStatus = (use: (next: McpStatus) => Promise<void> | void) => () =>
    runQueued({
      // Asks again right before copying, so the clipboard gets the current token and not the one
      // last painted.
      run: () => bridge.status(),
      line,
      take(next) {
        paint(next);
        return use(next);
      },
    });

  function copyCloudPrompt(next: McpStatus): Promise<void> | void {
    // No prompt means nothing to copy; the relay's own error explains it better than the general
    // text, if there is one.
    if (!next.cloudAgentCopyPrompt)
      return report(next.cloudError || "接入指令尚不可用，请重新生成。", "error", line);
    return copy(next.cloudAgentCopyPrompt, {
      done: "已复制接入指令和云端令牌。",
      failed: "未能写入剪贴板，请重试。",
      line,
      toast: "已复制接入指令和云端令牌",
    });
  }
  function copyToken({ cloudToken, cloudError }: McpStatus): Promise<void> | void {
    if (!cloudToken) return report(cloudError || "云端令牌尚不可用，请重新生成。", "error", line);
    const done = "已复制云端令牌，请填入连接器凭据设置。";
    return copy(cloudToken, { done, failed: "剪贴板不可用，请重试。", line });
  }
  press("externalMcpCloudCopy", withFreshStatus(copyCloudPrompt));
  press("externalMcpCloudToken", withFreshStatus(copyToken));

  async function startCloud(): Promise<void> {
    const now = status();
    if (!now || cloudAutoBusy) return;
    // An automatic address with its prompt already exists, so the press only copies it, after a
    // fresh read.
    if (now.cloudAutomatic && now.cloudAgentPrompt) return withFreshStatus(copyCloudPrompt)();
    cloudAutoBusy = true;
    // Paints the same status again, now with the flag set, so that the pane shows the work.
    paint(now);
    let started = false;
    await runQueued({
      run: () => bridge.startCloud(),
      pending: `正在连接 ${SITE_NAME} 并验证 MCP，请稍候。`,
      line,
      take(next) {
        started = true;
        // Cleared before the painting, which would otherwise still show the work and keep
        // followRelay from starting.
        cloudAutoBusy = false;
        paint(next);
        return copyCloudPrompt(next);
      },
    });
    // Still false when take was not reached; the pane then has to be brought out of its busy look
    // here.
    if (started || !pane.isConnected) return;
    const next = await readStatus();
    cloudAutoBusy = false;
    // If the read fails as well, the last known status is painted, so the pane does not stay busy.
    if (pane.isConnected) paint(next ?? status()!);
  }
  press("externalMcpCloudStart", startCloud);

  press("externalMcpCloudRotate", async () => {
    // Without an address there is no token to reset, so no question is asked either.
    if (!status()?.cloudUrl) return;
    if (!(await askFirst("重置后，已连接的云端 Agent 需要填入新令牌。要继续吗？", "重置", "danger"))) return;
    await runQueued({
      run: () => bridge.rotateCloud(),
      pending: "正在重置云端令牌…",
      done: "云端令牌已重置，请更新连接器凭据。",
      line,
    });
  });

  press("externalMcpClaim", () => {
    const projectId = element<HTMLSelectElement>("externalMcpLegacyList")!.value;
    if (!projectId) return;
    return runQueued({
      run: () => bridge.claimProject(projectId),
      pending: "正在确认画布归属…",
      done: "画布已绑定当前账号。",
      line,
    });
  });

  /** Outside of the queue; a failed read counts as none. */
  async function readStatus(): Promise<McpStatus | null> {
    // A rejected call and a refusal both come back as null.
    const reply = await bridge.status().catch(() => null);
    return reply?.ok ? reply.data : null;
  }

  /** The relay comes and goes by itself while it is starting or ready. */
  function followRelay(): void {
    const now = status();
    // Leaves when a round is already under way, when the start is busy, or when the relay is
    // neither starting nor automatic; an address of the user's own is not followed.
    if (cloudRefreshTimer || cloudAutoBusy || !(now?.cloudStarting || now?.cloudAutomatic)) return;
    const mayGoOn = () => pane.isConnected && !cloudAutoBusy;
    cloudRefreshTimer = setTimeout(async () => {
      const next = mayGoOn() ? await readStatus() : null;
      // Has to be cleared before going on, or the check at the top would stop the next round.
      cloudRefreshTimer = undefined;
      // Asked a second time, because the pane may have gone or a start may have begun during the
      // read.
      if (!mayGoOn()) return;
      const news = (["cloudStarting", "cloudAutomatic", "cloudUrl", "cloudError"] as const).some(
        (key) => next && next[key] !== status()?.[key],
      );
      // Painting calls followRelay through the hook, so only the other branch has to do it. A
      // failed read counts as no news and goes on as well.
      if (next && news) paint(next);
      else followRelay();
    }, REREAD_MS);
  }
}
