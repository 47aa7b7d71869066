/*
 * Draws the connections between nodes as SVG curves, and the line that follows the pointer while a
 * new one is pulled. A redraw goes through the document's edges, skips those that are hidden or
 * lack a visible end, and keeps one path element per pair of nodes for the next time. What each
 * path last showed is remembered, so unchanged attributes are not written again. A full pass also
 * removes paths that are no longer needed.
 */
import { type Canvas, extend } from "./canvas";
import type { CanvasEdge, Point } from "./types";

declare module "./canvas" {
  interface Canvas {
    /** With the nodes that alone have moved only their edges are drawn anew. */
    renderEdges(moved?: Set<string>): void;
  }
}

/** The curve leaves to the right and arrives from the left. */
export function bezierEdge(from: Point, to: Point): string {
  // Half the horizontal distance, held between 36 and 180: 200 apart gives 100, 20 apart gives 36,
  // 1000 apart gives 180. The distance is absolute, so a target on the left is still entered from
  // its left side.
  const reach = Math.min(180, Math.max(36, Math.abs(to.x - from.x) / 2));
  return `M${from.x} ${from.y}C${from.x + reach} ${from.y} ${to.x - reach} ${to.y} ${to.x} ${to.y}`;
}

const SVG = "http://www.w3.org/2000/svg";

export function installEdges(canvas: Canvas) {
  const { state, page } = canvas;
  const paths = new Map<string, SVGPathElement>();
  /** Asking the elements what they show would take longer than all the rest. */
  const shown = new WeakMap<SVGPathElement, { course: string; className: string; id?: string }>();

  function draw(layer: Element, key: string, course: string, className: string, edge?: CanvasEdge) {
    let path = paths.get(key);
    if (!path) {
      path = document.createElementNS(SVG, "path");
      paths.set(key, path);
      layer.append(path);
    }
    const before = shown.get(path);
    if (before?.course !== course) path.setAttribute("d", course);
    if (before?.className !== className) path.setAttribute("class", className);
    if (edge && before?.id !== edge.id) path.dataset.edgeId = edge.id;
    shown.set(path, { course, className, id: edge?.id ?? before?.id });
  }

  function renderEdges(moved?: Set<string>) {
    if (page.backgroundToolContext) return;
    const layer = canvas.element("canvasEdges") as unknown as SVGSVGElement;
    layer.toggleAttribute("hidden", !state.edgesVisible);
    const drawn = new Map(canvas.visibleNodes().map((node) => [node.id, node]));
    const kept = new Set<string>();

    for (const edge of state.edges) {
      if (moved && !moved.has(edge.from) && !moved.has(edge.to)) continue;
      const from = drawn.get(edge.from);
      const to = drawn.get(edge.to);
      if (edge.hidden || !from || !to) continue;
      // The space keeps these keys apart from "preview", which has none.
      const key = `${edge.from} ${edge.to}`;
      kept.add(key);
      const course = bezierEdge(
        { x: from.x + from.width, y: from.y + from.height / 2 },
        { x: to.x, y: to.y + to.height / 2 },
      );
      draw(layer, key, course, edge.lineage ? "edge edge-lineage" : "edge", edge);
    }

    // `kept` now holds only the edges of the moved nodes. Going on would remove the paths of all
    // the others.
    if (moved) return;
    const source = drawn.get(state.connection?.sourceId ?? "");
    if (state.connection && source) {
      const target = drawn.get(state.connection.targetId ?? "");
      // Over a valid target the line snaps to the middle of its left side, otherwise it ends at
      // the connection's own point.
      const end = target ? { x: target.x, y: target.y + target.height / 2 } : state.connection;
      kept.add("preview");
      const start = { x: source.x + source.width, y: source.y + source.height / 2 };
      draw(
        layer,
        "preview",
        bezierEdge(start, end),
        target ? "edge edge-preview is-valid" : "edge edge-preview",
      );
    }
    for (const [key, path] of paths) {
      if (kept.has(key)) continue;
      path.remove();
      paths.delete(key);
    }
  }

  extend(canvas, { renderEdges });
}
