import type { Shell } from "../../shell/shell";
import { assistantMarkdownMarkup } from "./blocks";

const MARKDOWN_CACHE_LIMIT = 200;
const LONGEST_CACHED = 60_000;

export const ASSISTANT_MARKDOWN_ALLOWED = new Set(
  "A P BR HR H1 H2 H3 UL OL LI BLOCKQUOTE PRE CODE STRONG EM TABLE THEAD TBODY TR TH TD".split(" "),
);
const DROPPED =
  "script, style, iframe, object, embed, form, input, button, textarea, select, option, svg, math, link, meta";

/** Finished markup by the text that it was made from; the longest unused comes first. */
const MARKDOWN_HTML_CACHE = new Map<string, string>();

/** The few attributes that may stay, each with its test. */
const KEPT: Record<string, [name: string, test: RegExp]> = {
  A: ["href", /^https:\/\//i],
  OL: ["start", /^\d{1,9}$/],
};

/** The second wall: whatever the renderer let through, nothing here can run or load. */
export function sanitizeAssistantMarkdown(root: ParentNode): void {
  for (const element of root.querySelectorAll(DROPPED)) element.remove();
  for (const element of root.querySelectorAll("*")) {
    if (!ASSISTANT_MARKDOWN_ALLOWED.has(element.tagName.toUpperCase())) {
      element.replaceWith(document.createTextNode(element.textContent ?? ""));
      continue;
    }
    const [name, test] = KEPT[element.tagName] ?? [];
    const value = name ? (element.getAttribute(name) ?? "") : "";
    for (const attribute of [...element.attributes]) element.removeAttribute(attribute.name);
    if (name && test?.test(value)) element.setAttribute(name, value);
    if (element.tagName === "A") {
      // The desktop opens what wants a window of its own in the user's browser.
      element.setAttribute("target", "_blank");
      element.setAttribute("rel", "noopener noreferrer");
    }
  }
}

export function renderAssistantMarkdown<Host extends HTMLElement>(host: Host, content: unknown): Host {
  const key = String(content ?? "");
  let markup = MARKDOWN_HTML_CACHE.get(key);
  if (markup === undefined) {
    const template = document.createElement("template");
    template.innerHTML = assistantMarkdownMarkup(key);
    sanitizeAssistantMarkdown(template.content);
    if (key.length > LONGEST_CACHED) {
      host.replaceChildren(template.content);
      return host;
    }
    markup = template.innerHTML;
  }
  MARKDOWN_HTML_CACHE.delete(key);
  MARKDOWN_HTML_CACHE.set(key, markup);
  if (MARKDOWN_HTML_CACHE.size > MARKDOWN_CACHE_LIMIT) {
    MARKDOWN_HTML_CACHE.delete(MARKDOWN_HTML_CACHE.keys().next().value!);
  }
  host.innerHTML = markup;
  return host;
}

/** A new block with a rendered reply. */
export function assistantMarkdownElement(content: unknown, extraClass = ""): HTMLElement {
  const block = document.createElement("div");
  block.className = `chat-markdown ${extraClass}`.trim();
  return renderAssistantMarkdown(block, content);
}

export function installMarkdown(shell: Shell): void {
  Object.assign(shell.replica, { renderAssistantMarkdown });
}
