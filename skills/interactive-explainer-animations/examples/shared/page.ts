// How a build assembles and writes its page. This is bundled into the build, so `import.meta.url` is the build's.
import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { type PageOptions, pageHtml } from "../../kit/iso-kit";

const PLACEHOLDER = "__DATA__";

const beside = (name: string) => new URL(name, import.meta.url);
const textOf = (name: string) => readFileSync(beside(name), "utf8");

export const hasFlag = (flag: string) => process.argv.slice(2).includes(flag);

/** The style sheet `<name>.css` as an element of the page's body. */
export const styleBlock = (name: string) => `<style>${textOf(`${name}.css`)}</style>`;

/** A figure module as text of the page's script. */
export const moduleScript = (name: string) => textOf(`${name}.mjs`).replace(/^export /gm, "");

/** The kit's lathe as the object `G`, because its names would meet those of the isometric module. */
export function latheScript() {
  const text = textOf("../../kit/lathe.mjs").replace(/^export const \{[^}]*\} =/m, "return");
  return `const G = (() => {\n${text}})();\n`;
}

/** The page script `<name>.mjs` with its data filled in. */
export function liveScript(data: unknown, name = "live") {
  const text = textOf(`${name}.mjs`);
  if (!text.includes(PLACEHOLDER)) throw new Error(`${name}.mjs has no ${PLACEHOLDER}`);
  // A function, or a "$" in the data would be read as a pattern. "<!--" would keep the script element from ending.
  return text.replace(PLACEHOLDER, () => JSON.stringify(data).replaceAll("<!--", "\\u003c!--"));
}

/** Writes `<name>.html`, or with `--light` `<name>-light.html`. An earlier page stays until the new one is whole. */
export function writePage(name: string, page: Omit<PageOptions, "theme">) {
  const light = hasFlag("--light");
  const file = `${name}${light ? "-light" : ""}.html`;
  const html = pageHtml({ ...page, theme: light ? "light" : "dark" });
  const draft = beside(`${file}.${process.pid}.tmp`);
  try {
    writeFileSync(draft, html);
    renameSync(draft, beside(file));
  } finally {
    rmSync(draft, { force: true });
  }
  return { file, kb: Math.round(html.length / 1024) };
}
