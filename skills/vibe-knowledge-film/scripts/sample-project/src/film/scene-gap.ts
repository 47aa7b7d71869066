// ---- 77.9–94.4 s: the gap between heads and tails grows while their share settles ----
import {
  axisOf,
  DECADES,
  dot,
  drawAxes,
  envelope,
  mapper,
  pathUpTo,
  polyline,
  referenceLine,
  stroke,
} from "./charts";
import { C, FIGURE, REMARK, text } from "./layers";
import { eio, fmt, gone, ss } from "./maths";
import { data } from "./project";

/**
 * Both plots share the left edge 300 and the width 1380, so a given toss count falls at the same x
 * in each, and one vertical line can join them.
 */
const GAP_AXIS = axisOf([300, 190, 1380, 270], -250, 250);
const SHARE_AXIS = axisOf([300, 560, 1380, 270], 0.3, 0.7);

export function S7two(t: number): void {
  if (t < 77.9 || t > 94.4) return;
  const a = ss(78.1, 78.9, t) * gone(93.5, 94.1, t);
  const [top, bot, shares] = [mapper(GAP_AXIS), mapper(SHARE_AXIS), data.paths[data.highlight]];
  // A positive gap gets a plus sign and a negative one a typographic minus in place of the hyphen;
  // zero stays a bare "0".
  const signed = (v: number) => (v > 0 ? `+${v}` : String(v).replace("-", "−"));
  drawAxes(GAP_AXIS, top, a, {
    yticks: [-200, -100, 0, 100, 200],
    xticks: DECADES,
    ylab: signed,
    ytitle: "正面 − 反面（次）",
  });
  drawAxes(SHARE_AXIS, bot, a, {
    yticks: [0.3, 0.4, 0.5, 0.6, 0.7],
    xticks: DECADES,
    ylab: fmt,
    ytitle: "正面的比例",
    xtitle: "抛掷次数（对数刻度）",
  });
  referenceLine(GAP_AXIS, 0, 0.7 * a, "0");
  referenceLine(SHARE_AXIS, 0.5, 0.7 * a, "50%");

  // The exponent runs from 0 at 78.4 s to 4 at 83.6 s, so the curves uncover 1 to 10,000 tosses
  // across the logarithmic scale.
  const nmax = 10 ** (4 * eio((t - 78.4) / 5.2));
  polyline(pathUpTo(top, data.pts, data.hl_diff, nmax), C.ivory, 2.4, a, GAP_AXIS);
  polyline(pathUpTo(bot, data.pts, shares, nmax), C.ivory, 2.4, a, SHARE_AXIS);

  const ma = a * ss(81.9, 82.5, t);
  // The line from 190 to 830 spans both plots. The sign of dx picks the side: 16 sets the labels
  // to the right of the line, -16 to its left, which keeps those of the last point inside the
  // plot.
  function mark(j: number, share: string, dx: number) {
    const [x, gapY, shareY] = [top.x(data.pts[j]), top.y(data.hl_diff[j]), bot.y(shares[j])];
    stroke(
      [
        [x, 190],
        [x, 830],
      ],
      C.gold,
      1,
      0.5 * ma,
    );
    for (const y of [gapY, shareY]) dot(x, y, 7, C.bright, ma, 14);
    const style = { ...FIGURE, halo: true, align: dx > 0 ? "left" : "right" } as const;
    text(String(data.hl_diff[j]), x + dx, gapY + 38, { ...style, alpha: ma });
    text(share, x + dx, shareY - 28, { ...style, alpha: ma * ss(85.8, 86.4, t) });
  }
  // The points must contain exactly 100, or indexOf gives -1 and the mark has no place.
  mark(data.pts.indexOf(100), data.facts.hl_prop100, 16);
  mark(data.pts.length - 1, data.facts.hl_prop, -16);

  const ea = a * ss(89.6, 90.4, t);
  envelope(SHARE_AXIS, 0.5, 1.05, 1.6, ea);
  text("虚线：50% ± 50%/√n（100 次 ±5%，10,000 次 ±0.5%）", 1680, 538, {
    ...REMARK,
    size: 24,
    align: "right",
    alpha: ea,
  });
}
