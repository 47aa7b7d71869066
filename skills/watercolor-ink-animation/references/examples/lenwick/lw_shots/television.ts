/*
 * Paints the television: the moving picture on its screen and the set around it. tvScreen shows
 * her, with a burst of static early on, then the koi from T_KOI until T_LEAP. tvFrame has to
 * follow it, since the picture is not clipped and runs over the edges of the glass. The time t
 * drives what repeats, such as rays, confetti and bows, while lt decides what is on.
 */
import {
  BOILN,
  boilSeed,
  bpOf,
  clipTo,
  ease,
  easeOut,
  frac,
  hash,
  jit,
  lerp,
  PAL,
  PEN,
  type Point,
  paint,
  polar,
  rrPts,
  TAU,
  upTo,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { armsAt, feel, move, pebbo } from "../../../../template/src/pebbo";
import { her, koi, lumpy } from "../lw_set";
import { LN } from "./common";

const SCR = { x: 1120, y: 190, w: 500, h: 420 };
/**
 * The middle of SCR: 1120 + 500 / 2 and 190 + 420 / 2. Move the two together.
 */
export const SC: Point = [1370, 400];
/** In the shot's own time. The koi takes her place under the full cloud. */
export const T_POOF = 2.11;
/**
 * 0.14 s is also the time the cloud in tvScreen takes to reach its full radius; with another value
 * here the swap would show.
 */
export const T_KOI = T_POOF + 0.14;
export const T_LEAP = 3.25;

function tvStatic() {
  PEN.box(SCR.x, SCR.y, SCR.w, SCR.h, washOnly("#5E6C78"));
  for (const i of upTo(14)) {
    const y = SCR.y + SCR.h * hash(i + 3 * BOILN);
    PEN.line(
      [SCR.x, y, SCR.x + SCR.w, y + jit(4)],
      0.8 + 1.5 * hash(i),
      0,
      i % 2 ? PAL.cream : "#2B2233",
      "dry",
    );
  }
}

/** Confetti falls on her; coins rise for the koi. */
function tvParticles(t: number, isKoi: boolean) {
  for (const i of upTo(isKoi ? 10 : 18)) {
    // frac starts a piece over at the edge it came from once it has crossed the screen.
    const way = SCR.h * frac(t * (0.5 + 0.3 * hash(i + 2)) + hash(i + 4));
    const x = SCR.x + SCR.w * hash(i);
    boilSeed(`cf${i}`);
    // The width swings between 2 and 13, so a coin seems to turn and does not vanish when edge on.
    if (isKoi)
      PEN.oval(x, SCR.y + SCR.h - way, 11 * Math.abs(Math.cos(4 * t + i)) + 2, 11, {
        wash: "#F4C24A",
        sw: 0.4,
      });
    else
      PEN.box(
        x + 10 * Math.sin(3 * t + i),
        SCR.y + way,
        12,
        7,
        washOnly([PAL.rose, PAL.ochre, PAL.sky, PAL.cream][i % 4]),
      );
  }
}

function tvCrowd(t: number, isKoi: boolean) {
  for (const i of upTo(6)) {
    // The negative half of the sine is cut to 0, so a figure stands upright for half of each
    // cycle; 0.08 per place sends the bow along the row.
    const bow = Math.max(0, Math.sin(Math.PI * (bpOf(t) + 0.08 * i)));
    const pose = isKoi
      ? { eyes: "closed", rot: 0.5 * bow, sq: 0.1 * bow, ...armsAt(1.3) }
      : { ...move("hop", t + 0.1 * i), eyes: "happy", ...armsAt(1.2, 0.3 * Math.sin(20 * t + i)) };
    pebbo(1165 + 82 * i, 624, 9, {
      ...pose,
      view: "back",
      noShadow: true,
      noLegs: true,
      boilKey: `crowd${i}`,
    });
  }
}

export function tvScreen(t: number, lt: number) {
  boilSeed("scr");
  if (lt > 0.4 && lt < 0.75) return tvStatic();
  const isKoi = lt > T_KOI;
  PEN.box(SCR.x, SCR.y, SCR.w, SCR.h, washOnly("#A8453E"));
  for (const i of upTo(10)) {
    // A ray is 0.3 rad wide and they start 0.63 rad apart, which leaves gaps. Their reach of 250
    // is 40 more than half the screen's height, and tvFrame covers the rest.
    const ends = [-0.15, 0.15].flatMap((half) => polar(...SC, 250, 0.3 * t + (TAU * i) / 10 + half));
    PEN.shape([...SC, ...ends], washOnly("#E8AA38", 110));
  }
  // From T_LEAP on neither branch paints, because the koi is then outside the set.
  if (!isKoi) {
    PEN.box(1280, 490, 180, 120, washOver("#6B4A3A", PAL.ochre, 40), 1);
    PEN.star(1370, 540, 22, { wash: PAL.ochre, sw: 0.5 }, 0.45, 5);
    her(1370, 492, 19, { ...feel("proud", t), tie: true, boilKey: "her" }, LN);
  } else if (lt < T_LEAP)
    koi(1370, 380 + 12 * Math.sin(3 * t), 150, -0.05 + 0.06 * Math.sin(2.4 * t), t, { tie: true });
  tvParticles(t, isKoi);
  tvCrowd(t, isKoi);

  const age = lt - T_POOF;
  // The radius grows from 40 to 260 within 0.14 s and is back at 0 by an age of 0.54.
  const r = lerp(40, 260, easeOut(age / 0.14)) * (1 - ease((age - 0.14) / 0.4));
  boilSeed("poof");
  if (age > -0.05 && r >= 5)
    paint(lumpy(...SC, r, 0.85 * r, 3), washOver(PAL.cream, "#D9CFE0", 80, { sw: 0.9, curv: 0.5 }));
}

/** Painted after the screen, so that it covers what spills over the edge. */
export function tvFrame(_t: number) {
  boilSeed("tv");
  const glass = rrPts(SCR.x, SCR.y, SCR.w, SCR.h, 24, 1);
  // Clipped to the outside of the glass, the cabinet covers the spill and the crowd's lower ends
  // but leaves the picture open.
  clipTo(
    glass,
    () =>
      PEN.rounded(1070, 140, 720, 560, 40, washOver("#7A5A48", "#4A3428", 60, { bleed: 0.02, sw: 1.6 }), 1),
    "outside",
  );
  paint(glass, { sw: 2 });
  for (const [i, y] of [260, 370].entries()) {
    PEN.oval(1705, y, 34, 34, { wash: "#4A3428" });
    PEN.line([1705, y, ...polar(1705, y, 26, [-0.9, 2.2][i])], 0.9, 0, PAL.cream);
  }
  for (const i of upTo(5)) PEN.line([1670, 460 + 22 * i, 1740, 460 + 22 * i], 0.8);
  PEN.line([1330, 30, 1430, 140, 1560, 40], 1.1);
  PEN.oval(1430, 140, 40, 16, { wash: "#4A3428" });
}
