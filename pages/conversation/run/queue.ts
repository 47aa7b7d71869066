/*
 * Holds messages back while their project's run is going and sends them later, one at a time and
 * in order. The waiting items lie in the project's record in state.runs, which the code that
 * begins and ends runs shares. Dispatching takes the head of the open project's list once no run
 * is live there; when that send answers false, the item returns to the draft, or to the head of
 * the queue if another project is open by then. What still waits when the page goes is handed to
 * the canvas.
 */
import { escapeHtml } from "../../markup";
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import type { RunRecord } from "../records";

type Queued = RunRecord["queued"][number];

declare module "../../shell/shell" {
  interface Shell {
    queueChatMessage(projectName: string, item: Queued): "queued";
  }
}

/** Messages that wait for the end of their project's run. */
export function installSendQueue(shell: Shell): void {
  const { state } = shell;
  // The returned texts as they were last put at the head of the draft. They are recognised there
  // as a prefix.
  let handedBack = "";

  function renderChatQueue(projectName = shell.currentChatProject()): void {
    const hint = document.getElementById("chatQueueHint");
    if (!hint || projectName !== shell.currentChatProject()) return;
    const count = shell.runRecord(projectName)?.queued.length ?? 0;
    hint.hidden = count === 0;
    hint.innerHTML = count
      ? `<i class="chat-queue-dot" aria-hidden="true"></i><span class="chat-queue-text">${count} 条消息排队中 · 等当前任务结束后自动发送</span><button type="button" class="button quiet small chat-queue-cancel" data-cancel-queue="${escapeHtml(projectName)}">撤销</button>`
      : "";
  }

  function queueChatMessage(projectName: string, item: Queued): "queued" {
    const { queued } = shell.ensureRunRecord(projectName);
    queued.push(item);
    renderChatQueue(projectName);
    shell.showToast(`已排队 ${queued.length} 条 · 等当前任务结束后自动发送`);
    return "queued";
  }

  /** A message that could not start has nobody else who keeps it. */
  function giveBack(projectName: string, item: Queued): void {
    if (projectName !== shell.currentChatProject()) {
      // The item was taken from the head, so putting it back there keeps the order.
      shell.ensureRunRecord(projectName).queued.unshift(item);
      return;
    }
    const input = document.getElementById("chatInput") as HTMLTextAreaElement | null;
    const draft = input?.value ?? "";
    // Behind those that came back before it, and before what the user has written since.
    const earlier = draft.startsWith(handedBack) ? handedBack : "";
    // With "二" handed back and the draft "二\n四", the rest is "四"; if "三" returns now, the draft
    // becomes "二\n三\n四".
    const rest = earlier ? draft.slice(earlier.length).replace(/^\n/, "") : draft;
    handedBack = [earlier, item.text].filter(Boolean).join("\n");
    canvas()?.setDraft([handedBack, rest].filter(Boolean).join("\n"));
    shell.showToast("消息未发送，输入已保留", "alert");
  }

  function dispatchQueuedChat(): boolean {
    const project = shell.currentChatProject();
    const record = shell.runRecord(project);
    if (!record || record.runId) return false;
    const item = record.queued.shift();
    if (!item) return false;
    renderChatQueue(project);
    // A send that answers "queued" counts as sent, since the item then lies in the queue again;
    // giving it back too would double it.
    void shell
      .sendChatMessage(item.text, { ...item.options, fromQueue: true })
      .then((sent) => sent || giveBack(project, item));
    return true;
  }

  function cancelQueuedChat(projectName = shell.currentChatProject(), silent = false): boolean {
    const record = shell.runRecord(projectName);
    const count = record?.queued.length ?? 0;
    if (!record || count === 0) return false;
    record.queued = [];
    // Without a run the record existed just for its queue. With one it must stay, because it
    // carries the run's id.
    if (!record.runId) delete state.runs[projectName];
    renderChatQueue(projectName);
    if (!silent) shell.showToast(`已撤销 ${count} 条排队消息`);
    return true;
  }

  window.addEventListener("pagehide", () => {
    for (const [project, { queued }] of Object.entries(state.runs)) {
      if (queued.length === 0) continue;
      const text = queued.map((item) => item.text).join("\n");
      const mentions = queued.flatMap(({ options }) => options.mentions ?? []);
      canvas()?.keepUnsent(project, { text, mentions });
    }
  });

  Object.assign(shell, { queueChatMessage });
  Object.assign(shell.replica, { renderChatQueue, dispatchQueuedChat, cancelQueuedChat });
}
