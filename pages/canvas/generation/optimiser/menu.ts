/*
 * Offers the optimiser models in a menu on the card and stores the pick. The current row comes
 * from `optimizerOf`, which the optimise button uses too, so both name the same model.
 */
import { brandMark } from "../../../../common/brand-marks";
import { OPTIMIZE_MODELS } from "../../../../common/models/catalogue";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "../card/inner";
import { createCardMenu } from "../card/menu";
import { optimizerOf, rememberOptimizeModel } from "./models";

/** Which model rewrites first. */
export function installOptimizeMenu(canvas: Canvas) {
  function markup(node: CanvasNode): string {
    const current = optimizerOf(node).id;
    const rows = OPTIMIZE_MODELS.map(({ id, name, mark }) => {
      const isCurrent = id === current;
      return `<button type="button" role="menuitemradio" class="menu-item${isCurrent ? " active" : ""}" data-pick-optimize-model="${id}" aria-checked="${isCurrent}">${brandMark(mark)}<span>${name}</span></button>`;
    });
    return `<div class="menu-title">优化模型</div>${rows.join("")}`;
  }

  const menu = createCardMenu(canvas, {
    id: "optimizeModelMenu",
    action: "optimize-model",
    markup,
    // Lines up the right edges: a button ending at 500 puts a menu 200 wide at 300.
    left: (button, width) => button.right - width,
    pick(node, { dataset }) {
      // The pick counts for this node and becomes the default for nodes without their own. Both
      // are stored before the card is drawn again, so the button can show the new model.
      node.optimizeModel = dataset.pickOptimizeModel;
      rememberOptimizeModel(dataset.pickOptimizeModel ?? "");
      cardOf(canvas).showCardEdit(node);
    },
  });
  extend(cardOf(canvas), { positionOptimizeModelMenu: menu.position, closeOptimizeModelMenu: menu.close });
}
