/*
 * Draws the figure in given states as grey pictures and measures the regions where they differ
 * abruptly. `render` sets the state, packs the layers into a standalone SVG and reads its pixels
 * back; `first` compares two such pictures and `second` three. The number from `plant` can be
 * passed on as `hide`, so that a part goes missing from one picture. The canvas, the latest three
 * pictures of a sweep and the first core found are kept between calls, and `dumped` exports that
 * core.
 */
import { bendOf, firstDifference, type Luminance, secondDifference } from "./differences";
import { SVG } from "./flatten";
import { figureOf, penOf, type Region, type State } from "./stage";

/** From this many pixels a second difference is a core. */
const CORE = 6;

function svgElement(
  name: string,
  attributes: Record<string, string | number>,
  ...children: (Node | string)[]
): Element {
  const element = document.createElementNS(SVG, name);
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value));
  element.append(...children);
  return element;
}

/** The stage's layers as one SVG file. */
function snapshot(): string {
  const { svgs, W, H, w, h, theme } = figureOf();
  // An SVG shown as an image sees none of the page's styles, so they travel inside it.
  const css = [...document.querySelectorAll("style")].map((style) => style.textContent).join("\n");
  // Each layer becomes a group that keeps its class, for the style rules to match. The clone's
  // children move into it, and the page keeps its own.
  const layers = svgs.map((svg) =>
    svgElement("g", { class: svg.getAttribute("class") ?? "" }, ...svg.cloneNode(true).childNodes),
  );
  const root = svgElement(
    "svg",
    {
      viewBox: `0 0 ${W} ${H}`,
      width: w,
      height: h,
      class: "iso iso-svg",
      "data-theme": theme,
      style: "--iso-paper:var(--iso-card)",
    },
    svgElement("style", {}, css),
    svgElement("rect", { width: W, height: H, style: "fill:var(--iso-card)" }),
    ...layers,
  );
  return new XMLSerializer().serializeToString(root);
}

let pen: CanvasRenderingContext2D | undefined;

export async function render(state: State, hide?: number): Promise<Luminance> {
  const { stage, C, w, h } = figureOf();
  C.set(state);
  // Part 0 can be hidden too, hence the test for undefined.
  const hidden = hide === undefined ? null : stage.querySelector(`[data-p="${hide}"]`);
  hidden?.setAttribute("display", "none");
  const address = URL.createObjectURL(new Blob([snapshot()], { type: "image/svg+xml" }));
  // There is no await since the part was hidden, so the page never paints a frame without it.
  hidden?.removeAttribute("display");
  const image = Object.assign(new Image(), { src: address });
  // Drawing before the image is decoded would leave the canvas blank.
  await image.decode();
  pen ??= penOf(w, h);
  pen.clearRect(0, 0, w, h);
  pen.drawImage(image, 0, 0, w, h);
  URL.revokeObjectURL(address);
  const { data } = pen.getImageData(0, 0, w, h);
  const luminance = new Float32Array(w * h);
  for (let i = 0; i < luminance.length; i++)
    luminance[i] = 0.2126 * data[4 * i] + 0.7152 * data[4 * i + 1] + 0.0722 * data[4 * i + 2];
  return luminance;
}

/** The part whose vanishing is the control: the largest of the topmost live layer. */
export function plant(): number | undefined {
  const parts = [...(figureOf().live.at(-1)?.querySelectorAll<SVGGraphicsElement>("[data-p]") ?? [])];
  const areas = parts.map((part) => part.getBBox()).map(({ width, height }) => width * height);
  // Of equal areas the first part wins.
  return parts.length ? Number(parts[areas.indexOf(Math.max(...areas))].dataset.p) : undefined;
}

export async function first(a: State, b: State, hide?: number): Promise<Region> {
  return firstDifference(await render(a), await render(b, hide), figureOf().w);
}

/** A sweep moves on by one angle a call, so two of its three pictures are there already. */
let recent = new Map<number, Luminance>();
let firstCore: Record<string, Luminance> | undefined;

export async function second(...angles: [number, number, number]): Promise<Region & { core: boolean }> {
  const pictures: Luminance[] = [];
  // After 10, 11, 12 a call with 11, 12, 13 renders only 13. Angles must be exactly equal numbers
  // to be found again.
  for (const angle of angles) pictures.push(recent.get(angle) ?? (await render(angle)));
  recent = new Map(angles.map((angle, i) => [angle, pictures[i]]));
  const [a, b, c] = pictures;
  const region = secondDifference(a, b, c, figureOf().w);
  const core = region.n >= CORE;
  // The bend is stored four times as strong to be visible; from 64 on it shows as white.
  if (core) firstCore ??= { a, b, c, e: bendOf(a, b, c).map((bend) => 4 * bend) };
  return { ...region, core };
}

/** The pictures of the first core as PNG in base64, by their key. */
export function dumped(): [key: string, png: string][] {
  const { w, h } = figureOf();
  return Object.entries(firstCore ?? {}).map(([key, luminance]) => {
    const grey = Uint8ClampedArray.from({ length: 4 * w * h }, (_, i) =>
      i % 4 === 3 ? 255 : luminance[i >> 2],
    );
    const sheet = penOf(w, h);
    sheet.putImageData(new ImageData(grey, w, h), 0, 0);
    return [key, sheet.canvas.toDataURL().split(",")[1]];
  });
}
