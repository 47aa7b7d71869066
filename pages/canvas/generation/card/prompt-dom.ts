/**
 * Between a prompt as it is stored and the rich text in which it is edited. Offsets count the stored text, in which a
 * reference is a token: its chip counts with the token's whole length.
 */

/** On a chip: the token for which it stands. */
export const TOKEN = "data-prompt-token";

/** On an element that shows a prompt with its chips: whose prompt it is. */
export const PROMPT_OF = "data-prompt-of";

const tokenOf = (node: Node) => (node instanceof Element ? node.getAttribute(TOKEN) : null);

/** The stored text of an editor's content, or of any other element's. */
export function readPromptContent(host: Node): string {
  let text = "";
  const read = (parent: Node) => {
    for (const node of parent.childNodes) {
      const token = tokenOf(node);
      if (node.nodeType === Node.TEXT_NODE) text += (node.nodeValue ?? "").replaceAll("\u00a0", " ");
      else if (token !== null) text += token;
      else if (node.nodeName === "BR") text += "\n";
      else if (node instanceof Element) {
        const isBlock = node.nodeName === "DIV" || node.nodeName === "P";
        if (isBlock && text && !text.endsWith("\n")) text += "\n";
        read(node);
      }
    }
  };
  read(host);
  return text.replace(/\n+$/, "");
}

/** What is selected of a shown prompt, as it is stored; nothing when no reference is in it. */
export function selectedPrompt(): { host: HTMLElement; nodeId: string; text: string } | null {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
  const start = range?.startContainer;
  const from = start instanceof Element ? start : start?.parentElement;
  const host = from?.closest<HTMLElement>(`[${PROMPT_OF}]`);
  if (!range || !host) return null;
  if (!host.contains(range.endContainer)) {
    // Three clicks on the last line select up to whatever comes behind it.
    const behind = range.cloneRange();
    behind.setStartAfter(host);
    if (behind.toString().trim()) return null;
    range.setEnd(host, host.childNodes.length);
  }
  const piece = range.cloneContents();
  if (!piece.querySelector(`[${TOKEN}]`)) return null;
  return { host, nodeId: host.getAttribute(PROMPT_OF) ?? "", text: readPromptContent(piece) };
}

/** The stored text up to the caret; nothing when the caret is elsewhere. */
export function promptBeforeCaret(editor: HTMLElement | null | undefined): string | null {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  if (!editor || !range || !editor.contains(range.startContainer)) return null;
  const before = document.createRange();
  before.selectNodeContents(editor);
  before.setEnd(range.startContainer, range.startOffset);
  // Line breaks at its end are part of the way to the caret.
  const host = document.createElement("span");
  host.append(before.cloneContents(), "|");
  return readPromptContent(host).slice(0, -1);
}

/** Where the caret stands; without one, the end. */
export function promptCaretOffset(editor: HTMLElement | null | undefined): number {
  if (!editor) return 0;
  return (promptBeforeCaret(editor) ?? readPromptContent(editor)).length;
}

/** Focuses the editor and puts the caret there, never into a chip. From `from` on, the text before it is selected. */
export function setPromptCaret(
  editor: HTMLElement | null | undefined,
  offset: number,
  from: number = offset,
): void {
  if (!editor) return;
  editor.focus({ preventScroll: true });
  const [start, end] = [placeIn(editor, from), placeIn(editor, offset)];
  getSelection()?.setBaseAndExtent(
    start.startContainer,
    start.startOffset,
    end.startContainer,
    end.startOffset,
  );
}

function placeIn(editor: HTMLElement, offset: number): Range {
  let left = Math.max(0, offset);
  const caret = document.createRange();

  /** Answers whether the caret has found its place. */
  function place(parent: Node): boolean {
    for (const node of parent.childNodes) {
      const token = tokenOf(node);
      const isText = node.nodeType === Node.TEXT_NODE;
      if (!isText && token === null && node.nodeName !== "BR") {
        if (place(node)) return true;
        continue;
      }
      const length = isText ? (node.nodeValue ?? "").length : (token?.length ?? 1);
      if (isText ? left <= length : left < length) {
        if (isText) caret.setStart(node, left);
        else caret.setStartBefore(node);
        return true;
      }
      left -= length;
    }
    return false;
  }
  if (!place(editor)) {
    caret.selectNodeContents(editor);
    caret.collapse(false);
  }
  caret.collapse(true);
  return caret;
}
