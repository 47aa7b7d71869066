/*
 * Opens pictures over the whole window: a plain image as a preview, or a panorama that is turned
 * by pointer, wheel and keys. The panorama view works on a camera of its own, and each change
 * replaces that camera and paints again. When the window closes, the last camera goes back to the
 * node and the canvas is redrawn. Meanwhile panoramaHeld keeps the viewer from painting the nodes
 * underneath.
 */
import { html } from "../../../html";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { openFullWindow } from "../../toolbar/full-window";
import { dragged, FRONT, type PanoramaCamera, widened } from "./camera";
import { inner } from "./inner";
import { looked, WHEEL } from "./looking";
import { surfaceSize } from "./viewer";

declare module "../../core/canvas" {
  interface Canvas {
    /** Shows a node's picture over the whole window. */
    openImagePreview(node: CanvasNode | undefined): void;
  }
}

/** Radians by pixel. */
const DRAG = 0.005;

export function installFullViews(canvas: Canvas) {
  function openPanoramaFullscreen(node: CanvasNode | undefined) {
    if (!node?.src) {
      canvas.toast("这张全景还没有图源");
      return;
    }
    const { src, id } = node;
    const title = node.title || "全景图";
    // A copy, so the node keeps its old camera while the window is open; fields it lacks come from
    // FRONT.
    let camera: PanoramaCamera = { ...FRONT, ...node.panoramaCamera };

    const shown = openFullWindow({
      label: title,
      closeLabel: "退出全屏",
      body: html`<canvas class="panorama-full"></canvas><header><strong>${title}</strong><span>拖动环视 · 滚轮缩放</span></header>`,
      closed() {
        window.removeEventListener("resize", paint);
        // Cleared before renderAll: while covers is set, the viewer takes no node as seen and
        // would leave the surfaces unpainted.
        inner(canvas).panoramaHeld = null;
        // Looked up again by its id, since the node may have been removed while the window was
        // open.
        const left = canvas.nodeById(id);
        if (left) left.panoramaCamera = camera;
        canvas.renderAll();
        canvas.hooks.changed.run(canvas.state);
      },
    });
    inner(canvas).panoramaHeld = { id, covers: true };
    const surface = shown.host.querySelector("canvas") as HTMLCanvasElement;

    // While the picture is not ready, this loads it and then calls itself again; the isConnected
    // test stops that once the window is closed.
    function paint() {
      if (inner(canvas).panoramaPainter.paint(surface, src as string, camera, surfaceSize(surface))) return;
      inner(canvas)
        .panoramaPainter.load(src as string)
        .then(
          () => surface.isConnected && paint(),
          (error: Error) => {
            if (!surface.isConnected) return;
            shown.close();
            const isMissing = error.message === "WebGL 不可用";
            canvas.toast(isMissing ? "当前环境不支持 WebGL，无法全屏环视" : error.message);
          },
        );
    }
    const look = (next: PanoramaCamera) => {
      camera = next;
      paint();
    };

    surface.addEventListener("pointerdown", (event) => {
      event.preventDefault();
      // Moves are measured from the press and applied to this camera, so they do not add up: 100
      // pixels to the right take 0.5 radians off the starting yaw.
      const start = camera;
      const turn = (now: PointerEvent) => {
        const right = (now.clientX - event.clientX) * DRAG;
        look(dragged(start, right, (now.clientY - event.clientY) * DRAG));
      };
      const end = () => surface.removeEventListener("pointermove", turn);
      surface.setPointerCapture?.(event.pointerId);
      surface.addEventListener("pointermove", turn);
      surface.addEventListener("lostpointercapture", end, { once: true });
    });
    shown.host.addEventListener(
      "wheel",
      (event) => {
        event.preventDefault();
        look(widened(camera, Math.sign(event.deltaY) * WHEEL));
      },
      { passive: false },
    );
    shown.host.addEventListener("keydown", (event) => {
      const next = looked(camera, event);
      if (next) look(next);
    });
    window.addEventListener("resize", paint);
    paint();
  }

  extend(canvas, {
    openImagePreview(node) {
      if (!node?.src) return;
      const title = node.title || "预览";
      const picture = canvas.mediaAddress(node.src);
      openFullWindow({
        label: node.title || "预览",
        closeLabel: "关闭预览",
        body: html`<img src="${picture}" alt="${title}" draggable="false" />`,
      });
    },
  });
  extend(inner(canvas), { openPanoramaFullscreen });
}
