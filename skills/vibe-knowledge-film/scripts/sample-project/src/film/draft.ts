// ---- The draft cut: 20 seconds of opening, experiment and ending. `d` is a time of that cut ----
import { text } from "./layers";
import { clamp, win } from "./maths";
import { withFacts } from "./words";

const DRAFT_LINES: [number, number, string][] = [
  [0.5, 4.7, "抛一枚硬币，谁也说不准哪面朝上"],
  [5.4, 8.6, "让六十枚硬币各抛一万次"],
  [8.8, 11.8, "抛到一千次：{range1000}"],
  [12, 14.7, "抛到一万次：{range10000}"],
  [15.4, 18.4, "偶然多了，便有了规律"],
];

export function filmTimeOf(d: number): number {
  if (d < 5) return (8.45 * d) / 5;
  return d < 15 ? 30.5 + (16.1 * (d - 5)) / 10 : 123.5 + (5.1 * (d - 15)) / 5;
}

export function drawDraftLines(d: number): void {
  for (const [from, to, line] of DRAFT_LINES) {
    text(withFacts(line), 960, 990, {
      size: 44,
      weight: 600,
      align: "center",
      alpha: win(d, from, to, 0.18, 0.18),
    });
  }
}

/** Black over the two seams. */
export const dipAt = (d: number) => 1 - clamp(Math.min(Math.abs(d - 5), Math.abs(d - 15)) / 0.25);
