/*
 * Opens the generation card on Enter, or on a double click on a node whose status is not ready.
 * Both ways rely on candidate, which gives a node only if it is the single one selected, is an
 * image, video or audio node, and is neither queued, generating nor failed.
 */
import type { Canvas } from "../../core/canvas";
import { RUNNING_OR_FAILED } from "./overlay";

/** Ways to the card beside selecting a node: a card that was closed, or whose node is finished, must be openable. */
export function installCardOpening(canvas: Canvas) {
  const { state } = canvas;

  function candidate() {
    const [id] = state.selected;
    const node = state.selected.size === 1 ? canvas.nodeById(id) : undefined;
    const isIdle = node && !RUNNING_OR_FAILED.includes(canvas.effectiveStatus(node));
    return node && isIdle && ["image", "video", "audio"].includes(node.type) ? node : undefined;
  }

  function open() {
    const node = candidate();
    if (!node) return;
    canvas.openGenerationFor(node);
    canvas.focusPromptEditor();
  }

  canvas.commands.add({ name: "generate", keys: ["Enter"], when: () => !!candidate(), run: open });
  canvas.element("canvasNodes").addEventListener("dblclick", (event) => {
    // Only decides whether to open; the node itself comes from the selection, not from this
    // element.
    const element = (event.target as Element).closest<HTMLElement>(
      "[data-node-status]:not([data-node-status='ready'])",
    );
    if (element && !(event.target as Element).closest("button, input, textarea")) open();
  });
}
