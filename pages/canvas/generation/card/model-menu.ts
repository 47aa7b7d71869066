/*
 * Fills the card's model menu with the models on offer for the node's type and switches the node
 * to the one that is pressed. createCardMenu does the opening, placing and closing; this code
 * supplies the markup, the left edge and the pick, then hands position and close to the card,
 * under names that say video although the menu serves image and audio nodes too. A separate
 * pointerdown listener closes an open parameter sheet.
 */
import { isInternalModel, videoCapsOf } from "../../../../common/models/catalogue-rules";
import { switchGenerationModel } from "../../../../common/models/model-switch";
import type { CatalogEntry } from "../../../../common/models/types";
import { escapeHtml, type IconName, icon } from "../../../markup";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "./inner";
import { createCardMenu } from "./menu";

export function installModelMenu(canvas: Canvas) {
  function row(node: CanvasNode, entry: CatalogEntry, iconName: IconName, name: string, detail: string) {
    // The active class also steers the keyboard: the menu focuses that row on opening, or its
    // first button if no row is active.
    const isCurrent = entry.id === node.modelId;
    // Audio rows carry the image attribute as well; the pick callback reads whichever of the two
    // is there.
    const attribute = node.type === "video" ? "data-pick-video-model" : "data-pick-image-model";
    return `<button type="button" role="menuitemradio" class="menu-item${isCurrent ? " active" : ""}" ${attribute}="${escapeHtml(entry.id)}" aria-checked="${isCurrent}">${icon(iconName)}<span>${escapeHtml(name)}${detail ? `<small>${escapeHtml(detail)}</small>` : ""}</span></button>`;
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
        // A model without caps yields an empty object, so its name falls back to displayName and
        // then to the id.
        const { label, tagline, eta } = videoCapsOf(entry.id) ?? {};
        const spec = [tagline, eta].filter(Boolean).join(" · ");
        return row(node, entry, "video", label || entry.displayName || entry.id, spec);
      }
      // A missing maxRefImages becomes NaN, which is not above 0, so the entry adds nothing. An
      // audio model with 100 chars_per_block and no reference images shows just "100 字/段".
      const details = [
        isAudio && entry.pricing?.chars_per_block ? `${entry.pricing.chars_per_block} 字/段` : "",
        Number(entry.maxRefImages) > 0 ? `最多 ${entry.maxRefImages} 张参考图` : "",
      ];
      const detail = details.filter(Boolean).join(" · ");
      return row(node, entry, isAudio ? "audio" : "image", entry.displayName || entry.id, detail);
    });
    return `<div class="menu-title">${title}</div>${rows.join("")}`;
  }

  function pick(node: CanvasNode, modelId: string) {
    const entry = canvas.modelListFor(node.type).find((one) => one.id === modelId);
    // Either switch answers with the text for the toast; an empty answer ends the pick without a
    // redraw or a message.
    const told =
      node.type === "video" ? canvas.switchVideoModel(node, entry) : switchGenerationModel(node, entry);
    if (!told) return;
    cardOf(canvas).showCardEdit(node);
    canvas.toast(told);
  }

  const menu = createCardMenu(canvas, {
    id: "generationModelMenu",
    action: "model",
    markup,
    left: (button) => button.left,
    pick: (node, { dataset }) => pick(node, dataset.pickImageModel ?? dataset.pickVideoModel ?? ""),
  });
  extend(cardOf(canvas), { positionVideoModelMenu: menu.position, closeVideoModelMenu: menu.close });

  // A press elsewhere closes the sheet too. A press on the card may redraw it, hence the path.
  document.addEventListener(
    "pointerdown",
    (event) => {
      const path = event.composedPath();
      // A line that is drawn from a node's handle is for the card.
      if (path.some((one) => one instanceof Element && one.matches("[data-handle-id]"))) return;
      // The two menus count as the card here, so a press in them leaves the sheet open.
      const isOnCard = ["generationOverlay", "generationModelMenu", "optimizeModelMenu"].some((id) =>
        path.includes(canvas.element(id)),
      );
      const node = isOnCard ? undefined : canvas.nodeById(canvas.overlayNodeId);
      if (node?.picker) cardOf(canvas).openCardSheet(node, null);
    },
    { capture: true },
  );
}
