// The tube warming up and folding away, and the marquee's flickering start.
import { partOf, setAttribute, show } from "../../shared/dom";
import { smooth } from "../../shared/numbers";
import { all } from "./figure";

export const HEATER = 2.2;
/** When each line of the self-test appears. */
export const TEST = [1, 1.7, 2.3, 2.8];
export const FOLD = 1.2;
const ATTRACT_AT = 3.6;

export type Mode = "none" | "test" | "attract";

const [raster, dot, glass] = ["raster", "dot", "glass"].map((name) => partOf(name));
const screens = all("[data-mode]");
const steps = all("[data-step]");
const marquee = all('[data-name="marquee.tube"], [data-name="marquee.plexi"], .ac-marquee');

const marqueeLit = (t: number) => (t >= 0.06 && t < 0.12) || (t >= 0.24 && t < 0.3) || t >= 0.42;

function modeAt(t: number): Mode {
  if (t >= ATTRACT_AT + 0.08) return "attract";
  return t >= 0.9 && t < ATTRACT_AT ? "test" : "none";
}

let lastMode: Mode = "none";

/** The tube lies on its side, so the picture first narrows to an upright line. */
function folded(off: number) {
  if (off >= FOLD) return { brightness: 0, sx: 0, sy: 0, spot: 0 };
  return {
    brightness: 1,
    sx: off < 0.26 ? 1 - 0.99 * smooth(0, 0.09, off) : 0,
    sy: 1 - smooth(0.09, 0.26, off),
    spot: off < 0.2 ? 0 : 1 - smooth(0.26, 1.1, off),
  };
}

/** `t` is the time since the power last changed. */
export function picture(power: boolean, t: number) {
  if (power) {
    lastMode = modeAt(t);
    for (const [i, step] of steps.entries()) show(step, t > TEST[i]);
  }
  const mode = power || t < FOLD ? lastMode : "none";
  const { brightness, sx, sy, spot } = power
    ? { brightness: smooth(0.9, HEATER + 0.4, t), sx: 1, sy: 1, spot: 0 }
    : folded(t);
  setAttribute(
    raster,
    "transform",
    `scale(${Math.max(sx, 0.001).toFixed(3)} ${Math.max(sy, 0.004).toFixed(3)})`,
  );
  setAttribute(raster, "opacity", (sx > 0 ? brightness : 0).toFixed(3));
  setAttribute(dot, "opacity", spot.toFixed(3));
  for (const screen of screens) show(screen, screen.dataset.mode === mode);
  glass.toggleAttribute("data-on", brightness > 0.05 && sx > 0);
  for (const part of marquee) part.toggleAttribute("data-on", power && marqueeLit(t));
  return { mode, busy: t < (power ? 3.8 : FOLD) };
}
