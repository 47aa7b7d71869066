/*
 * Paints light and transitions straight onto the shared surface: soft glows, closing holes and a
 * brushed wipe. The transitions build outlines and hand them to paint, while the glow stamps a
 * tinted texture. Progress comes in as an argument, so a caller can ask for any moment by itself.
 * The wipe's edges draw on the boil stream, so their tremble depends on its state.
 */
import { jit } from "./boil";
import { PAL } from "./colour";
import { clamp, ease, easeOut, hash, lerp, type Point, upTo } from "./numbers";
import { paint, washOnly } from "./paint";
import { ellPts, heading, rectPts } from "./points";
import { drawAt, H, makeLayer, SURFACE, tinter, translate, W } from "./surface";

export function makeGlowTex(): HTMLCanvasElement {
  const layer = makeLayer(256, 256);
  const light = layer.createRadialGradient(128, 128, 0, 128, 128, 128);
  const alphas = [1, 0.8, 0.32, 0.08, 0];
  for (const [i, at] of [0, 0.18, 0.45, 0.75, 1].entries())
    light.addColorStop(at, `rgba(255,255,255,${alphas[i]})`);
  layer.fillStyle = light;
  layer.fillRect(0, 0, 256, 256);
  return layer.canvas;
}

const glowIn = tinter(makeGlowTex);

/** A soft round light. A strength above 1 lays it on twice. */
export function glow(x: number, y: number, r: number, col = PAL.cream, a = 1) {
  if (!(r > 0)) return;
  SURFACE.save();
  SURFACE.globalCompositeOperation = "screen";
  // A strength of 2.5 gives passes at alpha 1, 1 and 0.5. Zero or less paints nothing.
  for (let left = Math.min(a, 3); left > 0; left--) {
    SURFACE.globalAlpha = clamp(left);
    SURFACE.drawImage(glowIn(col), x - r, y - r, 2 * r, 2 * r);
  }
  SURFACE.restore();
}

/** Paints everything outside a hole whose whole edge can be seen from its middle. */
export function irisShape(pts: Point[], col = PAL.ink, far = 4000) {
  const mean = (axis: number) => pts.reduce((sum, point) => sum + point[axis], 0) / pts.length;
  const centre: Point = [mean(0), mean(1)];
  // Pushes a point away from the centre along its own ray. `far` must reach beyond the frame, or
  // the cover ends inside it.
  const outward = (point: Point): Point => {
    const [dx, dy] = heading(centre, point);
    return [centre[0] + dx * far, centre[1] + dy * far];
  };
  pts.forEach((from, i) => {
    const to = pts[(i + 1) % pts.length];
    // Neighbours overlap, or a seam would show between them.
    const [a, b] = [-0.06, 1.06].map((k): Point => [lerp(from[0], to[0], k), lerp(from[1], to[1], k)]);
    paint([a, b, outward(b), outward(a)], washOnly(col));
  });
}

/** Covers the frame outside a circle. Call it last, after `camEnd`. */
export function iris(x: number, y: number, r: number, col = PAL.ink) {
  // Below one pixel the hole counts as shut. Once r reaches the farthest corner, nothing is left
  // to cover.
  if (r < 1) paint(rectPts(-10, -10, W + 20, H + 20), washOnly(col));
  else if (r < Math.hypot(Math.max(x, W - x), Math.max(y, H - y))) irisShape(ellPts(x, y, r, r, 48), col);
}

function wipeStrokePts(i: number, x0: number, x1: number, hasTail: boolean): Point[] {
  // Each stroke is 40 taller than the spacing. Two facing edges stray at most 19 each, 38
  // together, so no gap opens between neighbours.
  const y0 = -230 + (i * (H + 420)) / 5;
  const bh = (H + 420) / 5 + 40;
  // The hash keeps each bristle's length fixed, between 40 and 90, and only the jitter of 12 moves
  // with the boil.
  const rag = (k: number) => 40 + 50 * hash(31 * i + k) + jit(12);
  const steps = upTo(9);
  const upper = steps.map((k): Point => [lerp(x0, x1, k / 8), y0 + 14 * Math.sin(0.9 * k + i) + jit(5)]);
  const front = steps.slice(1).map((k): Point => [x1 + rag(k) - 40, y0 + (bh * k) / 9]);
  const lower = steps.map(
    (k): Point => [lerp(x0, x1, k / 8), y0 + bh + 14 * Math.sin(0.8 * k + 2 * i) + jit(5)],
  );
  const tail = steps.slice(1).map((k): Point => [x0 - rag(k + 20) + 40, y0 + (bh * k) / 9]);
  // The points run round the shape: top, front, bottom backwards, then up the tail. Without a tail
  // the left edge closes straight, which is fine while it lies outside the frame at -300.
  return [...upper, ...front, ...lower.reverse(), ...(hasTail ? tail.reverse() : [])];
}

/** Fat strokes cover the frame until p is 0.5, where the cut goes, and leave it until p is 1. */
export function brushWipe(p: number, [c1, c2] = [PAL.clayDk, PAL.clay]) {
  if (p <= 0 || p >= 1) return;
  const leaves = p >= 0.5;
  drawAt(W / 2, H / 2, -0.1, () => {
    translate(-W / 2, -H / 2);
    for (const [i, delay] of [0, 0.14, 0.06, 0.18, 0.1].entries()) {
      // Dividing by 1 - delay makes late strokes catch up. With a delay of 0.18, p = 0.5 gives
      // 0.82 / 0.82 = 1 on the way in, so all strokes are complete at the cut, and 0 on the way
      // out.
      const q = leaves ? ease((2 * p - 1 - delay) / (1 - delay)) : easeOut((2 * p - delay) / (1 - delay));
      const tip = lerp(-300, W + 400, q);
      const [x0, x1] = leaves ? [tip, W + 400] : [-300, tip];
      if (x1 - x0 < 30) continue;
      const [wash, fill, streaks] = i % 2 ? [c1, c2, c2] : [c2, c1, PAL.cream];
      const hatch = { d: 44, a: 0, o: { rand: 0.6, gradient: 0.5 }, b: "charcoal", c: streaks, w: 0.8 };
      paint(wipeStrokePts(i, x0, x1, leaves), {
        wash,
        fill,
        fillOp: 70,
        bleed: 0.05,
        tex: 0.8,
        border: 0.6,
        ink: null,
        hatch,
      });
    }
  });
}
