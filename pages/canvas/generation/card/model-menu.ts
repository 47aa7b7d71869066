import { isInternalModel, videoCapsOf } from "../../../../common/models/catalogue-rules";
import { switchGenerationModel } from "../../../../common/models/model-switch";
import type { CatalogEntry } from "../../../../common/models/types";
import { escapeHtml, icon } from "../../../markup";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { onAction } from "./controls";

declare module "../../core/canvas" {
  interface Canvas {
    /** Puts the open menu beside the card's model button. */
    positionVideoModelMenu(): void;
    closeVideoModelMenu(): void;
  }
}

const MARGIN = 8;
const clamp = (value: number, low: number, high: number) => Math.round(Math.max(low, Math.min(value, high)));

/** Beside a button of the card's footer: above it where there is room, since the footer lies low. */
export function placeMenu(
  area: HTMLElement,
  button: Element,
  menu: HTMLElement,
  left: (box: DOMRect) => number,
) {
  const frame = area.getBoundingClientRect();
  const box = button.getBoundingClientRect();
  const lowest = Math.max(MARGIN, frame.height - menu.offsetHeight - MARGIN);
  const above = box.top - frame.top - menu.offsetHeight - MARGIN;
  const top = above < MARGIN ? Math.min(box.bottom - frame.top + MARGIN, lowest) : above;
  const farthest = frame.width - menu.offsetWidth - MARGIN;
  menu.style.left = `${clamp(left(box) - frame.left, MARGIN, Math.max(MARGIN, farthest))}px`;
  menu.style.top = `${Math.round(top)}px`;
}

export function installModelMenu(canvas: Canvas) {
  const menu = canvas.element("generationModelMenu");
  const card = canvas.element("generationOverlay");
  const area = canvas.element("canvasArea");
  let menuNodeId: string | null = null;
  const trigger = () => card.querySelector<HTMLElement>('[data-generation-action="model"]');

  function row(node: CanvasNode, entry: CatalogEntry, iconName: string, name: string, detail: string) {
    const isCurrent = entry.id === node.modelId;
    const attribute = node.type === "video" ? "data-pick-video-model" : "data-pick-image-model";
    return `<button type="button" role="menuitemradio" class="menu-item${isCurrent ? " active" : ""}" ${attribute}="${escapeHtml(entry.id)}" aria-checked="${isCurrent}">${icon(iconName)}<span>${escapeHtml(name)}${detail ? `<small>${escapeHtml(detail)}</small>` : ""}</span>${isCurrent ? icon("check") : ""}</button>`;
  }

  const offered = (node: CanvasNode) =>
    canvas
      .modelListFor(node.type)
      .filter((entry) => canvas.scene.internalModelsUnlocked || !isInternalModel(entry));

  function markup(node: CanvasNode) {
    const isAudio = node.type === "audio";
    const title = node.type === "video" ? "版本" : isAudio ? "音色模型" : "模型";
    const rows = offered(node).map((entry) => {
      if (node.type === "video") {
        const { label, tagline, eta } = videoCapsOf(entry.id) ?? {};
        const spec = [tagline, eta].filter(Boolean).join(" · ");
        return row(node, entry, "video", label || entry.displayName || entry.id, spec);
      }
      const details = [
        isAudio && entry.pricing?.chars_per_block ? `${entry.pricing.chars_per_block} 字/段` : "",
        Number(entry.maxRefImages) > 0 ? `最多 ${entry.maxRefImages} 张参考图` : "",
      ];
      const detail = details.filter(Boolean).join(" · ");
      return row(node, entry, isAudio ? "audio" : "image", entry.displayName || entry.id, detail);
    });
    return `<div class="menu-title">${title}</div>${rows.join("")}`;
  }

  function closeVideoModelMenu() {
    if (menu.hidden) return;
    const hadKeyboard = menu.contains(document.activeElement);
    menu.hidden = true;
    menuNodeId = null;
    trigger()?.setAttribute("aria-expanded", "false");
    if (hadKeyboard) trigger()?.focus({ preventScroll: true });
  }

  function positionVideoModelMenu() {
    const button = trigger();
    if (!menu.hidden && button) placeMenu(area, button, menu, (box) => box.left);
  }

  function open(node: CanvasNode) {
    if (!menu.hidden) {
      closeVideoModelMenu();
      return;
    }
    menuNodeId = node.id;
    menu.innerHTML = markup(node);
    menu.hidden = false;
    trigger()?.setAttribute("aria-expanded", "true");
    positionVideoModelMenu();
    const first = menu.querySelector<HTMLElement>(".active") ?? menu.querySelector<HTMLElement>("button");
    first?.focus({ preventScroll: true });
  }

  function pick(node: CanvasNode, modelId: string) {
    const entry = canvas.modelListFor(node.type).find((one) => one.id === modelId);
    const told =
      node.type === "video" ? canvas.switchVideoModel(node, entry) : switchGenerationModel(node, entry);
    if (!told) return;
    canvas.redrawCard(node);
    canvas.noteCardEdit(node);
    canvas.toast(told);
  }

  menu.addEventListener("click", (event) => {
    const choice = (event.target as Element).closest<HTMLElement>(
      "[data-pick-image-model], [data-pick-video-model]",
    );
    const node = canvas.nodeById(menuNodeId);
    if (!choice) return;
    closeVideoModelMenu();
    if (node) pick(node, choice.dataset.pickImageModel ?? choice.dataset.pickVideoModel ?? "");
  });
  menu.addEventListener("keydown", (event) => {
    event.stopPropagation();
    const rows = [...menu.querySelectorAll<HTMLElement>("button")];
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      const at = rows.indexOf(document.activeElement as HTMLElement);
      rows.at((at + step) % rows.length)?.focus();
    } else if (event.key === "Escape") closeVideoModelMenu();
    else return;
    event.preventDefault();
  });

  // A press elsewhere closes what hangs from the card. A press on the card may redraw it, hence the path.
  document.addEventListener(
    "pointerdown",
    (event) => {
      const path = event.composedPath();
      const button = trigger();
      if (!path.includes(menu) && !(button && path.includes(button))) closeVideoModelMenu();
      if (path.includes(card) || path.includes(menu)) return;
      const node = canvas.nodeById(canvas.overlayNodeId);
      if (node?.picker) canvas.openCardSheet(node, null);
    },
    { capture: true },
  );

  canvas.cardControls.push(onAction("model", open));
  extend(canvas, { positionVideoModelMenu, closeVideoModelMenu });
}
