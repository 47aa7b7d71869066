import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../../common/models/catalogue";
import { prunePromptReferences } from "../../../../common/models/prompt-text";
import type { TokenChip } from "../../../../common/models/reference-row";
import { cutPrompt, promptMarkers } from "../../../../common/prompts/prompt-tokens";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode, Reference } from "../../core/types";
import { type Card, cardOf } from "./inner";
import { PROMPT_OF, promptCaretOffset, readPromptContent, setPromptCaret } from "./prompt-dom";
import { promptEditorMarkup } from "./prompt-markup";

declare module "../../core/canvas" {
  interface Canvas {
    focusPromptEditor(): void;
  }
}

/** A mention that is being typed: an "@" and what follows it up to the caret. */
export const TYPED_MENTION = /@[^\s@<>]*$/;

/** What goes with the words. */
const TYPED = [
  "prompt",
  "previousPrompt",
  "references",
  "plevikShot",
  "videoRatio",
  "videoOrientation",
  "videoShapeChosen",
] as const;

export function installPrompt(canvas: Canvas) {
  const { state, hooks } = canvas;
  const place = canvas.element("generationOverlay").querySelector<HTMLElement>("[data-part='editor']")!;
  let editor: HTMLElement | null = null;
  let shownFor = "";
  let shownSlots = new Map<string, TokenChip>();
  /** The references that the text named when they were last looked at. */
  let shownNames = "";
  const pruned = new Map<string, Reference>();
  /** An input method is at work; touching the text now would tear its word apart. */
  let composing = false;
  /** The node whose text was written in since the keyboard came here. */
  let typedFor = "";

  const hasKeyboard = () => !!editor && editor === document.activeElement;

  function isShown(node: CanvasNode, slots: Map<string, TokenChip>): boolean {
    if (!editor || shownFor !== node.id) return false;
    // The optimiser writes into the editor itself.
    if (composing || cardOf(canvas).isOptimizing(node)) return true;
    const prompt = node.prompt ?? "";
    if (readPromptContent(editor) !== prompt) return false;
    return promptMarkers(prompt).every(({ from, to }) => {
      const token = prompt.slice(from, to);
      const [before, now] = [shownSlots.get(token), slots.get(token)];
      return (["name", "src", "poster", "idle"] as const).every((field) => before?.[field] === now?.[field]);
    });
  }

  /** A new element each time: the browser's own undo must not bring back what belonged to another text. */
  function newEditor(node: CanvasNode) {
    const element = document.createElement("div");
    element.id = "generationPrompt";
    element.setAttribute(PROMPT_OF, node.id);
    element.spellcheck = false;
    element.setAttribute("role", "textbox");
    element.setAttribute("aria-multiline", "true");
    element.setAttribute("aria-label", "生成提示词");
    element.innerHTML = promptEditorMarkup(canvas, node);
    return element;
  }

  function drawPrompt(node: CanvasNode) {
    const slots = canvas.tokenChips(node);
    const isStale = !isShown(node, slots);
    const caret = isStale && hasKeyboard() && shownFor === node.id ? promptCaretOffset(editor) : null;
    if (isStale) {
      editor = newEditor(node);
      place.replaceChildren(editor);
      shownFor = node.id;
      shownSlots = slots;
      shownNames = namesIn(node).join();
    }
    const isLocked = cardOf(canvas).isOptimizing(node);
    editor?.setAttribute("contenteditable", isLocked ? "false" : "plaintext-only");
    editor?.setAttribute("aria-placeholder", canvas.promptPlaceholder(node));
    if (caret !== null) setPromptCaret(editor, caret);
  }

  function beginStep(node: CanvasNode) {
    canvas.beginTyping(node, TYPED);
    typedFor = node.id;
  }

  function writePrompt(node: CanvasNode, prompt: string, caret = prompt.length) {
    beginStep(node);
    node.prompt = prompt;
    canvas.redrawCard(node);
    if (canvas.overlayNodeId === node.id) setPromptCaret(editor, caret);
    hooks.changed.run(state);
  }

  /** Puts stored text into the editor as typing does, so that the editor's own undo takes it back. */
  function typeInto(node: CanvasNode, text: string, from: number, to: number) {
    if (!editor?.isContentEditable || canvas.overlayNodeId !== node.id || !isShown(node, shownSlots)) return;
    shownSlots = canvas.tokenChips(node);
    setPromptCaret(editor, to, from);
    // As plain text the chips would be their words.
    editor.setAttribute("contenteditable", "true");
    document.execCommand?.("insertHTML", false, promptEditorMarkup(canvas, { ...node, prompt: text }));
    editor.setAttribute("contenteditable", "plaintext-only");
    // In an empty one the browser leaves the caret before what it has inserted.
    setPromptCaret(editor, from + text.length);
  }

  const insertIntoPrompt: Card["insertIntoPrompt"] = (
    node,
    text,
    { replacesMention = true, references = [] } = {},
  ) => {
    const prompt = node.prompt ?? "";
    const caret = canvas.overlayNodeId === node.id ? promptCaretOffset(editor) : prompt.length;
    const before = prompt.slice(0, caret);
    const head = replacesMention ? before.replace(TYPED_MENTION, "") : before;
    beginStep(node);
    // What is named shapes the film as what is connected does, but one that follows a film has the shape of that.
    const [film = references.find(({ kind }) => kind === "video")] = canvas.videoVideoReferences(node);
    const hasPicture = canvas.referenceImagesFor(node).length > 0;
    const shaping = film ?? (hasPicture ? undefined : references.find(({ kind }) => kind === "image"));
    if (shaping && references.length > 0) canvas.matchPortrait(canvas.nodeById(shaping.id), node);
    node.references = [...node.references, ...references];
    typeInto(node, text, head.length, caret);
    const whole = head + text + prompt.slice(caret);
    if (node.prompt !== whole) writePrompt(node, whole, head.length + text.length);
  };

  const namesIn = (node: CanvasNode) => promptMarkers(node.prompt).map((marker) => marker.refId);

  /**
   * A reference that has left the text stands among the others again, or is gone if it only lived there; it comes back
   * when the editor's own undo brings its token back. Answers whether the text names others than before.
   */
  function followTokens(node: CanvasNode): boolean {
    const names = namesIn(node);
    const before = node.references;
    if (!prunePromptReferences(node) && names.join() === shownNames) return false;
    shownNames = names.join();
    for (const reference of before) {
      if (!node.references.includes(reference)) pruned.set(`${node.id} ${reference.id}`, reference);
    }
    const back = [...new Set(names)].flatMap((id) =>
      canvas.referenceSourceOf(node, id) ? [] : (pruned.get(`${node.id} ${id}`) ?? []),
    );
    if (back.length > 0) node.references = [...node.references, ...back];
    return true;
  }

  /** The editor's text has changed under the user's hands. */
  function takeTyping(node: CanvasNode) {
    if (!editor || cardOf(canvas).isOptimizing(node)) return;
    const before = node.prompt ?? "";
    const typed = readPromptContent(editor);
    if (typed !== before) beginStep(node);
    node.prompt = typed;
    if (!typed.trim()) node.previousPrompt = "";
    const { max } = canvas.promptCounter(node);
    if (!composing && typed.length > max && node.modelId !== CHARACTER_TRANSFER_VIDEO_MODEL) {
      const prompt = cutPrompt(typed, max);
      writePrompt(node, prompt, Math.min(promptCaretOffset(editor), prompt.length));
      canvas.toast(`提示词最多 ${max} 字，多出来的已经截掉`, "alert");
      return;
    }
    // In the middle of a word of an input method nothing may be redrawn.
    if (!composing && followTokens(node)) canvas.redrawCard(node);
    else cardOf(canvas).updateGenerationMeta(node);
    cardOf(canvas).noteCardEdit(node);
  }

  canvas.cardControls.push({ on: "input", control: "#generationPrompt", run: takeTyping });
  place.addEventListener("compositionstart", () => void (composing = true));
  place.addEventListener("compositionend", () => {
    composing = false;
    const node = canvas.nodeById(canvas.overlayNodeId);
    if (!node || node.id !== shownFor) return;
    takeTyping(node);
    // News that had to wait for the word.
    canvas.updateGenerationOverlay();
  });
  place.addEventListener("keydown", (event) => {
    const node = canvas.nodeById(shownFor);
    const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === "z";
    if (!isUndo || !node || node.prompt || typedFor === shownFor) return;
    // Nothing was written here: the user takes back what was done on the canvas before.
    event.preventDefault();
    canvas.undo();
  });
  place.addEventListener("focusout", ({ relatedTarget }) => {
    // A redraw takes the keyboard away too, but only for a moment.
    if (!relatedTarget) return;
    typedFor = "";
    canvas.endTyping();
  });

  extend(canvas, { focusPromptEditor: () => setPromptCaret(editor, Number.POSITIVE_INFINITY) });
  extend(cardOf(canvas), {
    promptEditor: () => (editor?.isConnected ? editor : null),
    drawPrompt,
    writePrompt,
    insertIntoPrompt,
  });
}
