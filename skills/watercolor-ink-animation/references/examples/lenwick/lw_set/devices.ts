import {
  BOILN,
  boilSeed,
  clamp,
  clipTo,
  drawAt,
  ease,
  easeOut,
  ellPts,
  H,
  hash,
  jit,
  mixCol,
  PAL,
  PEN,
  paint,
  scale,
  upTo,
  W,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { lumpy } from "./looks";

// All of these paint in frame pixels, after camEnd.

/** k is 0 when they are open, 1 when they are closed. */
export function curtains(k: number, t: number) {
  const [red, dark, w] = ["#A3283A", "#6E1726", W / 2 + 80];
  const sway = 10 * (1 - k) * Math.sin(3 * t);
  boilSeed("curtain");
  for (const side of [-1, 1]) {
    drawAt(W / 2 + side * (1 - ease(k)) * (w + 40), 0, 0, () => {
      scale(side, 1);
      PEN.shape(
        [0, -40, w, -40, w, H + 40, sway, H + 40],
        washOver(red, dark, 90, { tex: 0.7, bleed: 0.05, sw: 1.2 }),
      );
      for (let i = 1; i <= 6; i++) {
        const x = (i * w) / 7;
        PEN.line([x, -40, x + 6 * Math.sin(i + t), H / 2, x, H + 40], 1.2, 0.5, dark, "dry");
      }
    });
  }
  if (k <= 0.01) return;
  drawAt(0, -170 * (1 - ease(2 * k)), 0, () => {
    const scallops = [W + 80, 110, 0.75 * W, 140, W / 2, 110, W / 4, 140, -80, 110];
    PEN.shape(
      [-80, -40, W + 80, -40, ...scallops],
      washOver(dark, red, 90, { tex: 0.6, sw: 1.2, curv: 0.3 }),
    );
    PEN.line([-80, 100, W / 2, 124, W + 80, 100], 1.6, 0.5, "#E8AA38");
  });
}

/** Darkness of opacity a outside an ellipse, in one piece: translucent pieces would show where they overlap. */
export function spotDark(cx: number, cy: number, r: number, a: number, col = "#1A1424") {
  if (a <= 0.01) return;
  clipTo(
    ellPts(cx, cy, r, 0.92 * r, 36),
    () => PEN.box(cx - 4000, cy - 4000, 8000, 8000, washOnly(col, 255 * a)),
    "outside",
  );
}

/** Smoke covers the frame until p is 0.5, where the cut goes, and drifts off until p is 1. */
export function smokeWipe(p: number) {
  if (p <= 0 || p >= 1) return;
  const cover = p < 0.5 ? easeOut(2 * p) : 1 - ease(2 * p - 1);
  const edge = {
    washOp: 255 * clamp(1.6 * cover),
    ink: cover < 0.85 ? PAL.ink : null,
    sw: 0.9,
    tex: 0.5,
    curv: 0.5,
  };
  for (const i of upTo(15)) {
    const x = 480 * (i % 5) - 40 + 60 * hash(i);
    const y = 420 * Math.floor(i / 5) + 60 * hash(i + 7) - 500 * Math.max(0, p - 0.5);
    const r = (120 + 380 * cover) * (0.8 + 0.4 * hash(i + 3)) * clamp(2.5 * cover - 0.04 * i + 0.2);
    boilSeed(`sw${i}`);
    if (r >= 10)
      paint(
        lumpy(x, y, r, 0.85 * r, 2.3 * i),
        washOver("#E4DCD8", mixCol("#E4DCD8", "#9C8EA8", 0.4), 70, edge),
      );
  }
}

/** Old film: scratches, dust and a veil, flickering with the linework. */
export function filmFX(_t: number) {
  const f = BOILN;
  boilSeed("film");
  for (const i of upTo(2)) {
    const x = W * hash(7 * f + i);
    if (hash(3 * f + i) < 0.55) PEN.fine([x, 0, x + jit(4), H / 2, x, H], 0.5, 0.3, "#FFF3D6");
  }
  for (const i of upTo(5))
    PEN.oval(
      W * hash(11 * f + i),
      H * hash(13 * f + i),
      5 + jit(2),
      3.5 + jit(1.5),
      washOnly("#5E4838", 160),
      8,
    );
  spotDark(W / 2, H / 2, 1150, 0.22, "#8A6A48");
}
