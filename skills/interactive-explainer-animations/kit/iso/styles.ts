// What a solid, a line and a wire are made of, as attributes: the emitters write them as text, the components as elements.
import { pathOf, type SolidPaths, tenth } from "../geometry/path-text";
import type { Flat } from "../geometry/vectors";
import { classes, flag } from "./markup";

/**
 * These words are written out as `data-tone`, and the rules in ISO_CSS pick the stroke by them. A
 * tone added here needs a rule there, or an `iso-line` keeps its base stroke, which is that of
 * "lo".
 */
export type Tone = "hi" | "mid" | "lo" | "faint";
export type LineTone = Tone | "lit" | "red" | "green" | "blue";
export type Theme = "dark" | "light";
/** A screen point, with its opacity when that is below 1. */
export type Dot = Flat | [x: number, y: number, alpha: number];

export interface SolidStyle {
  tone?: Tone;
  crease?: Tone | "none";
  halo?: boolean;
  lit?: boolean;
  /** Paper and lines only. */
  flat?: boolean;
  className?: string;
  /** Markup that lies under the solid's edge line. */
  inner?: string;
}

export interface LineStyle {
  tone?: LineTone;
  /**
   * Dotted, dashed and flow each set `stroke-dasharray` in the theme with equal weight, so when
   * several are given the later rule wins: flow over dashed, dashed over dotted. A dotted line
   * keeps its wider stroke even then.
   */
  dotted?: boolean;
  dashed?: boolean;
  flow?: boolean;
  className?: string;
  /** The ends that may float without the line check naming them. */
  free?: boolean | "start" | "end";
}

export interface WireStyle extends Pick<LineStyle, "tone" | "dotted" | "dashed" | "flow"> {
  via?: readonly Flat[];
  ends?: "both" | "from" | "to" | "none";
  size?: number;
}

export interface DotStyle {
  size?: number;
  tone?: Tone;
  pulse?: boolean;
}

export interface FaceTextStyle {
  size?: number;
  tone?: Tone;
  anchor?: "start" | "middle" | "end";
}

/**
 * Undefined is allowed as a value, so that an attribute which doesn't apply can stay in the object
 * as a key without a value.
 */
export interface Classed {
  class: string;
  [attribute: string]: string | number | undefined;
}

/**
 * The order of `under` is the order of painting, since SVG paints later elements over earlier
 * ones: halo, paper, shades, top, then creases and bevels. The edge is returned apart from them,
 * so that a caller can put the `inner` markup between the two.
 */
export function solidLayers(
  paths: SolidPaths,
  { tone = "hi", crease = "faint", halo, lit, flat, className }: Omit<SolidStyle, "inner">,
): { group: Classed; under: Classed[]; edge: Classed } {
  const under: Classed[] = halo ? [{ class: "iso-halo", d: paths.fill }] : [];
  under.push({ class: "iso-fill", d: paths.fill });
  if (!flat) {
    // The index goes out as `data-shade` and picks the fill, so empty paths are skipped inside the
    // loop and not filtered out before it. With paths only at 1 and 3 the shades stay 1 and 3;
    // filtered first, they would become 0 and 1 and take darker fills.
    paths.shades.forEach((d, shade) => {
      if (d) under.push({ class: "iso-shade", "data-shade": shade, d });
    });
    under.push({ class: "iso-top", d: paths.top });
  }
  // Creases and bevels share one tone, and "none" drops both. This stands outside the test for
  // `flat`, so a flat solid still shows its creases.
  if (crease !== "none") {
    if (paths.crease) under.push({ class: "iso-line iso-crease", "data-tone": crease, d: paths.crease });
    if (paths.bevel) under.push({ class: "iso-line iso-bevel", "data-tone": crease, d: paths.bevel });
  }
  return {
    group: {
      class: classes("iso-solid", className),
      "data-lit": flag(lit),
      "data-seamless": flag(paths.seamless),
    },
    under,
    edge: { class: "iso-line iso-edge", "data-tone": tone, d: paths.outline },
  };
}

export function lineAttributes(
  d: string,
  { tone = "lo", dotted, dashed, flow, className, free }: LineStyle,
): Classed {
  // `free` has two forms: "start" or "end" is passed on as the value itself, while a boolean goes
  // through `flag` like the other switches.
  return {
    class: classes("iso-line", className),
    "data-tone": tone,
    "data-free": typeof free === "string" ? free : flag(free),
    "data-dotted": flag(dotted),
    "data-dashed": flag(dashed),
    "data-flow": flag(flow),
    d,
  };
}

/**
 * Only the first two numbers are read, so the opacity of a Dot is dropped here and dotShapes has
 * to hand it on separately.
 */
const circleAt = ([x, y]: Dot, r: number) => ({ cx: tenth(x), cy: tenth(y), r });

export function wireShape(
  from: Flat,
  to: Flat,
  { via = [], ends = "both", size = 1.2 }: Pick<WireStyle, "via" | "ends" | "size">,
) {
  // Caps sit only on the two outer points, never on those of `via`. The fallback to an empty list
  // serves untyped callers: a word outside the union finds no entry, and the wire is then drawn
  // without caps.
  const capped: Flat[] = { both: [from, to], from: [from], to: [to], none: [] }[ends] ?? [];
  return {
    d: pathOf([from, ...via, to]),
    caps: capped.map((end) => ({ class: "iso-wire-end", ...circleAt(end, size) })),
  };
}

export const dotShapes = (
  dots: readonly Dot[],
  { size = 0.5, pulse = false }: Pick<DotStyle, "size" | "pulse">,
) =>
  dots.map((dot, index) => {
    // A dot of two numbers counts as fully opaque. An alpha of 1 or more gives undefined, 0.4
    // stays 0.4, and -0.2 is raised to 0. The delay wraps at 1600 ms, the length of the
    // `iso-pulse` animation: dot 1 waits 137 ms, dot 11 waits 1507 ms, and dot 12 waits 1644 -
    // 1600 = 44 ms.
    const [, , alpha = 1] = dot;
    return {
      circle: circleAt(dot, size),
      alpha: alpha < 1 ? Math.max(0, alpha) : undefined,
      // Neighbours blink out of step.
      delay: pulse ? `${(index * 137) % 1600}ms` : undefined,
    };
  });
