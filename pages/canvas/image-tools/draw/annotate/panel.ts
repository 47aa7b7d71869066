/*
 * Builds the markup of the annotation controls from a draft, and answers which mark those controls
 * stand for. selectedMark finds a mark by its id, chosenMark narrows that to the select tool, and
 * colour, width, size and words are read through these two. Nothing here changes the draft: the
 * markup carries data-annotate attributes by which handlers find their controls.
 */
import { html, icon, type Markup } from "../../../../html";
import type { IconName } from "../../../../markup";
import { options } from "../../../generation/card/sheet";
import {
  ANNOTATE_COLORS,
  ANNOTATE_TOOLS,
  FONT_SIZES,
  isStroke,
  isWords,
  type Mark,
  type MarkType,
  STROKE_WIDTHS,
} from "./marks";

export interface AnnotateDraft {
  /**
   * In painting order, the last on top. Replace the array instead of changing it, since undo steps
   * hold the earlier ones.
   */
  shapes: Mark[];
  /**
   * Empty when nothing is selected; an id whose mark is gone finds none either.
   */
  selectedId: string;
  tool: MarkType | "select";
  color: string;
  strokeWidth: number;
  fontSize: number;
  text: string;
  /** Where a press asked for words that were not written yet. */
  awaited?: { x: number; y: number };
}

/** A mark is selected when it is made, and stays so whatever tool is taken up next. */
export const selectedMark = ({ shapes, selectedId }: AnnotateDraft) =>
  shapes.find(({ id }) => id === selectedId);

/** The mark that has a frame, and that the controls describe: the selected one, while marks are being selected. */
export const chosenMark = (draft: AnnotateDraft) =>
  draft.tool === "select" ? selectedMark(draft) : undefined;

/** What the field for words holds: those of the selected mark, which change with it, else the next one's. */
export function wordsAtHand(draft: AnnotateDraft): string {
  const mark = selectedMark(draft);
  // A selected text whose words are empty falls through to the draft's, as does a mark that is not
  // words.
  return (mark && isWords(mark.type) && mark.text) || draft.text;
}

const pressed = (is: boolean) => html`aria-pressed="${is}"`;

export function toolsMarkup(draft: AnnotateDraft): Markup {
  // With a drawing tool in hand the swatches show the colour of the next mark, even if another
  // mark is selected.
  const color = chosenMark(draft)?.color ?? draft.color;
  const tools = ANNOTATE_TOOLS.map(
    ([id, label, name]) =>
      html`<button type="button" class="icon-button small" data-annotate-tool="${id}" aria-label="${label}" title="${label}" ${pressed(id === draft.tool)}>${icon(name)}</button>`,
  );
  const colors = ANNOTATE_COLORS.map(
    (one) =>
      html`<button type="button" class="annotate-color" data-annotate-color="${one}" aria-label="标注颜色 ${one}" title="${one}" style="--color:${one}" ${pressed(one === color)}></button>`,
  );
  return html`<div class="annotate-tools" role="toolbar" aria-label="标注工具"><div>${tools}</div><i class="toolbar-line"></i><div>${colors}</div></div>`;
}

/** Only what counts for the mark at hand. */
function settingsMarkup(draft: AnnotateDraft): Markup {
  const mark = chosenMark(draft);
  const type = mark?.type ?? draft.tool;
  // The mark's own values win over the draft's; where it has none, such as the font size of a
  // rectangle, the draft's stays.
  const { strokeWidth, fontSize } = { ...draft, ...mark };
  // Holds only with the select tool and no mark chosen, as a chosen mark brings its own type.
  if (type === "select") return html`<p>${draft.shapes.length > 0 ? HINTS.select : HINTS.start}</p>`;
  if (!isWords(type)) {
    const widths = STROKE_WIDTHS.map((width) => ({ value: String(width), label: `${width}px` }));
    return html`<p>线宽</p>${options("线宽", "data-annotate-stroke", String(strokeWidth), widths)}`;
  }
  // Sizes are compared as numbers: a fontSize of "36" as a string would leave no option selected.
  const sizes = FONT_SIZES.map(
    (size) => html`<option value="${size}" ${size === fontSize ? "selected" : ""}>${size}px</option>`,
  );
  const label = type === "tag" ? "标签文字" : "文字内容";
  return html`<input class="input" data-annotate-text data-key="${draft.selectedId || "new"}" value="${wordsAtHand(draft)}" maxlength="120" aria-label="${label}" placeholder="输入后，在图片上点击放置" /><select class="input" data-annotate-font aria-label="字号" title="字号">${sizes}</select>`;
}

/**
 * The undo steps live outside the draft, so the caller says whether there are any; clearing
 * depends on the marks alone.
 */
export function styleMarkup(draft: AnnotateDraft, can: { undo: boolean; redo: boolean }): Markup {
  const step = (id: string, label: string, name: IconName, isReady: boolean) =>
    html`<button type="button" class="icon-button small" data-annotate-step="${id}" aria-label="${label}" title="${label}" ${isReady ? "" : "disabled"}>${icon(name)}</button>`;
  const steps = [
    step("undo", "撤销 (Ctrl+Z)", "undo", can.undo),
    step("redo", "重做 (Ctrl+Y)", "redo", can.redo),
    step("clear", "清空标注", "trash", draft.shapes.length > 0),
  ];
  return html`<div class="annotate-style">${settingsMarkup(draft)}<div>${steps}</div></div>`;
}

const HINTS = {
  start: "选一个工具，再在图片上标注",
  select: "点击图形可选中，按住可拖动，Delete 键可删除",
  words: "在上方输入文字后，在图片上点击放置",
  strokes: "在图片上拖动涂抹",
  shapes: "在图片上拖动标注，按住 Shift 键可锁定正圆/正方形",
};

export function hintFor({ shapes, tool }: AnnotateDraft): string {
  // With the select tool settingsMarkup shows a hint itself, so there is nothing to add here.
  if (shapes.length > 0 || tool === "select") return "";
  return isWords(tool) ? HINTS.words : isStroke(tool) ? HINTS.strokes : HINTS.shapes;
}
