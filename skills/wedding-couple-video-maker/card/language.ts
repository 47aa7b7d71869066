/*
 * Picks the language from the address and puts the page into it. The page is written in Chinese,
 * and those texts are the keys, so only English needs a walk through the body.
 */
import { byId } from "../../_shared/elements";
import { EN } from "./english";

export const LANG = new URLSearchParams(location.search).get("lang") === "en" ? "en" : "zh";

/**
 * A text without an entry comes back unchanged; own keys only, so a word like "constructor" finds
 * nothing inherited.
 */
export const tr = (text: string) => (LANG === "en" && Object.hasOwn(EN, text) ? EN[text] : text);

function translateBody() {
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    if (node.parentElement?.closest("script, style, #cardBody, #langToggle")) continue;
    // Swaps only the trimmed part, keeping the spaces around it.
    node.data = node.data.replace(node.data.trim(), tr);
  }
  for (const name of ["placeholder", "aria-label"]) {
    for (const one of document.querySelectorAll(`[${name}]`))
      one.setAttribute(name, tr(one.getAttribute(name) ?? ""));
  }
}

export function translateStatic(): void {
  const isEnglish = LANG === "en";
  document.documentElement.lang = isEnglish ? "en" : "zh-CN";
  document.title = tr(document.title);
  if (isEnglish) translateBody();
  const other = new URL(location.href);
  // Changes this one parameter and keeps the others.
  other.searchParams.set("lang", isEnglish ? "zh" : "en");
  Object.assign(byId("langToggle"), { href: other.href, textContent: isEnglish ? "中文" : "English" });
}
