/*
 * Builds one SVG text from the children of a stage, kept in their order so that they stack as on
 * the page. Visible SVG layers are cloned, a painter's canvas is replaced by the markup of its
 * layer, and other canvases become PNG images. The page's styles are copied in, and nested groups
 * repeat the classes and the theme that their selectors rely on. `mountPainter` calls
 * `controller.snapshot()` first, since the markup is read as it stands.
 */
import { REDRAW } from "../shaders/redraw";
import type { PainterLayer } from "./paint";

export interface ExportOptions {
  gl?: boolean;
  background?: boolean;
}

function svgElement(
  tag: string,
  attributes: Record<string, string | number>,
  children: (Node | string)[] = [],
) {
  const element = document.createElementNS("http://www.w3.org/2000/svg", tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  element.append(...children);
  return element;
}

/**
 * Clones the children, because appending the originals would take them out of the page.
 */
const groupOf = (svg: SVGSVGElement) =>
  svgElement(
    "g",
    { class: svg.getAttribute("class") ?? "" },
    [...svg.childNodes].map((child) => child.cloneNode(true)),
  );

/** The stage as one SVG document. The markup of the canvas layers must be up to date. */
export function exportStage(
  stage: HTMLElement,
  layers: PainterLayer[],
  [width, height]: number[],
  { gl = true, background = true }: ExportOptions,
): string {
  const pieces = [...stage.children].flatMap((child) => {
    // A hidden SVG layer can be one that the painter kept beside its canvas; taking both would
    // draw it twice.
    if (child instanceof SVGSVGElement) return child.style.visibility === "hidden" ? [] : [groupOf(child)];
    if (!(child instanceof HTMLCanvasElement)) return [];
    const layer = layers.find(({ canvas }) => canvas === child);
    if (layer) return [groupOf(layer.svg)];
    if (!gl || child.width <= 1 || getComputedStyle(child).display === "none") return [];
    // Listeners run before `dispatchEvent` returns, so the picture is fresh when it is read; a
    // WebGL buffer may be empty once it has been shown.
    child.dispatchEvent(new Event(REDRAW));
    const href = child.toDataURL("image/png");
    return [svgElement("image", { href, x: 0, y: 0, width, height, preserveAspectRatio: "none" })];
  });
  const css = [...document.querySelectorAll("style")]
    .map((style) => style.textContent)
    .join("\n")
    .replace(/<\/style/gi, "");
  const theme = stage.closest("[data-theme]")?.getAttribute("data-theme") ?? "dark";
  // Without a plate around it the stage itself is asked for the card colour, and white is the last
  // resort.
  const plate = getComputedStyle(stage.closest(".iso-plate") ?? stage);
  const card = svgElement("rect", {
    width,
    height,
    fill: plate.getPropertyValue("--iso-card").trim() || "#fff",
  });
  const root = svgElement("svg", { viewBox: `0 0 ${width} ${height}`, width, height }, [
    svgElement("style", {}, [css]),
    svgElement("g", { class: "iso", "data-theme": theme }, [
      svgElement("g", { class: "iso-plate", style: "padding:0;box-shadow:none" }, [
        ...(background ? [card] : []),
        svgElement("g", { class: stage.getAttribute("class") ?? "" }, pieces),
      ]),
    ]),
  ]);
  return new XMLSerializer().serializeToString(root);
}
