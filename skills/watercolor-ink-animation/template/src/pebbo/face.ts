/*
 * Draws the mouth, the cheeks and the gloom over the brow, in body units with the feet at 0 and
 * negative heights going up. The functions are independent of each other and paint at once, so
 * whatever is called later lies on top. The cheeks and the gloom take their places from the view,
 * so they follow the figure as it turns.
 */
import { clamp, fillOnly, hash, jit, lerp, mixCol, PAL, type Pen, penOf, T, upTo, washOnly } from "../core";
import type { Face, KeyView } from "./views";

export const MOUTH_DARK = "#4A1F2A";
const openMouth = (curv = 0) => ({ wash: MOUTH_DARK, sw: 0.6, curv });

/**
 * Names are case-sensitive: "o" is a small solid dot, "O" a larger open mouth.
 */
const MOUTH_DRAWERS: Record<string, (pen: Pen) => void> = {
  o: (pen) => pen.oval(0, -4.3, 0.45, 0.5, washOnly(PAL.ink)),
  O: (pen) => pen.oval(0, -4.1, 0.8, 0.95, openMouth()),
  smile: (pen) => pen.line([-0.8, -4.6, 0, -4.1, 0.8, -4.6], 0.8, 0.6),
  frown: (pen) => pen.line([-0.8, -4.1, 0, -4.6, 0.8, -4.1], 0.8, 0.6),
  grin: (pen) => pen.shape([-1.3, -4.8, 1.3, -4.8, 0.9, -3.9, -0.9, -3.9], openMouth(0.3)),
  flat: (pen) => pen.line([-0.7, -4.4, 0.7, -4.4], 0.8),
  wobble: (pen) => pen.line([-1, -4.4, -0.5, -4.7, 0, -4.4, 0.5, -4.7, 1, -4.4], 0.7, 0.3),
  cat: (pen) => pen.line([-0.9, -4.5, -0.45, -4.1, 0, -4.5, 0.45, -4.1, 0.9, -4.5], 0.7, 0.5),
  smirk: (pen) => pen.line([-0.8, -4.35, 0.2, -4.3, 0.9, -4.75], 0.8, 0.5),
  laugh(pen) {
    pen.shape([-1.4, -4.9, 1.4, -4.9, 1, -4, 0, -3.4, -1, -4], openMouth(0.4));
    pen.oval(0, -3.85, 0.7, 0.32, washOnly(PAL.rose));
  },
  open(pen) {
    pen.oval(0, -4.25, 0.75, 0.6, openMouth());
    pen.oval(0, -3.95, 0.45, 0.2, washOnly(PAL.rose));
  },
  wail(pen) {
    const quiver = 0.06 * Math.sin(30 * T);
    pen.shape(
      [-1.5, -4.5 + quiver, -0.5, -4.9, 0.5, -4.9 - quiver, 1.5, -4.5, 1.2, -3.3, -1.2, -3.3],
      openMouth(0.3),
    );
    pen.oval(0, -3.6, 0.8, 0.25, washOnly(PAL.rose));
  },
  teeth(pen) {
    pen.box(-1.3, -4.85, 2.6, 0.95, { wash: PAL.cream, sw: 0.6 });
    pen.line([-1.3, -4.38, 1.3, -4.38], 0.4);
    for (const x of [-0.65, 0, 0.65]) pen.line([x, -4.8, x, -3.95], 0.35);
  },
  tongue(pen) {
    pen.line([-0.8, -4.6, 0, -4.2, 0.8, -4.5], 0.8, 0.6);
    pen.shape([0.05, -4.3, 0.75, -4.3, 0.72, -3.75, 0.4, -3.55, 0.08, -3.75], {
      wash: PAL.rose,
      sw: 0.5,
      curv: 0.5,
    });
  },
  pout(pen) {
    pen.line([-0.45, -4.2, 0, -4.5, 0.45, -4.2], 1, 0.6);
    pen.line([-0.25, -4, 0, -3.9, 0.25, -4], 0.6, 0.6);
  },
  yawn(pen) {
    pen.oval(0, -4.1, 0.6, 1.05, openMouth());
    pen.oval(0, -3.45, 0.38, 0.25, washOnly(PAL.rose));
  },
};

export function mouth(u: number, name: string | null | undefined, sw: number) {
  // A null name, and also a name without a drawer, leaves the face without a mouth.
  if (name) MOUTH_DRAWERS[name]?.(penOf(u, sw));
}

export function blush(u: number, sw: number, { sides, bx }: Face, b: number) {
  const pen = penOf(u, sw);
  for (const s of sides) {
    // The strength is clamped before it is scaled, so it tops out at 170 however large b gets.
    pen.oval(s * bx, -4.6, 0.85, 0.42, fillOnly(PAL.rose, 170 * clamp(b), { bleed: 0.2 }), 14);
    // Only a strong blush gets its three strokes: `shy` at 1 and `love` at 0.8 do, `laugh` at 0.45
    // does not.
    for (const k of upTo(b > 0.6 ? 3 : 0)) {
      const x = s * bx + 0.4 * k;
      pen.fine([x - 0.5, -4.35, x - 0.3, -4.85], 0.4, 0, mixCol(PAL.rose, PAL.ink, 0.3));
    }
  }
}

/** A shadow over the brow, with lines hanging from it. */
export function gloom(u: number, sw: number, { L, R }: KeyView, g: number) {
  const pen = penOf(u, sw);
  pen.box(
    L + 0.15,
    -7.9,
    R - L - 0.3,
    2.6,
    fillOnly(PAL.indigo, 150 * g, { bleed: 0.08, tex: 0.5, border: 0.6 }),
    0.05,
  );
  // The number of lines follows the width of the view: 7 for the front, 4 for the side.
  const count = Math.round(0.7 * (R - L));
  for (const i of upTo(count)) {
    // The first line stands 0.7 inside the left edge and the last 0.7 inside the right. The `|| 1`
    // prevents a division by zero when there is a single line.
    const x = lerp(L + 0.7, R - 0.7, i / (count - 1 || 1));
    pen.fine([x, -7.8, x + jit(0.05), -7.8 + 2.4 * g * (0.7 + 0.3 * hash(i))], 0.45);
  }
}
