import { servedPreview, thumbMarkup, thumbWidth } from "../../previews";
import { escapeHtml, icon } from "../../shell/markup";
import type { ComposerScope } from "../../shell/state";
import type { ChatAttachment } from "../records";
import { mentionGlyph } from "./kinds";

const PICTURE_WIDTH = 200;

/** An attachment as it is seen small: its media, else the icon of its kind. */
export function attachmentPicture({ kind = "", src, poster }: Partial<ChatAttachment>): string {
  if (kind === "image" && src) return thumbMarkup(src, PICTURE_WIDTH);
  if (kind === "video" && src) return thumbMarkup(poster || src, PICTURE_WIDTH, { isFilm: !poster });
  return icon(mentionGlyph(kind));
}

/** Fails for a picture that cannot be opened. To open a large photo itself would take seconds. */
export const openSmall = (src: string) =>
  Object.assign(new Image(), { src: servedPreview(src, thumbWidth(PICTURE_WIDTH)) }).decode();

const sizeText = (size: number) =>
  size > 0 ? `<small>${Math.max(1, Math.round(size / 1024))} KB</small>` : "";

export function attachmentChipMarkup(attachment: ChatAttachment, scope: ComposerScope): string {
  const [id, title] = [attachment.id, attachment.title].map(escapeHtml);
  return (
    `<div class="mention-chip is-${escapeHtml(attachment.kind)}">` +
    `<button type="button" class="mention-thumb" data-preview-mention="${id}" data-preview-scope="${scope}" aria-label="预览 ${title}" title="预览">${attachmentPicture(attachment)}${attachment.kind === "video" && attachment.src ? icon("play") : ""}</button>` +
    `<span class="mention-text"><strong title="${title}">${title}</strong>${sizeText(attachment.size)}</span>` +
    `<button type="button" data-replace-mention="${id}" data-mention-scope="${scope}" aria-label="替换 ${title}" title="替换附件">${icon("upload")}</button>` +
    `<button type="button" data-remove-mention="${id}" data-mention-scope="${scope}" aria-label="移除 ${title}" title="移除附件">${icon("x")}</button>` +
    `</div>`
  );
}

/** Stands in for a file that is still being read. */
export const readingChipMarkup = (name: string) =>
  `<div class="mention-chip is-reading" role="status"><span class="mention-thumb">${icon("loader", "spinner")}</span>` +
  `<span class="mention-text"><strong>${escapeHtml(name)}</strong><small>正在读取…</small></span></div>`;

/** Draws the chips; those that stay as they are keep their elements, so that no picture flickers. */
export function paintChips(row: HTMLElement, chips: string[]): void {
  const drawn = new Map([...row.children].map((chip) => [(chip as Drawn).markup, chip]));
  const wanted = chips.map((markup) => {
    const known = drawn.get(markup);
    drawn.delete(markup);
    return known ?? chipOf(markup);
  });
  for (const chip of drawn.values()) chip.remove();
  for (const [at, chip] of wanted.entries()) {
    if (row.children[at] !== chip) row.insertBefore(chip, row.children[at] ?? null);
  }
}

type Drawn = Element & { markup?: string };
function chipOf(markup: string): Element {
  const holder = document.createElement("div");
  holder.innerHTML = markup;
  return Object.assign(holder.firstElementChild!, { markup });
}
