import { clamp } from "../shared/numbers";

const LINE = 0.012;
export const SETTLED = 0.8;

const ease = (share: number) => 1 - (1 - clamp(share)) ** 3;

/** The picture `t` seconds after the power changed: it opens from a line, and collapses to a line and a dot. */
export function crtAt(power: boolean, t: number) {
  const lit = { sx: 1, sy: LINE, beam: 1, dot: 0, glows: true };
  if (power) {
    const open = ease((t - 0.14) / 0.22);
    return { ...lit, sx: ease(t / 0.14), sy: LINE + (1 - LINE) * open, beam: 1 - open };
  }
  if (t < 0.1) return { ...lit, sy: 1 - (1 - LINE) * ease(t / 0.1), beam: ease(t / 0.1) };
  if (t < 0.26) return { ...lit, sx: 1 - ease((t - 0.1) / 0.16) };
  return { sx: 0, sy: 0, beam: 0, dot: Math.max(0, 1 - (t - 0.26) / 0.5), glows: false };
}
