import { isRunning } from "../../../common/records/node-status";
import type { Canvas } from "../core/canvas";
import { GROUP_FRAME_COLORS, NODE_HEADING } from "../core/constants";
import type { CanvasNode } from "../core/types";
import { distanceFromView } from "./culling";
import { whenStill } from "./stillness";
import { createStills, stillSource } from "./stills";
import { themeColors } from "./theme-colors";

/** Below this scale nobody reads a card, and this many cards cost more as elements than as a drawing. */
const FAR_ZOOM = 0.3;
const MANY = 120;
/** So much of the view's size is drawn around it. */
const MARGIN = 0.25;
/** Stretched by more, a drawing looks blurred. While the view moves on, that may last for a moment. */
const SHARP_SCALE = 1.8;
const BLUR_MS = 1000;
/** No hand zooms by more in one step. */
const HAND_SCALE = 1.25;
/** Who zooms out goes on: the drawing is made for a view that is so much wider. */
const AHEAD = 0.5;

/**
 * The whole of a large canvas seen from far away, drawn as one picture: blocks, pictures and curves. The nodes
 * themselves stay where they are, unseen, so that pressing and dragging work as ever.
 */
export function installFarView(canvas: Canvas) {
  const { state } = canvas;
  const viewport = canvas.element("canvasViewport");
  const surface = canvas.element<HTMLCanvasElement>("canvasFar");
  const color = themeColors(viewport, request);
  let far = false;
  let requested = 0;
  const rest = whenStill(() => (isWanted() === far ? request() : canvas.hooks.viewMoved.run()));
  let drawn = { zoom: 1, panX: 0, panY: 0, partly: false };
  let sharpAt = 0;
  let placed = { zoom: 1, panX: 0, panY: 0 };
  /** The next drawing is made for a wider view. */
  let isWidening = false;
  /** The drawn nodes by the picture that they wait for. */
  let blank = new Map<string, CanvasNode[]>();
  // Pictures arrive by the hundred: each is put where it belongs, and only the last has all drawn in order again.
  const stills = createStills({
    arrived(source) {
      const pen = far && surface.getContext("2d");
      if (pen) for (const node of blank.get(source) ?? []) drawNode(pen, node);
    },
    allArrived: request,
  });

  /** One line at a time: a single path of all of them takes the browser far longer. */
  function drawEdges(pen: CanvasRenderingContext2D, nodes: Map<string, CanvasNode>, only?: Set<string>) {
    if (!state.edgesVisible) return;
    pen.strokeStyle = color("--text-3");
    pen.globalAlpha = 0.6;
    // Hairlines at every scale.
    pen.lineWidth = 1 / drawn.zoom;
    for (const edge of state.edges) {
      const from = nodes.get(edge.from);
      const to = nodes.get(edge.to);
      if (edge.hidden || !from || !to || (only && !only.has(edge.from) && !only.has(edge.to))) continue;
      pen.beginPath();
      pen.moveTo(from.x + from.width, from.y + from.height / 2);
      pen.lineTo(to.x, to.y + to.height / 2);
      pen.stroke();
    }
    pen.globalAlpha = 1;
  }

  const sourceOf = (node: CanvasNode) =>
    (node.type === "image" || node.type === "video") && canvas.effectiveStatus(node) === "ready"
      ? stillSource(node, canvas.isVideoSource(node))
      : "";

  /** Cut to the card, as its element is. */
  function drawMedia(pen: CanvasRenderingContext2D, node: CanvasNode, y: number, height: number): boolean {
    const image = stills.get(sourceOf(node));
    if (!image) return false;
    const scale = Math.max(node.width / image.width, height / image.height);
    const width = node.width / scale;
    const cut = height / scale;
    const left = (image.width - width) / 2;
    const top = (image.height - cut) / 2;
    pen.drawImage(image, left, top, width, cut, node.x, y, node.width, height);
    return true;
  }

  function drawNode(pen: CanvasRenderingContext2D, node: CanvasNode) {
    const group = canvas.isGroup(node);
    const y = group ? node.y : node.y + NODE_HEADING;
    const height = group ? node.height : node.height - NODE_HEADING;
    if (!canvas.isContent(node)) return;
    if (!drawMedia(pen, node, y, height)) {
      const running = isRunning(node);
      const fill = running ? "--accent-soft" : node.status === "error" ? "--danger-soft" : "--surface";
      pen.globalAlpha = group ? 0.45 : 1;
      pen.fillStyle = color(fill);
      pen.fillRect(node.x, y, node.width, height);
      pen.globalAlpha = 1;
    }
    const selected = state.selected.has(node.id);
    const frame = group && GROUP_FRAME_COLORS[node.groupColor ?? ""];
    pen.strokeStyle = selected ? color("--accent") : color("--text-3");
    pen.globalAlpha = selected ? 1 : frame ? 0.8 : 0.35;
    pen.lineWidth = (selected ? 2 : 1) / drawn.zoom;
    pen.strokeRect(node.x, y, node.width, height);
    pen.globalAlpha = 1;
  }

  function shownView(width: number, height: number) {
    const { zoom, panX, panY } = state;
    if (!isWidening) return { zoom, panX, panY };
    const shift = (1 - AHEAD) / 2;
    return { zoom: zoom * AHEAD, panX: panX * AHEAD + width * shift, panY: panY * AHEAD + height * shift };
  }

  /** The picture reaches beyond the view, so that it can be shifted for a while before it must be drawn again. */
  function draw() {
    requested = 0;
    const { width, height } = canvas.viewportBox();
    const pen = surface.getContext("2d");
    if (!far || !width || !pen) return;
    const ratio = window.devicePixelRatio || 1;
    const size = {
      width: Math.round(width * (1 + 2 * MARGIN) * ratio),
      height: Math.round(height * (1 + 2 * MARGIN) * ratio),
    };
    if (surface.width !== size.width || surface.height !== size.height) {
      Object.assign(surface, size);
      surface.style.inset = `${-height * MARGIN}px ${-width * MARGIN}px`;
      surface.style.transformOrigin = `${width * MARGIN}px ${height * MARGIN}px`;
    }
    // While something is dragged only its own lines matter.
    const dragging = canvas.gesture.current && state.selected.size > 0 ? state.selected : undefined;
    const view = shownView(width, height);
    drawn = { ...view, partly: !!dragging };
    sharpAt = performance.now();
    isWidening = false;
    pen.setTransform(1, 0, 0, 1, 0, 0);
    pen.clearRect(0, 0, size.width, size.height);
    const scale = view.zoom * ratio;
    pen.setTransform(
      scale,
      0,
      0,
      scale,
      (view.panX + width * MARGIN) * ratio,
      (view.panY + height * MARGIN) * ratio,
    );
    const visible = canvas.visibleNodes();
    for (const node of visible.filter(canvas.isGroup)) drawNode(pen, node);
    drawEdges(pen, new Map(visible.map((node) => [node.id, node])), dragging);
    const near = visible
      .filter((node) => !canvas.isGroup(node) && distanceFromView(node, view, { width, height }) <= MARGIN)
      // What is seen comes first, also in a drawing for a wider view.
      .map((node) => ({ node, distance: distanceFromView(node, state, { width, height }) }));
    for (const { node } of near) drawNode(pen, node);
    blank = new Map();
    for (const { node } of near.sort((a, b) => a.distance - b.distance)) {
      const source = sourceOf(node);
      if (source && !stills.get(source)) blank.set(source, [...(blank.get(source) ?? []), node]);
    }
    stills.wish([...blank.keys()]);
    place(width, height);
  }

  /** Moves the drawing to where it belongs in the present view; answers whether it still fills that. */
  function place(width: number, height: number): boolean {
    const scale = state.zoom / drawn.zoom;
    const x = state.panX - drawn.panX * scale;
    const y = state.panY - drawn.panY * scale;
    // Whole pixels are copied, others would have to be blended.
    surface.style.transform =
      scale === 1 && !x && !y ? "" : `translate(${Math.round(x)}px, ${Math.round(y)}px) scale(${scale})`;
    const fills = (start: number, size: number) =>
      start <= size * MARGIN * scale && start + size * (1 + MARGIN) * scale >= size;
    return fills(x, width) && fills(y, height);
  }

  function request() {
    if (far && !requested) requested = requestAnimationFrame(draw);
  }

  const isWanted = () => state.zoom < FAR_ZOOM && state.nodes.length > MANY && canvas.viewportBox().width > 0;

  function follow() {
    const { width, height } = canvas.viewportBox();
    const now = performance.now();
    if (state.zoom <= drawn.zoom * SHARP_SCALE) sharpAt = now;
    const isBlurred = now - sharpAt > BLUR_MS;
    // Who comes near sees the nodes when the hand rests: laying them out under it would hold it up.
    const isJump = state.zoom > placed.zoom * HAND_SCALE;
    const isStretched =
      far && rest.isAwaited && !isJump && !isBlurred && width > 0 && state.nodes.length > MANY;
    if (isWanted() !== far && !isStretched) {
      far = !far;
      surface.hidden = !far;
      viewport.classList.toggle("is-far", far);
      canvas.setWorldSeen(!far);
      // After a jump no hand moves on. Painted as moving, the nodes would soon have to be painted again.
      if (!far && !rest.isAwaited) viewport.classList.remove("is-moving");
      isWidening = far && rest.isAwaited;
      request();
    }
    const { zoom, panX, panY } = state;
    const isMoved = zoom !== placed.zoom || panX !== placed.panX || panY !== placed.panY;
    placed = { zoom, panX, panY };
    if (isMoved) rest.moved();
    if (!far) return;
    const isFilled = place(width, height);
    if (!isFilled) isWidening = zoom < drawn.zoom;
    // Where nothing moved, the nodes themselves can have changed.
    if (!isMoved || !isFilled || isBlurred) request();
  }

  canvas.hooks.viewMoved.add(follow);
  canvas.hooks.nodesDrawn.add(request);
  canvas.hooks.selected.add(request);
  canvas
    .element("canvasViewport")
    .addEventListener("pointerup", () => drawn.partly && requestAnimationFrame(request));
  canvas.hooks.projectShown.add(stills.forget);
}
