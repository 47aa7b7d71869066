import type { ReasoningEntry } from "../records";

const LIVE_LENGTH = 1800;

/** Reasoning is read as plain text. */
const stripMdMarkers = (text: string): string =>
  text
    .replace(/^[ \t]{0,3}(?:#{1,6}|>)[ \t]+/gm, "")
    .replace(/\*\*|__|`+/g, "")
    .trim();

/** The end of what the model has thought so far. */
function formatLiveReasoningPreview(rawText: string, limit = LIVE_LENGTH): string {
  const text = rawText ?? "";
  return stripMdMarkers(text.length > limit ? `…\n${text.slice(-limit)}` : text);
}

/** Writes what the entry holds now; while it streams, a short box that shows its end. */
export function paintRailReasoning(element: HTMLElement, { text, streaming }: ReasoningEntry): void {
  element.classList.toggle("is-clamped", streaming);
  element.firstElementChild!.textContent = streaming
    ? formatLiveReasoningPreview(text) || "思考中…"
    : stripMdMarkers(text ?? "") || "无推理内容";
}

function railReasoningElement(item: ReasoningEntry): HTMLElement {
  const element = document.createElement("div");
  element.className = "chat-rail-reasoning";
  element.dataset.reasoningId = item.id;
  element.append(document.createElement("p"));
  paintRailReasoning(element, item);
  return element;
}

/** Stands for a finished reasoning until the user wants to read it; from then on it stays open. */
function makeRailReasoningSubtoggle(item: ReasoningEntry): HTMLButtonElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "chat-rail-subtoggle";
  button.dataset.reasoningId = item.id;
  button.textContent = "查看思考内容 ›";
  button.addEventListener("click", () => {
    item.userExpanded = true;
    const full = railReasoningElement(item);
    full.tabIndex = -1;
    button.replaceWith(full);
    full.focus({ preventScroll: true });
  });
  return button;
}

/** As it stands in a rail: at most one element, none for a reasoning that came to nothing. */
export function railReasoningPart(item: ReasoningEntry): HTMLElement[] {
  if (!item.streaming && !item.text?.trim()) return [];
  return [
    item.streaming || item.userExpanded ? railReasoningElement(item) : makeRailReasoningSubtoggle(item),
  ];
}
