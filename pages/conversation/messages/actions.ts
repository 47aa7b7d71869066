/*
 * Builds the buttons below a reply as one piece of HTML and answers their clicks with a single
 * listener on the row. What a resume needs, the run and perhaps another model, is written into
 * data attributes when the row is drawn and read back on the click. Copying reads the reply's body
 * at the moment of the click.
 */
import { copyPlainText } from "../../shell/clipboard";
import { escapeHtml, icon } from "../../shell/markup";
import type { Shell } from "../../shell/shell";
import type { AssistantEntry } from "../records";

function resumeButtons(shell: Shell, message: AssistantEntry): string {
  const { failed, canResume, resumeRunId, stagePause, resumeStep = 0 } = message;
  // A stage pause rules out resuming even when the reply failed; the empty string then adds
  // nothing to the row.
  if (!(failed || canResume) || !resumeRunId || stagePause) return "";
  const button = (label: string, title: string, more = "") =>
    `<button type="button" class="button small" title="${escapeHtml(title)}" data-chat-resume="${escapeHtml(resumeRunId)}" data-chat-resume-step="${resumeStep}"${more}>${escapeHtml(label)}</button>`;
  const other = shell.retryAlternativeOption(message);
  return (
    button("从断点继续", "接着上一步做，不重读已经读过的画布节点") +
    (other
      ? button(other.buttonLabel, other.title, ` data-chat-resume-model="${escapeHtml(other.model)}"`)
      : "")
  );
}

/** What can be done with a reply; `body` holds it as it is read. */
export function messageActions(shell: Shell, message: AssistantEntry, body: HTMLElement): HTMLElement {
  const row = document.createElement("div");
  row.className = "chat-actions";
  row.innerHTML = `<button type="button" class="icon-button small" data-chat-copy aria-label="复制这条回复" title="复制这条回复">${icon("copy")}</button>${resumeButtons(shell, message)}`;
  row.addEventListener("click", async ({ target }) => {
    // The click may land on the icon inside a button, or between buttons, where this is null.
    const button = (target as Element).closest("button");
    if (button?.dataset.chatResume) {
      void shell.resumeChatRun(button.dataset.chatResume, button.dataset.chatResumeModel);
      return;
    }
    // Any button that doesn't resume copies. A body without visible words falls back to the stored
    // source.
    if (!button) return;
    // biome-ignore lint/performance/useDomNodeTextContent: as it is read, with its lines
    const copied = await copyPlainText(body.innerText.trim() ? body.innerText : message.content);
    if (copied) shell.showToast("已复制这条回复");
    else shell.showToast("复制失败，请手动选择文本后按 Ctrl+C", "alert");
  });
  return row;
}
