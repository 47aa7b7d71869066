// Reading a film's index.html as text, and putting the runtime into it.
import { readFileSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { isFile } from "../../../../../_shared/files";
import { CommandError } from "../../../../../_shared/front";
import { unescapeHtml } from "../../../../../_shared/in-page";
import type { EngineConfig } from "../../runtime/contract";

export const LIVE: EngineConfig = { video: "live", lenient: true };

/** The absolute path of a folder that holds a film. */
export function filmFolder(folder = "."): string {
  const root = resolve(folder);
  if (!isFile(join(root, "index.html"))) throw new CommandError(`no index.html in ${root}`);
  return root;
}

export const readComposition = (root: string) =>
  readFileSync(join(root, "index.html"), "utf8").replace(/^\uFEFF/, "");

/** The page with blanks for its scripts and comments: a tag found here is real, and stands at the same place. */
export const markupOf = (html: string) =>
  html.replace(/<!--[\s\S]*?-->|<script\b[\s\S]*?<\/script\s*>/gi, (hidden) => " ".repeat(hidden.length));

export const scriptElement = (text: string, attributes = "") =>
  `<script${attributes}>${text.replace(/<(?=\/script|!--)/gi, "<\\")}</script>`;

export function headingOf(root: string, html: string) {
  const markup = markupOf(html);
  const size = (name: string) => Number(markup.match(new RegExp(`data-${name}\\s*=\\s*["'](\\d+)`))?.[1]);
  const title = unescapeHtml(markup.match(/<title\b[^>]*>([^<]*)/i)?.[1].trim() ?? "");
  return { width: size("width") || 1920, height: size("height") || 1080, title: title || basename(root) };
}

/** The page with the runtime before all its own scripts, and the scripts of `first` before that. */
export function withRuntime(
  html: string,
  engine: string,
  config: EngineConfig,
  first: string[] = [],
): string {
  const runtime = readFileSync(join(engine, "runtime/om-engine.js"), "utf8");
  const scripts = [...first, `window.__omConfig = ${JSON.stringify(config)};`, runtime];
  const markup = markupOf(html);
  const tag = /<head(?:\s[^>]*)?>/i.exec(markup) ?? /^\s*<!doctype[^>]*>/i.exec(markup);
  const at = tag ? tag.index + tag[0].length : 0;
  return html.slice(0, at) + scripts.map((text) => scriptElement(text)).join("") + html.slice(at);
}
