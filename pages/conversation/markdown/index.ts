/*
 * Turns the Markdown of a reply into sanitized markup inside a host element. The text is rendered
 * into a detached template, stripped there of everything off the allowed list, and only then put
 * on the page. Results are shared through a module-wide cache keyed by the source text, so a
 * repeated reply skips both steps.
 */
import type { Shell } from "../../shell/shell";
import { assistantMarkdownMarkup } from "./blocks";

const MARKDOWN_CACHE_LIMIT = 200;
const LONGEST_CACHED = 60_000;

export const ASSISTANT_MARKDOWN_ALLOWED = new Set(
  "P BR HR H1 H2 H3 UL OL LI BLOCKQUOTE PRE CODE STRONG EM TABLE THEAD TBODY TR TH TD".split(" "),
);
const DROPPED =
  "script, style, iframe, object, embed, form, input, button, textarea, select, option, svg, math, link, meta";

/** Finished markup by the text that it was made from; the longest unused comes first. */
const MARKDOWN_HTML_CACHE = new Map<string, string>();

/** The second wall: whatever the renderer let through, nothing here can run or load. */
export function sanitizeAssistantMarkdown(root: ParentNode): void {
  // These go first, contents included: the loop below turns unknown elements into their text,
  // which would put a script's source on the page.
  for (const element of root.querySelectorAll(DROPPED)) element.remove();
  for (const element of root.querySelectorAll("*")) {
    if (!ASSISTANT_MARKDOWN_ALLOWED.has(element.tagName.toUpperCase())) {
      element.replaceWith(document.createTextNode(element.textContent ?? ""));
      continue;
    }
    // The attribute list is live, so removing from it directly would skip entries; hence the copy.
    for (const { name, value } of [...element.attributes]) {
      const isListStart = element.tagName === "OL" && name === "start" && /^\d{1,9}$/.test(value);
      if (!isListStart) element.removeAttribute(name);
    }
  }
}

export function renderAssistantMarkdown<Host extends HTMLElement>(host: Host, content: unknown): Host {
  const key = String(content ?? "");
  let markup = MARKDOWN_HTML_CACHE.get(key);
  if (markup === undefined) {
    // Content of a template is inert: no script runs and no image loads before the sanitizing.
    const template = document.createElement("template");
    template.innerHTML = assistantMarkdownMarkup(key);
    sanitizeAssistantMarkdown(template.content);
    // Longer texts are rendered anew each time and never enter the cache, which bounds its memory.
    if (key.length > LONGEST_CACHED) {
      host.replaceChildren(template.content);
      return host;
    }
    markup = template.innerHTML;
  }
  // A Map keeps insertion order, so deleting and setting again moves the key to the end. The first
  // key is then the longest unused, and it goes when the 201st entry arrives.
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
