// The page's markup, put together from the parts that lie beside their scripts.
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** The line icons of the page, one symbol each. */
function sprite() {
  const icons = JSON.parse(readFileSync(join(root, "pages/icons.json"), "utf8"));
  const symbols = Object.entries(icons).map(([name, source]) => {
    const svg = readFileSync(join(root, "node_modules/lucide-static/icons", `${source}.svg`), "utf8");
    const inner = svg.slice(svg.indexOf(">", svg.indexOf("<svg")) + 1, svg.lastIndexOf("</svg>"));
    return `<symbol id="i-${name}" viewBox="0 0 24 24">${inner.replace(/\s+/g, " ").trim()}</symbol>`;
  });
  return `<svg class="icon-sprite" aria-hidden="true">${symbols.join("")}</svg>`;
}

/** `<!-- include path -->` pulls in another file of pages/, `icons` the line icons. */
export function assemble(name) {
  if (name === "icons") return sprite();
  const markup = readFileSync(join(root, "pages", name), "utf8");
  return markup.replace(/^[ \t]*<!-- include (\S+) -->/gm, (_, part) => assemble(part));
}
