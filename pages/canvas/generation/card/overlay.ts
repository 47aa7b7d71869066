import { type Canvas, extend } from "../../core/canvas";
import { keepNewsClear } from "../../core/news";
import type { CanvasNode } from "../../core/types";
import { isGeneratedSpeech } from "../../nodes/media";
import { cardOf } from "./inner";
import { promptCaretOffset, setPromptCaret } from "./prompt-dom";

declare module "../../core/canvas" {
  interface Canvas {
    /** The node whose card is drawn. */
    readonly overlayNodeId: string | null;
    /** Shows, redraws or hides the card; called whenever the selection, the view or the document may have changed. */
    updateGenerationOverlay(): void;
    /** Draws the card anew and places it, if it shows this node. */
    redrawCard(node: CanvasNode | undefined): void;
    /** Where the card stands in the canvas area; nothing while it is not shown. */
    generationCardFrame(): { left: number; top: number; width: number; height: number } | undefined;
    /** The user closes the card: it stays closed for its node. */
    closeGenerationPanel(): void;
    /** Opens the card for a node, also for one that has its result. */
    openGenerationFor(node: CanvasNode): void;
  }
}

const WIDTH = { min: 200, max: 620 };
const GAP = 16;
const MARGIN = 8;
/** Until the card has been measured. */
const USUAL_HEIGHT = 272;
/** Their own faces say what goes on. All others, a draft that waits for the user too, can be generated. */
export const RUNNING_OR_FAILED = ["queued", "generating", "error"];
const BLOCKING = ["addNodeMenu", "canvasContextMenu", "canvasPopover"];

export function installCardPlacement(canvas: Canvas) {
  const { state, page, hooks } = canvas;
  const card = canvas.element("generationOverlay");
  const area = canvas.element("canvasArea");
  const viewport = canvas.element("canvasViewport");
  let overlayNodeId: string | null = null;

  function selectedGenerationNode(): CanvasNode | null {
    if (state.generationOpenedFor && !state.selected.has(state.generationOpenedFor)) {
      state.generationOpenedFor = null;
    }
    const [id] = state.selected;
    const node = state.selected.size === 1 ? canvas.nodeById(id) : undefined;
    if (!node || !["image", "video", "audio"].includes(node.type)) return null;
    const status = canvas.effectiveStatus(node);
    if (RUNNING_OR_FAILED.includes(status)) {
      // What was opened to make it anew is not wanted over the new result.
      state.generationOpenedFor = null;
      return null;
    }
    if (state.generationOpenedFor === node.id || status !== "ready" || !node.src) return node;
    // A finished picture is looked at; the user's own sound, or one cut from a film, is not to be spoken anew by chance.
    return isGeneratedSpeech(node) && !canvas.derivedAudioSourceLabel(node) ? node : null;
  }

  const isBlocked = () =>
    state.connection !== null ||
    (canvas.ui?.state && canvas.ui.state.route !== "canvas") ||
    BLOCKING.some((id) => !canvas.element(id).hidden);

  /*
   * Asking the page for sizes in the middle of a change makes it lay everything out at once, at every step of a pan. They
   * are noted when they change instead, which is in time for the same frame.
   */
  let frame = { left: 0, width: 0, height: 0 };
  let cardHeight = USUAL_HEIGHT;

  function show(visible: boolean) {
    card.hidden = !visible;
    if (!visible) keepNewsClear("card");
  }

  function isOffScreen({ x, y, width, height }: CanvasNode) {
    const left = x * state.zoom + state.panX;
    const top = y * state.zoom + state.panY;
    return (
      left + width * state.zoom <= 0 ||
      top + height * state.zoom <= 0 ||
      left >= frame.width ||
      top >= frame.height
    );
  }

  /** Where the user was writing when the node left the view. */
  let caret: number | null = null;

  function leaveView() {
    const editor = cardOf(canvas).promptEditor();
    if (!card.hidden && editor && editor === document.activeElement) caret = promptCaretOffset(editor);
    show(false);
  }

  function comeBack() {
    const isFree = [null, document.body, viewport].includes(document.activeElement as HTMLElement);
    if (caret !== null && isFree) setPromptCaret(cardOf(canvas).promptEditor(), caret);
    caret = null;
  }

  function hide() {
    caret = null;
    if (overlayNodeId === null) return;
    overlayNodeId = null;
    const hadKeyboard = card.contains(document.activeElement);
    show(false);
    cardOf(canvas).closeVideoModelMenu();
    cardOf(canvas).closeOptimizeModelMenu();
    if (hadKeyboard) viewport.focus({ preventScroll: true });
  }

  function updateGenerationOverlay() {
    if (page.backgroundToolContext) return;
    const node = selectedGenerationNode();
    if (!node || node.id === state.generationClosedFor || isBlocked()) {
      hide();
      return;
    }
    if (isOffScreen(node)) {
      leaveView();
      return;
    }
    canvas.ensureGeneration(node);
    if (overlayNodeId !== node.id || !cardOf(canvas).isCardCurrent(node)) {
      overlayNodeId = node.id;
      canvas.renderGenerationPanel(node);
    }
    const returns = card.hidden;
    show(true);
    positionGenerationOverlay(node);
    if (returns) comeBack();
  }

  /** On which side of its node the card stands, and where it was written in last: there it keeps its side. */
  let isAbove = false;
  let stands = { left: 0, top: 0, width: 0, height: 0 };
  let writtenAt = "";
  const standing = ({ id, x, y, width, height, picker }: CanvasNode) =>
    [id, x, y, width, height, picker, state.zoom, state.panX, state.panY, frame.width, frame.height].join();

  /** Puts the card beside its node. */
  function positionGenerationOverlay(node: CanvasNode) {
    const { x, y, width, height } = node;
    const { zoom, panX, panY } = state;
    const toWindowEdge = window.innerWidth - frame.left;
    const cardWidth = Math.max(
      WIDTH.min,
      Math.min(WIDTH.max, frame.width - 2 * MARGIN, toWindowEdge - 2 * MARGIN),
    );
    card.style.width = `${cardWidth}px`;

    const below = (y + height) * zoom + panY + GAP;
    const above = y * zoom + panY - cardHeight - GAP;
    const lowest = frame.height - cardHeight - MARGIN;
    if (writtenAt !== standing(node)) {
      writtenAt = "";
      isAbove = below > lowest && above >= MARGIN;
    }
    const top = Math.max(MARGIN, isAbove ? above : Math.min(below, lowest));
    const centre = (x + width / 2) * zoom + panX;
    const rightmost = Math.max(MARGIN, Math.min(frame.width, toWindowEdge) - cardWidth - MARGIN);
    const left = Math.max(MARGIN, Math.min(centre - cardWidth / 2, rightmost));
    card.style.left = `${left}px`;
    card.style.top = `${Math.round(top)}px`;
    keepNewsClear("card", top);
    stands = { left, top, width: cardWidth, height: cardHeight };
    cardOf(canvas).positionVideoModelMenu();
    cardOf(canvas).positionOptimizeModelMenu();
  }

  const shown = () => (card.hidden ? undefined : canvas.nodeById(overlayNodeId));

  // Before anything is drawn for it: a card that changes sides takes the line away from under the writer's eyes.
  card.addEventListener(
    "input",
    () => {
      const node = shown();
      if (node) writtenAt = standing(node);
    },
    { capture: true },
  );

  extend(canvas, {
    get overlayNodeId() {
      return overlayNodeId;
    },
    updateGenerationOverlay,
    generationCardFrame: () => (card.hidden ? undefined : stands),
    redrawCard(node) {
      if (!node || node.id !== overlayNodeId) return;
      canvas.renderGenerationPanel(node);
      positionGenerationOverlay(node);
    },
    closeGenerationPanel() {
      cardOf(canvas).stopRecording(true);
      cardOf(canvas).stopRecordingPlayback();
      const node = selectedGenerationNode();
      if (node) {
        state.generationClosedFor = node.id;
        state.generationOpenedFor = null;
        state.selected.delete(node.id);
      }
      hide();
      canvas.renderSelection();
      viewport.focus({ preventScroll: true });
    },
    openGenerationFor(node) {
      state.selected = new Set([node.id]);
      state.generationOpenedFor = node.id;
      state.generationClosedFor = null;
      canvas.renderSelection();
    },
  });
  extend(cardOf(canvas), { selectedGenerationNode });

  hooks.selected.add(updateGenerationOverlay);
  hooks.viewMoved.add(updateGenerationOverlay);
  hooks.changed.add(updateGenerationOverlay);
  // The menus that keep the card away open and close in many places.
  const menus = new MutationObserver(updateGenerationOverlay);
  for (const id of BLOCKING) {
    menus.observe(canvas.element(id), { attributes: true, attributeFilter: ["hidden"] });
  }
  new ResizeObserver(() => {
    frame = area.getBoundingClientRect();
    updateGenerationOverlay();
  }).observe(area);
  // It grows while the user writes, and must not grow over its node.
  new ResizeObserver(() => {
    cardHeight = card.offsetHeight || cardHeight;
    const node = shown();
    if (node) positionGenerationOverlay(node);
  }).observe(card);
}
