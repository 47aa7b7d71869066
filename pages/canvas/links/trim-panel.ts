import { html, type Markup } from "../../html";
import type { Canvas } from "../core/canvas";
import type { LinkNode } from "./link-node";

/** The least that can be cut out, in seconds. */
export const SHORTEST = 0.5;

/** The chosen part, within the film; both 0 when the film's length is not known. */
export function trimRange({ trim, durationSec }: LinkNode) {
  const length = Number(durationSec) || 0;
  const start = Math.max(0, Number(trim.start) || 0);
  const end = Math.min(length, Number(trim.end) || length);
  return { start, end, length: Math.max(0, end - start) };
}

const seconds = (value: number) => `${value.toFixed(1)}s`;
const note = (link: LinkNode) =>
  `将实时录制 ${trimRange(link).length.toFixed(1)} 秒画面，结果不含声音（声音可单独分离）`;

/** The ends stay in the film and apart from each other. */
export function moveTrimEnd(link: LinkNode, which: string, value: number) {
  const moved = Number.isFinite(value) ? value : 0;
  const length = Number(link.durationSec) || moved;
  const { trim } = link;
  if (which === "start") trim.start = Math.max(0, Math.min(moved, (trim.end || length) - SHORTEST));
  else trim.end = Math.min(length, Math.max(moved, trim.start + SHORTEST));
}

export function trimPanelMarkup(link: LinkNode, busy: boolean): Markup {
  const { start, end } = trimRange(link);
  const id = link.id;
  const slider = (which: string, label: string, value: number) =>
    html`<label class="link-slider"><span>${label}</span><input type="range" data-link-trim="${which}" min="0" max="${Math.max(0.1, Number(link.durationSec) || 0)}" step="0.1" value="${value}" /><output data-trim-value="${which}">${seconds(value)}</output></label>`;
  return html`<div class="link-trim">${slider("start", "开始", start)}${slider("end", "结束", end)}<div class="link-mends"><button type="button" class="button small primary" data-link-trim-apply="${id}"${busy ? " disabled" : ""}>裁剪并生成视频</button><button type="button" class="button small" data-link-trim-cancel="${id}">取消</button></div><small data-trim-note>${note(link)}</small></div>`;
}

/** Writes the panel's words while a slider moves; the sliders themselves follow when it is let go. */
export function paintTrimPanel(canvas: Canvas, link: LinkNode, released: boolean) {
  const card = canvas.nodeElement(link.id);
  const range = trimRange(link);
  for (const which of ["start", "end"] as const) {
    const value = card?.querySelector(`[data-trim-value="${which}"]`);
    if (value) value.textContent = seconds(range[which]);
    const slider = card?.querySelector<HTMLInputElement>(`[data-link-trim="${which}"]`);
    if (slider && released) slider.value = String(range[which]);
  }
  const words = card?.querySelector("[data-trim-note]");
  if (words) words.textContent = note(link);
}
