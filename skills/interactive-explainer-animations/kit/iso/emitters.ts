/*
 * Turns path data and styles into strings of SVG. The styles module works out the attributes and
 * the markup helpers write them, while the functions here settle how the parts nest and in which
 * order they paint, since SVG lays later siblings over earlier ones. Children and figure bodies go
 * in as ready markup, so any plain text in them must be escaped beforehand; face text is escaped
 * here.
 */
import { fixed } from "../geometry/numbers";
import type { SolidPaths } from "../geometry/path-text";
import type { Flat } from "../geometry/vectors";
import { type Attributes, byOpacity, classes, element, escaped, flag, leaf } from "./markup";
import {
  type Dot,
  type DotStyle,
  dotShapes,
  type FaceTextStyle,
  type LineStyle,
  lineAttributes,
  type SolidStyle,
  solidLayers,
  type Theme,
  type WireStyle,
  wireShape,
} from "./styles";
import { ISO_CSS } from "./theme";

export type Faded = { d: string; alpha: number } | [d: string, alpha: number];

export interface FigureOptions {
  width: number;
  height: number;
  label: string;
  body: string | readonly string[];
  /** With a theme the figure carries the stylesheet and is a file of its own. */
  standalone?: Theme | false;
  className?: string;
}

/**
 * The inner markup sits between the layers and the edge, so artwork placed on the solid covers its
 * faces while the edge line stays on top.
 */
export function solidSvg(paths: SolidPaths, style: SolidStyle = {}): string {
  const { group, under, edge } = solidLayers(paths, style);
  return element("g", group, [
    ...under.map((layer) => leaf("path", layer)),
    style.inner ?? "",
    leaf("path", edge),
  ]);
}

export const lineSvg = (d: string, style: LineStyle = {}): string =>
  d ? leaf("path", lineAttributes(d, style)) : "";

/**
 * The opacity is compared with undefined, so an alpha of 0 is still written. Attributes left
 * undefined vanish from the markup.
 */
export function dotsSvg(dots: readonly Dot[], { tone = "mid", ...style }: DotStyle = {}): string {
  const circles = dotShapes(dots, style).map(({ circle, alpha, delay }) =>
    leaf("circle", {
      ...circle,
      "fill-opacity": alpha === undefined ? undefined : fixed(alpha, 2),
      "data-pulse": flag(delay),
      style: delay && `--pulse-at:${delay}`,
    }),
  );
  return element("g", { class: "iso-dots", "data-tone": tone }, circles);
}

export function fadedSvg(list: readonly Faded[], style: LineStyle = {}): string {
  const lines = list.map((line) => (Array.isArray(line) ? { d: line[0], alpha: line[1] } : line));
  // Lines of one opacity level share a single path: 0.33 and 0.36 both snap to 0.35. A level of 1
  // needs no group around it.
  return byOpacity(lines.filter(({ d, alpha }) => d && alpha > 0.02))
    .map(([level, d]) =>
      level < 1 ? groupSvg(lineSvg(d, style), { opacity: fixed(level, 2) }) : lineSvg(d, style),
    )
    .join("");
}

export function wireSvg(
  from: Flat,
  to: Flat,
  { tone = "lo", dotted, dashed, flow, ...style }: WireStyle = {},
): string {
  const { d, caps } = wireShape(from, to, style);
  // The tone goes on the group as well as on the line, and the caps come last so that they cover
  // the line's ends.
  return element("g", { class: "iso-wire", "data-tone": tone }, [
    lineSvg(d, { tone, dotted, dashed, flow }),
    ...caps.map((cap) => leaf("circle", cap)),
  ]);
}

export function faceTextSvg(
  transform: string,
  text: string | number,
  { size = 3, tone = "mid", anchor = "start" }: FaceTextStyle = {},
): string {
  return element(
    "text",
    { class: "iso-face-text", "data-tone": tone, transform, "font-size": size, "text-anchor": anchor },
    escaped(text),
  );
}

export const groupSvg = (children: string | readonly string[], extra: Attributes = {}): string =>
  element("g", extra, children);

export function figureSvg({
  width,
  height,
  label,
  body,
  standalone = false,
  className,
}: FigureOptions): string {
  // Without a theme the false value drops out of both the class list and the attributes, and the
  // figure relies on the styles of its page.
  const attributes = {
    xmlns: "http://www.w3.org/2000/svg",
    class: classes("iso-svg", standalone && "iso", className),
    "data-theme": standalone,
    viewBox: `0 0 ${width} ${height}`,
    role: "img",
    "aria-label": label,
  };
  return element("svg", attributes, [standalone ? element("style", {}, ISO_CSS) : "", body].flat());
}
