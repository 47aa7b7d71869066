import { html } from "../../html";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

/** A decision that an agent's run waits for, as a card on the canvas. */
export interface DramaCard {
  id: string;
  runId: string;
  title: string;
  text: string;
  height: number;
  /** The stage that waits to begin; absent for a question. */
  nextStage?: number;
}

declare module "../core/canvas" {
  interface Canvas {
    /** Mirrors a decision into its card; once it is taken, the card keeps the record. */
    syncDramaCard(projectName: string, card: DramaCard, open: boolean): Promise<void>;
  }
}

const WIDTH = 440;

export function installDramaCards(canvas: Canvas) {
  const { state, page, hooks } = canvas;

  const cardOf = ({ id, runId }: DramaCard) =>
    state.nodes.find((node) => node.dramaDecision?.id === id && node.dramaDecision.runId === runId);

  /** Its run goes on by itself, so it is no step of the user's to undo. */
  function create({ id, runId, nextStage, title, height }: DramaCard): CanvasNode {
    const { x, y } = canvas.autoPlacement("text", title, { width: WIDTH, height });
    const dramaDecision = { id, runId, ...(nextStage !== undefined && { nextStage }) };
    const fields = { title, x, y, width: WIDTH, height, dramaDecision, within: true };
    return canvas.addNode("text", fields) as CanvasNode;
  }

  function update(card: DramaCard, open: boolean) {
    const node = cardOf(card) ?? (open ? create(card) : undefined);
    if (!node) return;
    setFields(node, { height: card.height, text: card.text, dramaClosed: !open });
    if (page.backgroundToolContext) return;
    canvas.renderAll();
    if (open && !canvas.handsOn() && canvas.ui.state.route === "canvas") canvas.revealNode(node);
  }

  extend(canvas, {
    async syncDramaCard(projectName, card, open) {
      if (!canvas.resolveProjectName(projectName) || !card?.id || !card.runId) return;
      await canvas.landIn(projectName, "drama-decision", () => update(card, open));
    },
  });

  const isLive = (node: CanvasNode) =>
    !node.dramaClosed &&
    !!node.dramaDecision &&
    !!canvas.ui.liveDramaDecision(state.projectName, node.dramaDecision);

  hooks.body.add((node) => {
    if (!node.dramaDecision) return undefined;
    // The conversation fills the host; its markup stays the same, so the panel survives every redraw.
    if (isLive(node)) return html`<div class="node-body node-drama" data-drama-open></div>`;
    const caption = node.dramaClosed ? "流程记录" : "本次选择已结束";
    return html`<div class="node-body node-drama" data-wheel-scroll><small>${caption}</small><p>${node.text}</p></div>`;
  });
  hooks.nodesDrawn.add(() => {
    for (const host of document.querySelectorAll<HTMLElement>("[data-drama-open]:empty")) {
      const id = host.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId;
      const decision = canvas.nodeById(id)?.dramaDecision;
      if (decision) canvas.ui.mountDramaDecision(host, state.projectName, decision);
    }
  });
}
