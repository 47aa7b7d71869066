import type { TurnController } from "../turning/controller";
import { colourReader } from "./colours";
import { compilePart, type Effect, type Vary } from "./compile";
import { type ExportOptions, exportStage } from "./export";
import { type Easel, type PainterLayer, type PaintHooks, painting } from "./paint";

export interface PainterOptions extends PaintHooks {
  /** Hide the SVG layers instead of removing them. */
  keepSvg?: boolean;
  vary?: Vary;
  only?: string[];
  /** By part name: false for a part that is never painted, or the function that draws it. */
  effects?: Record<string, Effect | false>;
}

function canvasBefore(svg: SVGSVGElement): PainterLayer {
  const name = svg.dataset.live!;
  const canvas = document.createElement("canvas");
  canvas.className = "iso-layer iso-canvas";
  canvas.dataset.canvasLive = name;
  canvas.setAttribute("aria-hidden", "true");
  svg.before(canvas);
  return { name, canvas, context: canvas.getContext("2d", { alpha: true, desynchronized: false })!, svg };
}

/** Calls back whenever the device pixel ratio changes, until the signal ends it. */
function watchRatio(changed: () => void, signal: AbortSignal) {
  const again = () => {
    changed();
    watchRatio(changed, signal);
  };
  matchMedia(`(resolution: ${devicePixelRatio || 1}dppx)`).addEventListener("change", again, {
    once: true,
    signal,
  });
}

/** Puts a canvas in place of each chosen live layer and paints the controller's frames on it. */
export function mountPainter(stage: HTMLElement, controller: TurnController, options: PainterOptions = {}) {
  const wanted = options.only ?? controller.canvasLayers;
  const chosen = [...stage.querySelectorAll<SVGSVGElement>("svg[data-live]")].filter(
    (svg) => !wanted || wanted.includes(svg.dataset.live!),
  );
  if (!chosen.length) {
    throw new Error(
      'CANVAS2D.mount: no live layer to paint; mount the controller with painter "canvas" or name one in only',
    );
  }
  const { width: W, height: H } = chosen[0].viewBox.baseVal;

  const start = performance.now();
  const { runs } = controller.scene();
  const colours = colourReader();
  const unsupported = new Set<string>();
  const effects = new Map(Object.entries(options.effects ?? {}));
  const layers = chosen.map(canvasBefore);
  const easel: Easel = { layers, programs: [], base: [], cssPerUnit: 1, incremental: false, fullDue: true };
  for (const svg of chosen) {
    for (const node of (svg.querySelector(".iso-parts") ?? svg).querySelectorAll(":scope > [data-p]")) {
      const run = runs[Number(node.getAttribute("data-p"))];
      const effect = effects.get(run.name);
      easel.programs[run.index] =
        effect === false ? [] : (effect ?? compilePart(node, run, colours, unsupported, options.vary));
    }
  }
  const compileMs = performance.now() - start;
  const { paint, stats } = painting(easel, controller, options);

  let view = { zoom: 1, cx: W / 2, cy: H / 2 };
  function resize() {
    easel.fullDue = true;
    const { left, top, width, height } = stage.getBoundingClientRect();
    const dpr = devicePixelRatio || 1;
    // A canvas that starts between two pixels would be blurred as a whole.
    const [snapX, snapY] = [left - Math.round(left), top - Math.round(top)];
    const [boxW, boxH] = [Math.ceil(width + snapX - 1e-6), Math.ceil(height + snapY - 1e-6)];
    const [w, h] = [Math.max(1, Math.round(boxW * dpr)), Math.max(1, Math.round(boxH * dpr))];
    for (const { canvas } of layers) {
      if (canvas.width !== w) canvas.width = w;
      if (canvas.height !== h) canvas.height = h;
      Object.assign(canvas.style, {
        width: `${boxW}px`,
        height: `${boxH}px`,
        left: `${-snapX}px`,
        top: `${-snapY}px`,
      });
    }
    const s = Math.min(width / W, height / H) * view.zoom;
    const [tx, ty] = [width / 2 - view.cx * s, height / 2 - view.cy * s];
    easel.cssPerUnit = s;
    easel.base = [s * dpr, 0, 0, s * dpr, (tx + snapX) * dpr, (ty + snapY) * dpr];
    // In quarter octaves, so that zooming does not prepare the scene at every step.
    const unit = Math.round(2 ** (Math.round(4 * Math.log2(s)) / 4) * 100) / 100;
    if (unit > 0) controller.setUnit(unit);
  }
  const refit = () => {
    resize();
    return paint();
  };

  resize();
  for (const svg of chosen) {
    if (options.keepSvg) svg.style.visibility = "hidden";
    else svg.remove();
  }
  const watches = new AbortController();
  const observer = typeof ResizeObserver === "undefined" ? null : new ResizeObserver(refit);
  observer?.observe(stage);
  watchRatio(refit, watches.signal);
  stage.dataset.painter = "canvas";

  return {
    paint,
    base: () => [...easel.base],
    stats: () => ({ ...stats }),
    compileMs,
    exportSvg(exportOptions: ExportOptions = {}) {
      controller.snapshot();
      return exportStage(stage, layers, [W, H], exportOptions);
    },
    get incremental() {
      return easel.incremental;
    },
    set incremental(on: boolean) {
      easel.incremental = on;
      easel.fullDue = true;
    },
    /** Makes the browser finish what it has queued, for timing. */
    flush() {
      for (const { context } of layers) context.getImageData(0, 0, 1, 1);
    },
    numeric: controller.numeric,
    unsupported: [...unsupported],
    layers: layers.map(({ name }) => name),
    ops: easel.programs.reduce((sum, program) => sum + (Array.isArray(program) ? program.length : 1), 0),
    zoom(zoom: number, cx = W / 2, cy = H / 2) {
      view = { zoom, cx, cy };
      return refit();
    },
    /** Gives the stage its SVG layers back as they now look, so that it can be mounted again. */
    destroy() {
      if (watches.signal.aborted) return;
      observer?.disconnect();
      watches.abort();
      controller.snapshot();
      for (const { canvas, svg } of layers) {
        svg.style.removeProperty("visibility");
        canvas.replaceWith(svg);
      }
      delete stage.dataset.painter;
    },
  };
}

export type CanvasPainter = ReturnType<typeof mountPainter>;
