import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { onAction } from "./controls";

const MARGIN = 8;
const clamp = (value: number, low: number, high: number) => Math.round(Math.max(low, Math.min(value, high)));

export interface CardMenu {
  /** Puts the open menu beside its button. */
  position(): void;
  close(): void;
}

interface MenuOptions {
  /** The element that holds it, and the action of the card's button that opens it. */
  id: string;
  action: string;
  markup(node: CanvasNode): string;
  /** Where its left edge belongs. */
  left(button: DOMRect, width: number): number;
  /** A press inside it; the menu is closed already. */
  pick(node: CanvasNode, choice: HTMLElement): void;
}

/** A menu that hangs from the card's footer. */
export function createCardMenu(canvas: Canvas, { id, action, markup, left, pick }: MenuOptions): CardMenu {
  const menu = canvas.element(id);
  const card = canvas.element("generationOverlay");
  const area = canvas.element("canvasArea");
  let nodeId: string | null = null;
  const trigger = () => card.querySelector<HTMLElement>(`[data-generation-action="${action}"]`);

  /** Above the button where there is room, since the footer lies low. */
  function position() {
    const button = trigger();
    if (menu.hidden || !button) return;
    const frame = area.getBoundingClientRect();
    const box = button.getBoundingClientRect();
    const lowest = Math.max(MARGIN, frame.height - menu.offsetHeight - MARGIN);
    const above = box.top - frame.top - menu.offsetHeight - MARGIN;
    const top = above < MARGIN ? Math.min(box.bottom - frame.top + MARGIN, lowest) : above;
    const farthest = Math.max(MARGIN, frame.width - menu.offsetWidth - MARGIN);
    menu.style.left = `${clamp(left(box, menu.offsetWidth) - frame.left, MARGIN, farthest)}px`;
    menu.style.top = `${Math.round(top)}px`;
  }

  function close() {
    if (menu.hidden) return;
    const hadKeyboard = menu.contains(document.activeElement);
    menu.hidden = true;
    nodeId = null;
    trigger()?.setAttribute("aria-expanded", "false");
    if (hadKeyboard) trigger()?.focus({ preventScroll: true });
  }

  function open(node: CanvasNode) {
    nodeId = node.id;
    menu.innerHTML = markup(node);
    menu.hidden = false;
    trigger()?.setAttribute("aria-expanded", "true");
    position();
    const first = menu.querySelector<HTMLElement>(".active") ?? menu.querySelector<HTMLElement>("button");
    first?.focus({ preventScroll: true });
  }

  menu.addEventListener("click", (event) => {
    const choice = (event.target as Element).closest("button");
    const node = canvas.nodeById(nodeId);
    if (!choice) return;
    close();
    if (node) pick(node, choice);
  });
  menu.addEventListener("keydown", (event) => {
    event.stopPropagation();
    const rows = [...menu.querySelectorAll<HTMLElement>("button")];
    const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key];
    if (step) {
      const at = rows.indexOf(document.activeElement as HTMLElement);
      rows.at((at + step) % rows.length)?.focus();
    } else if (event.key === "Escape") close();
    else return;
    event.preventDefault();
  });
  // A press on the card may redraw it, hence the path.
  document.addEventListener(
    "pointerdown",
    (event) => {
      const path = event.composedPath();
      const button = trigger();
      if (!path.includes(menu) && !(button && path.includes(button))) close();
    },
    { capture: true },
  );
  canvas.cardControls.push(onAction(action, (node) => (menu.hidden ? open(node) : close())));
  return { position, close };
}
