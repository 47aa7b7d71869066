import { videoCapsOf } from "../../../../common/models/catalogue-rules";
import type { PromptSlot } from "../../../../common/models/prompt-text";
import { videoAudioLimit } from "../../../../common/models/references";
import { escapeHtml, icon } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode, MediaKind, Reference } from "../../core/types";
import { inlineMediaThumbMarkup, mediaGlyph } from "../card/prompt-markup";

/** What a node of this type and model may be told to look at or listen to. */
function usableTypes(node: CanvasNode): string[] {
  if (node.type === "audio") return ["audio"];
  if (node.type !== "video") return ["image"];
  if (videoAudioLimit(node) > 0) return ["image", "audio"];
  return videoCapsOf(node.modelId) ? ["image", "video"] : ["image"];
}

/** The media of the canvas that could join the node's references. */
function mentionCandidates(canvas: Canvas, node: CanvasNode): CanvasNode[] {
  const types = usableTypes(node);
  return canvas.state.nodes.filter(
    (one) => one !== node && !one.hidden && one.src && one.status === "ready" && types.includes(one.type),
  );
}

export const referenceTo = (source: CanvasNode): Reference => ({
  id: source.id,
  name: source.title,
  src: source.src ?? "",
  kind: source.type === "audio" || source.type === "video" ? source.type : "image",
  viaPrompt: true,
});

/**
 * The slot through which a prompt can name a medium. One that the node does not have yet comes back as `added`;
 * without a slot, the model has no room or no use for it.
 */
export function slotFor(canvas: Canvas, node: CanvasNode, reference: Reference) {
  const find = (record: CanvasNode): PromptSlot | undefined =>
    canvas
      .promptRefSlots(record)
      .find((slot) => slot.kind === reference.kind && slot.src !== "" && slot.src === reference.src);
  const held = find(node);
  if (held) return { slot: held, added: [] };
  // Tried on a copy, so that no reference stays which the card could neither show nor remove.
  const slot = find({ ...node, references: [...node.references, reference] });
  return slot && { slot, added: [reference] };
}

interface Option {
  id: string;
  name: string;
  src?: string;
  poster?: string;
  kind: MediaKind;
}

const optionMarkup = ({ id, name, kind, src, poster }: Option, isHeld: boolean) =>
  `<button type="button" role="option" tabindex="-1" class="menu-item" data-mention-id="${escapeHtml(id)}" title="${escapeHtml(name)}">${inlineMediaThumbMarkup({ kind, src, poster }) || mediaGlyph(kind)}<span>${escapeHtml(name)}</span>${isHeld ? icon("check") : ""}</button>`;

/** The references that the node has, then what the canvas offers; only names that contain the query. */
export function mentionPickerMarkup(canvas: Canvas, node: CanvasNode, query: string): string {
  const keyword = query.trim().toLowerCase();
  const matches = (name: string) => name.toLowerCase().includes(keyword);
  const slots = canvas.promptRefSlots(node);
  const held = slots
    .filter((slot) => matches(slot.name))
    .map((slot) => optionMarkup({ ...slot, id: slot.refId }, true));
  const offered = mentionCandidates(canvas, node)
    .filter((one) => matches(one.title) && !slots.some((slot) => slot.src === one.src))
    .map((one) => optionMarkup({ ...referenceTo(one), poster: one.poster }, false));

  if (held.length + offered.length === 0) {
    const why = keyword ? `没有匹配「${escapeHtml(query)}」的素材` : "当前项目还没有可引用的素材";
    return `<p class="mention-none">${why}</p>`;
  }
  return [
    held.length > 0 ? `<div class="menu-title">当前参考素材</div>${held.join("")}` : "",
    held.length > 0 && offered.length > 0 ? '<div class="menu-separator"></div>' : "",
    offered.length > 0 ? `<div class="menu-title">从画布添加</div>${offered.join("")}` : "",
  ].join("");
}
