// ---- 101.4–120 s: the mean of dice settles, that of Cauchy draws never does ----
import {
  type Axis,
  axisOf,
  DECADES,
  dot,
  drawAxes,
  mapper,
  mixAxis,
  pathUpTo,
  polyline,
  referenceLine,
} from "./charts";
import { C, FIGURE, NOTE, text } from "./layers";
import { counted, eio, gone, ss } from "./maths";
import { data, rollLands } from "./project";

const A8 = axisOf([860, 230, 900, 470], 1, 6, { lxmax: 3000 });
const A9 = axisOf([300, 230, 1420, 520], 1, 6);
const EMBER = "#E06A4E";

/**
 * It hangs from the axis's top right corner, so it travels along while the plot changes its size.
 */
const headline = (words: string, { x0, y0, w }: Axis, color: string, alpha: number) =>
  text(words, x0 + w, y0 - 22, { size: 28, weight: 600, color, align: "right", alpha });

function drawDiceMean(t: number, axis: Axis, a: number): void {
  const m = mapper(axis);
  drawAxes(axis, m, a, {
    yticks: [1, 2, 3, 4, 5, 6],
    xticks: [1, 10, 100, 1000, 3000],
    ytitle: "平均点数",
    xtitle: "投掷次数（对数刻度）",
  });
  referenceLine(axis, 3.5, 0.8 * a, "3.5");
  // Until 107.9 s the curve gains a point as each of the first rolls lands, in step with the die.
  const landed = data.dice_first.filter((_, k) => t >= rollLands(k)).length;
  // After 107.9 s the limit grows from 6, where the rolls leave off, to 3000 in 2.3 s. Growing by
  // powers keeps the pace on the logarithmic scale: an eased value of 0.5 gives about 134.
  const path = pathUpTo(
    m,
    data.dice_pts,
    data.dice_mean,
    t > 107.9 ? 6 * 500 ** eio((t - 107.9) / 2.3) : landed,
  );
  // The last index of the path also picks the data for the headline, so path and data must run in
  // step from the first point.
  const j = path.length - 1;
  // Before the first roll lands there is no point to mark. The row of pips below is skipped too,
  // but it would still have no opacity.
  if (j < 0) return;
  polyline(path, C.ivory, 2.6, a, axis);
  dot(...path[j], 7, C.bright, a, 16);
  headline(
    `第 ${counted(Math.round(data.dice_pts[j]))} 次 · 平均 ${data.dice_mean[j].toFixed(3)}`,
    axis,
    C.bright,
    a,
  );

  const row = a * gone(108.5, 109.2, t);
  text("前六次的点数", 440, 800, {
    ...NOTE,
    align: "center",
    alpha: row * ss(rollLands(0), rollLands(0) + 0.3, t),
  });
  for (const [k, pips] of data.dice_first.entries()) {
    text(String(pips), 280 + 64 * k, 850, {
      ...FIGURE,
      size: 40,
      align: "center",
      alpha: row * ss(rollLands(k), rollLands(k) + 0.2, t),
    });
  }
}

function drawCauchyMean(t: number, a: number): void {
  // The range is symmetric and leaves room beyond the largest swing: a peak of 7.3 gives 9, with
  // ticks at 0, ±5 and ±8.
  const mv = Math.ceil(Math.max(...data.cauchy_mean.map(Math.abs))) + 1;
  const axis = { ...A9, ymin: -mv, ymax: mv };
  const [m, half] = [mapper(axis), Math.round(mv / 2)];
  drawAxes(axis, m, a, {
    yticks: [1 - mv, -half, 0, half, mv - 1],
    xticks: DECADES,
    ytitle: "标准柯西分布的样本平均",
    xtitle: "抽样次数（对数刻度）",
  });
  referenceLine(axis, 0, 0.6 * a, "中心 0");
  const path = pathUpTo(m, data.cauchy_pts, data.cauchy_mean, 10 ** (4 * eio((t - 111.4) / 6)));
  polyline(path, C.red, 2.6, a, axis);
  const head = path.at(-1);
  if (head) dot(...head, 7, EMBER, a, 16);
  headline("反例：平均值不收敛", axis, EMBER, a);
}

export function S8dice(t: number): void {
  if (t < 101.4 || t > 120) return;
  const fade = ss(101.6, 102.2, t) * gone(119.1, 119.8, t);
  // From 110.6 s to 111.8 s the dice plot widens into the frame of the Cauchy plot while the two
  // trade opacity, so the box seems to stay and change its content.
  const toC = eio((t - 110.6) / 1.2);
  drawDiceMean(t, mixAxis(A8, A9, toC), fade * (1 - toC));
  drawCauchyMean(t, fade * toC);
}
