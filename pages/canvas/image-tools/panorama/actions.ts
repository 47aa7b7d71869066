/*
 * Carries out what the buttons in and above a panorama ask for. A press arrives with the name of
 * its action, which is looked up in one of two tables. Settings change the node at once and are
 * followed by the changed hook; the others open something or make a picture, and do without it. A
 * capture waits for the panorama to load, draws the views offscreen and puts the result beside the
 * node, in the project where the button was pressed.
 */
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { FRONT, panoramaAngles, panoramaCameraOf, widened } from "./camera";
import { renderPanoramaCaptureOffscreen } from "./captures";
import { inner } from "./inner";
import { surfaceSize } from "./viewer";

declare module "../../core/canvas" {
  interface Canvas {
    /** What the buttons in a panorama and above it do. */
    runPanoramaAction(node: CanvasNode | undefined, kind: string): void;
  }
}

/** Degrees by press. */
const ZOOM = 10;
/**
 * How long a capture waits for the panorama's picture, in milliseconds.
 */
const WAIT_MS = 5000;
const MIN_SIZE = 8;

export function installPanoramaActions(canvas: Canvas) {
  const { state } = canvas;

  /** The picture that a panorama would be made from: the connected one, else the first on the canvas. */
  function upstreamImage(node: CanvasNode) {
    // Connected nodes may be of another type, still empty, or gone, in which case the lookup gives
    // undefined.
    const isPicture = (one: CanvasNode | undefined) => one?.type === "image" && !!one.src;
    const connected = state.edges.filter(({ to }) => to === node.id).map(({ from }) => canvas.nodeById(from));
    // A connected picture counts even if it is hidden; the search over the whole canvas leaves
    // hidden ones out.
    return connected.find(isPicture) ?? state.nodes.find((one) => isPicture(one) && !one.hidden);
  }

  function generate(node: CanvasNode) {
    const image = upstreamImage(node);
    if (!image) {
      canvas.toast("先把一张图片连到全景节点，或直接在图片节点上点「全景图」");
      return;
    }
    canvas.openImageTool("panorama-reference", image);
    // What is generated now belongs into this node.
    canvas.toolDraft(image, "panorama-reference").into = node.id;
  }

  // Never resolves, so in a race it can only end the waiting. The load itself is not stopped by
  // it.
  const late = () =>
    new Promise<never>((_, reject) =>
      setTimeout(() => reject(new Error("全景还没加载好，稍后再试")), WAIT_MS),
    );

  /** Makes a picture of what the panorama shows, or a grid of views all around. */
  async function capture({ id }: CanvasNode, count: number) {
    // Taken before the first wait, since the user may have gone to another project by the time the
    // picture is drawn.
    const project = canvas.projectMark();
    const node = canvas.nodeById(id);
    const surface = inner(canvas).panoramaSurface(id);
    if (!node?.src || !surface) {
      canvas.toast("全景还没加载好，稍后再试");
      return;
    }
    // The surface's size is handed to the drawing below, so one that is under 8 pixels either way
    // is turned down first.
    if (surface.clientWidth < MIN_SIZE || surface.clientHeight < MIN_SIZE) {
      canvas.toast("全景画面不在视口内，先把节点拖进视野再截图");
      return;
    }
    const now = panoramaCameraOf(node);
    // Each angle is laid over the present camera, so whatever the angles leave out, the views
    // share with what the user sees.
    const cameras = panoramaAngles(count).map((angle) => ({ ...now, ...angle }));
    // Copied before the waiting, so that a later change of the node does not mix two panoramas in
    // one capture.
    const { src, title } = node;
    try {
      await Promise.race([inner(canvas).panoramaPainter.load(src), late()]);
      const drawn = await renderPanoramaCaptureOffscreen(canvas, src, cameras, surfaceSize(surface));
      await canvas.landIn(project, "panorama", () => {
        // Comes before the new node is added, so that one undo removes the capture.
        canvas.pushHistory();
        const isGrid = count > 1;
        const fields = {
          title: `${title || "全景图"} ${isGrid ? `${count} 视角宫格` : "视角"}`,
          derivedKind: isGrid ? "panorama-grid" : "panorama-capture",
          // It keeps the size that it gets here.
          mediaWidth: drawn.width,
          mediaHeight: drawn.height,
        };
        // The panorama may be gone by now; its place is not.
        const source = canvas.nodeById(id) ?? node;
        // A grid is shown wider than a single view, 420 against 320, as it holds several.
        canvas.showMade(canvas.addDrawingBeside(source, drawn, fields, isGrid ? 420 : 320));
      });
      canvas.toast(count > 1 ? `已拼接 ${count} 个视角为一张宫格` : "已截取当前视角");
    } catch (error) {
      canvas.toast((error as Error).message || "截图失败，请稍后再试");
    }
  }

  function zoom(node: CanvasNode, degrees: number) {
    // Positive degrees widen the view and so zoom out, which is why zooming in passes -10.
    inner(canvas).applyPanoramaCamera(node, widened(panoramaCameraOf(node), degrees));
  }

  function preview(node: CanvasNode, isLive: boolean) {
    node.panoramaPreview = isLive;
    canvas.renderAll();
  }

  function flip(node: CanvasNode, field: "panoramaGuides" | "panoramaAutoRotate") {
    // A flag that was never set counts as off, so the first press turns it on.
    node[field] = !node[field];
    inner(canvas).paintPanorama(node);
  }

  /** These change the node, and are saved with it. */
  const settings: Record<string, (node: CanvasNode) => void> = {
    "zoom-in": (node) => zoom(node, -ZOOM),
    "zoom-out": (node) => zoom(node, ZOOM),
    reset: (node) => inner(canvas).applyPanoramaCamera(node, FRONT),
    guides: (node) => flip(node, "panoramaGuides"),
    autorotate: (node) => flip(node, "panoramaAutoRotate"),
    exit: (node) => preview(node, false),
    preview: (node) => preview(node, true),
  };
  // The fullscreen function is read from the inner part while this table is built, so it must be
  // in place before these actions are installed.
  const others: Record<string, (node: CanvasNode) => unknown> = {
    capture: (node) => capture(node, 1),
    capture4: (node) => capture(node, 4),
    capture12: (node) => capture(node, 12),
    fullscreen: inner(canvas).openPanoramaFullscreen,
    generate,
  };

  function runPanoramaAction(node: CanvasNode | undefined, kind: string) {
    if (!node) return;
    // The name comes from an attribute. Asking for own keys keeps inherited ones such as toString
    // from being called, and an unknown name does nothing.
    if (Object.hasOwn(settings, kind)) {
      settings[kind](node);
      // Runs after the setting has been applied, so that listeners find the new value on the node.
      canvas.hooks.changed.run(state);
    } else if (Object.hasOwn(others, kind)) void others[kind](node);
  }

  extend(canvas, { runPanoramaAction });
  canvas.controls.add({
    on: "click",
    attribute: "data-panorama-action",
    stop: true,
    run: ({ node, value }) => runPanoramaAction(node, value),
  });
}
