/*
 * Paints the falling-star scene for one moment in time, keeping no state between frames. World
 * drawing sits between camBegin and camEnd and goes back to front: sky, star, far hill, near hill,
 * mascot. The star comes down at y 700, below the far hill's crest at 640, so that hill must be
 * painted after it. The iris and the wipe follow camEnd.
 */
import {
  arcPt,
  boilSeed,
  brushWipe,
  camBegin,
  camEnd,
  distance,
  easeIn,
  fillOnly,
  glow,
  iris,
  kf,
  PAL,
  paint,
  pairs,
  ribbon,
  seg,
  shakeXY,
  stroll,
  toScreen,
  upTo,
} from "../../core";
import { emotions, type PebboOptions, pebbo, turn } from "../../pebbo";
import { byNight, type Hill, hill, hillY, NIGHT, sky, sparkle, starling } from "./set";

const FRONT: Hill = [700, 1010, 900, 220];
const [tFall0, tLand] = [1.05, 1.9];

const fallAt = (t: number) => arcPt([1680, 40], [1545, 700], 0, easeIn(seg(t, tFall0, tLand)));

function fallingStar(t: number) {
  boilSeed("fall");
  if (t > tFall0 && t < tLand + 0.05) {
    // Seven positions 0.045 s apart, oldest first, held at the start of the fall; while they
    // nearly coincide, the next line skips the ribbon.
    const trail = upTo(7).map((j) => fallAt(Math.max(tFall0, t - 0.045 * (6 - j))));
    if (distance(trail[0], trail[6]) > 8)
      paint(ribbon(trail, 2, 26), fillOnly(PAL.ochre, 90, { wash: PAL.cream }));
    starling(...fallAt(t), 22, { glow: 1, rot: 9 * t });
  }
  const age = t - tLand;
  if (age <= 0) return;
  glow(1545, 690, 60 + 240 * (1 - Math.exp(-5 * age)), "#FFD96A", 0.3 + 0.9 * Math.exp(-1.2 * age));
  for (const i of upTo(7)) {
    const q = seg(age, 0.03 * i, 0.5 + 0.03 * i);
    const angle = -Math.PI / 2 + 0.35 * (i - 3);
    sparkle(1545 + 190 * q * Math.cos(angle), 660 + 170 * q * Math.sin(angle), 18, q);
  }
}

export function shotFall(t: number, lt: number, dur: number) {
  const [shakeX, shakeY] = shakeXY(t, t > tLand ? 7 * Math.exp(-7 * (t - tLand)) : 0);
  camBegin(
    kf(t, pairs([0, 900, 2.9, 900, 4.4, 1230])) + shakeX,
    kf(t, pairs([0, 560, 2, 540])) + shakeY,
    kf(t, pairs([0, 1, 1.85, 1.07, 2.05, 1.03, 4.4, 1.01])),
  );
  sky(t);
  fallingStar(t);
  hill(1560, 900, 820, 260, byNight(PAL.teal, 0.45), t, 10);
  hill(...FRONT, byNight(PAL.sap, 0.35), t, 16);

  const u = 17;
  const { x, walk, dy } = stroll(t, 3.05, 4.7, 760, 1520, u);
  const y = hillY(x, ...FRONT) + 4;
  const slope = (hillY(x + 5, ...FRONT) - hillY(x - 5, ...FRONT)) / 10;
  const mood = emotions(t, [
    [0, "sleepy"],
    [tLand + 0.05, "surprised", { lookX: 0.8 }],
    [2.55, "idea"],
    [3.1, "excited"],
  ]);
  const pose: PebboOptions =
    t < 3.05 ? turn(t, 2.9, 3.05, 0, 0.25) : { view: "side", walk, dy: 0.4 * (mood.dy ?? 0) + dy };
  pebbo(x, y, u, { ...mood, ...pose, rot: (mood.rot ?? 0) + 0.8 * Math.atan(slope) });
  // Converted while the camera is still set, because the iris is drawn after camEnd.
  const eyeLine = toScreen(x, y - 4 * u);
  camEnd();

  if (lt < 0.5) iris(...eyeLine, 1500 * easeIn(lt / 0.5));
  boilSeed("transition");
  // Progress is 0.5 at the cut: in a 4.4 s shot the wipe starts at 4.1 s, and the next shot
  // carries on from the middle.
  brushWipe((lt - (dur - 0.3)) / 0.6, NIGHT);
}
