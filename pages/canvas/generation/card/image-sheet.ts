/*
 * Builds the parameter sheet of an image node as markup and applies what the user picks in it. The
 * sheet function is registered in the card's cardSheets and the handlers in canvas.cardControls,
 * so markup and handlers meet only through the data attributes and ids. Ratio and tier go through
 * pick, which makes the card show the change, while the quality slider updates the page in place.
 */
import { IMAGE_QUALITIES, IMAGE_RATIOS, IMAGE_TIERS } from "../../../../common/models/catalogue";
import { qualityLabel, tierOf } from "../../../../common/models/image-size";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "./inner";
import { options, ratioOption, section } from "./sheet";

/** What can be chosen for a picture. */
export function installImageSheet(canvas: Canvas) {
  cardOf(canvas).cardSheets.image = (node) => {
    const ratios = IMAGE_RATIOS.map((ratio) => ratio.label);
    // With no ratio set this is empty and filter(Boolean) drops it below; the Set keeps a listed
    // ratio from appearing twice.
    const own = node.imageRatio ?? "";
    const tiers = IMAGE_TIERS.map(({ id, label }) => ({ value: id, label }));
    // The slider works with positions in IMAGE_QUALITIES, not ids. An id that is not listed gives
    // -1, which the range input raises to its min of 0.
    const place = IMAGE_QUALITIES.findIndex((quality) => quality.id === node.imageQuality);
    const slider = `<input type="range" id="pickQuality" aria-label="质量" min="0" max="${IMAGE_QUALITIES.length - 1}" step="1" value="${place}" />`;
    return [
      section(
        "比例",
        node.imageSize?.replace("x", " × ") ?? "",
        // A picture of an unusual shape keeps it until another one is picked.
        options(
          "比例",
          "data-pick-image-ratio",
          own,
          [...new Set([...ratios, own])].filter(Boolean).map(ratioOption),
        ),
      ),
      section("清晰度", "", options("清晰度", "data-pick-image-tier", tierOf(node).id, tiers)),
      section("质量", `<output id="pickedQuality">${qualityLabel(node.imageQuality)}</output>`, slider),
    ].join("");
  };

  const pick = (node: CanvasNode, fields: Partial<CanvasNode>) => {
    setFields(node, fields);
    cardOf(canvas).showCardEdit(node);
  };
  canvas.cardControls.push(
    {
      on: "click",
      control: "[data-pick-image-ratio]",
      // An empty or undefined mediaRatioLabel spreads to nothing, so that field is replaced only
      // where the node has one.
      run: (node, { dataset: { pickImageRatio } }) =>
        pick(node, {
          imageRatio: pickImageRatio,
          // The shape of the present picture comes first otherwise.
          ...(node.mediaRatioLabel && { mediaRatioLabel: pickImageRatio }),
        }),
    },
    {
      on: "click",
      control: "[data-pick-image-tier]",
      run: (node, { dataset }) => pick(node, { imageTier: dataset.pickImageTier }),
    },
    {
      on: "input",
      control: "#pickQuality",
      // Does not use pick, since a redraw would replace the slider while it is being dragged.
      run(node, element) {
        const quality = IMAGE_QUALITIES[Number((element as HTMLInputElement).value)];
        if (!quality) return;
        node.imageQuality = quality.id;
        canvas.element("pickedQuality").textContent = quality.label;
        cardOf(canvas).updateGenerationMeta(node);
        cardOf(canvas).noteCardEdit(node);
      },
    },
  );
}
