// ---- What the charts are made of ----
import { C, faded, fillBox, fillDisc, NOTE, SERIF, text, ui, withStops } from "./layers";
import { counted, lerp, powers } from "./maths";

/**
 * Every field is a number, `log` included, because `mixAxis` blends them all alike. `xmin` and
 * `xmax` bound the linear scale, `lxmin` and `lxmax` the logarithmic one.
 */
export type Axis = Record<
  "x0" | "y0" | "w" | "h" | "xmin" | "xmax" | "lxmin" | "lxmax" | "log" | "ymin" | "ymax",
  number
>;
export type Mapping = ReturnType<typeof mapper>;
type Point = [x: number, y: number];

export const AXIS_COLOUR = "rgba(237,230,214,0.35)";
export const DECADES = [1, 10, 100, 1000, 10_000];

/** A box and its y range. `log` blends the x axis from linear (0) to logarithmic (1). */
export const axisOf = (
  [x0, y0, w, h]: number[],
  ymin: number,
  ymax: number,
  more: Partial<Axis> = {},
): Axis => ({
  x0,
  y0,
  w,
  h,
  ymin,
  ymax,
  xmin: 0,
  xmax: 10.5,
  lxmin: 1,
  lxmax: 10_000,
  log: 1,
  ...more,
});

export function mapper({ x0, y0, w, h, xmin, xmax, lxmin, lxmax, log, ymin, ymax }: Axis) {
  // With the default limits 1 lands at 0, 100 at 0.5 and 10,000 at 1. Both scales are worked out
  // whatever `log` is, so the floor of 1e-9 matters on a linear axis too: the logarithm of 0 is
  // −Infinity, and the blend would turn it into NaN.
  const logShare = (v: number) => Math.log10(Math.max(v, 1e-9) / lxmin) / Math.log10(lxmax / lxmin);
  // Canvas y grows downwards, so `ymax` sits at `y0`. With y0 = 200, h = 580 and a range of 0 to
  // 1, the value 0.5 lands at 490.
  return {
    x: (v: number) => x0 + w * lerp((v - xmin) / (xmax - xmin), logShare(v), log),
    y: (v: number) => y0 + h * (1 - (v - ymin) / (ymax - ymin)),
  };
}

/** A chart that moves, zooms or changes its scale draws on a blend of two axes. */
export const mixAxis = (a: Axis, b: Axis, u: number) =>
  Object.fromEntries(
    Object.entries(a).map(([field, value]) => [field, lerp(value, b[field as keyof Axis], u)]),
  ) as Axis;

/**
 * `counts` must ascend. The filter then keeps a prefix, and `j` still points at the value that
 * belongs to each count. A limit below the first count gives an empty path.
 */
export const pathUpTo = (m: Mapping, counts: number[], values: number[], nmax: number) =>
  counts.filter((n) => n <= nmax).map((n, j): Point => [m.x(n), m.y(values[j])]);

/**
 * `faded` sets the alpha outright instead of multiplying it, so a caller already inside a faded
 * group must pass the group's alpha again. `text` differs: it multiplies by the alpha in force.
 */
export function stroke(points: Point[], strokeStyle: string, lineWidth: number, alpha: number): void {
  faded(alpha, () => {
    Object.assign(ui, { strokeStyle, lineWidth });
    ui.beginPath();
    // No moveTo is needed, as the first lineTo on an empty path only sets its starting point.
    for (const point of points) ui.lineTo(...point);
    ui.stroke();
  });
}

/** From a width of 2 it glows. */
export function polyline(points: Point[], colour: string, width: number, alpha = 1, clip?: Axis): void {
  if (points.length < 2) return;
  // This outer group holds the clip, the joins and the glow. `stroke` opens a group of its own
  // inside it and inherits all three, and they end together when this one is restored.
  faded(alpha, () => {
    if (clip) {
      ui.beginPath();
      ui.rect(clip.x0, clip.y0 - 2, clip.w + 2, clip.h + 4);
      ui.clip();
    }
    // Below a width of 2 the last argument is `false`, which Object.assign ignores.
    Object.assign(ui, { lineJoin: "round" }, width >= 2 && { shadowColor: colour, shadowBlur: 12 });
    stroke(points, colour, width, alpha);
  });
}

interface AxesOptions {
  yticks: number[];
  xticks: number[];
  ylab?(v: number): string;
  xlab?(v: number): string;
  ytitle?: string;
  xtitle?: string;
}

export function drawAxes({ x0, y0, w, h }: Axis, m: Mapping, alpha: number, options: AxesOptions): void {
  const { yticks, xticks, ylab = String, xlab = counted, ytitle = "", xtitle = "" } = options;
  // A blended axis can push ticks out of the box, and those are skipped. With y0 = 200, h = 580
  // and a range of 0.4 to 0.6, the tick 0.25 would fall at 1215, far below the bottom edge at 780.
  // The slack of 2 keeps ticks that lie on an edge.
  const isWithin = (at: number, from: number, length: number) => at >= from - 2 && at <= from + length + 2;
  faded(alpha, () => {
    stroke(
      [
        [x0, y0],
        [x0, y0 + h],
        [x0 + w, y0 + h],
      ],
      AXIS_COLOUR,
      1.5,
      alpha,
    );
    for (const v of yticks.filter((v) => isWithin(m.y(v), y0, h))) {
      text(ylab(v), x0 - 14, m.y(v) + 7, { ...NOTE, align: "right" });
      fillBox(ui, "rgba(237,230,214,0.07)", x0, m.y(v), w, 1);
    }
    for (const v of xticks.filter((v) => isWithin(m.x(v), x0, w))) {
      text(xlab(v), m.x(v), y0 + h + 34, { ...NOTE, align: "center" });
      fillBox(ui, C.dim, m.x(v), y0 + h, 1, 8);
    }
    text(ytitle, x0, y0 - 22, NOTE);
    text(xtitle, x0 + w, y0 + h + 70, { ...NOTE, align: "right" });
  });
}

function hline(
  m: Mapping,
  { x0, w }: Axis,
  value: number,
  color: string,
  dash = [8, 8],
  alpha = 1,
  label = "",
): void {
  // The dash pattern has to be set inside `faded`, whose restore ends it. Otherwise later strokes
  // would be dashed too.
  const y = m.y(value);
  faded(alpha, () => {
    ui.setLineDash(dash);
    stroke(
      [
        [x0, y],
        [x0 + w, y],
      ],
      color,
      1.5,
      alpha,
    );
    text(label, x0 + w + 12, y + 8, { size: 22, color });
  });
}

export const referenceLine = (axis: Axis, value: number, alpha: number, label: string) =>
  hline(mapper(axis), axis, value, C.gold, [6, 8], alpha, label);

/** Two dashed lines at 50% ± reach / √n, through the powers of `step`. */
export function envelope(axis: Axis, reach: number, step: number, width: number, alpha: number): void {
  // For small n the curves leave the chart: a reach of 0.98 puts them at 1.48 and −0.48 for n = 1.
  // That is why the axis is also passed as the clip. At n = 100 they are at 0.598 and 0.402.
  const m = mapper(axis);
  faded(alpha, () => {
    ui.setLineDash([5, 7]);
    for (const side of [1, -1]) {
      polyline(
        powers(step, 10_000).map((n) => [m.x(n), m.y(0.5 + (side * reach) / Math.sqrt(n))]),
        C.bright,
        width,
        alpha,
        axis,
      );
    }
  });
}

export const dot = (x: number, y: number, r: number, colour: string, alpha = 1, glow = 0) =>
  faded(
    alpha,
    () => fillDisc(ui, colour, x, y, r),
    glow > 0 ? { shadowColor: colour, shadowBlur: glow } : {},
  );

/**
 * Neither glyph names an alpha, since `text` takes over the one this group sets.
 */
export function miniCoin(x: number, y: number, r: number, heads: number, alpha = 1): void {
  const glyph = { font: SERIF, size: 1.05 * r, align: "center" } as const;
  faded(alpha, () => {
    if (heads) {
      const shine = ui.createRadialGradient(x - 0.3 * r, y - 0.3 * r, 0.1 * r, x, y, r);
      fillDisc(ui, withStops(shine, [0, "#F7DE9E"], [1, "#A9803A"]), x, y, r);
      return text("正", x, y + 0.36 * r, { ...glyph, weight: 900, color: "#6B4E1C" });
    }
    fillDisc(ui, "rgba(40,34,26,0.9)", x, y, r);
    Object.assign(ui, { strokeStyle: "rgba(237,230,214,0.6)", lineWidth: Math.max(1.2, 0.09 * r) });
    // Outlines the circle that `fillDisc` left as the current path, so no other path may begin in
    // between.
    ui.stroke();
    text("反", x, y + 0.36 * r, { ...glyph, weight: 700, color: "rgba(237,230,214,0.75)" });
  });
}
