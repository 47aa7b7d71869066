/*
 * Plays the second shot from one table of beats, in time since the shot began. throwingPose gives
 * the body's action, thrower blends it with the mood, and the resulting height and squash place
 * the star above the head, so the pose must be worked out before the star is drawn. Star and body
 * read the same beats, which keeps the hands and the star together when a beat is moved. Sky and
 * hill take film time instead.
 */
import {
  arcPt,
  backOut,
  boilSeed,
  brushWipe,
  camBegin,
  camEnd,
  clamp,
  ease,
  easeIn,
  easeOut,
  fillOnly,
  glow,
  iris,
  jit,
  kf,
  lerp,
  PAL,
  PEN,
  type Point,
  pairs,
  seg,
  stroll,
  toScreen,
  W,
} from "../../core";
import { armsAt, emotions, type PebboOptions, pebbo, turn } from "../../pebbo";
import { byNight, hill, NIGHT, sky, sparkle, starling } from "./set";

const [G, U] = [880, 24];
const HOME: Point = [1440, 150];
/** The beats of the second shot, in its own time. */
// biome-ignore format: a table
const AT = { stop: 1, lift: 1.9, hold: 2.25, windUp: 2.55, throw: 2.7, home: 3.5, love: 3.95, wave: 4.55, reply: 5, iris: 5.4 };

/**
 * The arms rise from -0.2 to 1.45 by the hold, and the wind-up takes 0.5 off, leaving 0.95 before
 * the throw snaps them to 1.5.
 */
function throwingPose(lt: number, walk: number, dy: number): PebboOptions {
  if (lt < AT.stop) return { view: "side", walk, dy };
  if (lt < AT.lift - 0.1) return turn(lt, AT.stop, AT.stop + 0.12, 0.25, 0.125);
  if (lt < AT.lift) {
    return {
      ...turn(lt, AT.lift - 0.1, AT.lift, 0.125, 0),
      sq: 0.18 * ease(seg(lt, AT.lift - 0.1, AT.lift)),
      ...armsAt(-0.2),
    };
  }
  if (lt < AT.throw) {
    const wind = ease(seg(lt, AT.windUp, AT.throw));
    return { ...armsAt(lerp(-0.2, 1.45, backOut(seg(lt, AT.lift, AT.hold))) - 0.5 * wind), sq: 0.2 * wind };
  }
  // The squash rings like a damped spring, while Math.max cuts the downward half of the hop so
  // that it does not push the feet into the ground.
  const age = lt - AT.throw;
  return {
    ...armsAt(1.5 - ease(seg(age, 0.3, 0.8))),
    sq: -0.22 * Math.exp(-7 * age) * Math.cos(18 * age),
    dy: -1.2 * Math.exp(-6 * age) * Math.max(0, Math.cos(9 * age)),
  };
}

/** The lift and the throw own arms and height until the star is home; then the mood takes them back. */
function thrower(lt: number, pose: PebboOptions) {
  const mood = emotions(lt, [
    [0, "excited"],
    [1.05, "surprised", { lookX: 0.8, lookY: 0.6 }],
    [1.45, "hopeful", { lookX: 0.6, lookY: 0.5 }],
    [AT.hold, "starstruck"],
    [AT.throw + 0.05, "hopeful", { lookX: 0.6, lookY: -0.9 }],
    [AT.love, "love"],
  ]);
  let bounce = lt < AT.stop ? 0.3 : 1;
  const acted = { ...mood, ...pose };
  if (lt >= AT.lift) {
    // The mood's own bobbing is off through lift and throw, then returns between 3.0 and 3.5 s.
    bounce = seg(lt, AT.throw + 0.3, AT.home);
    for (const arm of ["aL", "aR"] as const)
      acted[arm] = lerp(pose[arm]!, mood[arm] ?? 0.2, seg(lt, AT.home, AT.love));
    // The left arm waves: the hearts sit by the right one.
    acted.aL = lerp(
      acted.aL!,
      1.2 + 0.5 * Math.sin(13 * (lt - AT.wave)),
      ease(seg(lt, AT.wave, AT.wave + 0.2)),
    );
  }
  // Squash and height are added up instead of overridden, and the zero defaults give shotReturn
  // plain numbers to place the star with.
  return { ...acted, sq: (mood.sq ?? 0) + (pose.sq ?? 0), dy: (pose.dy ?? 0) + bounce * (mood.dy ?? 0) };
}

function homecomingStar(lt: number, head: Point) {
  const grass: Point = [1080, G - 30];
  if (lt < AT.lift) {
    starling(...grass, 38, {
      glow: 0.15 + 0.5 * seg(lt, 1.45, 1.9),
      sad: lt < 1.6,
      rot: -0.15 + 0.04 * Math.sin(3 * lt),
    });
  } else if (lt < AT.throw) {
    const [x, y] = arcPt(grass, head, 80, easeOut(seg(lt, AT.lift, AT.hold)));
    const sunk = 14 * ease(seg(lt, AT.windUp, AT.throw));
    starling(x, y + sunk, 38, {
      glow: 0.65 + 0.35 * seg(lt, AT.lift, AT.hold + 0.2),
      rot: 0.2 * Math.sin(7 * lt),
    });
  } else if (lt < AT.home) {
    // At arrival k is 1, so the spin has died down to 0, the angle from which the resting star
    // starts to sway.
    const k = easeOut(seg(lt, AT.throw, AT.home));
    for (let i = 1; i <= 8; i++) {
      const [x, y] = arcPt(head, HOME, 260, Math.max(0, k - 0.045 * i));
      sparkle(x + jit(4), y, 16 - i, 0.3 + 0.08 * i);
    }
    starling(...arcPt(head, HOME, 260, k), lerp(38, 22, k), { glow: 1, rot: 10 * lt * (1 - k) });
  } else {
    const age = lt - AT.home;
    const flare = Math.exp(-4 * age) + (lt > AT.reply ? Math.exp(-5 * (lt - AT.reply)) : 0);
    glow(...HOME, 90 + 120 * flare, "#FFE9A8", 0.6 * clamp(flare));
    sparkle(...HOME, 120, seg(age, 0, 0.55));
    sparkle(...HOME, 80, seg(lt, AT.reply, AT.reply + 0.45));
    starling(...HOME, 22 * (1 + 0.3 * clamp(flare)), {
      glow: 0.85 + 0.15 * Math.sin(6 * age),
      rot: 0.1 * Math.sin(3 * age),
    });
  }
}

/**
 * In a 6.6 s shot the circle shrinks from 1500 to 250 by 5.9 s, creeps to 232 by 6.3 s and is shut
 * at 6.55 s. The slow middle part needs a shot longer than 6.2 s.
 */
function closingRadius(lt: number, dur: number): number {
  if (lt < AT.iris + 0.5) return lerp(1500, 250, ease(seg(lt, AT.iris, AT.iris + 0.5)));
  if (lt < dur - 0.3) return lerp(250, 232, seg(lt, AT.iris + 0.5, dur - 0.3));
  return 232 * (1 - easeIn(seg(lt, dur - 0.3, dur - 0.05)));
}

export function shotReturn(t: number, lt: number, dur: number) {
  camBegin(
    960 + 18 * Math.sin(0.8 * lt),
    kf(lt, pairs([0, 530, AT.throw, 515, AT.home + 0.1, 470])),
    kf(lt, pairs([0, 1, AT.throw, 1.04, AT.home + 0.1, 1, dur, 1.06])),
  );
  // The sky compares t0 with film time, so the beat is shifted by the shot's start: 4.4 + 3.5 =
  // 7.9 s.
  sky(t, 1.4, { x: HOME[0], y: HOME[1], t0: t - lt + AT.home });
  hill(1300, 1180, 1300, 330, byNight(PAL.teal, 0.45), t);
  boilSeed("ground");
  const turf = fillOnly(byNight(PAL.sap, 0.55), 100, { wash: byNight(PAL.sap, 0.3), bleed: 0.05, tex: 0.6 });
  PEN.box(-200, G - 20, W + 400, 400, turf, 3);
  PEN.line([-200, G - 18, W / 2, G - 24, W + 200, G - 16], 1, 0.5);

  const { x, walk, dy } = stroll(lt, 0, AT.stop, 300, 950, U);
  const acted = thrower(lt, throwingPose(lt, walk, dy));
  pebbo(x, G, U, acted);
  // Squash lowers the head and the star with it: with dy 0 the star sits at y 642 for sq 0 and at
  // about 680 for sq 0.2.
  homecomingStar(lt, [x, G + acted.dy * U - 8 * U * (1 - acted.sq) - 46]);
  const eyeLine = toScreen(x, G - 4 * U);
  camEnd();

  boilSeed("transition");
  brushWipe(0.5 + lt / 0.6, NIGHT);
  if (lt > AT.iris) iris(...eyeLine, closingRadius(lt, dur));
}
