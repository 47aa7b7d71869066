// ---- 93.6–101.9 s: the history card ----
import { C, FIGURE, NOTE, SERIF, type TextOptions, text } from "./layers";
import { eio, gone, lerp, ss } from "./maths";

export function S8hist(t: number): void {
  if (t < 93.6 || t > 101.9) return;
  const a = ss(93.8, 94.5, t) * gone(101.2, 101.8, t);
  // The factor `shown` multiplies the card's own fade, so a line can leave early but never outlast
  // the card.
  const line = (words: string, y: number, shown: number, options: TextOptions) =>
    text(words, 960, y, { ...options, align: "center", alpha: a * shown });
  // The formula is gone by 97.9 s and the name starts at 98.1 s, because both pairs of lines use
  // the heights 590 and 650.
  const [formula, name] = [gone(97.4, 97.9, t), ss(98.1, 98.8, t)];
  // Rounding keeps the moving year whole: halfway between the two it reads 1775.
  line(String(Math.round(lerp(1713, 1837, eio((t - 97.6) / 0.9)))), 430, 1, {
    ...FIGURE,
    size: 170,
    weight: 900,
    spacing: 6,
  });
  line("P( |频率 − p| > ε ) → 0", 590, formula, { font: SERIF, size: 54 });
  line("当次数 n 无限增大，无论 ε 多小", 650, formula, { ...NOTE, size: 26 });
  line("“大数定律”", 590, name, { ...FIGURE, size: 64, color: C.ivory });
  line("la loi des grands nombres", 650, name, { font: SERIF, size: 28, color: C.gold, spacing: 3 });
}
