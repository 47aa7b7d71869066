/*
 * Shows the media that fit what is typed behind an "@", and writes the picked one into the prompt
 * as a token. Each sync reads the text before the caret, rebuilds the list when the query has
 * changed and places it when it opens. Arrow keys move the highlight, and Enter or a click ends in
 * the same insertion. Three variables carry the state between these calls: the query the list was
 * built for, the query at which it was dismissed, and whether the button opened it.
 */
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "../card/inner";
import { TYPED_MENTION } from "../card/prompt";
import { promptBeforeCaret } from "../card/prompt-dom";
import { mentionPickerMarkup, referenceTo, slotFor } from "./options";
import { placePicker } from "./placement";

/** The list that opens at an "@" in the prompt. The keyboard stays in the prompt all the while. */
export function installMentions(canvas: Canvas) {
  const card = canvas.element("generationOverlay");
  const picker = canvas.element("mentionPicker");
  /** What the list was built for; null while it is closed. */
  let query: string | null = null;
  /** The query at which the user closed it. */
  let dismissed: string | null = null;
  /** Opened by its button: it stays without an "@". */
  let isPinned = false;

  const options = () => [...picker.querySelectorAll<HTMLElement>("[data-mention-id]")];
  const highlighted = () => options().findIndex((option) => option.classList.contains("active"));

  function highlight(index: number) {
    const all = options();
    // Both ends wrap: stepping up from the first gives -1, which `at` reads as the last, and with
    // 5 options 5 % 5 is 0. The `|| 1` keeps an empty list from dividing by zero.
    const chosen = all.at(index % (all.length || 1));
    for (const option of all) {
      option.classList.toggle("active", option === chosen);
      option.setAttribute("aria-selected", String(option === chosen));
    }
    chosen?.scrollIntoView({ block: "nearest" });
  }

  function close() {
    isPinned = false;
    query = null;
    picker.hidden = true;
  }

  /** What was typed behind an "@" up to the caret; null without one. */
  function typedQuery(): string | null {
    const editor = cardOf(canvas).promptEditor();
    if (!editor || document.activeElement !== editor) return null;
    // An "@" with nothing after it gives an empty string, which lists everything; null means that
    // no mention is being typed.
    return TYPED_MENTION.exec(promptBeforeCaret(editor) ?? "")?.[0].slice(1) ?? null;
  }

  function syncMentionPicker(node: CanvasNode) {
    const editor = cardOf(canvas).promptEditor();
    const wanted = typedQuery() ?? (isPinned ? "" : null);
    if (wanted === null || !editor || cardOf(canvas).isOptimizing(node)) {
      close();
      return;
    }
    if (wanted !== query) dismissed = null;
    // An open list with an unchanged query keeps its highlight. Built markup has at least one
    // child, even without a match, so a count of 0 means that it has to be built.
    if (wanted !== query || picker.childElementCount === 0) {
      query = wanted;
      picker.innerHTML = mentionPickerMarkup(canvas, node, wanted);
      const isCalled = ({ title }: HTMLElement) => title.trim().toLowerCase() === wanted.toLowerCase();
      // A title equal to the query wins over the first row: for "cat", "Cat" is chosen though
      // "Black cat" stands above it. Without such a title, -1 becomes 0.
      highlight(Math.max(0, options().findIndex(isCalled)));
    }
    if (dismissed === wanted || !picker.hidden) return;
    // Shown before it is placed, because a hidden list has no height to measure.
    picker.hidden = false;
    placePicker(picker, editor, card, canvas.element("canvasArea"));
    picker.scrollTop = 0;
  }

  function insertMention(node: CanvasNode, sourceId: string) {
    // A medium that the node already refers to is named through its slot, so no second reference
    // is added.
    let slot = canvas.promptRefSlots(node).find((one) => one.refId === sourceId);
    let references: ReturnType<typeof referenceTo>[] = [];
    if (!slot) {
      const source = canvas.nodeById(sourceId);
      if (!source) {
        canvas.toast("这个素材已经不在当前项目里了", "alert");
        return;
      }
      const found = slotFor(canvas, node, referenceTo(source));
      if (!found) {
        canvas.toast("这个素材还没有可引用的内容：生成完成后再 @ 它", "alert");
        return;
      }
      slot = found.slot;
      references = found.added;
    }
    isPinned = false;
    cardOf(canvas).insertIntoPrompt(node, `${slot.token} `, { references });
  }

  // True means that the key was used up here; on false the caller may treat it as ordinary input.
  function mentionPickerKey(event: KeyboardEvent): boolean {
    const node = canvas.nodeById(canvas.overlayNodeId);
    if (picker.hidden || !node) return false;
    if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      highlight(highlighted() + (event.key === "ArrowDown" ? 1 : -1));
    } else if (event.key === "Enter" && !event.shiftKey) {
      // Without an option the key is taken too: half a mention is never sent.
      const chosen = options()[Math.max(0, highlighted())];
      if (chosen && !event.repeat) insertMention(node, chosen.dataset.mentionId ?? "");
    } else if (event.key === "Escape") {
      // Not `close()`: that would clear `query`, and the next sync would take the same text for a
      // new query and open the list again.
      isPinned = false;
      dismissed = query;
      picker.hidden = true;
    } else return false;
    event.preventDefault();
    return true;
  }

  // Pressing on the list must not take the caret out of the prompt.
  picker.addEventListener("mousedown", (event) => event.preventDefault());
  // In the capture phase this runs before the listeners inside the card, so typing after Escape
  // can open the list again even at the same query.
  card.addEventListener("input", () => void (dismissed = null), { capture: true });
  document.addEventListener("pointerdown", (event) => {
    const path = event.composedPath();
    const editor = cardOf(canvas).promptEditor();
    if (!picker.hidden && !path.includes(picker) && !(editor && path.includes(editor))) close();
  });
  canvas.cardControls.push({
    on: "click",
    control: "[data-mention-id]",
    run: (node, { dataset }) => insertMention(node, dataset.mentionId ?? ""),
  });

  extend(cardOf(canvas), {
    syncMentionPicker,
    mentionPickerKey,
    openPromptPicker(node) {
      dismissed = null;
      // The caret is read only while the editor has the focus, so focusing first lets an "@" that
      // is already there set the query. Otherwise the pinned list opens unfiltered.
      canvas.focusPromptEditor();
      isPinned = true;
      syncMentionPicker(node);
    },
  });
}
