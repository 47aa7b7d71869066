/*
 * Registers the text kind, an editable textarea in a card. A double press on the card selects the
 * node and then uses the same write function that the kind offers.
 */
import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

export function installTextNodes(canvas: Canvas) {
  // The field is looked up at the time of the call, and nothing happens if the card is not drawn.
  // Setting both ends of the selection to the length puts the caret after the existing text.
  function write({ id }: CanvasNode) {
    const field = canvas.nodeElement(id)?.querySelector<HTMLTextAreaElement>("[data-node-text]");
    field?.focus({ preventScroll: true });
    field?.setSelectionRange(field.value.length, field.value.length);
  }

  canvas.kinds.add({
    type: "text",
    title: "文本",
    width: 260,
    height: 175,
    word: "文本",
    icon: "text",
    menu: { order: 1 },
    byAgents: true,
    resizable: true,
    write,
    body(node: CanvasNode) {
      const hint = node.splitDialogue ? "输入这一镜要念的台词" : "双击输入创意文本...";
      return html`<div class="node-body node-text"><textarea data-node-text="${node.id}" aria-label="文本节点内容" placeholder="${hint}" spellcheck="false">${node.text}</textarea></div>`;
    },
  });

  // The text itself takes its presses; these are the card's edges.
  canvas.hooks.doublePress.add((element) => {
    const card = element.closest<HTMLElement>("[data-node-type='text']");
    const node = canvas.nodeById(card?.dataset.nodeId);
    if (!node) return undefined;
    return {
      key: `text:${node.id}`,
      open() {
        canvas.selectNode(node.id);
        write(node);
      },
    };
  });
}
