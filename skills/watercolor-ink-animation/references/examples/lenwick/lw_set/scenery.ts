/*
 * Paints the still set behind and below the cast: sky, hill town, track bed and platform, in world
 * coordinates under the shot's camera. The shots call them from back to front, with the train
 * between track and platform, and the platform hides the foot of the wheels. Colours come from a
 * Look. Places and sizes come from hashed indices and t, so no frame depends on the one before.
 */
import {
  boilSeed,
  fillOnly,
  glow,
  hash,
  mixCol,
  PAL,
  PEN,
  paint,
  upTo,
  W,
  washOnly,
  washOver,
  wrap,
} from "../../../../template/src/core";
import { LOOK, type Look, lumpy, PLAT, RAIL } from "./looks";

/** The set is painted this far beyond the frame, so that a camera may pan and pull back. */
const [SET_LEFT, SET_WIDTH] = [-900, W + 1800];

export function skyBg(L = LOOK.dusk, t = 0) {
  boilSeed("sky");
  PEN.box(SET_LEFT, -1600, SET_WIDTH, 3200, washOnly(L.sky));
  PEN.oval(W / 2, 760, 1500, 380, fillOnly(L.sky2, 150, { bleed: 0.3, tex: 0.5 }), 30, 10);
  PEN.oval(0.62 * W, 660, 700, 140, fillOnly(L.glow, 90, { bleed: 0.3 }), 24, 8);
  // `stars` is 0 or 1 and serves both as a switch and, for the clouds below, as a factor.
  for (const i of upTo(L.stars ? 60 : 0)) {
    const [x, y] = [hash(i) * (W + 1200) - 600, hash(i + 50) * 1900 - 1300];
    // Runs from 0.1 to 1, so a star shrinks and fades but does not go out.
    const twinkle = 0.55 + 0.45 * Math.sin(t * (1.5 + 2 * hash(i + 9)) + i);
    boilSeed(`st${i}`);
    PEN.star(x, y, (3 + 5 * hash(i + 3)) * twinkle, washOnly(PAL.cream, 130 + 110 * twinkle), 0.35, 4);
  }
  for (const i of upTo(3)) {
    // The lower clouds drift faster: 8, 14 and 20 pixels per unit of t. At night all three sit 400
    // higher, the first at y -220 instead of 180.
    const [x, y] = [wrap(hash(i + 20) * 2400 + t * (8 + 6 * i), 2800) - 450, 180 + 150 * i - 400 * L.stars];
    boilSeed(`cl${i}`);
    paint(
      lumpy(x, y, 200 + 60 * i, 46, 20 + i),
      fillOnly(mixCol(L.sky2, PAL.cream, L.stars ? 0.1 : 0.35), 110, { bleed: 0.2, curv: 0.5 }),
    );
  }
}

function townHouse(L: Look, i: number) {
  const [x, base] = [-250 + 290 * i + 60 * hash(i), 700 + 30 * hash(i + 2)];
  const [w, h] = [110 + 50 * hash(i + 4), 80 + 60 * hash(i + 8)];
  const isLit = L.winOn > 0 && hash(i + 31) < 0.75;
  boilSeed(`house${i}`);
  PEN.box(x, base - h, w, h, { wash: L.house, sw: 0.6 }, 1.5);
  PEN.shape([x - 14, base - h, x + w / 2, base - h - 55 - 20 * hash(i), x + w + 14, base - h], {
    wash: L.roof,
    sw: 0.6,
  });
  PEN.box(
    x + 0.35 * w,
    base - 0.7 * h,
    0.3 * w,
    0.3 * h,
    washOnly(isLit ? L.win : mixCol(L.house, PAL.ink, 0.3)),
    1,
  );
  // The hash picks the same lit houses at dusk and at night, but the halo needs stars too, so dusk
  // windows are coloured without glowing.
  if (isLit && L.stars) glow(x + w / 2, base - 0.55 * h, 50, "#FFC766", 0.35);
}

export function townBg(L = LOOK.dusk) {
  const far = washOver(L.far, mixCol(L.far, L.sky, 0.3), 80, { sw: 0.6 });
  boilSeed("hillfar");
  PEN.oval(500, 820, 1100, 250, far, 36, 3);
  PEN.oval(1650, 830, 1000, 200, far, 36, 3);
  for (const i of upTo(9)) townHouse(L, i);
  boilSeed("hillnear");
  PEN.oval(W / 2, 900, 1600, 170, washOver(L.near, mixCol(L.near, PAL.ink, 0.2), 70, { sw: 0.7 }), 40, 3);
}

export function trackBed(L = LOOK.dusk) {
  boilSeed("track");
  PEN.box(SET_LEFT, RAIL - 30, SET_WIDTH, 70, washOnly(L.ballast));
  PEN.line([SET_LEFT, RAIL - 4, W / 2, RAIL - 5, W + 900, RAIL - 4], 1.6, 0, L.rail);
}

/**
 * Paint it after the train: its back edge, 765, lies above the rail, 790, and so covers the lowest
 * 25 pixels of the wheels.
 */
export function platform(L = LOOK.dusk) {
  boilSeed("plat");
  PEN.box(
    SET_LEFT,
    PLAT,
    SET_WIDTH,
    975 - PLAT,
    washOver(L.top, mixCol(L.top, PAL.ink, 0.25), 50, { tex: 0.6, bleed: 0.03 }),
  );
  PEN.box(SET_LEFT, PLAT + 6, SET_WIDTH, 14, washOnly(L.edge, 230));
  for (let i = -3; i <= 13; i++)
    PEN.fine([190 * i, PLAT + 22, 190 * i - 60, 975], 0.6, 0, mixCol(L.top, PAL.ink, 0.45));
  PEN.box(SET_LEFT, 975, SET_WIDTH, 525, washOver(L.face, mixCol(L.face, PAL.ink, 0.3), 60, { bleed: 0.03 }));
}
