/*
 * Draws a small map of the visible nodes with the present view left clear in a shade, and lets the
 * pointer pan, select and zoom on it. Redraws go through `renderMiniMap`, which gathers requests
 * into one animation frame; `draw` fits the world into the map, copies the cached blocks, paints
 * the moving parts above them and asks for another frame while a pulse or fade goes on. The layout
 * and nodes of the last drawing are shared with the pointer handlers, which use them to turn map
 * points back into nodes or world points.
 */
import { isRunning } from "../../../common/records/node-status";
import { unionBox } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import type { CanvasNode, Point } from "../core/types";
import { themeColors } from "./theme-colors";

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * `viewBox` is in world units, the offsets are in map pixels. A world x lands at `offsetX + (x -
 * viewBox.x) * scale`.
 */
export interface MapLayout {
  viewBox: Box;
  scale: number;
  offsetX: number;
  offsetY: number;
}

/** As the markup and the stylesheet have it. */
const SIZE = { width: 200, height: 140 };
const PAD = 5;
/**
 * Up to this share of the map's area the view gets a frame; above it the frame fades out.
 */
const FILL_RATIO = 0.04;
/**
 * Times are in milliseconds, radii in map pixels.
 */
const PULSE = { offsets: [0, 600, 1200], inner: 3, outer: 13, period: 1800 };
const FADE_MS = 180;
const GLOW = 5;
/** A glow is slow to draw, and among many nobody sees it. */
const GLOWING = 50;
const FRAME_MIN = 12;
const FRAME_FILL = 0.42;
const CENTER_MS = 250;
/** Under a hand that moves nodes the map follows in such steps. */
const DRAG_MS = 100;

/** Fits a world box into the map, with a margin of a few map pixels. */
export function mapLayout(width: number, height: number, box: Box): MapLayout {
  // World units per map pixel, from the tighter direction. A box of 2000 by 700 in a map of 200 by
  // 140 gives 10, so the margin is 50 and the view box 2100 by 1500. The scale is then 140 / 1500
  // = 0.093, with about 2 pixels left over at either side.
  const fit = Math.max(box.width / width, box.height / height, Number.MIN_VALUE);
  const pad = PAD * fit;
  const viewBox = {
    x: box.x - (fit * width - box.width) / 2 - pad,
    y: box.y - (fit * height - box.height) / 2 - pad,
    width: fit * width + 2 * pad,
    height: fit * height + 2 * pad,
  };
  const scale = Math.min(width / viewBox.width, height / viewBox.height);
  return {
    viewBox,
    scale,
    offsetX: (width - viewBox.width * scale) / 2,
    offsetY: (height - viewBox.height * scale) / 2,
  };
}

const project = ({ viewBox, scale, offsetX, offsetY }: MapLayout, box: Box): Box => ({
  x: offsetX + (box.x - viewBox.x) * scale,
  y: offsetY + (box.y - viewBox.y) * scale,
  width: box.width * scale,
  height: box.height * scale,
});

/** Of all blocks under the point the smallest: a node inside a group, not the group. */
export function mapHit<N extends Box>(layout: MapLayout, nodes: N[], point: Point): N | undefined {
  let found: N | undefined;
  let smallest = Number.POSITIVE_INFINITY;
  for (const node of nodes) {
    const box = project(layout, node);
    // Two map pixels more on each side, so that a tiny block can still be hit.
    const inside =
      point.x >= box.x - 2 &&
      point.x <= box.x + box.width + 2 &&
      point.y >= box.y - 2 &&
      point.y <= box.y + box.height + 2;
    // Of two blocks of the same size the earlier one stays.
    if (!inside || box.width * box.height >= smallest) continue;
    smallest = box.width * box.height;
    found = node;
  }
  return found;
}

export function installMiniMap(canvas: Canvas) {
  const { state } = canvas;
  const frameElement = canvas.element("miniMap");
  const surface = canvas.element<HTMLCanvasElement>("miniMapCanvas");
  const toggle = canvas.element("miniMapToggle");
  // Null until the first drawing; without it no press begins and no node is hit.
  let layout: MapLayout | null = null;
  let nodes: CanvasNode[] = [];
  let base: HTMLCanvasElement | null = null;
  let baseKey = "";
  let requested = 0;
  let tween = 0;
  let hoverId = "";
  // The state when the pointer went down. A drag is reckoned from there, so a map that is fitted
  // anew meanwhile does not change its pace.
  let press: {
    x: number;
    y: number;
    panX: number;
    panY: number;
    scale: number;
    point: Point;
    moved: boolean;
  } | null = null;
  // When each running node was first drawn as such; its rings are timed from then.
  const firstSeen = new Map<string, number>();
  const fade = { opacity: 0, target: 0, from: 0, startedAt: 0 };

  const color = themeColors(frameElement, renderMiniMap);

  // The part of the world that is seen. With a pan of -300 and a zoom of 0.5 its left edge is at
  // 600.
  function view(): Box {
    const { width, height } = canvas.viewportBox();
    return {
      x: -state.panX / state.zoom,
      y: -state.panY / state.zoom,
      width: width / state.zoom,
      height: height / state.zoom,
    };
  }

  /** The blocks change only when nodes do, so they are drawn once and then copied. */
  function blocks(width: number, height: number, ratio: number, map: MapLayout) {
    // The view box belongs to the key because a view that goes beyond the nodes changes the scale
    // of all blocks, and the theme because the color follows it. Positions are rounded, so a shift
    // that rounds to the same numbers keeps the old blocks.
    const key = JSON.stringify([
      width,
      height,
      ratio,
      document.documentElement.dataset.theme,
      Object.values(map.viewBox).map((value) => value.toFixed(2)),
      nodes.map((node) => [
        node.id,
        Math.round(node.x),
        Math.round(node.y),
        Math.round(node.width),
        Math.round(node.height),
      ]),
    ]);
    if (base && key === baseKey) return base;
    baseKey = key;
    base = document.createElement("canvas");
    base.width = width * ratio;
    base.height = height * ratio;
    const pen = base.getContext("2d");
    if (!pen) return base;
    pen.scale(ratio, ratio);
    pen.fillStyle = color("--text-3");
    for (const node of nodes) {
      // Drawn at least one pixel wide and high below, so that a small node does not vanish.
      const box = project(map, node);
      pen.globalAlpha = canvas.isGroup(node) ? 0.28 : 0.5;
      // At this size nobody sees round corners, and they cost ten times as much.
      pen.fillRect(box.x, box.y, Math.max(1, box.width), Math.max(1, box.height));
    }
    return base;
  }

  // Answers whether any node is running, which keeps the frames coming.
  function drawPulses(pen: CanvasRenderingContext2D, map: MapLayout, now: number): boolean {
    const running = nodes.filter(isRunning);
    const ids = new Set(running.map((node) => node.id));
    // A node that has stopped is forgotten, so its rings begin anew when it runs again.
    for (const id of firstSeen.keys()) if (!ids.has(id)) firstSeen.delete(id);
    pen.fillStyle = color("--accent");
    pen.strokeStyle = pen.fillStyle;
    pen.lineWidth = 1.75;
    for (const node of running) {
      const seen = firstSeen.get(node.id) ?? now;
      firstSeen.set(node.id, seen);
      const box = project(map, node);
      const ring = (radius: number) => {
        pen.beginPath();
        pen.arc(box.x + box.width / 2, box.y + box.height / 2, radius, 0, 2 * Math.PI);
      };
      pen.globalAlpha = 1;
      ring(PULSE.inner);
      pen.fill();
      for (const offset of PULSE.offsets) {
        if (now - seen < offset) continue;
        // After 2100 ms the ring with offset 600 is at 1500 / 1800 = 0.83: its radius is 11.3 and
        // its opacity 0.17.
        const progress = ((now - seen - offset) % PULSE.period) / PULSE.period;
        pen.globalAlpha = 1 - progress;
        ring(PULSE.inner + (PULSE.outer - PULSE.inner) * progress);
        pen.stroke();
      }
    }
    return running.length > 0;
  }

  // Answers whether the fade is still under way.
  function drawFrame(pen: CanvasRenderingContext2D, map: MapLayout, shown: Box, now: number): boolean {
    // Both areas are in world units: a view of 800 by 600 in a view box of 4200 by 3000 gives
    // 0.038, so the frame is shown.
    const ratio = (shown.width * shown.height) / Math.max(1, map.viewBox.width * map.viewBox.height);
    const target = ratio <= FILL_RATIO ? 1 : 0;
    // Begins at the opacity reached so far, so a fade that turns back midway does not jump.
    if (target !== fade.target) Object.assign(fade, { target, from: fade.opacity, startedAt: now });
    const progress = Math.min(1, (now - fade.startedAt) / FADE_MS);
    fade.opacity = fade.from + (fade.target - fade.from) * progress;
    if (fade.opacity > 0.001) {
      const box = project(map, shown);
      // A smaller view gets a frame of the least size around the same middle: at a width of 4 it
      // begins 4 pixels further left.
      const width = Math.max(FRAME_MIN, box.width);
      const height = Math.max(FRAME_MIN, box.height);
      pen.strokeStyle = color("--accent");
      pen.lineWidth = 0.5 + fade.opacity;
      pen.beginPath();
      pen.roundRect(box.x + (box.width - width) / 2, box.y + (box.height - height) / 2, width, height, 2);
      pen.fillStyle = color("--surface");
      pen.globalAlpha = fade.opacity * FRAME_FILL;
      pen.fill();
      pen.globalAlpha = fade.opacity;
      pen.stroke();
    }
    return progress < 1;
  }

  let drawnAt = 0;
  let drawnView = "";
  function draw(now: number) {
    // Cleared first, else the requests made further down would be ignored.
    requested = 0;
    if (!state.miniMap || frameElement.hidden) return;
    const { zoom, panX, panY } = state;
    const seenFrom = `${zoom} ${panX} ${panY}`;
    // Only while the view stands still. The skipped frame asks for the next one, so the final
    // positions are drawn too.
    if (canvas.gesture.current && seenFrom === drawnView && now - drawnAt < DRAG_MS) return renderMiniMap();
    drawnAt = now;
    drawnView = seenFrom;
    const { width, height } = SIZE;
    const pen = surface.getContext("2d");
    if (!width || !height || !pen) return;
    nodes = canvas.visibleNodes();
    const shown = view();
    // With the view in the box, it is on the map even when it lies far from all nodes, and the box
    // is not empty on an empty canvas.
    const world = unionBox([...nodes, shown]);
    const map = mapLayout(width, height, {
      x: world.left,
      y: world.top,
      width: world.right - world.left,
      height: world.bottom - world.top,
    });
    layout = map;
    const ratio = window.devicePixelRatio || 1;
    if (surface.width !== width * ratio) surface.width = width * ratio;
    if (surface.height !== height * ratio) surface.height = height * ratio;
    // The last drawing left the pen scaled. The blocks are in device pixels already, so the scale
    // is set only after they are copied.
    pen.setTransform(1, 0, 0, 1, 0, 0);
    pen.globalAlpha = 1;
    pen.clearRect(0, 0, surface.width, surface.height);
    pen.drawImage(blocks(width, height, ratio, map), 0, 0);
    pen.scale(ratio, ratio);

    const pulsing = drawPulses(pen, map, now);
    const seen = project(map, shown);
    pen.globalAlpha = 0.08;
    pen.fillStyle = color("--text");
    // By the even-odd rule the area inside both rectangles stays clear, so the shade lies around
    // the view.
    pen.beginPath();
    pen.rect(0, 0, width, height);
    pen.rect(seen.x, seen.y, seen.width, seen.height);
    pen.fill("evenodd");

    pen.fillStyle = color("--accent");
    pen.shadowColor = color("--accent");
    for (const node of nodes) {
      const selected = state.selected.has(node.id);
      if (!selected && node.id !== hoverId) continue;
      const box = project(map, node);
      pen.globalAlpha = selected ? 1 : 0.45;
      // A shadow's blur ignores the pen's scale, hence the ratio.
      pen.shadowBlur = selected && state.selected.size <= GLOWING ? GLOW * ratio : 0;
      pen.beginPath();
      pen.roundRect(box.x, box.y, Math.max(4, box.width), Math.max(4, box.height), 2);
      pen.fill();
    }
    // Otherwise the frame would glow as well.
    pen.shadowBlur = 0;
    const fading = drawFrame(pen, map, shown, now);
    if (pulsing || fading) renderMiniMap();
  }

  /** Asks for a redraw of the map on the next frame. */
  function renderMiniMap() {
    if (!requested) requested = requestAnimationFrame(draw);
  }

  function centerOn(point: Point) {
    // Two slides at once would overwrite each other's pan.
    cancelAnimationFrame(tween);
    const { width, height } = canvas.viewportBox();
    const from = { x: state.panX, y: state.panY };
    // In a view 1000 wide at zoom 0.5, a point at x 600 needs a pan of 500 - 300 = 200.
    const to = { x: width / 2 - point.x * state.zoom, y: height / 2 - point.y * state.zoom };
    const start = performance.now();
    const step = (now: number) => {
      // A frame's time can lie before `start`, hence the lower bound.
      const progress = Math.min(1, Math.max(0, (now - start) / CENTER_MS));
      state.panX = from.x + (to.x - from.x) * progress;
      state.panY = from.y + (to.y - from.y) * progress;
      canvas.applyTransform();
      if (progress < 1) tween = requestAnimationFrame(step);
    };
    tween = requestAnimationFrame(step);
  }

  const pointOf = (event: MouseEvent): Point => {
    const box = surface.getBoundingClientRect();
    return { x: event.clientX - box.left, y: event.clientY - box.top };
  };
  // The reverse of `project`, for a single point.
  const worldAt = (map: MapLayout, point: Point): Point => ({
    x: map.viewBox.x + (point.x - map.offsetX) / map.scale,
    y: map.viewBox.y + (point.y - map.offsetY) / map.scale,
  });

  surface.addEventListener("pointerdown", (event) => {
    if (event.button !== 0 || !layout) return;
    // A slide still under way would pull the view from under the hand.
    cancelAnimationFrame(tween);
    press = {
      x: event.clientX,
      y: event.clientY,
      panX: state.panX,
      panY: state.panY,
      scale: layout.scale,
      point: pointOf(event),
      moved: false,
    };
    surface.setPointerCapture?.(event.pointerId);
  });
  surface.addEventListener("pointermove", (event) => {
    if (!press) {
      const hit = layout && mapHit(layout, nodes, pointOf(event));
      surface.style.cursor = hit ? "pointer" : "grab";
      if ((hit?.id ?? "") === hoverId) return;
      hoverId = hit?.id ?? "";
      renderMiniMap();
      return;
    }
    const dx = event.clientX - press.x;
    const dy = event.clientY - press.y;
    // Less than 3 pixels counts as a click. Once passed, it stays a drag even if the pointer comes
    // back.
    if (!press.moved && Math.abs(dx) < 3 && Math.abs(dy) < 3) return;
    press.moved = true;
    surface.style.cursor = "grabbing";
    // Screen pixels per map pixel: at zoom 0.5 and scale 0.1 a drag of 10 pixels pans by 50. The
    // pan runs against the pointer, so the clear part of the map goes along with it.
    const factor = state.zoom / Math.max(0.0001, press.scale);
    state.panX = press.panX - dx * factor;
    state.panY = press.panY - dy * factor;
    canvas.applyTransform();
  });
  const release = (event: PointerEvent, cancelled: boolean) => {
    const ended = press;
    press = null;
    surface.style.cursor = "grab";
    if (!ended || ended.moved || cancelled || !layout) return;
    // Judged by where the press began, not by where it ended.
    const hit = mapHit(layout, nodes, ended.point);
    if (hit) canvas.selectNode(hit.id, event.shiftKey || event.ctrlKey || event.metaKey);
    else centerOn(worldAt(layout, ended.point));
  };
  surface.addEventListener("pointerup", (event) => release(event, false));
  surface.addEventListener("pointercancel", (event) => release(event, true));
  // Registered as not passive, since `preventDefault` would have no effect otherwise.
  surface.addEventListener(
    "wheel",
    (event) => {
      if (!state.miniMap || !layout) return;
      event.preventDefault();
      const anchor = worldAt(layout, pointOf(event));
      const box = canvas.element("canvasViewport").getBoundingClientRect();
      // The wheel may report lines (1), pages (2) or pixels. A step of 100 pixels takes zoom 1 to
      // 2 ** -0.2 = 0.87.
      const unit = event.deltaMode === 1 ? 0.05 : event.deltaMode === 2 ? 1 : 0.002;
      canvas.zoomAt(
        state.zoom * 2 ** (-event.deltaY * unit),
        box.left + anchor.x * state.zoom + state.panX,
        box.top + anchor.y * state.zoom + state.panY,
      );
    },
    { passive: false },
  );

  function show() {
    frameElement.hidden = !state.miniMap;
    toggle.setAttribute("aria-pressed", String(state.miniMap));
    renderMiniMap();
  }
  toggle.addEventListener("click", () => {
    state.miniMap = !state.miniMap;
    show();
    canvas.hooks.changed.run(state);
  });

  canvas.hooks.viewMoved.add(renderMiniMap);
  canvas.hooks.selected.add(renderMiniMap);
  // Loaded settings can change `miniMap`, so the frame and the toggle are set again then.
  canvas.hooks.settingsLoaded.add(show);
  show();
}
