import { clamp } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import { MAX_ZOOM, MIN_ZOOM } from "../core/constants";
import type { CanvasNode } from "../core/types";

declare module "../core/canvas" {
  interface Canvas {
    /** Zooms about a screen point, else about the middle of the view. */
    zoomAt(value: number, clientX?: number, clientY?: number): void;
    panBy(x: number, y: number): void;
    fit(): void;
    /** Pans by the least amount that brings the node into view. */
    revealNode(node: CanvasNode | undefined): void;
    /** Whether any of the node is in view. */
    isInView(node: CanvasNode): boolean;
    /** Whether the nodes are seen. While a drawing stands for them they need not follow every step. */
    setWorldSeen(seen: boolean): void;
    /** Applies the view and moves what follows it. */
    applyTransform(): void;
  }
}

const REVEAL_MARGIN = 24;
const GROUND_CELL = 24;
export const SETTLE_MS = 120;

export function installView(canvas: Canvas) {
  const { state, page } = canvas;
  const viewport = canvas.viewportBox;
  let shownPercent = 0;

  const world = canvas.element("canvasWorld");
  let seen = true;
  let later: ReturnType<typeof setTimeout> | undefined;

  function placeWorld() {
    clearTimeout(later);
    later = undefined;
    world.style.transform = `translate(${state.panX}px, ${state.panY}px) scale(${state.zoom})`;
  }

  function placeLater() {
    clearTimeout(later);
    later = setTimeout(placeWorld, SETTLE_MS);
  }

  let shifting: ReturnType<typeof setTimeout> | undefined;
  let placed = { zoom: 1, panX: 0, panY: 0 };

  /** A view that only shifts moves a finished picture; at a new scale everything must be drawn anew. */
  function markShift(now: typeof placed) {
    const shifts = seen && now.zoom === placed.zoom && (now.panX !== placed.panX || now.panY !== placed.panY);
    const zooms = now.zoom !== placed.zoom;
    placed = now;
    if (!shifts && !zooms) return;
    clearTimeout(shifting);
    world.classList.toggle("is-shifting", shifts);
    if (shifts) shifting = setTimeout(() => world.classList.remove("is-shifting"), 4 * SETTLE_MS);
  }

  function applyTransform() {
    const { zoom, panX, panY } = state;
    markShift({ zoom, panX, panY });
    if (!seen) placeLater();
    else placeWorld();
    // Set on the element itself: an inherited property would restyle every node at every step.
    const ground = canvas.element("canvasViewport").style;
    const cell = GROUND_CELL * Math.max(zoom, 0.5);
    ground.backgroundPosition = `${panX}px ${panY}px`;
    ground.backgroundSize = `${cell}px ${cell}px`;
    const percent = Math.round(zoom * 100);
    if (percent !== shownPercent) {
      shownPercent = percent;
      canvas.element("zoomLabel").textContent = `${percent}%`;
      const input = canvas.element<HTMLInputElement>("zoomInput");
      if (document.activeElement !== input) input.value = String(percent);
    }
    canvas.hooks.viewMoved.run();
  }

  function zoomAt(value: number, clientX?: number, clientY?: number) {
    const box = viewport();
    const x = clientX ?? box.left + box.width / 2;
    const y = clientY ?? box.top + box.height / 2;
    const point = canvas.toWorld(x, y);
    state.zoom = clamp(value, MIN_ZOOM, MAX_ZOOM);
    state.panX = x - box.left - point.x * state.zoom;
    state.panY = y - box.top - point.y * state.zoom;
    applyTransform();
  }

  function fit() {
    const { width, height } = viewport();
    if (!width || !height) return;
    const nodes = canvas.visibleNodes();
    if (nodes.length === 0) {
      Object.assign(state, { zoom: 1, panX: 0, panY: 0 });
      applyTransform();
      return;
    }
    const left = Math.min(...nodes.map((node) => node.x));
    const top = Math.min(...nodes.map((node) => node.y));
    const contentWidth = Math.max(...nodes.map((node) => node.x + node.width)) - left;
    const contentHeight = Math.max(...nodes.map((node) => node.y + node.height)) - top;
    // Room for a margin and for the bars around the canvas.
    state.zoom = clamp(
      Math.min((width - 70) / (contentWidth + 100), (height - 120) / (contentHeight + 100)),
      MIN_ZOOM,
      1,
    );
    state.panX = (width - contentWidth * state.zoom) / 2 - left * state.zoom;
    state.panY = (height - contentHeight * state.zoom) / 2 - top * state.zoom + 15;
    applyTransform();
  }

  function revealNode(node: CanvasNode | undefined) {
    const { width, height } = viewport();
    if (!node || page.backgroundToolContext || !width || !height) return;
    const shift = (start: number, end: number, size: number) => {
      if (start < REVEAL_MARGIN) return REVEAL_MARGIN - start;
      const over = end - (size - REVEAL_MARGIN);
      return over > 0 ? -Math.min(over, start - REVEAL_MARGIN) : 0;
    };
    const left = node.x * state.zoom + state.panX;
    const top = node.y * state.zoom + state.panY;
    const x = shift(left, left + node.width * state.zoom, width);
    const y = shift(top, top + node.height * state.zoom, height);
    if (!x && !y) return;
    state.panX = Math.round(state.panX + x);
    state.panY = Math.round(state.panY + y);
    applyTransform();
  }

  function isInView(node: CanvasNode): boolean {
    const { width, height } = viewport();
    const [left, top] = [node.x * state.zoom + state.panX, node.y * state.zoom + state.panY];
    const isAcross = left < width && left + node.width * state.zoom > 0;
    return isAcross && top < height && top + node.height * state.zoom > 0;
  }

  function panBy(x: number, y: number) {
    state.panX += x;
    state.panY += y;
    applyTransform();
  }

  // A press must find the nodes where they are shown.
  canvas
    .element("canvasViewport")
    .addEventListener("pointerdown", () => later && placeWorld(), { capture: true });

  extend(canvas, {
    setWorldSeen(now) {
      seen = now;
      placeWorld();
    },
    applyTransform,
    zoomAt,
    panBy,
    fit,
    revealNode,
    isInView,
  });
}
