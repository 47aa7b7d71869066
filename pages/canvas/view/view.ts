import { clamp } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import { MAX_ZOOM, MIN_ZOOM } from "../core/constants";
import { withRoomToGrow } from "../core/room";
import type { CanvasNode, CanvasState } from "../core/types";
import { whenStill } from "./stillness";

declare module "../core/canvas" {
  interface Canvas {
    /** Zooms about a screen point, else about the middle of the view. */
    zoomAt(value: number, clientX?: number, clientY?: number): void;
    panBy(x: number, y: number): void;
    fit(): void;
    /** Pans by the least amount that brings the node into view, clear of the bars, the dock and the minimap. */
    revealNode(node: CanvasNode | undefined): void;
    /** Whether any of the node is in view. */
    isInView(node: CanvasNode): boolean;
    /** Whether the nodes are seen. While a drawing stands for them they need not follow every step. */
    setWorldSeen(seen: boolean): void;
    /** Applies the view and moves what follows it. */
    applyTransform(): void;
  }
}

/** What stands over the canvas: the bar with a node's toolbar below it, a card's +, and the dock. */
const TAKEN = { left: 24, top: 108, right: 60, bottom: 70 };
/** Between a node and the minimap. */
const MAP_GAP = 8;
const GROUND_CELL = 24;
/** As the stylesheet has it. */
const GROUND_MARGIN = 240;
/** Zoomed out by more, a painted world would cost more to complete than to paint anew. */
const WIDE_SCALE = 0.6;
/** Zoomed in by more, it looks blurred, and that not for long. */
const SHARP_SCALE = 2;
const BLUR_MS = 400;
/** A changing word has the browser paint the page's frame anew: too much for every step of a gesture. */
const PERCENT_MS = 200;

type View = Pick<CanvasState, "zoom" | "panX" | "panY">;

export function installView(canvas: Canvas) {
  const { state, page } = canvas;
  const viewport = canvas.viewportBox;
  let shownPercent = 0;
  let percentTimer: ReturnType<typeof setTimeout> | undefined;

  const surface = canvas.element("canvasViewport");
  const world = canvas.element("canvasWorld");
  const slide = canvas.element("canvasSlide");
  const ground = canvas.element("canvasGround");
  let seen = true;
  const rest = whenStill(repaint);
  /** The views for which the nodes and the ground were last painted. */
  let painted: View = { zoom: 1, panX: 0, panY: 0 };
  let paintedAt = 0;
  let grounded: View = { zoom: 0, panX: 0, panY: 0 };

  function paintWorld() {
    const { zoom, panX, panY } = state;
    painted = { zoom, panX, panY };
    paintedAt = performance.now();
    slide.style.transform = "";
    world.style.transform = `translate(${panX}px, ${panY}px) scale(${zoom})`;
  }

  function paintGround() {
    const { zoom, panX, panY } = state;
    grounded = { zoom, panX, panY };
    const cell = GROUND_CELL * Math.max(zoom, 0.5);
    ground.style.transform = "";
    ground.style.backgroundPosition = `${panX + GROUND_MARGIN}px ${panY + GROUND_MARGIN}px`;
    ground.style.backgroundSize = `${cell}px ${cell}px`;
  }

  function repaint() {
    rest.stop();
    surface.classList.remove("is-moving");
    paintWorld();
    paintGround();
  }

  /** Moves what is painted; it is painted anew where it would not reach, or has been blurred for long. */
  function slideWorld() {
    const scale = state.zoom / painted.zoom;
    const isBlurred = scale > SHARP_SCALE && performance.now() - paintedAt > BLUR_MS;
    if (scale < WIDE_SCALE || isBlurred) return paintWorld();
    const x = state.panX - painted.panX * scale;
    const y = state.panY - painted.panY * scale;
    slide.style.transform = `translate(${x}px, ${y}px) scale(${scale})`;
  }

  function slideGround() {
    const x = state.panX - grounded.panX;
    const y = state.panY - grounded.panY;
    if (state.zoom !== grounded.zoom || Math.max(Math.abs(x), Math.abs(y)) > GROUND_MARGIN) paintGround();
    else ground.style.transform = `translate(${x}px, ${y}px)`;
  }

  function showPercent() {
    percentTimer = undefined;
    const percent = Math.round(state.zoom * 100);
    if (percent === shownPercent) return;
    shownPercent = percent;
    // Another text node would have the whole page's rules looked through.
    (canvas.element("zoomLabel").firstChild as Text).data = `${percent}%`;
    const input = canvas.element<HTMLInputElement>("zoomInput");
    if (document.activeElement !== input) input.value = String(percent);
    percentTimer = setTimeout(showPercent, PERCENT_MS);
  }

  let placed: View = { zoom: 1, panX: 0, panY: 0 };
  function applyTransform() {
    const { zoom, panX, panY } = state;
    const isScaled = zoom !== placed.zoom;
    if (isScaled || panX !== placed.panX || panY !== placed.panY) {
      placed = { zoom, panX, panY };
      // Adding what is there already would still have all nodes asked for their style.
      surface.classList.toggle("is-moving", true);
      if (seen) slideWorld();
      slideGround();
      // What was only shifted is as sharp as ever, and the hand may go on.
      rest.moved(zoom === painted.zoom ? 4 : 1);
    }
    if (percentTimer === undefined) showPercent();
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
    /** The start of a node that is too large is what matters. */
    const shift = (start: number, end: number, low: number, high: number) =>
      start < low ? low - start : Math.max(Math.min(0, high - end), low - start);
    // A picture that is there already takes its shape in a moment.
    const box = node.src ? withRoomToGrow(node) : node;
    const left = box.x * state.zoom + state.panX;
    const top = box.y * state.zoom + state.panY;
    const x = shift(left, left + box.width * state.zoom, TAKEN.left, width - TAKEN.right);
    const map = canvas.element("miniMap");
    const isOverMap = left + x < map.offsetLeft + map.offsetWidth;
    const lowest = isOverMap ? map.offsetTop - MAP_GAP : height - TAKEN.bottom;
    const y = shift(top, top + box.height * state.zoom, TAKEN.top, lowest);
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

  // A press must find the nodes where they are shown; behind a drawing they do not follow every step.
  surface.addEventListener("pointerdown", () => !seen && rest.isAwaited && repaint(), { capture: true });

  paintGround();

  extend(canvas, {
    setWorldSeen(now) {
      seen = now;
      paintWorld();
    },
    applyTransform,
    zoomAt,
    panBy,
    fit,
    revealNode,
    isInView,
  });
}
