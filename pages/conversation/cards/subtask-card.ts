/*
 * Draws a delegated coding task as a collapsible card: a summary line with agent, state and step
 * count, then brief, steps, result, changed files and error, as far as they exist. The card is
 * built afresh on each call, so what the user opened or closed is remembered outside it, by the
 * identity of the entry.
 */
import { escapeHtml, icon } from "../../markup";
import type { SubtaskEntry } from "../records";
import { toolSection } from "./tool-card";
import { SUBTASK_STATUS_TEXT, TOOL_STATUS_TEXT } from "./tool-table";

/** Cards that the user opened or closed against their default; each step of a task draws its card anew. */
const chosen = new WeakMap<SubtaskEntry, boolean>();

/** A coding task that the agent handed on. */
export function subtaskCardElement(item: SubtaskEntry): HTMLElement {
  const status = item.status || "running";
  const steps = item.steps ?? [];
  const card = document.createElement("details");
  card.className = `chat-tool chat-subtask is-${status}`;
  const byDefault = status === "running";
  card.open = chosen.get(item) ?? byDefault;
  card.addEventListener("toggle", () => {
    // Only a departure from the default is stored. Someone who closes a running card and opens it
    // again leaves no entry, so the card drawn after the task ends is closed by default.
    if (card.open === byDefault) chosen.delete(item);
    else chosen.set(item, card.open);
  });
  // A task that a restart ended has the states of a tool call.
  const state = SUBTASK_STATUS_TEXT[status] ?? TOOL_STATUS_TEXT[status] ?? status;
  // This replaces all content of the card, so the body can be looked up and filled only
  // afterwards.
  card.innerHTML =
    `<summary>${icon("bot")}<span class="chat-tool-title">Code Agent · ${escapeHtml(item.agent || "code-agent")}</span>` +
    `<span class="chat-tool-state">${escapeHtml(state)}</span>` +
    `${steps.length > 0 ? `<span class="chat-tool-time">${steps.length} 步</span>` : ""}</summary>` +
    `<div class="chat-tool-body"></div>`;

  const body = card.querySelector(".chat-tool-body")!;
  if (item.brief) body.append(toolSection("任务说明", item.brief));
  if (steps.length > 0) {
    const list = document.createElement("ol");
    // Only an explicit false marks a step as failed; a step without a verdict stays plain.
    list.innerHTML = steps
      .map(
        ({ tool, text, ok }) =>
          `<li${ok === false ? ` class="is-failed"` : ""}><code>${escapeHtml(tool || "step")}</code> ${escapeHtml(text)}</li>`,
      )
      .join("");
    body.append(list);
  }
  const { summary, filesChanged = [], error } = item.result ?? {};
  if (summary) body.append(toolSection("结果", summary));
  if (filesChanged.length > 0) {
    const lines = filesChanged.map(
      ({ rel, created, deleted }) => `· ${rel}${created ? "（新建）" : deleted ? "（已删除）" : ""}`,
    );
    body.append(toolSection("改动文件", lines.join("\n")));
  }
  if (error) body.append(toolSection("错误", error));
  return card;
}
