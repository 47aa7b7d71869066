/*
 * Supplies the night backdrop and the star character that both shots paint with. Places come from
 * hash, so stars and grass stay put from frame to frame while time drives the twinkle and the
 * sway. The sky covers the whole canvas and has to come first. Sky and hill set their own boil
 * seeds; starling and sparkle wobble under whichever seed was set last.
 */
import {
  backOut,
  boilSeed,
  clamp,
  drawAt,
  fillOnly,
  glow,
  H,
  hash,
  mixCol,
  PAL,
  PEN,
  penOf,
  T,
  upTo,
  W,
  washOnly,
  wob,
} from "../../core";

export type Hill = [cx: number, cy: number, rx: number, ry: number];

/** The wipe has the same colours on both sides of the cut. */
export const NIGHT: [string, string] = [PAL.indigo, PAL.violet];
export const byNight = (col: string, k: number) => mixCol(col, PAL.night, k);

/** `ripple` is a wave of twinkles that spreads from (x, y) at time t0. */
export function sky(t: number, horizon = 1.2, ripple?: { x: number; y: number; t0: number }) {
  boilSeed("sky");
  PEN.box(-600, -400, W + 1200, H + 800, washOnly(PAL.night));
  PEN.oval(
    W / 2,
    0.95 * H,
    0.75 * W,
    0.45 * H * horizon,
    fillOnly(PAL.violet, 110, { bleed: 0.3, tex: 0.6 }),
    30,
    10,
  );
  PEN.oval(0.3 * W, 0.15 * H, 0.35 * W, 0.25 * H, fillOnly(PAL.indigo, 90, { bleed: 0.3, tex: 0.5 }), 24, 10);
  for (const i of upTo(42)) {
    const [x, y] = [hash(i) * (W + 200) - 100, hash(i + 100) * 0.6 * H - 40];
    let twinkle = 0.55 + 0.45 * Math.sin(t * (2 + 2 * hash(i + 300)) + i);
    // The wave travels 1100 px a second, so a star 550 px away flares 0.5 s after t0. Without a
    // ripple the age stays 0 and nothing is added.
    const age = ripple ? t - ripple.t0 - Math.hypot(x - ripple.x, y - ripple.y) / 1100 : 0;
    if (age > 0) twinkle += 1.3 * Math.exp(-5 * age) * Math.min(1, 25 * age);
    boilSeed(`star${i}`);
    PEN.star(
      x,
      y,
      (3 + 5 * hash(i + 200)) * twinkle,
      washOnly(PAL.cream, Math.min(255, 150 + 100 * twinkle)),
      0.35,
      4,
    );
  }
  boilSeed("moon");
  PEN.oval(260, 170, 70, 70, { wash: PAL.cream, fill: PAL.ochre, fillOp: 40, sw: 0.8 }, 24, 1.5);
  PEN.oval(245, 150, 16, 12, fillOnly(mixCol(PAL.cream, PAL.ochre, 0.5), 120), 10);
}

export function hill(cx: number, cy: number, rx: number, ry: number, col: string, t: number, tufts = 0) {
  boilSeed(`hill${cx}`);
  PEN.oval(cx, cy, rx, ry, { wash: col, fill: byNight(col, 0.35), fillOp: 90, bleed: 0.08, tex: 0.6 }, 40, 2);
  for (const i of upTo(tufts)) {
    // Tufts root within 0.8 rad of straight up, sunk 4 px into the hill.
    const angle = -Math.PI / 2 + (hash(i + cx) - 0.5) * 1.6;
    const [x, y] = [cx + rx * Math.cos(angle), cy + ry * Math.sin(angle) + 4];
    const sway = 5 * wob(t, 0.5, 3 * hash(i));
    for (const k of [-1, 0, 1]) {
      PEN.fine(
        [x + 7 * k, y, x + 11 * k + sway, y - 22 - 8 * hash(i + k)],
        0.7,
        0.4,
        mixCol(col, PAL.cream, 0.35),
      );
    }
  }
}

/**
 * Height of the ellipse's upper rim at x. Math.max avoids the root of a negative number beyond the
 * ends, where the answer is cy: the front hill gives 790 at x 700 and 1010 from x 1600 on.
 */
export const hillY = (x: number, cx: number, cy: number, rx: number, ry: number) =>
  cy - ry * Math.sqrt(Math.max(0, 1 - ((x - cx) / rx) ** 2));

export function starling(
  x: number,
  y: number,
  r: number,
  o: { glow?: number; sad?: boolean; rot?: number } = {},
) {
  const g = clamp(o.glow ?? 0.6);
  glow(x, y, r * (1.6 + 1.4 * g) * (1 + 0.06 * Math.sin(9 * T)), "#FFD96A", 0.25 + 0.75 * g);
  drawAt(x, y, o.rot ?? 0, () => {
    const wash = mixCol("#B9A98A", "#FFE27A", g);
    PEN.star(0, 0, r, { wash, fill: PAL.cream, fillOp: 30 + 80 * g, sw: clamp(r / 40, 0.5, 1.2) }, 0.52, 5);
    // The face is laid out in units of 0.16 r, so it scales with the star: 1.9 is about 11.6 px at
    // r 38.
    const face = penOf(0.16 * r);
    for (const s of [-1, 1]) {
      if (o.sad)
        face.line([1.9 * s - 0.7, -0.3 - 0.25 * s, 1.9 * s + 0.7, -0.3 + 0.25 * s], clamp(r / 50, 0.4, 1));
      else face.oval(1.9 * s, -0.3, 0.45, 0.6, washOnly(PAL.ink));
      if (!o.sad && r > 20) face.oval(3.1 * s, 1.1, 0.6, 0.3, fillOnly(PAL.rose, 150));
    }
    face.line(o.sad ? [-1, 1.6, 0, 1.1, 1, 1.6] : [-1, 0.9, 0, 1.6, 1, 0.9], clamp(r / 60, 0.35, 0.9), 0.6);
  });
}

/**
 * k is the share of its life that has passed. Both ends draw nothing, so callers can pass a
 * clamped seg before and after the burst.
 */
export function sparkle(x: number, y: number, r: number, k: number) {
  if (k <= 0 || k >= 1) return;
  PEN.star(x, y, r * backOut(k) * (1 - 0.6 * k), washOnly(PAL.cream, 255 * (1 - k * k)), 0.25, 4, 2 * k);
}
