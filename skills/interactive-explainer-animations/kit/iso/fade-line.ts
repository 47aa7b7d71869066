/*
 * Draws a polyline as up to three SVG pieces: a ramp that fades in, a plain middle and a ramp that
 * fades out. Running arc lengths, measured once, locate the cuts, so a fade may reach across
 * several points. Each ramp is a path stroked with its own gradient, which is defined right before
 * it.
 */
import { clamp, fadeOf, fixed, times } from "../geometry/numbers";
import { pathOf, tenth } from "../geometry/path-text";
import { distance2, type Flat, lerp2 } from "../geometry/vectors";
import { lineSvg } from "./emitters";
import { element, leaf } from "./markup";
import { type LineTone, lineAttributes } from "./styles";

export interface FadeLineStyle {
  /** The length over which each end fades. */
  fade?: number | readonly [start: number, end: number];
  tone?: LineTone;
  className?: string;
  stops?: number;
}

/** FNV-1a. A ramp is named after its content, so two figures of one page never give one id two meanings. */
function hashOf(text: string): string {
  // Math.imul keeps the product within 32 bits, and the unsigned shift at the end prevents a minus
  // sign in the id.
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return (hash >>> 0).toString(36);
}

function rampSvg(
  points: Flat[],
  rising: boolean,
  { tone = "lo", className, stops = 6 }: FadeLineStyle,
): string {
  const d = pathOf(points);
  const id = `iso-fade-${hashOf(`${d}|${tone}|${rising}`)}`;
  // The gradient runs straight from the first to the last point of the piece, so on a bent piece
  // the fade follows that chord and not the arc length.
  const [x1, y1, x2, y2] = [...points[0], ...points[points.length - 1]].map(tenth);
  const gradient = element(
    "linearGradient",
    { id, gradientUnits: "userSpaceOnUse", x1, y1, x2, y2 },
    times(stops + 1, (j) =>
      leaf("stop", {
        offset: fixed(j / stops, 3),
        "stop-opacity": fixed(fadeOf(rising ? j / stops : 1 - j / stops, [0, 1]), 3),
        style: `stop-color:var(--iso-${tone})`,
      }),
    ),
  );
  const line = lineAttributes(d, { tone, className, free: rising ? "start" : "end" });
  return element("defs", {}, gradient) + leaf("path", { ...line, style: `stroke:url(#${id})` });
}

/** A polyline whose ends fade out. */
export function fadeLineSvg(points: readonly Flat[], style: FadeLineStyle = {}): string {
  let total = 0;
  const lengths = points.map((point, i) => (total += i ? distance2(point, points[i - 1]) : 0));
  if (total < 1e-6) return "";
  const { fade = 0, tone, className } = style;
  const wanted = typeof fade === "number" ? [fade, fade] : fade;
  // Fades that do not fit shrink in proportion: 60 and 60 on a line of 80 become 40 and 40. With
  // both at 0 the quotient is infinite and the minimum of 1 keeps them at 0.
  const [start, end] = wanted.map((length) => length * Math.min(1, total / (wanted[0] + wanted[1])));

  const pointAt = (at: number) => {
    // Stops at the last segment at the latest; repeated points have no length between them, so the
    // divisor falls back to 1.
    let i = 1;
    while (i < points.length - 1 && lengths[i] < at) i++;
    return lerp2(
      points[i - 1],
      points[i],
      clamp((at - lengths[i - 1]) / (lengths[i] - lengths[i - 1] || 1), 0, 1),
    );
  };
  const piece = (from: number, to: number) => [
    pointAt(from),
    ...points.filter((_, i) => lengths[i] > from + 1e-6 && lengths[i] < to - 1e-6),
    pointAt(to),
  ];
  return element("g", { class: "iso-fade" }, [
    start > 0.05 ? rampSvg(piece(0, start), true, style) : "",
    total - start - end > 0.05 ? lineSvg(pathOf(piece(start, total - end)), { tone, className }) : "",
    end > 0.05 ? rampSvg(piece(total - end, total), false, style) : "",
  ]);
}
