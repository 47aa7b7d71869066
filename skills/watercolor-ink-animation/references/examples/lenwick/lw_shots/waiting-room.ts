/*
 * Paints a waiting room at night, where someone on a bench watches the television and the koi
 * leaps out of it. shotF sets the camera and paints from back to front: room, glow, picture, set,
 * bench, suitcase, watcher and last the leap, which so passes in front of everything. The picture,
 * the watcher's moods and the leap share the T_ times of the television, so they shift together
 * when one of those changes.
 */
import {
  arcPt,
  boilSeed,
  camBegin,
  camEnd,
  ease,
  easeOut,
  glow,
  hash,
  lerp,
  PAL,
  PEN,
  polar,
  seg,
  upTo,
  W,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { armsAt, emotions } from "../../../../template/src/pebbo";
import { bench, koi, me, smokeWipe, suitcase } from "../lw_set";
import { angleOf, LN, trailSpark } from "./common";
import { SC, T_KOI, T_LEAP, T_POOF, tvFrame, tvScreen } from "./television";

/** The leap ends with the shot. */
const LEAP = 0.76;

function room(t: number) {
  boilSeed("room");
  // Reaches 300 beyond the frame on both sides, because the camera ends 120 further left and at a
  // zoom of 0.96, which brings what lies outside into view.
  PEN.box(-300, -300, W + 600, 1050, washOver("#3A3462", PAL.indigo, 80, { ink: null }));
  PEN.box(-300, 700, W + 600, 210, washOver("#5A3F4E", "#3E2A38", 70, { bleed: 0.03 }));
  for (const i of upTo(16)) PEN.fine([150 * i - 150, 704, 150 * i - 150, 900], 0.7);
  PEN.box(-300, 900, W + 600, 500, washOver("#4A3A48", "#2B2233", 50, { bleed: 0.03 }));

  PEN.box(110, 190, 400, 370, washOver(LN.sky, LN.sky2, 110, { bleed: 0.03, ink: null }));
  for (const i of upTo(8))
    PEN.star(130 + 360 * hash(i + 60), 210 + 300 * hash(i + 70), 4 + 3 * hash(i), washOnly(PAL.cream, 220));
  glow(430, 300, 120, "#FFC766", 0.7);
  PEN.line([310, 190, 310, 560], 2.2, 0, "#2B2233");
  PEN.line([110, 375, 510, 375], 2.2, 0, "#2B2233");
  PEN.box(110, 190, 400, 370, { sw: 2 }, 1);
  PEN.box(90, 555, 440, 24, { wash: "#6B4A3A" }, 1);

  // Angles count clockwise from twelve; the quarter turn is taken off because polar counts from
  // the right.
  const hand = (length: number, fromTwelve: number) => [
    760,
    250,
    ...polar(760, 250, length, fromTwelve - Math.PI / 2),
  ];
  PEN.oval(760, 250, 62, 62, washOver(PAL.cream, PAL.ochre, 30, { sw: 1.4 }), 28, 1);
  PEN.line(hand(32, 5.9), 1.4);
  PEN.line(hand(48, 0.5 * t), 0.9);
  PEN.box(1090, 700, 700, 200, washOver("#6B4A3A", "#4A3028", 70, { bleed: 0.04 }), 2);
}

function watching(lt: number) {
  const atTv = { lookX: 0.9, lookY: -0.4 };
  // Moods in order of time. Those tied to T_POOF and T_LEAP move with the picture; 0.95 and 1.5
  // are fixed and have to stay below T_POOF + 0.2.
  const mood = emotions(
    lt,
    [
      [0, "neutral", { lookX: 0.9, lookY: -0.3 }],
      [0.95, "surprised", atTv],
      [1.5, "hopeful", atTv],
      [T_POOF + 0.2, "surprised", { ...atTv, emote: "!!" }],
      [T_POOF + 0.7, "confused", { lookX: 0.9, lookY: -0.3 }],
      [T_LEAP + 0.05, "surprised", { lookX: -0.6, lookY: -1 }],
      [T_LEAP + 0.45, "starstruck", { lookX: -1, lookY: -0.8 }],
    ],
    { take: 0.8 },
  );
  const rubsEyes = lt > T_POOF + 0.3 && lt < T_POOF + 0.68;
  // Spread over the mood below, so the squeezed eyes win. The rubbing ends at T_POOF + 0.68, just
  // before the confused look begins.
  const pose = rubsEyes
    ? { eyes: "squeeze", squint: 0, ...armsAt(1.35, 0.15 * Math.sin(30 * lt)) }
    : { view: "q" };
  me(560, 868, 30, { ...mood, ...pose, boilKey: "me" }, LN);
}

function leapingKoi(t: number, lt: number, k: number) {
  const pathAt = (at: number) => arcPt(SC, [260, 330], 330, at);
  // Each spark trails the koi by another 0.04 of the path and is smaller, from 14.4 down to 6.4.
  // At k = 0.1 the sparks from the third on would lie before the start, so they wait at the
  // screen's centre.
  for (let i = 1; i <= 6; i++) trailSpark(i, pathAt(Math.max(0, k - 0.04 * i)), 16 - 1.6 * i, 6);
  const splash = seg(lt, T_LEAP, T_LEAP + 0.4);
  // Seven drops fan out around straight up and fall with the square of the time. Halfway, the
  // middle one has flown 260 up and dropped 75. At 1 they are gone.
  for (const i of upTo(splash < 1 ? 7 : 0)) {
    const [x, y] = polar(...SC, 60 + 400 * splash, -Math.PI / 2 + 0.45 * (i - 3));
    PEN.oval(x, y + 300 * splash ** 2, 9, 12, { wash: PAL.sky, sw: 0.4 });
  }
  glow(...pathAt(k), 220, "#FFD96A", 0.6);
  // Her heading is the direction to a point slightly further along the path.
  koi(...pathAt(k), lerp(150, 210, k), angleOf(pathAt(k), pathAt(k + 0.03)), 1.6 * t, { tie: true });
}

/** Night: she is on the television, turns into a koi and leaps out of it. */
export function shotF(t: number, lt: number) {
  const leap = seg(lt, T_LEAP, T_LEAP + LEAP);
  // Moves in on the set from 1.3 to 2 s and lets go around the leap, from 3.15 to 3.65 s.
  const closer = ease(seg(lt, 1.3, 2)) * (1 - ease(seg(lt, T_LEAP - 0.1, T_LEAP + 0.4)));
  camBegin(
    lerp(960, 1100, closer) - 120 * ease(leap),
    lerp(520, 470, closer),
    lerp(1.02, 1.16, closer) - 0.06 * ease(leap),
  );
  room(t);
  // Flares up at the change, about 0.71 at T_KOI, and settles towards 0.45.
  if (lt > T_KOI) glow(...SC, 560, "#FFD96A", 0.45 + 0.4 * Math.exp(-3 * (lt - T_POOF)));
  else glow(...SC, 560, "#7FE0D2", 0.35);
  tvScreen(t, lt);
  tvFrame(t);
  bench(560, 930, LN);
  suitcase(830, 932, 22, LN);
  watching(lt);
  // tvScreen stops painting its koi at this same moment, so there is one koi in every frame.
  if (lt >= T_LEAP) leapingKoi(t, lt, easeOut(leap));
  camEnd();

  // After camEnd, so that the smoke keeps to the frame. It starts halfway, at 0.5, and reaches 1
  // after one second.
  smokeWipe(0.5 + lt / 2);
}
