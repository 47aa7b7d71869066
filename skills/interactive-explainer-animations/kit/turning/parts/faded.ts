// Lines that fade one by one are gathered into a few paths with one opacity each, so that a part has a fixed
// number of elements however many lines it shows.
import { FADE_LEVELS } from "../levels";
import { switches } from "../paths";
import type { RunBase, TurnFrame } from "../records";
import { DEFAULT_SLOTS } from "../roles";

export interface FadedLine {
  d: string;
  alpha: number;
  /** The same for one line in every pose. */
  key: number;
}

/** A fainter line would fall on level 0. */
export const FAINTEST = 0.5 / FADE_LEVELS;

/** `prefix` names the slots: "v" for bevels, "r" for ribs and rings. At no detail the lines are not asked for. */
export function emitFaded(frame: TurnFrame, run: RunBase, prefix: "v" | "r", linesOf: () => FadedLine[]) {
  const { detail } = switches;
  const lines = detail < 0.01 ? [] : linesOf();
  frame.fade[prefix] = { key: lines.map(({ key }) => key), alpha: lines.map(({ alpha }) => alpha * detail) };
  const byLevel = new Map<number, string>();
  for (const { d, alpha } of lines) {
    const level = Math.min(FADE_LEVELS, Math.round(alpha * detail * FADE_LEVELS));
    if (level > 0) byLevel.set(level, (byLevel.get(level) ?? "") + d);
  }
  const present = [...byLevel].sort((a, b) => b[0] - a[0]);
  const slots = run.slots[prefix === "v" ? "bevel" : "ribs"] ?? DEFAULT_SLOTS;
  while (present.length > Math.max(1, slots)) {
    const gaps = present.slice(1).map(([level], i) => present[i][0] - level);
    const at = gaps.indexOf(Math.min(...gaps));
    const [higher, lower] = present.slice(at, at + 2);
    present.splice(at, 2, [(higher[0] + lower[0]) / 2, higher[1] + lower[1]]);
  }
  for (let slot = 0; slot < slots; slot++) {
    const role = run.role[prefix + slot];
    if (role === undefined) continue;
    frame.d[role] = present[slot]?.[1] ?? "";
    frame.o[role] = (present[slot]?.[0] ?? 0) / FADE_LEVELS;
  }
  frame.levels = present.length;
}
