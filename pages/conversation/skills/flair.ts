/*
 * Draws chips and a ghost text behind a textarea, which cannot mark up its own words. The text is
 * laid out again in a mirror element with the same width and font, and the mirror's boxes are
 * measured. From these, positioned markup goes into a paint layer. Both layers are made at the
 * first need and reused for the same input.
 */
import { escapeHtml } from "../../shell/markup";
import type { CommandRange } from "./ranges";

/**
 * The properties that decide where the text wraps. If one differed in the mirror, the chips would
 * drift from their words.
 */
const COPIED = [
  "padding",
  "font-family",
  "font-size",
  "font-weight",
  "font-style",
  "letter-spacing",
  "line-height",
  "text-transform",
];

interface Layers {
  /** What is seen behind the text. */
  paint: HTMLElement;
  /** The same text once more, laid out but never seen: it tells where each word stands. */
  mirror: HTMLElement;
}

/**
 * Held weakly, so an input that is gone can be collected along with its entry.
 */
const layersOf = new WeakMap<HTMLTextAreaElement, Layers>();

function ensureLayers(input: HTMLTextAreaElement): Layers {
  const known = layersOf.get(input);
  if (known) return known;
  const [paint, mirror] = ["composer-flair", "composer-mirror"].map((name) => {
    const layer = document.createElement("div");
    layer.className = name;
    layer.setAttribute("aria-hidden", "true");
    input.before(layer);
    return layer;
  });
  layersOf.set(input, { paint, mirror });
  return { paint, mirror };
}

const pixels = (box: Record<string, number>) =>
  Object.entries(box)
    .map(([name, value]) => `${name}:${value}px`)
    .join(";");

/** Draws the commands of a text as chips behind it, and after its end what Tab would add. */
export function paintFlair(input: HTMLTextAreaElement, ranges: readonly CommandRange[], ghost: string): void {
  // With nothing to draw, no layers are made, and existing paint is just hidden.
  if (ranges.length === 0 && !ghost) {
    const layers = layersOf.get(input);
    if (layers) layers.paint.hidden = true;
    return;
  }
  const { paint, mirror } = ensureLayers(input);
  paint.hidden = false;
  const style = getComputedStyle(input);
  const place = { left: input.offsetLeft, top: input.offsetTop, width: input.clientWidth };
  paint.style.cssText = pixels({ ...place, height: input.clientHeight });
  // Assigning cssText drops earlier inline styles, so the copied properties must follow it. The
  // mirror gets no height and grows with the text.
  mirror.style.cssText = pixels(place);
  for (const name of COPIED) mirror.style.setProperty(name, style.getPropertyValue(name));

  const { value } = input;
  let at = 0;
  let copy = "";
  // The ranges must be in ascending order without overlap, since each one continues where the last
  // ended.
  for (const { start, end } of ranges) {
    copy += `${escapeHtml(value.slice(at, start))}<span>${escapeHtml(value.slice(start, end))}</span>`;
    at = end;
  }
  // The zero-width space gives the end mark a box to measure, even after an empty text or a line
  // break.
  mirror.innerHTML = `${copy}${escapeHtml(value.slice(at))}<i>\u200b</i>`;

  const origin = mirror.getBoundingClientRect();
  const chips = [...mirror.querySelectorAll("span")]
    .flatMap((word) => [...word.getClientRects()])
    .filter(({ width }) => width > 0)
    .map(({ left, top, width, height }) => {
      // A word at 100, 40 of size 60 by 18, in a mirror at 20, 10 without scrolling, gets a chip
      // at 75, 28 of size 70 by 22.
      const box = {
        left: left - origin.left - 5,
        top: top - origin.top - input.scrollTop - 2,
        width: width + 10,
        height: Math.max(height, 16) + 4,
      };
      return `<span class="command-chip" style="${pixels(box)}"></span>`;
    });
  paint.innerHTML = chips.join("") + (ghost ? ghostMarkup(input, mirror, style, ghost) : "");
}

/** The ghost begins where the text ends and wraps like it. */
function ghostMarkup(
  input: HTMLTextAreaElement,
  mirror: HTMLElement,
  style: CSSStyleDeclaration,
  ghost: string,
): string {
  const origin = mirror.getBoundingClientRect();
  const caret = mirror.querySelector("i")!.getBoundingClientRect();
  const padding = [style.paddingLeft, style.paddingRight].map((value) => Number.parseFloat(value) || 0);
  // A line height of "normal" is no number, so the measured caret height is used, then 20.
  const line = Number.parseFloat(style.lineHeight) || caret.height || 20;
  // The block spans the full text width, and the indent moves just its first line to the caret.
  // With a width of 300, paddings of 12 and the caret at 80, it is 276 wide and indented by 68.
  const box = {
    left: padding[0],
    top: caret.top - (line - caret.height) / 2 - origin.top - input.scrollTop,
    width: Math.max(40, input.clientWidth - padding[0] - padding[1]),
    "text-indent": Math.max(0, caret.left - origin.left - padding[0]),
    "line-height": line,
    "font-size": Number.parseFloat(style.fontSize) || 13,
  };
  return `<p class="composer-ghost" style="${pixels(box)}">${escapeHtml(ghost)}<small>按<kbd>Tab</kbd>键入</small></p>`;
}
