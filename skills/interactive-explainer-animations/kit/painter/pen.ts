// Replays draw ops on a canvas. It remembers what it last set on the context and writes only changes.
import type { TurnFrame } from "../turning/records";
import { isPathToken, traceTokens } from "../turning/tokens";
import type { DrawOp } from "./compile";
import { chainMatrix, type Matrix } from "./matrices";

export interface PaintStats {
  ms: number;
  ops: number;
  paths: number;
  parsed: number;
  /**
   * Counted per layer and rectangle, so a part drawn in two rectangles counts twice. It stays 0 in
   * a full repaint.
   */
  touched: number;
  rects: number;
  full: number;
}

const UNSEEN = 0.001;

/** `base` takes view-box units to device pixels; `unitLine` is one CSS pixel in view-box units. */
export function penOn(
  context: CanvasRenderingContext2D,
  base: number[],
  unitLine: number,
  stats: PaintStats,
) {
  const [scaleX, , , scaleY, left, top] = base;
  // These start at values that no drawn op carries, so the first op writes its settings to the
  // context.
  let fill = "";
  let stroke = "";
  let width = -1;
  let cap = "";
  let join = "";
  let miter = -1;
  let alpha = -1;
  let dashed = false;
  // Device position of the current part's origin. `atOrigin` tells whether the plain transform for
  // it is already in force.
  let ox = left;
  let oy = top;
  let atOrigin = false;

  function place(M: Matrix | null) {
    if (M) {
      // The base scale is multiplied into the matrix by hand: x results take `scaleX`, y results
      // `scaleY`. Ops without a matrix share one transform and skip the call after the first.
      const [a, b, c, d] = [scaleX * M[0], scaleY * M[1], scaleX * M[2], scaleY * M[3]];
      context.setTransform(a, b, c, d, scaleX * M[4] + ox, scaleY * M[5] + oy);
    } else if (!atOrigin) context.setTransform(scaleX, 0, 0, scaleY, ox, oy);
    atOrigin = !M;
  }

  function moveOrigin(sx: number, sy: number) {
    // With left 100 and scaleX 2, a shift of 10 units puts the origin at 120. An unchanged origin
    // keeps the transform valid.
    const x = left + scaleX * sx;
    const y = top + scaleY * sy;
    if (x !== ox || y !== oy) atOrigin = false;
    ox = x;
    oy = y;
  }

  function undash() {
    if (dashed) context.setLineDash([]);
    dashed = false;
  }

  function strokeWith(op: DrawOp, colour: string, lineWidth: number, path: Path2D | null) {
    // A width of 1.5 with `unitLine` 0.5 becomes 0.75 view-box units, which is 1.5 CSS pixels.
    // Dashes are scaled the same way.
    const unit = op.nonScaling ? unitLine : 1;
    if (colour !== stroke) context.strokeStyle = stroke = colour;
    if (lineWidth * unit !== width) context.lineWidth = width = lineWidth * unit;
    if (op.cap !== cap) cap = context.lineCap = op.cap;
    if (op.join !== join) join = context.lineJoin = op.join;
    if (op.miter !== miter) context.miterLimit = miter = op.miter;
    // Dash patterns are written each time without comparison; only the need to clear one is
    // remembered.
    if (op.dash) {
      context.setLineDash(op.dash.map((length) => length * unit));
      context.lineDashOffset = op.dashOffset * unit;
      dashed = true;
    } else undash();
    // Without a Path2D this strokes the context's current path, which `draw` has just built.
    if (path) context.stroke(path);
    else context.stroke();
  }

  function write({ lettering, fill: colour }: DrawOp) {
    if (!lettering || !colour) return;
    context.font = lettering.font;
    context.textAlign = lettering.align;
    context.textBaseline = lettering.baseline;
    if ("letterSpacing" in context) context.letterSpacing = lettering.spacing;
    if (colour !== fill) context.fillStyle = fill = colour;
    context.fillText(lettering.text, lettering.x, lettering.y);
  }

  function draw(op: DrawOp, frame: TurnFrame) {
    const d = op.kind === "path" ? frame.d[op.r] : "";
    if (op.kind === "path" && !d) return;
    let opacity = op.alpha;
    for (const role of op.roles) opacity *= frame.o[role];
    for (const vary of op.varies) opacity *= vary();
    // Written as a negation so that an opacity of NaN is skipped too.
    if (!(opacity > UNSEEN)) return;
    stats.ops++;
    stats.paths++;
    if (opacity !== alpha) context.globalAlpha = Math.min(1, (alpha = opacity));

    let M = chainMatrix(op.chain, frame);
    if (op.kind === "text") {
      place(M);
      write(op);
      return;
    }
    const traced = isPathToken(d);
    // Parsing is costly, so the Path2D stays on the op until its path string changes. Token paths
    // are traced anew on each draw instead.
    if (d && !traced && d !== op.last) {
      op.path = new Path2D(d);
      op.last = d;
      stats.parsed++;
    }
    let path = traced ? null : op.path;
    // With a table, the frame's index picks one colour for both fill and stroke, and a frame width
    // of 0 or more replaces the op's own.
    const fillColour = op.table ? op.table[frame.q[op.r]] : op.fill;
    const strokeColour = op.table ? fillColour : op.stroke;
    let lineWidth = op.table && frame.w[op.r] >= 0 ? frame.w[op.r] : op.width;
    // A mere shift leaves stroke widths alone and needs no correction. Without a Path2D the width
    // is divided by the mean scale: a matrix that doubles both axes has determinant 4, so the
    // width is halved. Under uneven scaling this is right only on average.
    if (M && strokeColour && op.nonScaling && (M[0] !== 1 || M[1] !== 0 || M[2] !== 0 || M[3] !== 1)) {
      if (path) {
        // The geometry takes the transform, so that the stroke keeps its width in every direction.
        const placed = new Path2D();
        placed.addPath(path, { a: M[0], b: M[1], c: M[2], d: M[3], e: M[4], f: M[5] });
        path = placed;
        M = null;
      } else lineWidth /= Math.sqrt(Math.abs(M[0] * M[3] - M[1] * M[2]));
    }
    place(M);
    if (!path) {
      context.beginPath();
      if (traced) traceTokens(context, d, frame.arena);
      else context.arc(frame.cx[op.r], frame.cy[op.r], op.size, 0, 2 * Math.PI);
    }
    if (fillColour) {
      if (fillColour !== fill) context.fillStyle = fill = fillColour;
      const rule = op.evenodd ? "evenodd" : "nonzero";
      if (path) context.fill(path, rule);
      else context.fill(rule);
    }
    if (strokeColour && lineWidth > 0) strokeWith(op, strokeColour, lineWidth, path);
  }

  return {
    part(ops: DrawOp[], frame: TurnFrame) {
      // Must come before the ops, because `place` adds this origin to every transform.
      moveOrigin(frame.sx, frame.sy);
      for (const op of ops) draw(op, frame);
    },
    /** Lets the page draw, in device pixels or in view-box units, and trusts nothing it set before. */
    lend(units: "device" | "view", work: () => void) {
      undash();
      context.globalAlpha = 1;
      if (units === "device") context.resetTransform();
      else context.setTransform(scaleX, 0, 0, scaleY, left, top);
      work();
      // The work may have changed any setting, so all memory is dropped. `dashed` becomes true so
      // that the next undashed stroke clears a pattern that may have been left behind.
      fill = stroke = cap = join = "";
      width = miter = alpha = -1;
      atOrigin = false;
      dashed = true;
    },
  };
}
