import { brushStroke, type Hatch, hatchShape } from "./brushes";
import { PAL } from "./colour";
import { clamp, type Point } from "./numbers";
import { curvedLine, tracePolygon } from "./outlines";
import { liftBlooms, wetFill } from "./pigment";
import { SURFACE } from "./surface";

export interface Style {
  wash?: string | null;
  washOp?: number;
  fill?: string | null;
  fillOp?: number;
  bleed?: number;
  tex?: number;
  border?: number;
  hatch?: Hatch | null;
  curv?: number;
  ink?: string | null;
  br?: string;
  sw?: number;
}

/** One closed shape: a flat wash, a wet fill, hatching, then one ink outline unless `ink` is null. */
export function paintAt(pts: Point[], o: Style = {}) {
  const outline = curvedLine(pts, o.curv ?? 0, true);
  if (o.wash) {
    tracePolygon(outline);
    SURFACE.fillStyle = o.wash;
    SURFACE.globalAlpha = clamp((o.washOp ?? 255) / 255);
    SURFACE.fill();
    if (o.fill) liftBlooms(0.24 * (o.tex ?? 0.4) * SURFACE.globalAlpha);
  }
  if (o.fill)
    wetFill(outline, o.fill, (o.fillOp ?? 170) / 255, o.bleed ?? 0.1, o.tex ?? 0.4, o.border ?? 0.35);
  if (o.hatch) hatchShape(outline, o.hatch, o.hatch.c ?? PAL.ink);
  if (o.ink !== null) brushStroke([...outline, outline[0]], o.sw ?? 1, o.ink ?? PAL.ink, o.br ?? "ink");
}

/** What scenes call. Fewer than two points are no shape. */
export function paint(pts: Point[], o: Style = {}) {
  if (pts.length > 1) paintAt(pts, o);
}

/** One open stroke through the points. */
export function inkLine(pts: Point[], w = 1, col = PAL.ink, brush = "ink", curv = 0) {
  brushStroke(curvedLine(pts, curv, false), w, col, brush);
}

/** What `draw` paints shows only inside the shape, or only outside it. */
export function clipTo(pts: Point[], draw: () => void, side: "inside" | "outside" = "inside") {
  SURFACE.save();
  tracePolygon(pts);
  if (side === "outside") SURFACE.rect(-2e4, -2e4, 4e4, 4e4);
  SURFACE.clip("evenodd");
  draw();
  SURFACE.restore();
}

/** Strokes reach the canvas at once, so none is ever pending. */
export function flushBrush() {}

/** The style of a flat colour without an outline. */
export const washOnly = (wash: string, washOp = 255): Style => ({ wash, washOp, ink: null });
/** The style of a wet patch without an outline. */
export const fillOnly = (fill: string, fillOp: number, more?: Style): Style => ({
  fill,
  fillOp,
  ink: null,
  ...more,
});
/** The style of a flat colour with a wet one over it. */
export const washOver = (wash: string, fill: string, fillOp: number, more?: Style): Style => ({
  wash,
  fill,
  fillOp,
  ...more,
});
