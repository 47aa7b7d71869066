import {
  boilSeed,
  clamp,
  drawAt,
  glow,
  mixCol,
  PAL,
  PEN,
  penOf,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { LOOK } from "./looks";

/** `on` dims it, 0 to 1. */
export function lampPost(x: number, L = LOOK.dusk, on = 1) {
  const metal = { wash: mixCol(L.rail, L.face, 0.3), sw: 0.7 };
  boilSeed(`lamp${x}`);
  drawAt(x, 0, 0, () => {
    PEN.box(-9, 430, 18, 500, metal, 1);
    PEN.box(-24, 918, 48, 16, metal, 1);
    PEN.line([0, 432, 30, 404, 70, 440], 1.6, 0.6, metal.wash);
    PEN.shape([48, 438, 92, 438, 84, 490, 56, 490], {
      wash: on > 0 ? "#FFE3A0" : mixCol(L.face, PAL.cream, 0.3),
      sw: 0.7,
    });
    PEN.shape([42, 438, 70, 412, 98, 438], metal);
  });
  if (on > 0) glow(x + 70, 466, 170 * on, "#FFC766", 0.9 * on);
}

/** (x, y) is the middle of its foot line; who sits on it has their feet at y - 62. */
export function bench(x: number, y: number, L = LOOK.dusk) {
  const wood = L.sepia ? "#A07A52" : "#8A5E48";
  boilSeed(`bench${x}`);
  for (const up of [150, 110]) PEN.box(x - 170, y - up, 340, 26, { wash: wood, sw: 0.8 }, 1.5);
  PEN.box(x - 180, y - 62, 360, 22, { wash: mixCol(wood, PAL.cream, 0.15), sw: 0.8 }, 1.5);
  for (const dx of [-140, 140])
    PEN.box(x + dx - 8, y - 150, 16, 150, { wash: mixCol(wood, PAL.ink, 0.4), sw: 0.7 }, 1);
}

/** (x, y) is the middle of its base; the handle's top is 3.9s above it. */
export function suitcase(x: number, y: number, s: number, L = LOOK.dusk) {
  const leather = L.sepia ? "#9A7250" : "#8B5A3C";
  const [pen, sw] = [penOf(s), clamp(s / 22, 0.5, 1.3)];
  drawAt(x, y, 0, () => {
    pen.line([-1, -3.1, -0.8, -3.9, 0.8, -3.9, 1, -3.1], 0.09 * s, 0.4);
    pen.rounded(
      -2.4,
      -3.2,
      4.8,
      3.2,
      0.45,
      washOver(leather, mixCol(leather, PAL.ink, 0.3), 60, { tex: 0.5, sw }),
      0.05,
    );
    for (const strap of [-1.3, 1.3])
      pen.box(strap - 0.25, -3.2, 0.5, 3.2, washOnly(mixCol(leather, PAL.cream, 0.35)));
    pen.box(1.6, -2.3, 0.35, 0.3, washOnly(PAL.ochre));
  });
}
