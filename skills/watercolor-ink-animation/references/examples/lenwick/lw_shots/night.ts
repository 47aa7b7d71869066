/*
 * The last shot, in one take: a koi rises and turns into a star, the narrator sends it a wish, and
 * the night train comes, takes the narrator aboard and leaves. It runs on the film's time, and the
 * named times tie the parts together: door, leap, wave and steam read the same constants. The
 * narrator is painted by waitingNarrator up to T_LAND and by the train's door hook after that.
 * Within the camera, sky comes first, then koi or train, steam, star, platform and narrator.
 */
import {
  arcPt,
  backOut,
  bezierPt,
  boilSeed,
  camBegin,
  camEnd,
  clamp,
  ease,
  easeIn,
  easeOut,
  glow,
  iris,
  jump,
  kf,
  lerp,
  PAL,
  PEN,
  type Point,
  paint,
  pairs,
  polar,
  seg,
  TAU,
  toScreen,
  upTo,
  W,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { armsAt, emotions, feel, heartPts, type PebboOptions, turn } from "../../../../template/src/pebbo";
import { bench, koi, lampPost, me, platform, RAIL, starHer, steam, suitcase, TRAIN, train } from "../lw_set";
import { angleOf, backdrop, carry, chimneyOf, LN, posed, trailSpark } from "./common";

// The last shot is a long row of story beats, so it runs on the film's time and names them.
const [T_G, T_STAR, T_WISH0, T_WISH1] = [19.4, 21, 23.55, 24.45];
const [T_ARR, T_STOP, T_JUMP, T_LAND, T_SHUT, T_GO] = [24.9, 26, 27.3, 27.68, 28.25, 28.6];
/**
 * Puts the middle of the door at x 900, near the narrator, who waits at 1000.
 */
const XF_STOP = 2150;
/** Her star, and the curve on which the koi rises to it. */
const S: Point = [1300, 90];
/**
 * Four points of a curve. The last is S, so the koi ends just where the star appears.
 */
const KP = pairs([120, 520, 640, -520, 1760, 260, ...S]);

/**
 * Slows down into the stop, stands until T_GO, then gathers speed with the square of the time: 420
 * further after 1, 1680 after 2.
 */
const xfG = (tt: number) =>
  tt < T_STOP
    ? lerp(-300, XF_STOP, easeOut(seg(tt, T_ARR, T_STOP)))
    : XF_STOP + 420 * Math.max(0, tt - T_GO) ** 2;

function risingKoi(t: number) {
  const k = ease(seg(t, T_G, T_STAR));
  const at = bezierPt(k, KP);
  for (let i = 1; i <= 7; i++) trailSpark(i, bezierPt(Math.max(0, k - 0.025 * i), KP), 18 - 1.8 * i, 5);
  glow(...at, 240, "#FFD96A", 0.7);
  // Faces a point slightly further along the curve, so it turns with its path.
  koi(...at, lerp(180, 70, k), angleOf(at, bezierPt(k + 0.02, KP)), 1.8 * t, { tie: true });
}

function nightTrain(t: number) {
  function inDoor(x: number, y: number) {
    const aL = t < T_LAND + 0.25 ? 0.3 : 1.2 + 0.4 * Math.sin(13 * t);
    const pose = {
      ...turn(t, T_LAND, T_LAND + 0.2, 0.25, 0),
      aL,
      aR: -0.4,
      armR: carry(-0.4, LN),
      boilKey: "me",
    };
    me(x, y, 21, feel("happy", t, pose), LN);
  }
  // Opening times closing: it is open from 26.3 to 28.25 and shut at 28.55, just before the train
  // moves at 28.6.
  const door = ease(seg(t, T_STOP, T_STOP + 0.3)) * (1 - ease(seg(t, T_SHUT, T_SHUT + 0.3)));
  // The passenger stays until 0.2 after the door has shut, and so goes out of sight behind it.
  train(xfG(t), LN, xfG(t), {
    lit: true,
    door,
    inDoor: t >= T_LAND && t < T_SHUT + 0.5 ? inDoor : undefined,
  });
}

function herStar(t: number) {
  const age = t - T_STAR;
  const wished = t > T_WISH1 ? Math.exp(-3 * (t - T_WISH1)) : 0;
  // Three causes add up: the wish coming home, the star's birth, and a soft swell around 27.15.
  // The first two start at 1 and die away; the sum drives both the glow and the star's size.
  const flare = wished + Math.exp(-2.5 * age) + 0.5 * Math.sin(Math.PI * seg(t, 26.9, 27.4));
  glow(...S, 150 + 500 * Math.exp(-3 * age), "#FFF0B0", clamp(0.4 + flare));
  const burst = seg(age, 0, 0.8);
  for (const i of upTo(burst < 1 ? 10 : 0)) {
    PEN.star(
      ...polar(...S, 80 + 300 * easeOut(burst), (TAU * i) / 10),
      22 * (1 - burst),
      washOnly(PAL.cream),
      0.3,
      4,
    );
  }
  const wink = Number([22.85, 26.95, 30].some((from) => t >= from && t < from + 0.3));
  const smile = lerp(0.25, 1, ease(seg(t, 22.4, 22.75)));
  starHer(...S, 72 * backOut(seg(age, 0, 0.4)) * (1 + 0.25 * flare), t, { k: 0.9, smile, wink });
}

/**
 * The first test that fits wins, so the order of the lines is the order of the beats. The dip up
 * to 26.45 is the grab for the suitcase: there it leaves the ground and hangs from the right arm
 * instead.
 */
function platformPose(t: number): PebboOptions {
  if (t >= 23.3 && t < T_ARR + 0.15) return { ...armsAt(0.75, 0.05 * Math.sin(3 * t)), emote: null };
  if (t < 26.05) return { view: "q" };
  if (t < 26.45) return { view: "q", sq: 0.2 * Math.sin(Math.PI * seg(t, 26.05, 26.45)), aR: -1.1 };
  const waving = t >= 26.55 && t < T_JUMP ? { aL: 1.2 + 0.45 * Math.sin(13 * (t - 26.55)) } : {};
  // The arc carries the height; the jump only crouches and stretches.
  return { view: "q", aR: -0.5, armR: carry(-0.5, LN), ...waving, ...jump(t, T_JUMP, T_LAND, 0) };
}

function waitingNarrator(t: number) {
  const atStar = { lookX: 0.5, lookY: -1 };
  const mood = emotions(
    t,
    [
      [T_G, "sad", { ...atStar, emote: null }],
      [22.85, "hopeful", atStar],
      [23.3, "relieved", { emote: null }],
      [24.6, "happy", { ...atStar, emote: null }],
      [T_ARR + 0.15, "surprised", { lookX: -1, lookY: -0.2 }],
      [25.75, "determined", { lookX: 0.3 }],
      [26.5, "happy", atStar],
    ],
    { take: 0.7 },
  );
  if (t < 26.45) suitcase(1190, 932, 22, LN);
  const k = ease(seg(t, T_JUMP, T_LAND));
  // Ends at the doorway's foot, (900, 690), and at size 21, as the door hook paints the narrator
  // from T_LAND on.
  const feet = arcPt([1000, 930], [XF_STOP + TRAIN.door, RAIL - 100], 140, k);
  me(...feet, lerp(28, 21, k), { ...posed(mood, platformPose(t)), boilKey: "me" }, LN);
}

function wish(t: number) {
  boilSeed("wish");
  if (t < T_WISH1) {
    const k = ease(seg(t, T_WISH0, T_WISH1));
    // The wish flies from above the narrator to the star and arrives at T_WISH1, when the star
    // flares and the heart gives way to a ring of eight small ones.
    const at = arcPt([1000, 676], S, -160, k);
    glow(...at, 120, "#FFB6C8", 0.9);
    paint(
      heartPts(...at, 40 * (1 - 0.3 * k) * (1 + 0.1 * Math.sin(12 * t))),
      washOver("#F58FA8", PAL.cream, 70, { sw: 0.8 }),
    );
    return;
  }
  const q = seg(t, T_WISH1, T_WISH1 + 0.8);
  for (const i of upTo(8))
    paint(
      heartPts(...polar(...S, 90 + 200 * easeOut(q), (TAU * i) / 8 + 0.3), 14 * (1 - q)),
      washOnly("#F58FA8"),
    );
}

/** The koi becomes her star; the narrator sends her a wish and takes the night train. */
export function shotG(t: number) {
  const [cx, cy, zoom] = kf(t, [
    [19.4, [960, -140, 1]],
    [21.3, [1060, -140, 1]],
    [22.5, [1000, 540, 0.95]],
    [28.9, [1000, 540, 0.95]],
    [30, [1180, 90, 1.05]],
    [31.1, [1180, 90, 1.12]],
  ]);
  camBegin(cx, cy, zoom);
  backdrop(LN, t);
  if (t < T_STAR) risingKoi(t);
  // The train is the dearest thing to paint: not while it cannot be seen.
  if (t > T_ARR - 0.2 && xfG(t) - 1700 < cx + W / zoom) nightTrain(t);
  // Puffs are born from the arrival until 30.4, and those still in the air then drift on.
  const on = (emitted: number) => emitted >= T_ARR && emitted <= 30.4;
  steam(t, (emitted) => chimneyOf(xfG(emitted)), LN, { each: 0.5, grow: 0.85, life: 1.7, wind: 60, on });
  if (t >= T_STAR) herStar(t);
  platform(LN);
  lampPost(380, LN);
  bench(1560, 930, LN);
  if (t < T_LAND) waitingNarrator(t);
  if (t >= T_WISH0 && t < T_WISH1 + 0.8) wish(t);
  // The star's place in the frame must be read before camEnd, because the iris closes on it
  // afterwards.
  const star = toScreen(...S);
  camEnd();

  // Closes to 190 around the star by 30.75, holds for a moment, then shuts fully between 30.8 and
  // 31.08.
  const radius = lerp(1500, 190, ease(seg(t, 30.35, 30.75))) * (1 - easeIn(seg(t, 30.8, 31.08)));
  if (t > 30.35) iris(...star, radius, "#141630");
}
