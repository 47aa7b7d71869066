import { escapeHtml, icon } from "../../markup";
import type { ToolEntry } from "../records";
import { TOOL_STATUS_TEXT, toolIcon } from "./tool-table";

const SECTION_LENGTH = 2000;
/** Leaves room for the note that says how much was left out. */
const PREVIEW_LENGTH = 1900;

/** A tool's result tells the model what it cost; the user's account shows what was really paid. */
const ACCOUNTING = new Set([
  "credits",
  "cost_credits",
  "reserved_credits",
  "balance_credits",
  "credits_per_sec",
  "credits_per_call",
  "credits_per_image",
  "remaining_credits",
]);

const withoutAccounting = (key: string, value: unknown) =>
  ACCOUNTING.has(key) || (key === "budget" && typeof value === "number") ? undefined : value;

function preview(value: unknown, replacer?: (key: string, value: unknown) => unknown): string {
  const text = JSON.stringify(value, replacer, 2) ?? "";
  if (text.length <= SECTION_LENGTH) return text;
  return `${text.slice(0, PREVIEW_LENGTH)}\n…（共 ${text.length} 字，已折叠超长详情以防界面卡顿）`;
}

/** A labelled block of plain text; cut, so that no result can hold up the page. */
export function toolSection(label: string, text: string): HTMLElement {
  const section = document.createElement("div");
  section.className = "chat-tool-section";
  section.innerHTML = `<span>${escapeHtml(label)}</span><pre tabindex="0">${escapeHtml(text.slice(0, SECTION_LENGTH))}</pre>`;
  return section;
}

/** What the model reads when the user did not approve a call, or has refused it too often to be asked once more. */
const wasRejected = (error = "") => error.startsWith("user_rejected");

export function toolStateText({ status, note, error }: ToolEntry): string {
  if (status === "running" && note) return note;
  return wasRejected(error) ? "未确认" : (TOOL_STATUS_TEXT[status || "done"] ?? "");
}

function toolDetails({ thought, args, data, error }: ToolEntry): Element[] {
  const parts: Element[] = [];
  if (thought) {
    const reason = document.createElement("p");
    reason.textContent = thought;
    parts.push(reason);
  }
  if (args && Object.keys(args).length > 0) parts.push(toolSection("参数", preview(args)));
  if (wasRejected(error)) parts.push(toolSection("结果", "没有得到你的确认，所以没有执行，也没有扣费。"));
  else if (error) parts.push(toolSection("错误", error));
  else if (data !== undefined && data !== null) {
    parts.push(toolSection("结果", preview(data, withoutAccounting)));
  }
  return parts;
}

/** One tool call. In the thinking rail it goes without a border. */
export function toolCardElement(item: ToolEntry, { borderless = false } = {}): HTMLDetailsElement {
  const card = document.createElement("details");
  card.className = `chat-tool is-${item.status || "done"}${borderless ? " is-rail-tool" : ""}`;
  card.dataset.toolId = item.id;
  const seconds = item.elapsedMs ? `${Math.max(1, Math.round(item.elapsedMs / 1000))}s` : "";
  card.innerHTML =
    `<summary>${borderless ? `<i class="chat-rail-dot"></i>` : icon(toolIcon(item.tool))}` +
    `<span class="chat-tool-title">${escapeHtml(item.title || item.tool || "工具")}</span>` +
    `<span class="chat-tool-state">${escapeHtml(toolStateText(item))}</span>` +
    `${seconds && `<span class="chat-tool-time">${seconds}</span>`}</summary>` +
    `<div class="chat-tool-body">` +
    `${item.node_id ? `<p class="chat-tool-node">已落到画布：${escapeHtml(item.node_id)}</p>` : ""}</div>`;

  let built = false;
  const build = () => {
    if (!built) card.querySelector(".chat-tool-body")!.prepend(...toolDetails(item));
    built = true;
  };
  if (item.userOpened) {
    build();
    card.open = true;
  }
  card.addEventListener("toggle", () => {
    item.userOpened = card.open;
    if (card.open) build();
  });
  return card;
}
