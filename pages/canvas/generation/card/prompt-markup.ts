/*
 * Turns a stored prompt into the rich text of the editor, with a chip in place of each reference
 * marker. `promptEditorMarkup` goes through the markers in order, escapes the text between them
 * and looks each one up among the node's chips; one that is not found becomes a chip marked as
 * missing. A chip carries its token in an attribute, from which `readPromptContent` gets the
 * stored text back.
 */
import { normalizeKelvoMediaUrl } from "../../../../common/addresses";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../../common/models/catalogue";
import type { TokenChip } from "../../../../common/models/reference-row";
import type { MediaKind } from "../../../../common/models/types";
import {
  mediaSrcLooksVideo,
  promptMarker,
  promptMarkers,
  splitAssetName,
} from "../../../../common/prompts/prompt-tokens";
import { escapeHtml, type IconName, icon } from "../../../markup";
import { thumbMarkup } from "../../../previews";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { TOKEN } from "./prompt-dom";

/** A small picture of a medium; empty for sound and for what has no address. A clip loads its first frame only. */
export function inlineMediaThumbMarkup({
  kind,
  src,
  poster,
}: {
  kind?: MediaKind;
  src?: string;
  poster?: string;
}): string {
  if (kind === "audio") return "";
  const isFilm = kind === "video" || mediaSrcLooksVideo(src ?? "");
  // A film with a poster is shown by the poster, as a still picture; without one the clip itself
  // is the address and `isFilm` stays true.
  const address = (isFilm && poster) || src;
  return address ? thumbMarkup(normalizeKelvoMediaUrl(address), 128, { isFilm: isFilm && !poster }) : "";
}

const GLYPHS: Record<MediaKind, IconName> = { image: "image", audio: "audio", video: "video" };
export const mediaGlyph = (kind: MediaKind | undefined) => icon(GLYPHS[kind ?? "image"]);

/**
 * `contenteditable="false"` keeps the caret out, so the chip behaves as one piece. Token and title
 * are escaped here, `content` is not: callers must pass finished markup.
 */
const chip = (token: string, className: string, title: string, content: string) =>
  `<span class="prompt-token ${className}" contenteditable="false" draggable="false" ${TOKEN}="${escapeHtml(token)}" title="${escapeHtml(title)}">${content}</span>`;

/** A reference inside the text. */
function promptTokenMarkup(slot: TokenChip, readOnly = false): string {
  const { stem, extension } = splitAssetName(slot.name);
  const name = escapeHtml(slot.name);
  const remove =
    readOnly || !slot.removable
      ? ""
      : `<button type="button" tabindex="-1" data-remove-prompt-token="${escapeHtml(slot.refId)}" aria-label="移除 ${name}" title="移除">${icon("x")}</button>`;
  const thumb = inlineMediaThumbMarkup(slot) || mediaGlyph(slot.kind);
  const label = `<span>@${escapeHtml(stem)}</span>${extension ? `<i>${escapeHtml(extension)}</i>` : ""}`;
  // `idle` is a text: when it is set, it marks the chip as missing and also becomes its tooltip.
  const look = slot.idle ? "is-missing" : `is-${slot.kind}`;
  return chip(slot.token, look, slot.idle || `@${slot.name}`, thumb + label + remove);
}

/** It can still be deleted like a letter. */
const promptTokenMissingMarkup = (refId: string): string =>
  chip(
    promptMarker(refId),
    "is-missing",
    "引用已不可用，请移除或重新选择",
    `${icon("image")}<span>@失效引用</span>`,
  );

/** The prompt as rich text; read-only it also shows what a finished picture was made from. */
export function promptEditorMarkup(canvas: Canvas, node: CanvasNode, readOnly = false): string {
  const prompt = node.prompt ?? "";
  const slots = canvas.tokenChips(node);
  let markup = "";
  // Where the text not yet copied begins. For `看@<ref:a>灯` the loop copies 0 to 1, puts a chip for
  // 1 to 9 and sets this to 9; the rest, `灯`, is added after the loop.
  let read = 0;
  for (const { from, to, refId } of promptMarkers(prompt)) {
    const slot = slots.get(prompt.slice(from, to));
    markup += escapeHtml(prompt.slice(read, from));
    markup += slot ? promptTokenMarkup(slot, readOnly) : promptTokenMissingMarkup(refId);
    read = to;
  }
  return markup + escapeHtml(prompt.slice(read));
}

/** Shown while nothing is written. */
export function promptEmptyMarkup(node: CanvasNode, placeholder: string): string {
  // These get the plain placeholder, without the "@" button that offers to add a reference.
  if (node.type === "audio" || node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) {
    return escapeHtml(placeholder);
  }
  const at = `<button type="button" data-generation-action="at" aria-label="添加参考内容" title="添加参考内容">@</button>`;
  return `描述你想要生成的内容，点击 ${at} 添加参考内容。`;
}
