/*
 * Draws the optimise button and shows a running rewrite on the card. A timer moves the bars of the
 * runs and repaints the button in view, while the text is painted at most once per animation
 * frame. Both read the run records in `optimizeRuns`, which are looked up by node id. Drawing a
 * busy button is what starts the timer, and the timer stops itself once no run is left.
 */
import { brandMark } from "../../../../common/brand-marks";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../../common/models/catalogue";
import { escapeHtml, icon } from "../../../markup";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "../card/inner";
import { optimizerOf } from "./models";
import { advance, type OptimizeLive, progressLabel } from "./progress";

const TICK_MS = 200;

/** The optimiser on the card: its button with the progress, and the prompt that writes itself. */
export function installOptimizeButton(canvas: Canvas) {
  const card = canvas.element("generationOverlay");
  let frame = 0;
  let ticker: ReturnType<typeof setInterval> | undefined;

  // The run of the node that the card shows now; `live` is undefined when that node is not being
  // rewritten.
  function shown() {
    const node = canvas.nodeById(canvas.overlayNodeId);
    return { node, live: cardOf(canvas).optimizeRuns.get(node?.id ?? "") };
  }

  function titleOf(live: OptimizeLive) {
    const seconds = Math.round((Date.now() - live.startedAt) / 1000);
    const route = live.notice ? ` · ${live.notice}` : "";
    return `${progressLabel(live)} · 已用 ${seconds}s${live.model ? ` · ${live.model}` : ""}${route}`;
  }

  function paintProgress() {
    // Runs whose card is not open move on too. One call adds at most 9 points however long the
    // pause was, so a bar left alone would lag behind when its card came back.
    for (const live of cardOf(canvas).optimizeRuns.values()) advance(live);
    const { live } = shown();
    const button = card.querySelector<HTMLElement>('[data-generation-action="optimize"]');
    const label = button?.querySelector("span");
    if (live && button && label) {
      const text = progressLabel(live);
      if (label.textContent !== text) label.textContent = text;
      button.title = titleOf(live);
      button.style.setProperty("--done", `${live.percent}%`);
    }
    if (cardOf(canvas).optimizeRuns.size > 0) return;
    clearInterval(ticker);
    // Cleared as well as stopped, since the next busy button starts a timer only where `ticker` is
    // undefined.
    ticker = undefined;
  }

  function paintText() {
    // Released before the early returns below; otherwise one paint without an editor would block
    // every later one.
    frame = 0;
    const { node, live } = shown();
    const editor = cardOf(canvas).promptEditor();
    const counter = card.querySelector("#generationLength");
    if (!node || !editor || !counter) return;
    const { label, max } = canvas.promptCounter(node);
    // Until the first word the user's own text stays to be read.
    const isWritten = live && (live.text !== "" || editor.dataset.live !== undefined);
    counter.textContent = isWritten ? `${live.text.length}/${max}` : label;
    if (!isWritten) {
      // Only the fixed height and the mark are taken back here; the prompt itself comes back with
      // the redraw of the card.
      editor.style.height = "";
      delete editor.dataset.live;
      return;
    }
    if (editor.dataset.live === undefined) {
      // The card would leap about its node while it grew.
      editor.style.height = `${editor.offsetHeight}px`;
      editor.dataset.live = "";
    }
    editor.textContent = live.text;
    // Keeps the newest words in view, as the fixed height lets longer text run out below.
    editor.scrollTop = editor.scrollHeight;
  }

  function paintOptimizeLive() {
    // Several pieces of text that arrive within one frame share a single paint.
    if (frame === 0) frame = requestAnimationFrame(paintText);
  }

  function optimizeButton(node: CanvasNode): string {
    const isVideo = node.type === "video";
    if ((!isVideo && node.type !== "image") || node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) return "";
    const live = cardOf(canvas).optimizeRuns.get(node.id);
    if (live) {
      // The card may have come back to a node that is being written.
      ticker ??= setInterval(paintProgress, TICK_MS);
      // Left to the next frame, because the markup returned here is not in the card yet.
      paintOptimizeLive();
    }
    const { name, mark } = optimizerOf(node);
    const what = isVideo
      ? "按视频模型规范重写提示词，使用文本额度"
      : "用 AI 补全细节、光线与构图，使用文本额度";
    const title = live ? `${progressLabel(live)}，请稍候` : `${what} · 由 ${name} 改写`;
    // The bar starts at the percentage already reached, so a redraw in the middle of a run does
    // not throw it back to 0.
    const look = `class="button quiet small optimize-button${live ? " is-busy" : ""}" style="--done: ${live?.percent ?? 0}%"`;
    const content = `${icon(live ? "clock" : "sparkles")}<span>${live ? progressLabel(live) : "优化"}</span>`;
    const badge = `优化模型：${escapeHtml(name)}`;
    return `<button type="button" ${look} data-generation-action="optimize" aria-label="优化提示词" title="${escapeHtml(title)}" ${live || !node.prompt?.trim() ? "disabled" : ""}>${content}</button><button type="button" class="icon-button small" data-generation-action="optimize-model" aria-label="${badge}" title="${badge}" aria-haspopup="menu" aria-expanded="false" ${live ? "disabled" : ""}>${brandMark(mark)}</button>`;
  }

  extend(cardOf(canvas), { optimizeButton, paintOptimizeLive });
}
