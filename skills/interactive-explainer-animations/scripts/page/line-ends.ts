// A texture line must end on a stroke, a dot or an outline, or under something that is painted over it.
import { rounded } from "../../kit/geometry/numbers";
import { distanceToEdge } from "../../kit/geometry/polygons";
import { distance2, type Flat } from "../../kit/geometry/vectors";
import { SVG } from "./flatten";
import { mapped, opacityOf, Strokes } from "./strokes";

/** Lengths are in units of the view box. */
export interface LineOptions {
  select?: string | null;
  /** The largest gap of an end that rests on something. */
  tolerance?: number;
  /** A straight line up to `mark` long needs only one end, within `root`. */
  root?: number;
  mark?: number;
  /** The opacities from which a line is examined, and from which a fill hides an end. */
  least?: number;
  cover?: number;
  /** Rings the floating ends, in an overlay that stays. */
  show?: boolean;
}

export interface FloatingEnd {
  what: string;
  d: string;
  end: "start" | "end";
  mark: boolean;
  /** Infinite when nothing is near; outside the page that arrives as null. */
  gap: number | null;
  /** From the examined element's top left corner, in CSS pixels. */
  at: number[];
  opacity: number;
  length: number;
}

export interface LineReport {
  ends: number;
  lines: number;
  problems: FloatingEnd[];
}

const TEXTURE = ".iso-line:not(.iso-edge,.iso-bevel,.iso-crease,.tb-edge)";

function describe(line: SVGElement): string {
  const holder = line.closest<SVGElement>("[data-part],[data-name],[data-item],.it");
  const { part, name, item, k = "" } = holder?.dataset ?? {};
  const where = holder && holder !== line ? `in ${part ?? name ?? item ?? `it k ${k}`}` : "";
  return [line.getAttribute("class"), line.dataset.tone, where].filter(Boolean).join(" ");
}

function isHidden(line: Element, point: Flat, within: Element, cover: number): boolean {
  for (const element of document.elementsFromPoint(...point)) {
    if (element === line) break;
    if (!(element instanceof SVGGeometryElement)) continue;
    const { fill, fillOpacity } = getComputedStyle(element);
    const matrix = element.getScreenCTM();
    if (!matrix || fill === "none" || Number(fillOpacity) * opacityOf(element, within) < cover) continue;
    if (element.isPointInFill(new DOMPoint(...mapped(matrix.inverse(), point)))) return true;
  }
  return false;
}

function ring(points: Flat[]) {
  const overlay = document.createElementNS(SVG, "svg");
  overlay.setAttribute("data-line-ends", "");
  overlay.style.cssText = `position:fixed;left:0;top:0;width:${innerWidth}px;height:${innerHeight}px;pointer-events:none;z-index:2147483647;overflow:visible`;
  overlay.innerHTML = points
    .map(([x, y]) => `<circle cx="${x}" cy="${y}" r="5" fill="none" stroke="#ff0050" stroke-width="1.5"/>`)
    .join("");
  (document.body ?? document.documentElement).append(overlay);
}

export function removeRings(): void {
  for (const overlay of document.querySelectorAll("[data-line-ends]")) overlay.remove();
}

export function lineEnds({
  select,
  tolerance = 1,
  root = 2,
  mark = 7,
  least = 0.3,
  cover = 0.5,
  show = false,
}: LineOptions = {}): LineReport {
  const within = select
    ? document.querySelector(select)
    : (document.querySelector(".iso-plate") ?? document.body ?? document.documentElement);
  if (!within) throw new Error(`Line target not found: ${select}`);
  const corner = within.getBoundingClientRect();
  const strokes = new Strokes(within);
  const { scale } = strokes;
  const lines = strokes.all.filter(({ element, opacity }) => opacity >= least && element.matches(TEXTURE));

  // The point test must meet what is painted, and nothing else, whatever the page allows the pointer.
  const style = document.createElementNS(SVG, "style");
  const scope = `:is(${select || ".iso-plate"})`;
  style.textContent = `${scope} *{pointer-events:none!important}${scope} svg,${scope} svg *,svg${scope} *{pointer-events:visiblePainted!important}`;
  (document.head ?? document.documentElement).append(style);

  let ends = 0;
  const floating: (FloatingEnd & { gap: number; point: Flat })[] = [];
  for (const line of lines) {
    const { element, points, lengths } = line;
    const tips = { start: points[0], end: points[points.length - 1] };
    const length = lengths[lengths.length - 1] / scale;
    if (line.closed || points.length < 2 || distance2(tips.start, tips.end) < 0.05 * scale || length < 0.2)
      continue;
    const isMark =
      length <= mark && points.every((point) => distanceToEdge(point, tips.start, tips.end) <= 0.15 * scale);
    const free = element.getAttribute("data-free");
    const loose = (["start", "end"] as const).flatMap((end) => {
      if (free === "" || free === "both" || free === end) return [];
      ends++;
      const gap = strokes.clearance(line, end, Math.max(tolerance, root) * scale) / scale;
      return gap > (isMark ? root : tolerance) && !isHidden(element, tips[end], within, cover)
        ? [{ end, gap, point: tips[end] }]
        : [];
    });
    if (isMark && loose.length < 2) continue;
    for (const found of loose) {
      floating.push({
        ...found,
        what: describe(element),
        d: (element.getAttribute("d") ?? "").slice(0, 36),
        mark: isMark,
        at: [rounded(found.point[0] - corner.left, 1), rounded(found.point[1] - corner.top, 1)],
        opacity: rounded(line.opacity, 2),
        length: rounded(length, 1),
      });
    }
  }
  style.remove();

  floating.sort((a, b) => b.gap - a.gap || 0);
  if (show) ring(floating.map(({ point }) => point));
  return {
    ends,
    lines: new Set(lines.map(({ element }) => element)).size,
    problems: floating.map(({ point: _, ...problem }) => problem),
  };
}
