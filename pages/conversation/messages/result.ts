import { fieldsOf, listOf } from "../../../common/values";
import type { AssistantEntry, ChatEntry, ToolEntry } from "../records";
import { CANVAS_META } from "../run/ending";

const ANSWERED = "已回复";

/** Conversations that were stored earlier do not say it. */
function countsAs({ tool, countsAs }: ToolEntry) {
  if (countsAs) return countsAs;
  if (/^(?:canvas_write|generate)_/.test(tool)) return "new";
  return /^(?:canvas_update|submit_video)_node$/.test(tool) ? "changed" : "nothing";
}

/** What the run before a reply did to the canvas. */
function chatReplyResultLabel(history: ChatEntry[], replyIndex: number): string {
  const added = new Set<string>();
  const updated = new Set<string>();
  const deleted = new Set<unknown>();
  // What was attached becomes a card when a call names it, without a call of its own.
  const { nodes = [] } = history[replyIndex] as AssistantEntry;
  const told = history.slice(0, replyIndex).flatMap((entry) => ("nodes" in entry && entry.nodes) || []);
  const earlier = new Set(told.map(({ id }) => id));
  for (const { id, from } of nodes) if (from && !earlier.has(id)) added.add(id);
  for (const entry of history.slice(0, replyIndex).reverse()) {
    if (!entry.kind) break;
    if (entry.kind !== "tool" || entry.status !== "done") continue;
    // Several pictures come from one call.
    const { node_ids, createdIds, deletedIds, reused } = fieldsOf(entry.data);
    for (const id of listOf(createdIds)) added.add(String(id));
    for (const id of listOf(deletedIds)) deleted.add(id);
    if (!entry.node_id) continue;
    const made = Array.isArray(node_ids) ? node_ids : [entry.node_id];
    if (countsAs(entry) === "new")
      for (const id of made) (reused || earlier.has(id) ? updated : added).add(id);
    if (countsAs(entry) === "changed") updated.add(entry.node_id);
  }
  const changed = [...updated].filter((id) => !added.has(id) && !deleted.has(id)).length;
  // What the run itself had placed is no loss.
  const lost = [...deleted].filter((id) => !added.delete(String(id))).length;
  const parts = [
    added.size > 0 && `已添加 ${added.size} 个画布节点`,
    changed > 0 && `已更新 ${changed} 个画布节点`,
    lost > 0 && `已删除 ${lost} 个画布节点`,
  ].filter(Boolean);
  return parts.join(" · ") || ANSWERED;
}

/** The line below the newest reply. */
export function resultLine(history: ChatEntry[], replyIndex: number): HTMLElement | null {
  const { meta = "", model = "", record = "", failed, canResume } = history[replyIndex] as AssistantEntry;
  let result = meta.replace(/\s*·\s*工具积分\s*[\d,.]+\s*$/, "");
  if (meta === CANVAS_META) result = chatReplyResultLabel(history, replyIndex);
  // A run that broke off has not answered.
  if (result === ANSWERED && (failed || canResume)) result = "";
  const text = [result, model, record].filter(Boolean).join(" · ");
  if (!text) return null;
  const line = document.createElement("p");
  line.className = "chat-result";
  line.textContent = text;
  return line;
}
