import type { Flat } from "./vectors";

/** A screen coordinate as the kit writes it. */
export const tenth = (value: number): number => Math.round(value * 10) / 10 + 0;

export function pathOf(points: readonly Flat[], closed = false): string {
  let text = "";
  for (const [x, y] of points) text += `${text ? "L" : "M"}${tenth(x)} ${tenth(y)}`;
  return closed && text ? `${text}Z` : text;
}

export const joinPaths = (paths: readonly (string | null | undefined)[]): string =>
  paths.filter(Boolean).join("");

/** The drawing of one solid. Every text is SVG path data; an empty one draws nothing. */
export interface SolidPaths {
  /** The whole silhouette, painted in the paper's colour to hide what lies behind. */
  fill: string;
  outline: string;
  /** Edges between two visible faces. */
  crease: string;
  top: string;
  /** The visible sides in four tones, the darkest first. */
  shades: string[];
  bevel?: string;
  seamless?: boolean;
}
