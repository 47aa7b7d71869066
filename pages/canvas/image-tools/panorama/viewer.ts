import { html } from "../../../html";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { FRONT, panoramaCameraOf } from "./camera";
import { inner } from "./inner";

declare module "../../core/canvas" {
  interface Canvas {
    /** For finding out why one is not seen. */
    panoramaReport(): {
      id: string;
      ready: boolean;
      srcTail: string;
      canvas: [number, number];
      inDom: boolean;
    }[];
  }
}

/** A full turn takes about 35 seconds. */
const TURN = 0.18;
/** A page that stood still must not jump. */
const MAX_STEP = 0.1;
/** So much of a frame may go into turning; who had no time waits for the next. */
const FRAME_SHARE_MS = 6;

const NO_WEBGL =
  "这里的浏览器没有 WebGL，只能看平面图。请在浏览器设置里打开「使用图形加速功能」，重新打开后就能环视。";

/** Sharp on dense screens, and no more than that. */
export const surfaceSize = ({ clientWidth, clientHeight }: HTMLElement, detail = 1) => {
  const ratio = Math.min(2, window.devicePixelRatio || 1) * detail;
  const pixels = (length: number) => Math.max(1, Math.floor(length * ratio));
  return { width: pixels(clientWidth), height: pixels(clientHeight) };
};

/**
 * Keeps the panoramas painted that are in view. The others cost nothing: a surface keeps what it shows, and is painted
 * anew only when something has changed and somebody can see it.
 */
export function installPanoramaViewer(canvas: Canvas) {
  const { state, hooks } = canvas;
  const viewport = canvas.element("canvasViewport");
  const surfaces = new Map<string, HTMLCanvasElement>();
  /** By surface: what it shows, and the picture that it waits for or cannot show. */
  const shown = new WeakMap<HTMLCanvasElement, string>();
  const awaited = new WeakMap<HTMLCanvasElement, string>();
  let frame = 0;
  let lastStep = 0;
  let nextToPaint = 0;

  function panoramaSurface(id: string) {
    const known = surfaces.get(id);
    if (known?.isConnected) return known;
    const found = canvas.nodeElement(id)?.querySelector<HTMLCanvasElement>("canvas[data-panorama-node]");
    if (found) surfaces.set(id, found);
    else surfaces.delete(id);
    return found ?? undefined;
  }

  const isSeen = (node: CanvasNode) =>
    canvas.viewportBox().width > 0 &&
    !inner(canvas).panoramaHeld?.covers &&
    !viewport.classList.contains("is-far") &&
    canvas.isInView(node);

  /** What cannot be looked into is at least seen, with the reason. */
  function showFlat(node: CanvasNode, surface: HTMLCanvasElement, error?: Error) {
    surface.parentElement?.querySelector(".panorama-flat")?.remove();
    if (!error) {
      delete surface.dataset.panoramaError;
      return;
    }
    surface.dataset.panoramaError = "1";
    const reason = error.message === "WebGL 不可用" ? NO_WEBGL : error.message;
    const picture = canvas.mediaAddress(node.src);
    surface.insertAdjacentHTML(
      "afterend",
      html`<div class="panorama-flat"><img src="${picture}" alt="" draggable="false" /><p>${reason}</p></div>`
        .text,
    );
  }

  async function fetchPicture(node: CanvasNode, surface: HTMLCanvasElement) {
    const src = node.src as string;
    if (awaited.get(surface) === src) return;
    awaited.set(surface, src);
    try {
      await inner(canvas).panoramaPainter.load(src);
    } catch (error) {
      if (surface.isConnected && node.src === src) showFlat(node, surface, error as Error);
      return;
    }
    awaited.delete(surface);
    showFlat(node, surface);
    const now = canvas.nodeById(node.id);
    if (now) paintSurface(now);
  }

  /** What moves all the time is painted no finer than it is seen. */
  const zoomDetail = () => Math.min(1, 2 ** Math.ceil(Math.log2(state.zoom)));

  function paintSurface(node: CanvasNode) {
    const surface = panoramaSurface(node.id);
    if (!surface || !node.src || !isSeen(node)) return;
    const camera = { ...FRONT, ...node.panoramaCamera };
    const detail = node.panoramaAutoRotate ? zoomDetail() : 1;
    const { yaw, pitch, fov } = camera;
    const look = [node.src, yaw, pitch, fov, node.width, node.height, window.devicePixelRatio, detail].join();
    if (shown.get(surface) === look) return;
    if (inner(canvas).panoramaPainter.paint(surface, node.src, camera, surfaceSize(surface, detail)))
      shown.set(surface, look);
    else void fetchPicture(node, surface);
  }

  /** The switches are set where they stand: a redrawn card would need a new surface. */
  function dress(node: CanvasNode) {
    const stage = panoramaSurface(node.id)?.parentElement;
    if (!stage) return;
    const fov = `${Math.round(node.panoramaCamera?.fov ?? FRONT.fov)}°`;
    const readout = stage.querySelector("[data-pano-fov]");
    if (readout && readout.textContent !== fov) readout.textContent = fov;
    stage.querySelector<HTMLElement>("[data-pano-guides]")?.toggleAttribute("hidden", !node.panoramaGuides);
    for (const [action, isOn] of [
      ["autorotate", node.panoramaAutoRotate],
      ["guides", node.panoramaGuides],
    ]) {
      const button = stage.querySelector(`[data-panorama-action="${action}"]`);
      button?.setAttribute("aria-pressed", String(Boolean(isOn)));
    }
  }

  const turning = () =>
    [...surfaces.keys()]
      .map(canvas.nodeById)
      .filter((node) => node?.panoramaAutoRotate && panoramaSurface(node.id) && isSeen(node)) as CanvasNode[];

  function turn(now: number) {
    frame = 0;
    const nodes = turning();
    if (nodes.length === 0) return;
    const step = Math.min(MAX_STEP, Math.max(0, (now - lastStep) / 1000));
    lastStep = now;
    for (const node of nodes)
      if (node.id !== inner(canvas).panoramaHeld?.id) panoramaCameraOf(node).yaw += step * TURN;
    const end = performance.now() + FRAME_SHARE_MS;
    for (let painted = 0; painted < nodes.length && performance.now() < end; painted += 1) {
      nextToPaint = (nextToPaint + 1) % nodes.length;
      paintSurface(nodes[nextToPaint]);
    }
    frame = requestAnimationFrame(turn);
  }

  /** Runs while a turning panorama is in view, and only then. */
  function keepTurning() {
    if (frame || turning().length === 0) return;
    lastStep = performance.now();
    frame = requestAnimationFrame(turn);
  }

  function follow() {
    if (surfaces.size === 0) return;
    for (const id of surfaces.keys()) {
      const node = canvas.nodeById(id);
      if (node) paintSurface(node);
    }
    keepTurning();
  }

  hooks.nodesDrawn.add(() => {
    surfaces.clear();
    for (const node of state.nodes) if (node.type === "panorama") dress(node);
    follow();
  });
  hooks.viewMoved.add(follow);

  extend(canvas, {
    panoramaReport: () =>
      [...surfaces].map(([id, surface]) => ({
        id,
        ready: shown.has(surface),
        srcTail: canvas.nodeById(id)?.src?.slice(-10) ?? "",
        canvas: [surface.width, surface.height],
        inDom: surface.isConnected,
      })),
  });
  extend(inner(canvas), {
    panoramaHeld: null,
    panoramaSurface,
    paintPanorama(node) {
      dress(node);
      paintSurface(node);
      keepTurning();
    },
    applyPanoramaCamera(node, camera) {
      node.panoramaCamera = { ...camera };
      inner(canvas).paintPanorama(node);
    },
  });
}
