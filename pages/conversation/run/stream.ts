import { clamp } from "../../../common/values";
import type { Shell } from "../../shell/shell";
import { assistantMarkdownElement, renderAssistantMarkdown } from "../markdown";
import { chatList, keepPinned } from "../messages/pinning";

declare module "../../shell/shell" {
  interface Shell {
    clearStreamNode(projectName?: string): void;
    /** Shows the reply written so far: with the next paint, however often it grows until then. */
    streamReply(projectName: string, text: string): void;
    /** Draws what the project's record holds of an unfinished reply. */
    paintStreamedReply(projectName: string): void;
  }
}

/** Each paint draws the whole reply. Without a rest between them a long one would keep the page from its stream. */
const LEAST_REST = 60;
const LONGEST_REST = 3000;
const REST_PER_PAINT = 4;

export function installStreamedReply(shell: Shell): void {
  let node: HTMLElement | null = null;
  let isDue = false;
  let restsUntil = 0;

  /** The bubble in which the shown project's reply grows; nothing for a project in the background. */
  function ensureStreamNode(projectName: string): HTMLElement | null {
    const list = chatList();
    if (!list || projectName !== shell.currentChatProject()) return null;
    if (!node?.isConnected) {
      node = document.createElement("div");
      node.className = "chat-assistant is-streaming";
      // Read out once it is whole.
      node.ariaLive = "off";
      list.append(node);
    }
    node.dataset.projectName = projectName;
    return node;
  }

  function clearStreamNode(projectName = ""): void {
    const record = projectName ? shell.runRecord(projectName) : undefined;
    if (record) record.streamText = "";
    // It may show another project's reply by now.
    if (projectName && node?.dataset.projectName && node.dataset.projectName !== projectName) return;
    node?.remove();
    node = null;
  }

  function paintStreamedReply(projectName: string): void {
    const text = shell.runRecord(projectName)?.streamText;
    if (!text) return;
    keepPinned(chatList(), () => {
      const bubble = ensureStreamNode(projectName);
      if (!bubble) return;
      const body = bubble.querySelector<HTMLElement>(".chat-markdown");
      if (body) renderAssistantMarkdown(body, text);
      else bubble.append(assistantMarkdownElement(text, "is-stream-body"));
    });
  }

  function paint(): void {
    isDue = false;
    const began = performance.now();
    paintStreamedReply(shell.currentChatProject());
    const rest = () => {
      const now = performance.now();
      restsUntil = now + clamp((now - began) * REST_PER_PAINT, LEAST_REST, LONGEST_REST);
    };
    rest();
    // Once more when the browser has drawn it too.
    setTimeout(rest);
  }

  function paintWhenRested(): void {
    const left = restsUntil - performance.now();
    if (left > 0) setTimeout(paintWhenRested, Math.ceil(left));
    else requestAnimationFrame(paint);
  }

  function streamReply(projectName: string, text: string): void {
    const record = shell.runRecord(projectName);
    if (!record) return;
    record.streamText = text;
    if (isDue || projectName !== shell.currentChatProject()) return;
    isDue = true;
    paintWhenRested();
  }

  Object.assign(shell, { clearStreamNode, streamReply, paintStreamedReply });
}
