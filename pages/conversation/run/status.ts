/*
 * Keeps two signs of a run in step with its record: the composer's send and stop buttons, and the
 * words that tell what the run is doing. A status text is first stored in the project's record,
 * then drawn if that project is shown. It goes into the label of a running rail when one ends the
 * list, otherwise into a line of its own below the messages. Clearing resets the record and takes
 * such lines away.
 */
import { escapeHtml } from "../../markup";
import { isPressed } from "../../presses";
import type { Shell } from "../../shell/shell";
import { chatList, keepPinned } from "../messages/pinning";
import type { RunRecord } from "../records";

declare module "../../shell/shell" {
  interface Shell {
    syncChatBusyUi(): void;
    /** What a run is doing, in the running rail or below the conversation. */
    updateAgentStatus(text: string, options?: StatusOptions & { project?: string }): void;
    clearAgentStatus(projectName?: string): void;
    agentStatusLine(text: string, options?: StatusOptions): HTMLElement;
  }
}

/**
 * Left out, stoppable counts as true, and runId falls back to the record's run or to an empty
 * string.
 */
interface StatusOptions {
  stoppable?: boolean;
  runId?: string;
}

const DOTS = `<span class="chat-thinking-dots" aria-hidden="true"><i></i><i></i><i></i></span>`;
/** What stands below a rail without ending it. */
const NOTES = ".chat-status, .chat-result, .chat-subtask";

const sendButton = () =>
  document.querySelector<HTMLButtonElement>("#chatComposer .composer-send[type='submit']");
export const chatStopButton = () => document.getElementById("chatStopButton") as HTMLButtonElement | null;

export function installRunStatus(shell: Shell): void {
  function paintButtons(record: RunRecord | undefined): void {
    const busy = Boolean(record?.runId);
    // A missing flag on the record counts as stoppable. A busy run with the flag false hides the
    // stop button and leaves the send button visible.
    const stoppable = busy && record?.stoppable !== false;
    const stopping = stoppable && shell.isStopping(shell.currentChatProject());
    const stop = chatStopButton();
    const send = sendButton();
    // Read before the buttons change, because a focused button that gets disabled or hidden can
    // lose the focus.
    const pressed = document.activeElement;
    if (stop) {
      stop.hidden = !stoppable;
      stop.disabled = stopping;
      stop.classList.toggle("is-stopping", stopping);
      stop.title = stopping ? "正在停止…" : "停止生成";
      stop.setAttribute("aria-label", stopping ? "正在停止" : "停止生成");
    }
    if (send) send.hidden = stoppable;
    // A button that goes away leaves the keyboard to the text box.
    if (pressed && (pressed === stop || pressed === send) && (pressed as HTMLElement).hidden) {
      document.getElementById("chatInput")?.focus();
    }
    document.getElementById("chatComposer")?.classList.toggle("is-generating", busy);
  }

  function syncChatBusyUi(): void {
    paintButtons(shell.runRecord());
    shell.updateChatSuggestion(shell.currentChatProject());
    shell.renderRecentProjects();
  }

  function agentStatusLine(text: string, { stoppable = true, runId = "" }: StatusOptions = {}): HTMLElement {
    const line = document.createElement("p");
    line.className = "chat-status";
    line.dataset.agentStatus = "1";
    const stop = `<button type="button" class="button quiet small chat-stop" data-agent-cancel="${escapeHtml(runId)}">停止</button>`;
    line.innerHTML = `<span class="chat-status-text">${escapeHtml(text)}</span>${stoppable ? DOTS + stop : ""}`;
    return line;
  }

  const statusLines = () => chatList()?.querySelectorAll("[data-agent-status]") ?? [];

  function updateAgentStatus(
    text: string,
    { project = shell.currentChatProject(), stoppable, runId }: StatusOptions & { project?: string } = {},
  ): void {
    const record = shell.runRecord(project);
    const status = { text, stoppable: stoppable !== false, runId: runId || record?.runId || "" };
    // Stored before the check for the shown project, so a run in the background keeps its latest
    // status although nothing is drawn for it.
    if (record) record.status = status;
    const list = chatList();
    if (!list || project !== shell.currentChatProject()) return;
    const lines = [...statusLines()];
    const held = lines.find(isPressed);
    // While a line is being pressed its element must stay, or the click on its stop button would
    // be lost. So just the text is replaced.
    if (held) {
      held.querySelector(".chat-status-text")!.textContent = text;
      return;
    }
    keepPinned(list, () => {
      // Notes after the rail are skipped: with a running rail, a status line and a subtask, the
      // rail is found and its label takes the text. No new line is added then.
      const last = [...list.children].findLast((element) => !element.matches(NOTES));
      for (const line of lines) line.remove();
      if (!last?.matches(".chat-rail.is-running")) {
        list.append(agentStatusLine(text, status));
        return;
      }
      const label = last.querySelector(".chat-rail-label");
      if (label) label.textContent = text;
      const dots = last.querySelector<HTMLElement>(".chat-thinking-dots");
      if (dots) dots.hidden = !status.stoppable;
    });
  }

  function clearAgentStatus(projectName = shell.currentChatProject()): void {
    const record = shell.runRecord(projectName);
    if (record) record.status = null;
    // The record is cleared for any project, but the lines in the list belong to the shown one.
    if (projectName === shell.currentChatProject()) for (const line of statusLines()) line.remove();
  }

  Object.assign(shell, { updateAgentStatus, clearAgentStatus, agentStatusLine });
  Object.assign(shell.replica, { syncChatBusyUi });
}
