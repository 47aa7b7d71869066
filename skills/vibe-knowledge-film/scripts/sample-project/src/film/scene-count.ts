// ---- 59.6–79 s: every outcome of four tosses, then histograms that narrow ----
import { AXIS_COLOUR, miniCoin, stroke } from "./charts";
import { C, FIGURE, faded, fillBox, NOTE, text, ui } from "./layers";
import { counted, eio, eout, fmt, gone, lerp, ss, times } from "./maths";
import { data } from "./project";

/**
 * The four bits of `s`, highest first, are the four tosses, with 1 for heads: s = 5 gives 0, 1, 0,
 * 1. Counting from 0 to 15 therefore yields each outcome once.
 */
const SEQUENCES = times(16, (s) => [3, 2, 1, 0].map((bit) => (s >> bit) & 1));
/**
 * The columns hold 1, 4, 6, 4 and 1 sequences.
 */
const BY_HEADS = times(5, (k) => SEQUENCES.filter((sequence) => sequence.filter(Boolean).length === k));
/**
 * Must stay in order of `start`, as the stage is found by searching from the end. Each `n` also
 * needs its own row in `data.pmf`.
 */
const STAGES = [
  { n: 4, start: 67.6, share: "37.5%" },
  { n: 10, start: 68, share: data.facts.share10 },
  { n: 100, start: 71.5, share: data.facts.share100 },
  { n: 1000, start: 72.9, share: `>${data.facts.share1000_gt}` },
];

function drawOutcomes(t: number, a: number): void {
  const standsOut = ss(63.9, 64.5, t);
  // Runs on across the columns, so the coins arrive one by one, 0.19 s apart. The sixteenth starts
  // at 63.15 s and has settled by 63.6 s, before the middle column is singled out.
  let index = 0;
  for (const [k, column] of BY_HEADS.entries()) {
    const [cx, isMiddle] = [480 + 240 * k, k === 2];
    for (const [row, sequence] of column.entries()) {
      const u = eout((t - 60.3 - 0.19 * index++) / 0.45);
      const alpha = a * u * (isMiddle ? 1 : 1 - 0.55 * standsOut);
      for (const [i, heads] of sequence.entries())
        miniCoin(cx - 72 + 48 * i, 770 - 62 * row - 40 * (1 - u), 21, heads, alpha);
    }
    text(`${k} 个正面`, cx, 836, { ...NOTE, size: 26, align: "center", alpha: a * ss(60.4, 61, t) });
    text(`${column.length} 种`, cx, 880, {
      ...FIGURE,
      color: isMiddle ? C.bright : C.ivory,
      align: "center",
      alpha: a * ss(63, 63.6, t),
    });
  }
  text("抛 4 次，一共 16 种结果", 960, 250, {
    ...FIGURE,
    size: 34,
    color: C.ivory,
    align: "center",
    alpha: a * ss(60.2, 60.8, t),
  });
  // The frame is fixed around column 2, centred on x = 960, and is tall enough for six rows. It
  // must be moved by hand if the columns are.
  faded(a * standsOut, () => ui.strokeRect(850, 426, 220, 380), { strokeStyle: C.bright, lineWidth: 2 });
  text("6 / 16 = 37.5%", 1090, 450, { ...FIGURE, size: 40, alpha: a * standsOut });
}

function drawHistogram(n: number, collapse: number, alpha: number): void {
  const tallest = Math.max(...data.pmf[n]);
  // Bars take 78% of their slot: about 206 wide for n = 4. For n = 1000 that would be about 1.03,
  // so the minimum of 1.2 applies.
  const width = Math.max(1.2, (1320 / (n + 1)) * 0.78);
  faded(alpha, () => {
    for (const [k, chance] of data.pmf[n].entries()) {
      const height = (chance / tallest) * 500;
      // The same band as `shareInBand`, both ends included. The 1e-9 allows for rounding in k / n
      // at those ends.
      const colour =
        Math.abs(k / n - 0.5) <= 0.1 + 1e-9 ? "rgba(242,211,140,0.92)" : "rgba(237,230,214,0.42)";
      if (height >= 0.3)
        fillBox(ui, colour, 300 + 1320 * lerp(k / n, 0.5, collapse) - width / 2, 790 - height, width, height);
    }
  });
}

function drawHistograms(t: number, a: number): void {
  // Before 67.6 s no stage matches, and the destructuring below would throw on undefined.
  // `S6count` calls this only after that time.
  const stage = STAGES.findLastIndex(({ start }) => t >= start);
  const { n, start, share } = STAGES[stage];
  // `eio` clamps its argument, so the collapse lasts from 77.6 to 78.6 s. The axis and labels fade
  // with it, but the bars keep their alpha and gather into one column at x = 960.
  const collapse = eio(t - 77.6);
  const alpha = a * (1 - collapse);
  faded(alpha, () => {
    // The 40% to 60% band in pixels: 300 + 1320 · 0.4 = 828, and 1320 · 0.2 = 264 wide.
    fillBox(ui, "rgba(217,180,106,0.10)", 828, 280, 264, 510);
    text("40%–60%", 960, 268, { size: 22, color: C.gold, align: "center" });
    stroke(
      [
        [300, 790],
        [1620, 790],
      ],
      AXIS_COLOUR,
      1.5,
      alpha,
    );
    for (const v of [0, 0.25, 0.5, 0.75, 1]) text(fmt(v), 300 + 1320 * v, 826, { ...NOTE, align: "center" });
    text("正面的比例", 1620, 862, { ...NOTE, align: "right" });
    text("每组柱高按本组最高的一根缩放，只比较形状", 300, 862, { size: 20, color: C.faint });
  });
  // Later stages crossfade with the one before over 0.8 s. The first has no predecessor and simply
  // fades in.
  const u = stage === 0 ? ss(67.6, 68.2, t) : eio((t - start) / 0.8);
  if (stage > 0) drawHistogram(STAGES[stage - 1].n, collapse, a * (1 - u));
  drawHistogram(n, collapse, a * u);
  text(`抛 ${counted(n)} 次`, 1620, 210, { ...NOTE, size: 28, align: "right", alpha });
  text(`落在区间内 ${share}`, 1620, 258, { ...FIGURE, size: 40, align: "right", alpha });
}

export function S6count(t: number): void {
  if (t < 59.6 || t > 79) return;
  drawOutcomes(t, ss(59.9, 60.5, t) * gone(67.4, 68.2, t));
  if (t > 67.6) drawHistograms(t, ss(67.6, 68.3, t));
}
