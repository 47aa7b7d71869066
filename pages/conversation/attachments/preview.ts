/*
 * Builds the preview of an attachment according to its kind and opens it in a wide modal.
 */
import { escapeHtml, modalTitle, sourceOf } from "../../shell/markup";
import type { Shell } from "../../shell/shell";
import type { ChatAttachment } from "../records";
import { mentionGlyph } from "./kinds";

const TEXT_MAX = 120_000;

function contentOf({ kind, src, url, text, poster, title }: ChatAttachment): string {
  const address = sourceOf(src || "");
  if (kind === "image" || kind === "panorama") return `<img src="${address}" alt="${escapeHtml(title)}" />`;
  if (kind === "video") {
    const still = poster ? ` poster="${sourceOf(poster)}"` : "";
    return `<video src="${address}"${still} controls autoplay playsinline></video>`;
  }
  if (kind === "audio") return `<audio src="${address}" controls autoplay></audio>`;
  // A link shows its address; a text shows its content if it has neither url nor src. The cut
  // comes before escaping, so that it cannot split an entity such as "&amp;" in the middle.
  return `<pre tabindex="0">${escapeHtml((url || src || text || "").slice(0, TEXT_MAX))}</pre>`;
}

export function openAttachmentPreview(shell: Shell, attachment: ChatAttachment | undefined): void {
  // Lets a caller pass on the result of a search that found nothing.
  if (!attachment) return;
  const title = attachment.title || attachment.name || "附件预览";
  shell.openModal(
    `${modalTitle(title, mentionGlyph(attachment.kind))}` +
      `<div class="attachment-preview">${contentOf(attachment)}</div>` +
      `<div class="modal-actions"><button class="button" type="button" data-close-modal data-autofocus>关闭</button></div>`,
    { wide: true },
  );
}
