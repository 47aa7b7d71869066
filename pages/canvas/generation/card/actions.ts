/*
 * Connects the generation card's simple buttons with the node they belong to. Each entry joins the
 * canvas's list of card controls; its handler changes the node and leaves showing the change to
 * the card's shared functions, which are looked up at the moment of the click.
 */
import { chooseEmotionReference } from "../../../../common/models/audio-roles";
import type { Canvas } from "../../core/canvas";
import { onAction } from "./controls";
import { cardOf } from "./inner";

/** The gateway makes no more pictures at once. */
const MAX_COUNT = 4;

/** The card's plain buttons. */
export function installCardActions(canvas: Canvas) {
  async function copyPrompt(node: Parameters<Canvas["redrawCard"]>[0] & object) {
    // Read only to choose the message: a failed copy is told differently when there was no prompt
    // at all.
    const text = canvas.promptTextForModel(node);
    if ((await canvas.copyPromptWithRefs(node)).ok) canvas.toast("已复制提示词");
    else canvas.toast(text ? "提示词没能复制，请再试一次" : "还没有可复制的提示词", "alert");
  }

  canvas.cardControls.push(
    onAction("close", () => canvas.closeGenerationPanel()),
    onAction("params", (node) =>
      cardOf(canvas).openCardSheet(node, node.picker === "params" ? null : "params"),
    ),
    onAction("copy-prompt", copyPrompt),
    onAction("expand", (node) => {
      node.expanded = !node.expanded;
      cardOf(canvas).showCardEdit(node);
    }),
    onAction("count", (node) => {
      // Goes round from 1 to 4: 3 becomes 4, and 4 % 4 + 1 is 1 again.
      node.count = (Number(node.count) % MAX_COUNT) + 1;
      cardOf(canvas).showCardEdit(node);
    }),
    onAction("revert-prompt", (node) => {
      // Taken out before the field is emptied, so that going back works once for each remembered
      // prompt.
      const before = node.previousPrompt ?? "";
      node.previousPrompt = "";
      cardOf(canvas).writePrompt(node, before);
    }),
    onAction("at", (node) => cardOf(canvas).openPromptPicker(node)),
    {
      on: "click",
      control: "[data-emotion-reference]",
      run(node, { dataset }) {
        // Recorded before the choice changes, so that the step holds the former reference.
        canvas.pushHistory();
        chooseEmotionReference(node, dataset.emotionReference ?? "");
        cardOf(canvas).showCardEdit(node);
      },
    },
  );
}
