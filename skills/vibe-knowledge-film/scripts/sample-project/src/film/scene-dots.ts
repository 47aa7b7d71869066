// ---- 50.8–60.6 s: the ten thousand tosses of the real experiment sort themselves ----
import { C, FIGURE, faded, fillBox, text, ui } from "./layers";
import { counted, eio, gone, lerp, rng, ss, times } from "./maths";

const [TOSSES, HEADS] = [10_000, 5067];

/**
 * A seeded Fisher–Yates shuffle puts the tosses in random order, and the first `HEADS` of them
 * become heads. The total is therefore exactly 5067, which drawing each toss by chance wouldn't
 * ensure.
 */
function shuffledDots() {
  const [order, chance] = [times(TOSSES, (i) => i), rng(1946)];
  for (let i = TOSSES - 1; i > 0; i--) {
    const j = Math.floor(chance() * (i + 1));
    [order[i], order[j]] = [order[j], order[i]];
  }
  const heads = new Set(order.slice(0, HEADS));
  // Counts each pile separately, so a dot's place depends on how many of its own kind came before.
  // The 86th head has c = 85 and goes to column 5 of row 2, at x = 290, y = 752.
  const stacked = { heads: 0, tails: 0 };
  return times(TOSSES, (i) => {
    const isHeads = heads.has(i);
    const c = isHeads ? stacked.heads++ : stacked.tails++;
    return {
      colour: isHeads ? C.bright : "rgba(237,230,214,0.55)",
      cell: [170 + 6.6 * (i % 100), 240 + 5.2 * Math.floor(i / 100)],
      slot: [(isHeads ? 260 : 560) + 6 * (c % 40), 760 - 4 * Math.floor(c / 40)],
    };
  });
}
const DOTS = shuffledDots();

export function S5dots(t: number): void {
  if (t < 50.8 || t > 60.6) return;
  const a = ss(51, 51.4, t) * gone(59.6, 60.4, t);
  const shown = Math.floor(TOSSES * eio((t - 51.1) / 3.6));
  // The dots are all in by 54.7 s and move from 55.2 to 56.8 s. Until they are halfway they share
  // one colour, so heads and tails can't be told apart earlier.
  const split = eio((t - 55.2) / 1.6);
  faded(a, () => {
    for (const { colour, cell, slot } of DOTS.slice(0, shown)) {
      fillBox(
        ui,
        split <= 0.5 ? "rgba(242,211,140,0.85)" : colour,
        lerp(cell[0], slot[0], split),
        lerp(cell[1], slot[1], split),
        2.6,
        2.6,
      );
    }
    text(`${counted(shown)} 次`, 500, 214, { ...FIGURE, size: 34, align: "center", alpha: a * (1 - split) });
    const la = a * ss(56.3, 56.9, t);
    text(`正面 ${counted(HEADS)}`, 380, 806, { weight: 600, align: "center", color: C.bright, alpha: la });
    text(`反面 ${counted(TOSSES - HEADS)}`, 680, 806, { weight: 600, align: "center", alpha: 0.8 * la });
  });
}
