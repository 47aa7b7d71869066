// ---- 17.6–61 s: ten tosses, then sixty coins that narrow into a funnel ----
import {
  type Axis,
  axisOf,
  DECADES,
  dot,
  drawAxes,
  envelope,
  type Mapping,
  mapper,
  miniCoin,
  mixAxis,
  pathUpTo,
  polyline,
  referenceLine,
  stroke,
} from "./charts";
import { C, FIGURE, faded, NOTE, REMARK, text } from "./layers";
import { clamp, counted, eio, fmt, gone, ss, times, win } from "./maths";
import { DRAFT, data, tossLands } from "./project";

/**
 * The chart's four resting places: ten tosses on a linear axis, the full logarithmic chart, the
 * same box zoomed to 40%–60%, and a narrower box on the right that leaves room for the dots.
 */
const A3 = axisOf([820, 230, 940, 470], 0, 1, { log: 0 });
const A4 = axisOf([300, 200, 1420, 580], 0, 1);
const A4z = axisOf([300, 200, 1420, 580], 0.4, 0.6);
const A5 = axisOf([1000, 230, 720, 520], 0.4, 0.6);
const TEN = times(10, (i) => i + 1);

function funnelAxis(t: number): Axis {
  // Each blend has finished before the next branch takes over (31.4 s against 42.4 s, 43.8 s
  // against 46.8 s), so the chart doesn't jump. A change to one time must keep that order. The
  // draft stays on the full 0 to 1 range.
  if (DRAFT || t <= 42.4) return mixAxis(A3, A4, eio((t - 29.9) / 1.6));
  return t <= 46.8 ? mixAxis(A4, A4z, eio((t - 42.5) / 1.3)) : mixAxis(A4z, A5, eio((t - 46.9) / 1.4));
}

// One decade by 34 s, two more by 38.4 s, the last by 42.4 s.
const revealedAt = (t: number) =>
  10 ** (clamp((t - 30.6) / 3.4) + 2 * clamp((t - 34) / 4.4) + clamp((t - 38.4) / 4));

function drawTally(t: number, m: Mapping, a: number, landed: number): void {
  // With nothing landed the index would be −1 and the figure "NaN%".
  if (landed > 0) {
    const alpha = a * gone(29.9, 30.4, t);
    text(fmt(data.p10[landed - 1]), 1760, 160, { ...FIGURE, size: 56, align: "right", alpha });
    text(`第 ${landed} 次`, 1760, 200, { ...NOTE, size: 26, align: "right", alpha });
  }
  for (const [i, heads] of data.seq10.entries()) {
    miniCoin(m.x(i + 1), 840, 24, heads, ss(tossLands(i), tossLands(i) + 0.15, t) * a * gone(29.9, 30.5, t));
  }
}

/**
 * `n` must be a key of `data.ranges`: 10, 1000 or 10,000.
 */
function drawRange(axis: Axis, m: Mapping, n: number, alpha: number): void {
  const [x, [lo, hi]] = [m.x(n), data.ranges[n]];
  stroke(
    [
      [x - 10, m.y(hi)],
      [x, m.y(hi)],
      [x, m.y(lo)],
      [x - 10, m.y(lo)],
    ],
    C.bright,
    2,
    alpha,
  );
  const decimals = n >= 1000 ? 1 : 0;
  const label = `第 ${counted(n)} 次：${fmt(lo, decimals)} – ${fmt(hi, decimals)}`;
  // 10,000 lies on the right edge of the chart, so its label is set to the left of the bracket,
  // near the bottom.
  if (n < 10_000) text(label, x + 10, m.y(hi) - 18, { ...REMARK, alpha });
  else text(label, x - 6, axis.y0 + axis.h - 22, { ...REMARK, align: "right", alpha });
}

function drawExperiment(axis: Axis, m: Mapping, alpha: number): void {
  const [x, y, color] = [m.x(10_000), m.y(0.5067), "#FFE7A8"];
  dot(x, y, 9, color, alpha, 24);
  stroke(
    [
      [x, y - 12],
      [x, axis.y0 + 44],
    ],
    color,
    1.2,
    0.7 * alpha,
  );
  text("克里奇的实验（1946）：50.67%", x, axis.y0 + 30, { ...REMARK, color, align: "right", alpha });
}

export function S3chart(t: number): void {
  if (t < 17.6 || t > 61) return;
  const [a, fade] = [ss(17.7, 18.5, t), gone(59.6, 60.4, t)];
  const axis = funnelAxis(t);
  const m = mapper(axis);
  // Labels can't be blended, so they switch when the axis is halfway to logarithmic, at about 30.7
  // s.
  const isLog = axis.log > 0.5;
  drawAxes(axis, m, a * fade, {
    yticks: axis.ymax - axis.ymin > 0.5 ? [0, 0.25, 0.5, 0.75, 1] : [0.4, 0.45, 0.5, 0.55, 0.6],
    xticks: isLog ? DECADES : TEN,
    ylab: fmt,
    ytitle: "正面的比例",
    xtitle: isLog ? "抛掷次数（对数刻度）" : "抛掷次数",
  });
  referenceLine(axis, 0.5, a * fade * 0.8, "50%");

  const bandA = ss(36, 37.6, t) * fade * (1 - 0.6 * ss(46.9, 47.8, t));
  // 0.5 is the standard deviation of one fair toss, and 1.96 of them on either side hold about 95%
  // of a normal distribution. At 10,000 tosses the reach is 0.98 / 100, so the lines stand at
  // 49.02% and 50.98%.
  envelope(axis, 1.96 * 0.5, 1.06, 1.4, 0.8 * bandA);
  const note = {
    size: 22,
    color: C.bright,
    align: "right",
    halo: true,
    alpha: bandA * gone(46.6, 47.2, t),
  } as const;
  text("虚线：约 95% 的范围（正态近似）", axis.x0 + axis.w, axis.y0 - 22, note);

  // Reaches 10 at 34 s, 1000 at 38.4 s and 10,000 at 42.4 s, each just before `drawRange` marks
  // that count.
  const nmax = revealedAt(t);
  const pathsA = ss(30.4, 31.2, t) * fade * (t > 46.9 ? 0.2 : 0.34);
  for (const path of data.paths.filter((_, i) => i !== data.highlight)) {
    faded(pathsA, () => polyline(pathUpTo(m, data.pts, path, nmax), "#C79A4E", 1.4, pathsA, axis), {
      globalCompositeOperation: "lighter",
    });
  }

  // Landing times rise with the toss number, so this count is also the number of the latest toss.
  const landed = TEN.filter((n) => t >= tossLands(n - 1)).length;
  // Once the reveal starts, at least ten tosses stay drawn. `nmax` alone would cut the line back
  // to its first point or so, although all ten had been shown.
  const own =
    t < 30.4
      ? pathUpTo(m, TEN, data.p10, landed)
      : pathUpTo(m, data.pts, data.paths[data.highlight], Math.max(10, nmax));
  polyline(own, C.ivory, 2.6, a * fade, axis);
  for (const point of own) dot(...point, 6, C.ivory, a * gone(30.2, 30.9, t), 10);
  // Undefined until the first toss lands. The dot isn't clipped as the line is, hence the check
  // that it lies inside the box.
  const head = own.at(-1);
  if (t < 46.9 && head && head[1] >= axis.y0 - 1 && head[1] <= axis.y0 + axis.h + 1)
    dot(...head, 7, C.bright, a * fade, 16);

  drawTally(t, m, a, landed);
  drawRange(axis, m, 10, win(t, 34.3, 38.3, 0.4, 0.4));
  drawRange(axis, m, 1000, win(t, 38.6, 42.4, 0.4, 0.4));
  drawRange(axis, m, 10_000, win(t, 42.7, 46.7, 0.4, 0.4));
  drawExperiment(axis, m, ss(55.3, 56, t) * fade);
}
