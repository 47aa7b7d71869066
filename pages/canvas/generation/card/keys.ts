import { promptMarkers } from "../../../../common/prompts/prompt-tokens";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "./inner";

const CARET_KEYS = ["ArrowLeft", "ArrowRight", "ArrowUp", "ArrowDown", "Home", "End"];

/** The keyboard and the clipboard in the prompt, and sending. */
export function installCardKeys(canvas: Canvas) {
  const card = canvas.element("generationOverlay");
  const shownNode = () => canvas.nodeById(canvas.overlayNodeId);
  /** Between the press and the run lie questions to the account; a second press must not ask them again. */
  const sending = new Set<string>();

  function sendCard(node: CanvasNode) {
    if (sending.has(node.id) && !canvas.generationTasks.has(node.id)) return;
    // The card shows the new words, but the node still has the old ones, and those would be paid for.
    if (cardOf(canvas).isOptimizing(node)) {
      canvas.toast("提示词还在优化，等它写完再生成", "clock");
      return;
    }
    sending.add(node.id);
    void canvas.submitGeneration(node).finally(() => sending.delete(node.id));
  }

  function promptKey(event: KeyboardEvent, node: CanvasNode) {
    if (cardOf(canvas).mentionPickerKey(event)) return;
    if (event.key === "Enter" && (!event.shiftKey || event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      // A held key is one wish.
      if (!event.repeat) sendCard(node);
    } else if (event.key === "Escape") {
      event.preventDefault();
      canvas.closeGenerationPanel();
    } else if (CARET_KEYS.includes(event.key)) {
      setTimeout(() => cardOf(canvas).syncMentionPicker(node));
    }
  }

  card.addEventListener("keydown", (event) => {
    const node = shownNode();
    // 229: the key belongs to an input method, also the one that ends its word.
    if (!node || event.isComposing || event.keyCode === 229) return;
    if (event.target === cardOf(canvas).promptEditor()) promptKey(event, node);
    else if (event.key === "Escape") {
      event.preventDefault();
      if (node.picker) cardOf(canvas).openCardSheet(node, null);
      else canvas.closeGenerationPanel();
    }
    // The canvas's own keys would act on the node behind the card.
    if (!event.ctrlKey && !event.metaKey) event.stopPropagation();
  });
  card.addEventListener("submit", (event) => {
    event.preventDefault();
    const node = shownNode();
    if (node) sendCard(node);
  });

  async function pasteWithReferences(html: string, plain: string, nodeId: string) {
    const node = canvas.nodeById(nodeId);
    if (!node) return;
    const found = await cardOf(canvas)
      .promptRefsFromClipboardHtml(html, node)
      .catch(() => null);
    const now = canvas.nodeById(nodeId);
    if (!now) return;
    if (!found) {
      pastePlain(now, plain);
      return;
    }
    cardOf(canvas).insertIntoPrompt(now, `${found.text.trimEnd()} `, { references: found.references });
    if (found.reimported > 0) {
      canvas.toast(`已粘入提示词，并把 ${found.reimported} 张参考图重新放回画布`);
    }
  }

  function pastePlain(node: CanvasNode, plain: string) {
    if (plain) cardOf(canvas).insertIntoPrompt(node, plain, { replacesMention: false });
  }

  card.addEventListener("paste", (event) => {
    const node = shownNode();
    const editor = cardOf(canvas).promptEditor();
    if (!node || !editor?.contains(event.target as Node)) return;
    // The canvas must not take the same paste for nodes and files.
    event.stopPropagation();
    const html = event.clipboardData?.getData("text/html") ?? "";
    const plain = (event.clipboardData?.getData("text/plain") ?? "").replace(/\r\n?/g, "\n");
    if (/data-kelvo-ref/i.test(html)) {
      event.preventDefault();
      void pasteWithReferences(html, plain, node.id);
    } else if (!plain) event.preventDefault();
    else if (promptMarkers(plain).length > 0) {
      event.preventDefault();
      pastePlain(node, plain);
    }
    // Anything else the editor takes itself, as plain text that its own undo knows.
  });

  extend(cardOf(canvas), { sendCard });
}
