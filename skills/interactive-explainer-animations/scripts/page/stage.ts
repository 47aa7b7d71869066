// A turning figure in its page, as the checks reach it.
import type { TurnHook } from "../../kit/turning/controller";
import type { Values } from "../../kit/turning/data";

/** Degrees of the first turn group, or values by group. */
export type State = number | Values;

/** The checks' pictures are this much larger than the view box. */
export const SCALE = 2;

export interface Region {
  n: number;
  /** In units of the view box. */
  box: number[] | null;
}

export function figureOf() {
  const stage = document.querySelector(".iso-turn") ?? document.querySelector(".iso-stage");
  const svgs = [...(stage?.querySelectorAll<SVGSVGElement>(":scope > svg") ?? [])];
  const hook = (window as { __isoTurn?: TurnHook }).__isoTurn;
  if (!stage || !svgs.length) throw new Error("this page has no figure stage");
  if (!hook) throw new Error("this page has no window.__isoTurn");
  const { width: W, height: H } = svgs[0].viewBox.baseVal;
  return {
    stage,
    svgs,
    W,
    H,
    live: svgs.filter((svg) => svg.hasAttribute("data-live")),
    C: hook.controller,
    w: Math.round(W * SCALE),
    h: Math.round(H * SCALE),
    theme: stage.closest<HTMLElement>("[data-theme]")?.dataset.theme ?? "dark",
  };
}

export function penOf(width: number, height: number): CanvasRenderingContext2D {
  return Object.assign(document.createElement("canvas"), { width, height }).getContext("2d", {
    willReadFrequently: true,
  })!;
}

/** The set pixels of a mask that is `w` wide. */
export function regionOf(mask: Uint8Array, w: number): Region {
  let [n, x0, y0, x1, y1] = [0, Infinity, Infinity, 0, 0];
  for (let i = mask.indexOf(1); i >= 0; i = mask.indexOf(1, i + 1), n++) {
    const [x, y] = [i % w, Math.floor(i / w)];
    [x0, y0, x1, y1] = [Math.min(x0, x), Math.min(y0, y), Math.max(x1, x), Math.max(y1, y)];
  }
  return { n, box: n ? [x0, y0, x1, y1].map((pixels) => pixels / SCALE) : null };
}
