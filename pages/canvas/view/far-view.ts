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
  const rest = whenStill(request);
  let drawn = { zoom: 1, panX: 0, panY: 0, partly: false };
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
  function drawEdges(pen: CanvasRenderingContext2D, drawn: Map<string, CanvasNode>, only?: Set<string>) {
    if (!state.edgesVisible) return;
    pen.strokeStyle = color("--text-3");
    pen.globalAlpha = 0.6;
    // Hairlines at every scale.
    pen.lineWidth = 1 / state.zoom;
    for (const edge of state.edges) {
      const from = drawn.get(edge.from);
      const to = drawn.get(edge.to);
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
    if (node.type === "label") return;
    if (!drawMedia(pen, node, y, height)) {
      const running = node.status === "queued" || node.status === "generating";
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
    pen.lineWidth = (selected ? 2 : 1) / state.zoom;
    pen.strokeRect(node.x, y, node.width, height);
    pen.globalAlpha = 1;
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
    pen.setTransform(1, 0, 0, 1, 0, 0);
    pen.clearRect(0, 0, size.width, size.height);
    const scale = state.zoom * ratio;
    pen.setTransform(
      scale,
      0,
      0,
      scale,
      (state.panX + width * MARGIN) * ratio,
      (state.panY + height * MARGIN) * ratio,
    );
    const visible = canvas.visibleNodes();
    for (const node of visible.filter(canvas.isGroup)) drawNode(pen, node);
    // While something is dragged only its own lines matter.
    const dragging = canvas.gesture.current && state.selected.size > 0 ? state.selected : undefined;
    drawEdges(pen, new Map(visible.map((node) => [node.id, node])), dragging);
    const near = visible
      .map((node) => ({ node, distance: distanceFromView(node, state, { width, height }) }))
      .filter(({ node, distance }) => distance <= MARGIN && !canvas.isGroup(node));
    for (const { node } of near) drawNode(pen, node);
    blank = new Map();
    for (const { node } of near.sort((a, b) => a.distance - b.distance)) {
      const source = sourceOf(node);
      if (source && !stills.get(source)) blank.set(source, [...(blank.get(source) ?? []), node]);
    }
    stills.wish([...blank.keys()]);
    drawn = { zoom: state.zoom, panX: state.panX, panY: state.panY, partly: !!dragging };
    surface.style.transform = "";
  }

  function request() {
    if (far && !requested) requested = requestAnimationFrame(draw);
  }

  function follow() {
    const { width, height } = canvas.viewportBox();
    const wanted = state.zoom < FAR_ZOOM && state.nodes.length > MANY && width > 0;
    if (wanted !== far) {
      far = wanted;
      surface.hidden = !far;
      viewport.classList.toggle("is-far", far);
      canvas.setWorldSeen(!far);
      request();
    }
    if (!far) return;
    const scale = state.zoom / drawn.zoom;
    const x = state.panX - drawn.panX * scale;
    const y = state.panY - drawn.panY * scale;
    const moved = scale !== 1 || x !== 0 || y !== 0;
    if (!moved) {
      // Nothing but the nodes themselves can have changed.
      request();
      return;
    }
    // Whole pixels are copied, others would have to be blended.
    surface.style.transform = `translate(${Math.round(x)}px, ${Math.round(y)}px) scale(${scale})`;
    const spent = scale < 0.6 || scale > 1.8 || Math.abs(x) > width * MARGIN || Math.abs(y) > height * MARGIN;
    if (spent) request();
    rest.moved();
  }

  canvas.hooks.viewMoved.add(follow);
  canvas.hooks.nodesDrawn.add(request);
  canvas.hooks.selected.add(request);
  canvas
    .element("canvasViewport")
    .addEventListener("pointerup", () => drawn.partly && requestAnimationFrame(request));
  canvas.hooks.projectShown.add(stills.forget);
}
