import type { KelvoDesktop } from "../../../common/channels";
import type { McpPreferences, McpReply, McpStatus } from "../../../common/channels/external-mcp";
import { at } from "../../../common/values";
import { copyPlainText } from "../clipboard";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { isOn, mark, setOn } from "./agent-paint";
import { messageOf } from "./replies";

const UNDONE = "操作未完成，请重试。";

interface Step<Data> {
  run(): Promise<McpReply<Data>>;
  pending?: string;
  done?: string;
  /** Takes the data over; without it the new status is painted. */
  take?(data: Data): void | Promise<void>;
  /** Where the outcome is told. */
  line?: string;
}

/** What a copy says when it worked and when it did not; `toast` is said once more above everything. */
interface CopyTexts {
  done: string;
  failed: string;
  line?: string;
  toast?: string;
}

export type AgentDesk = ReturnType<typeof createAgentDesk>;

export const field = (id: string) => element<HTMLInputElement>(id)!;

export const press = (id: string, run: () => unknown) =>
  element(id)!.addEventListener("click", () => void run());

export function onEnter(id: string, run: () => void): void {
  element(id)!.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    run();
  });
}

const isCanceled = (reply: unknown) => Boolean(at(reply, "canceled") || at(reply, "data", "canceled"));

/**
 * What the controls of the pane share: the last status of the service, which owns every setting, and one queue of
 * requests. All of it ends with the pane's elements.
 */
export function createAgentDesk(shell: Shell, bridge: KelvoDesktop["externalMcp"], pane: HTMLElement) {
  let status: McpStatus | null = null;
  let queue: Promise<void> = Promise.resolve();
  const painters: ((next: McpStatus, before: McpStatus | null) => void)[] = [];

  function report(text: string, tone: "error" | "success" | "" = "", line = "externalMcpReport"): void {
    const target = element(line)!;
    target.textContent = text;
    target.dataset.tone = tone;
  }

  function paint(next: McpStatus): void {
    const before = status;
    status = next;
    for (const painter of painters) painter(next, before);
  }

  /** One after another in the order of the clicks; a failed one does not stop those behind it. */
  function runQueued<Data = McpStatus>(step: Step<Data>): Promise<void> {
    const { run, pending, done = "", take, line } = step;
    queue = queue.then(async () => {
      if (!pane.isConnected) return;
      if (pending) report(pending, "", line);
      try {
        const reply = await run();
        if (!pane.isConnected) return;
        if (isCanceled(reply)) return report("", "", line);
        if (!reply.ok || !reply.data) throw new Error((reply as { error?: string }).error || UNDONE);
        if (take) return await take(reply.data);
        const next = reply.data as unknown as McpStatus;
        paint(next);
        report(next.error || done, next.error ? "error" : "success", line);
      } catch (error) {
        if (!pane.isConnected) return;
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

  /** Built when its turn comes, from the settings of that moment: another page may have changed them as well. */
  const save = (change: (now: McpStatus) => Partial<McpPreferences>) => async () => {
    const reply = await bridge.status();
    const now = reply.ok ? reply.data : status!;
    const { enabled, port, allowAllProjects, grants } = now;
    const { maxImageCredits, requireVideoApproval, exportDirectory } = now;
    const kept = {
      enabled,
      port,
      allowAllProjects,
      grants,
      maxImageCredits,
      requireVideoApproval,
      exportDirectory,
    };
    return bridge.save({ ...kept, ...change(now) });
  };

  /** A switch shows its new position at once; the failure path puts it back. */
  function flip(id: string, key: keyof McpPreferences, texts: Record<"on" | "off", [string, string]>): void {
    press(id, () => {
      const on = !isOn(id);
      setOn(id, on);
      const [pending, done] = texts[on ? "on" : "off"];
      return runQueued({ run: save(() => ({ [key]: on })), pending, done });
    });
  }

  async function copy(text: string, { done, failed, line, toast }: CopyTexts): Promise<void> {
    const copied = await copyPlainText(text);
    if (!pane.isConnected) return;
    report(copied ? done : failed, copied ? "success" : "error", line);
    if (copied && toast) shell.showToast(toast);
  }

  return {
    bridge,
    pane,
    status: () => status,
    onPaint: (painter: (typeof painters)[number]) => void painters.push(painter),
    paint,
    report,
    runQueued,
    save,
    flip,
    copy,
  };
}
