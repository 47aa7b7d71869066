/*
 * Wraps figures in HTML: a plate with corner labels and a legend, or a complete page with its
 * styles and script inline. Labels, titles and captions are plain text and get escaped, while
 * bodies are inserted as ready markup. A plate can thus serve as the body of a page, which
 * supplies the stylesheet that the plate itself does not carry.
 */
import { element, escaped, leaf } from "./markup";
import type { Theme } from "./styles";
import { ISO_CSS, PAGE_CSS } from "./theme";

export type KeyMark =
  "raised" | "flat" | "lit" | "edge" | "dim" | "dotted" | "dashed" | "red" | "green" | "blue";

export interface LegendKey {
  mark: KeyMark;
  label: string;
}

export interface PlateOptions {
  fig: string;
  title?: string;
  hint?: string;
  readout?: string;
  keys?: readonly LegendKey[];
  caption?: string;
  body: string;
}

export interface PageOptions {
  title: string;
  theme?: Theme;
  body: string;
  script?: string;
  width?: number;
}

export function swatchPaths(mark: KeyMark): { class?: string; d: string }[] {
  if (mark === "raised" || mark === "lit") {
    return [
      { d: "M2 4.5 8 1.5 14 4.5 14 6 8 9 2 6Z" },
      { class: "iso-swatch-crease", d: "M2 4.5 8 7.5 14 4.5" },
    ];
  }
  // Apart from the flat mark, the remaining ones share one level stroke and differ by the
  // data-mark attribute on their swatch.
  return [{ d: mark === "flat" ? "M2 6.5 8 3.5 14 6.5 8 9.5Z" : "M1.5 5h13" }];
}

function keyHtml({ mark, label }: LegendKey): string {
  const attributes = { class: "iso-swatch", "data-mark": mark, viewBox: "0 0 16 10", "aria-hidden": true };
  const swatch = element(
    "svg",
    attributes,
    swatchPaths(mark).map((path) => leaf("path", path)),
  );
  return element("span", { class: "iso-key" }, swatch + escaped(label));
}

export function plateHtml({
  fig,
  title,
  hint,
  readout = "",
  keys = [],
  caption,
  body,
}: PlateOptions): string {
  // The readout corner is written even when its text is empty, and it alone carries the
  // data-readout attribute, by which a script can find it.
  const corner = (name: string, text: string) =>
    `<span class="iso-plate-corner" data-corner="${name}"${name === "readout" ? " data-readout" : ""}>${escaped(text)}</span>`;
  const corners = element("div", { class: "iso-plate-corners", "aria-hidden": true }, [
    corner("fig", fig ?? ""),
    title ? corner("title", title) : "",
    hint ? corner("hint", hint) : "",
    corner("readout", readout),
  ]);
  // Without keys and caption this stays an empty string, and the figure then gets no figcaption at
  // all.
  const legend =
    (keys.length ? element("span", { class: "iso-keys" }, keys.map(keyHtml)) : "") +
    (caption ? element("span", { class: "iso-caption" }, escaped(caption)) : "");
  return element("figure", { class: "iso-figure" }, [
    element("div", { class: "iso-plate" }, corners + body),
    legend && element("figcaption", { class: "iso-legend" }, legend),
  ]);
}

/** A whole page that needs no other file. */
export function pageHtml({ title, theme = "dark", body, script = "", width = 650 }: PageOptions): string {
  const head = element("head", {}, [
    '<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">',
    element("title", {}, escaped(title)),
    element("style", {}, ISO_CSS + PAGE_CSS.replace("__WIDTH__", String(width))),
  ]);
  // An HTML parser ends a script at the first closing script tag, even inside a string. The added
  // backslash hides such a tag from it, and within a JavaScript string the value stays the same.
  const content = element("body", { class: "iso", "data-theme": theme }, [
    element("main", { class: "iso-page" }, body),
    script && element("script", { type: "module" }, script.replace(/<\/(script)/gi, "<\\/$1")),
  ]);
  return `<!doctype html>${element("html", { lang: "en" }, head + content)}`;
}
