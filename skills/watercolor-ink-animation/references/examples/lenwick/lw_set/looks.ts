import { type Point, TAU, upTo } from "../../../../template/src/core";

/** Trains stand on the rail, behind the platform's back edge. */
export const RAIL = 790;
export const PLAT = 765;

// biome-ignore format: a table
const DUSK = {
  sky: "#8C6CA8", sky2: "#E9A08C", glow: "#F6C58A", far: "#7A6394", near: "#5B5A86",
  house: "#6A557E", roof: "#A8574A", win: "#F6C86A", winOn: 0.6,
  top: "#9E8F95", face: "#6C5E6E", edge: "#E8C46A", ballast: "#5A4A5C", rail: "#2B2233",
  train: "#2F7470", trainDk: "#1E4A4A", trim: "#E8AA38", stars: 0, sepia: false,
};

export type Look = typeof DUSK;

/** The same set in three lights: every drawer takes its colours from one of these. */
// biome-ignore format: a table
export const LOOK: Record<"dusk" | "sepia" | "night", Look> = {
  dusk: DUSK,
  sepia: {
    sky: "#EFDDB6", sky2: "#F7E9C8", glow: "#FFF3D6", far: "#D6BF97", near: "#C2A57C",
    house: "#B39670", roof: "#93674A", win: "#E7D2A8", winOn: 0,
    top: "#D5C29E", face: "#AE9572", edge: "#E9D9B2", ballast: "#9C8262", rail: "#5E4838",
    train: "#8E5E48", trainDk: "#5E3C2E", trim: "#D6B36E", stars: 0, sepia: true,
  },
  night: {
    ...DUSK,
    sky: "#1F2550", sky2: "#2F3C7A", glow: "#3E4C8C", far: "#2C3468", near: "#232A57",
    house: "#2E2C58", roof: "#553252", win: "#F2B84E", winOn: 1,
    top: "#4B4A6C", face: "#33314F", edge: "#C9A64E", ballast: "#27253C", rail: "#15131F", stars: 1,
  },
};

/** The outline of a cloud or of smoke. */
export const lumpy = (cx: number, cy: number, rx: number, ry: number, seed: number, n = 22) =>
  upTo(n).map((k): Point => {
    const a = (TAU * k) / n;
    const w = 1 + 0.13 * Math.sin(5 * a + seed) + 0.07 * Math.sin(9 * a + 2 * seed);
    return [cx + rx * w * Math.cos(a), cy + ry * w * Math.sin(a)];
  });
