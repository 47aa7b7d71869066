/*
 * Turns one item that feeds a generation into the markup of its chip. The item's kind picks the
 * form: media with a thumbnail or glyph, a text, or a connection without effect that may offer
 * another use. Nothing is handled here; the buttons carry ids or an index in data attributes, and
 * whoever serves the click reads from them what to take away.
 */
import type { ReferenceChip } from "../../../../common/models/reference-row";
import { escapeHtml, icon } from "../../../markup";
import { inlineMediaThumbMarkup, mediaGlyph } from "./prompt-markup";

const attribute = (name: string, value: unknown) => ` ${name}="${escapeHtml(value)}"`;

const removeButton = (attributes: string) =>
  `<button type="button"${attributes} aria-label="移除引用" title="移除">${icon("x")}</button>`;

const chip = (className: string, title: string, content: string) =>
  `<span class="chip ${className}"${attribute("title", title)}>${content}</span>`;

function mediaChip({ reference, manualIndex, connected, title, badge }: MediaChip): string {
  const { id, subjectId, subjectName } = reference;
  // A picture of a subject needs both ids: subject "s1" with picture "p2" yields "s1" to find the
  // connection and "p2" to find the member. Any other media is found by its own id.
  const source = subjectId
    ? attribute("data-remove-connected", subjectId) + attribute("data-remove-connected-member", id)
    : attribute("data-remove-connected", id);
  const label = badge ?? (subjectName ? { label: "主体", tone: "subject" } : null);
  const wired = subjectId
    ? `由连线自动引用，删除会把这张图移出主体「${subjectName}」，用到它的卡片都不再有这张图`
    : "由连线自动引用，删除会断开画布连线";
  // Only a fallback for the tooltip; a title that comes with the item goes first.
  const usual = connected ? wired : "手动引用";
  return chip(
    connected ? "is-connected" : "",
    title || usual,
    [
      inlineMediaThumbMarkup(reference) || mediaGlyph(reference.kind),
      `<span>${escapeHtml(reference.name || reference.title || "素材")}</span>`,
      label ? `<b class="badge is-${label.tone}">${escapeHtml(label.label)}</b>` : "",
      removeButton(connected ? source : attribute("data-remove-reference", manualIndex)),
    ].join(""),
  );
}
type MediaChip = Extract<ReferenceChip, { chip: "media" }>;

/** What feeds the generation: texts, media by their slots, and what is connected in vain. */
export function referenceChipMarkup(item: ReferenceChip): string {
  if (item.chip === "media") return mediaChip(item);
  const remove = removeButton(attribute("data-remove-connected", item.id));
  if (item.chip === "text") {
    const content = `${icon(item.type)}<span>${escapeHtml(item.text)}</span>${remove}`;
    return chip("is-connected", item.title, content);
  }
  const name = escapeHtml(item.title || "素材");
  // Here the whole chip is the button, so it gets no remove button: HTML does not allow one button
  // inside another.
  if (item.action === "emotion") {
    return `<button type="button" class="chip is-idle"${attribute("data-emotion-reference", item.id)}${attribute("title", item.reason)}>${icon("heart")}<span>${name} · 设为情感参考</span></button>`;
  }
  return chip("is-idle", item.reason, `${icon("help")}<span>${name} · 未生效</span>${remove}`);
}
