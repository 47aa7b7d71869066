/*
 * Defines the options that the pose, emotion and drawing code pass to one another, and works out
 * the body's colours from them. A field may be absent or null, and readers here fall back with
 * `??`, so both mean the default.
 */
import { clamp, mixCol, PAL } from "../core";

type Hook = (u: number, sw: number) => void;
type NumberField =
  | "dx"
  | "dy"
  | "sq"
  | "take"
  | "rot"
  | "sx"
  | "sy"
  | "aL"
  | "aR"
  | "walk"
  | "swMul"
  | "smear"
  | "smearDir"
  | "lookX"
  | "lookY"
  | "squint"
  | "gloom"
  | "lid"
  | "seed"
  | "tintK"
  | "emoteK"
  | "emoteAge";
type Fields = Record<NumberField, number> &
  Record<"flip" | "noLegs" | "noShadow", boolean> &
  Record<"view" | "mouth" | "col" | "dk" | "lt" | "tint" | "hat" | "emote", string> &
  Record<"draw" | "armL" | "armR", Hook> & {
    /**
     * One name serves both eyes; a pair is left, then right.
     */
    eyes: string | string[];
    blush: number | boolean;
    boilKey: string | number;
  };

export type PebboOptions = { [Name in keyof Fields]?: Fields[Name] | null };
export type BodyColours = Record<"col" | "dk" | "lt", string>;

export const TINT: Record<string, string> = {
  pale: "#F6E6D2",
  flush: "#E23E36",
  blue: "#6D86BE",
  rosy: "#EF8EA8",
  green: "#98B25E",
  gold: "#F0BE46",
};

/** The body's colour, its dark and its light, after the mood's tint. */
export function tintCols(o: PebboOptions): BodyColours {
  const own = { col: o.col ?? PAL.clay, dk: o.dk ?? PAL.clayDk, lt: o.lt ?? "#F5B394" };
  const k = clamp(o.tintK ?? 1);
  if (!o.tint || k <= 0) return own;
  // A tint that is not in the table is used as a colour itself. For "flush" at tintK 0.45, col
  // moves 0.55 * 0.45, about a quarter, toward the red.
  const tint = TINT[o.tint] ?? o.tint;
  return {
    col: mixCol(own.col, tint, 0.55 * k),
    dk: mixCol(own.dk, mixCol(tint, PAL.ink, 0.35), 0.5 * k),
    lt: mixCol(own.lt, mixCol(tint, "#FFFFFF", 0.4), 0.45 * k),
  };
}
