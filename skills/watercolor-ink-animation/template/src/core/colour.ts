/*
 * Holds the palette and blends two colours channel by channel. mixCol gets its numbers from
 * channelsOf, which borrows the canvas for notations other than six-digit hex.
 */
import { clamp, lerp } from "./numbers";
import { SURFACE } from "./surface";

export const PAL = {
  ink: "#2B2233",
  paper: "#F5EDDC",
  cream: "#FFF6E0",
  ochre: "#E8AA38",
  rose: "#E8788F",
  sky: "#86BFE3",
  violet: "#7D5CA8",
  night: "#1F2550",
  indigo: "#34428A",
  teal: "#3B9A94",
  sap: "#74A355",
  clay: "#D9805C",
  clayDk: "#A85238",
};

function channelsOf(col: string): number[] {
  if (!/^#[0-9a-f]{6}$/i.test(col)) {
    // The canvas knows every other way to write a colour.
    SURFACE.save();
    // The canvas ignores a colour it cannot read, so such input comes out black, not as the last
    // fill used.
    SURFACE.fillStyle = "#000000";
    SURFACE.fillStyle = col;
    col = SURFACE.fillStyle;
    SURFACE.restore();
  }
  if (col.startsWith("#")) return [1, 3, 5].map((at) => Number.parseInt(col.slice(at, at + 2), 16));
  // Translucent colours read back as rgba(...); their alpha is dropped.
  return col
    .match(/[\d.]+/g)!
    .slice(0, 3)
    .map(Number);
}

/** The colour k of the way from a to b. */
export function mixCol(a: string, b: string, k: number): string {
  const to = channelsOf(b);
  const mixed = channelsOf(a).map((from, i) => Math.round(clamp(lerp(from, to[i], k), 0, 255)));
  return `#${mixed.map((value) => value.toString(16).padStart(2, "0")).join("")}`;
}
