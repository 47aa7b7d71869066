/*
 * Repaints a stack of canvases from the turn controller's current frames, either whole or only
 * inside the rectangles where something changed. `paint` reads the frames and the emitted parts,
 * picks one of the two ways, and passes every layer to `paintLayer`, which clears and then draws
 * parts in the controller's order through a pen. The boxes of the last painting are kept between
 * calls, so that a part that moved is also wiped where it stood. The easel is shared with its
 * owner, who may change it between paints; `fullDue` is set back to false here once a paint has
 * succeeded.
 */
import type { TurnController } from "../turning/controller";
import type { TurnFrame } from "../turning/records";
import type { DirtyRect, Program } from "./compile";
import { type PaintStats, penOn } from "./pen";

export interface PainterLayer {
  name: string;
  canvas: HTMLCanvasElement;
  context: CanvasRenderingContext2D;
  svg: SVGSVGElement;
}

export interface PaintHooks {
  /** True for the parts that are painted before the mask. */
  below?: (part: number) => boolean;
  mask?: (context: CanvasRenderingContext2D, rect: DirtyRect | null) => void;
}

/** What the mount keeps up to date for the painting. */
export interface Easel {
  layers: PainterLayer[];
  programs: (Program | undefined)[];
  /** From view-box units to device pixels. */
  base: number[];
  cssPerUnit: number;
  incremental: boolean;
  fullDue: boolean;
}

/** CSS pixels around a dirty box. */
const PAD = 3;
/** View-box units around the canvas within which parts are still drawn. */
const MARGIN = 4;
/** With a larger share of the parts changed, rectangles cost more than they save. */
const MOST_CHANGED = 0.25;

type Box = number[];

const touch = (a: ArrayLike<number>, b: ArrayLike<number>) =>
  a[0] <= b[2] && b[0] <= a[2] && a[1] <= b[3] && b[1] <= a[3];

const united = (a: ArrayLike<number>, b: ArrayLike<number>): Box => [
  Math.min(a[0], b[0]),
  Math.min(a[1], b[1]),
  Math.max(a[2], b[2]),
  Math.max(a[3], b[3]),
];

/**
 * Unites boxes in place until no two touch. From [0,0,2,2], [5,0,6,1] and [1,0,5,1], the first
 * takes in the third and becomes [0,0,5,2]; now it reaches the second as well, and [0,0,6,2]
 * remains.
 */
function merged(boxes: Box[]): Box[] {
  for (let i = 0; i < boxes.length; i++) {
    const j = boxes.findIndex((other, at) => at > i && touch(boxes[i], other));
    if (j < 0) continue;
    // The partner stands behind box i, so taking it out does not shift i.
    boxes[i] = united(boxes[i], boxes.splice(j, 1)[0]);
    // A grown box may touch one that was already passed, so the search starts over. It ends
    // because every union shortens the list.
    i = -1;
  }
  return boxes;
}

export function painting(easel: Easel, controller: TurnController, { below, mask }: PaintHooks) {
  const stats: PaintStats = { ms: 0, ops: 0, paths: 0, parsed: 0, touched: 0, rects: 0, full: 0 };
  const lastBoxes = controller.frames().map((frame) => Float64Array.from(frame.box));
  // Collected once at setup, so a function put into the easel's programs later is not in this
  // list.
  const alwaysDirty = easel.programs.flatMap((program, part) =>
    typeof program === "function" && program.always !== false ? [part] : [],
  );

  function rectsOf(frames: TurnFrame[], parts: number[]): DirtyRect[] {
    const [sx, , , sy, left, top] = easel.base;
    const pad = PAD / easel.cssPerUnit;
    // Each box spans the old and the new place of its part. Boxes with the right edge left of the
    // left edge are dropped before padding, which could make them look valid.
    const boxes = parts
      .map((part) => united(frames[part].box, lastBoxes[part]))
      .filter((box) => box[2] >= box[0])
      .map(([x0, y0, x1, y1]) => [x0 - pad, y0 - pad, x1 + pad, y1 + pad]);
    return merged(boxes).map((box) => {
      // Rounding outwards puts the clip on whole pixels. With sx 2 and left 0, a padded box from
      // 1.3 to 4.2 gives pixels 2 to 9.
      const [dx0, dy0] = [Math.floor(sx * box[0] + left), Math.floor(sy * box[1] + top)];
      const [dx1, dy1] = [Math.ceil(sx * box[2] + left), Math.ceil(sy * box[3] + top)];
      // Back in view-box units, the rectangle gets a second pad. Parts whose ink reaches a little
      // past their box into the clip are thus drawn again after the clear.
      const [x0, y0] = [(dx0 - left) / sx - pad, (dy0 - top) / sy - pad];
      return { dx0, dy0, dx1, dy1, x0, y0, x1: (dx1 - left) / sx + pad, y1: (dy1 - top) / sy + pad };
    });
  }

  function paintLayer({ name, canvas, context }: PainterLayer, frames: TurnFrame[], rect: DirtyRect | null) {
    const { base, programs } = easel;
    const [sx, , , sy, left, top] = base;
    context.save();
    // The clip and the clear below are in device pixels, so no earlier transform may apply to
    // them.
    context.resetTransform();
    if (rect) {
      context.beginPath();
      context.rect(rect.dx0, rect.dy0, rect.dx1 - rect.dx0, rect.dy1 - rect.dy0);
      context.clip();
    }
    context.clearRect(0, 0, canvas.width, canvas.height);
    const seen = [
      -left / sx - MARGIN,
      -top / sy - MARGIN,
      (canvas.width - left) / sx + MARGIN,
      (canvas.height - top) / sy + MARGIN,
    ];
    const dirty = rect && [rect.x0, rect.y0, rect.x1, rect.y1];
    // Each call needs a new pen: the restore at the end undoes what a pen remembers having set.
    const pen = penOn(context, base, 1 / easel.cssPerUnit, stats);
    const drawPart = (part: number) => {
      const program = programs[part];
      const frame = frames[part];
      if (!program || !touch(frame.box, seen) || (dirty && !touch(frame.box, dirty))) return;
      if (dirty) stats.touched++;
      if (Array.isArray(program)) pen.part(program, frame);
      else pen.lend("device", () => program(context, canvas.width, canvas.height, base, rect));
    };
    try {
      const order = controller.orderIndex(name);
      // Both passes keep the controller's order, with the mask between them. Without `below` the
      // mask is not called.
      if (order && below) {
        for (const part of order) if (below(part)) drawPart(part);
        if (mask) pen.lend("view", () => mask(context, rect));
        for (const part of order) if (!below(part)) drawPart(part);
      } else if (order) for (const part of order) drawPart(part);
    } finally {
      // An effect that throws must not leave the canvas clipped.
      context.restore();
    }
  }

  function paint(): PaintStats {
    const start = performance.now();
    Object.assign(stats, { ops: 0, paths: 0, parsed: 0, touched: 0, rects: 0, full: 0 });
    const frames = controller.frames();
    const emitted = controller.emitted();
    // With 40 parts, 10 emitted ones still go by rectangles and 11 cause a full repaint.
    if (!easel.incremental || easel.fullDue || emitted.length > MOST_CHANGED * frames.length) {
      for (const layer of easel.layers) paintLayer(layer, frames, null);
      stats.full = 1;
      for (const [part, frame] of frames.entries()) lastBoxes[part].set(frame.box);
    } else {
      const dirty = [...emitted, ...alwaysDirty];
      for (const rect of rectsOf(frames, dirty)) {
        for (const layer of easel.layers) paintLayer(layer, frames, rect);
        stats.rects++;
      }
      // The old boxes may be overwritten only after `rectsOf` has used them, or the former places
      // would stay on the canvas.
      for (const part of dirty) lastBoxes[part].set(frames[part].box);
    }
    // Reached only when nothing threw, so a failed full repaint stays due.
    easel.fullDue = false;
    stats.ms = performance.now() - start;
    // The same object is returned each time and reset by the next paint; copy it to keep the
    // numbers.
    return stats;
  }

  return { paint, stats };
}
