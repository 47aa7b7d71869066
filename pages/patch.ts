import type { Markup } from "./html";

/** By what an element is known again in the next drawing; those that are alike are taken in their order. */
function keyOf(node: Node): string {
  if (!(node instanceof Element)) return node.nodeName;
  const marks = ["data-key", "data-field", "data-act"].map((name) => node.getAttribute(name));
  return [node.nodeName, node.id, node.classList[0], ...marks].join("|");
}

export interface PatchOptions {
  /** The state may hold a cleaned version of what is being typed; the field shows it once the user has left. */
  keepsTyping?: boolean;
}

function patchElement(old: Element, fresh: Element, options: PatchOptions) {
  if (fresh.hasAttribute("data-own")) return;
  const isText = (element: Element): element is HTMLInputElement | HTMLTextAreaElement =>
    element.matches("textarea, input:not([type=checkbox])");
  // What is being typed stays, unless the state has come to hold something else.
  const isTyping =
    isText(old) &&
    isText(fresh) &&
    old === document.activeElement &&
    (options.keepsTyping || old.defaultValue === fresh.defaultValue);
  const { value, checked } = fresh as HTMLInputElement;
  // Whether a section is open is the user's own business.
  const isOurs = (name: string) => name !== "open";
  for (const name of old.getAttributeNames().filter(isOurs))
    if (!fresh.hasAttribute(name)) old.removeAttribute(name);
  for (const name of fresh.getAttributeNames().filter(isOurs)) {
    const wanted = fresh.getAttribute(name) ?? "";
    if (old.getAttribute(name) !== wanted) old.setAttribute(name, wanted);
  }
  patchChildren(old, fresh, options);
  const field = old as HTMLInputElement;
  if (old.matches("input[type=checkbox]")) field.checked = checked;
  else if (old.matches("input, textarea, select") && !isTyping && field.value !== value) field.value = value;
}

function patchChildren(parent: Node, fresh: Node, options: PatchOptions) {
  const spare = new Map<string, ChildNode[]>();
  for (const node of parent.childNodes) spare.set(keyOf(node), [...(spare.get(keyOf(node)) ?? []), node]);
  const pairs = [...fresh.childNodes].map((node) => ({ node, old: spare.get(keyOf(node))?.shift() }));
  for (const unused of [...spare.values()].flat()) unused.remove();
  const focused = document.activeElement;
  let next = parent.firstChild;
  for (const { node, old } of pairs) {
    // A node that is moved loses the keyboard; those in its way go instead, and come back in their turn.
    while (next && old !== next && old?.contains(focused)) {
      const [aside, after] = [next, next.nextSibling];
      aside.remove();
      next = after;
    }
    if (old && old === next) next = old.nextSibling;
    else parent.insertBefore(old ?? node, next);
    if (old instanceof Element) patchElement(old, node as Element, options);
    else if (old && old.nodeValue !== node.nodeValue) old.nodeValue = node.nodeValue;
  }
}

/**
 * Brings a region to the markup and touches only what differs: a caret, a half-composed word and a playing film go on.
 * Elements with `data-own` belong to whoever paints them and are left alone.
 */
export function patch(region: Element, { text }: Markup, options: PatchOptions = {}) {
  const fresh = document.createElement("template");
  // Blanks between tags would only be further nodes to keep in order.
  fresh.innerHTML = text.replace(/>\s*\n\s*(?=<(?!\/textarea))/g, ">");
  patchChildren(region, fresh.content, options);
}
