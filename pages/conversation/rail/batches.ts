import { toolCardElement } from "../cards/tool-card";
import type { ToolEntry } from "../records";

/** So many calls of one tool, side by side, are folded into one line. */
const BATCH_FROM = 3;
const LABEL_LENGTH = 32;

const batchKey = ({ step, tool }: ToolEntry): string =>
  step === undefined || step === null || !tool ? "" : `${step}:${tool}`;

function railToolCard(item: ToolEntry): HTMLElement {
  const card = toolCardElement(item, { borderless: true });
  const key = batchKey(item);
  if (key) card.dataset.railBatch = key;
  return card;
}

/** Says how the batch stands. It opens when there is something to watch and closes once when all went well. */
function refreshRailBatchSummary(batch: HTMLDetailsElement): void {
  const cards = [...batch.querySelectorAll(":scope > .chat-rail-batch-list > .chat-tool")];
  const count = (...names: string[]) =>
    cards.filter((card) => names.some((name) => card.classList.contains(name))).length;
  const total = cards.length;
  const done = count("is-done");
  const failed = count("is-failed");
  const active = count("is-running", "is-waiting") > 0;

  let state = `已完成 ${done}/${total}`;
  if (active) state = `进行中（${done}/${total}）`;
  else if (failed > 0) state = `完成 ${done}/${total}，异常 ${failed}`;
  batch.querySelector("summary")!.textContent =
    `并行「${batch.dataset.railLabel || "并行工具调用"}」× ${total} · ${state}`;
  batch.classList.toggle("is-running", active);
  batch.classList.toggle("is-failed", !active && failed > 0);

  const before = batch.dataset.railActive;
  const now = active ? "1" : failed > 0 ? "failed" : "";
  batch.dataset.railActive = now;
  // Only a change moves it: whoever closed it is not contradicted by every further result.
  if (now !== before) batch.open = now !== "";
}

function newBatch(key: string, label: string): HTMLDetailsElement {
  const batch = document.createElement("details");
  batch.className = "chat-rail-batch";
  batch.dataset.railBatch = key;
  batch.dataset.railLabel = label.slice(0, LABEL_LENGTH);
  batch.innerHTML = `<summary></summary><div class="chat-rail-batch-list"></div>`;
  return batch;
}

/** Adds a call's card; parallel calls of one tool gather in a batch. */
export function appendRailToolCard(content: Element, item: ToolEntry): void {
  const card = railToolCard(item);
  const key = batchKey(item);
  const children = [...content.children] as HTMLElement[];
  const inBatch = (element: HTMLElement) => !!key && element.dataset.railBatch === key;

  let batch = children.find((child) => child.matches(".chat-rail-batch") && inBatch(child));
  if (!batch) {
    const broken = children.findLastIndex((child) => !inBatch(child));
    const alike = children.slice(broken + 1);
    if (alike.length < BATCH_FROM - 1) {
      content.append(card);
      return;
    }
    batch = newBatch(key, item.title || item.tool);
    alike[0].before(batch);
    batch.lastElementChild!.append(...alike);
  }
  batch.lastElementChild!.append(card);
  refreshRailBatchSummary(batch as HTMLDetailsElement);
}

/** Draws a call anew where it stands; the keyboard stays on it. */
export function replaceRailToolCard(existing: HTMLElement, item: ToolEntry): void {
  const card = railToolCard(item);
  const focused = existing.contains(document.activeElement);
  existing.replaceWith(card);
  if (focused) card.querySelector("summary")!.focus({ preventScroll: true });
  const batch = card.closest<HTMLDetailsElement>(".chat-rail-batch");
  if (batch) refreshRailBatchSummary(batch);
}
