// Foot → pedal → cylinder → wheel: the eye follows the force.
import * as Motion from "../motion";
import { board, GOLD, IVORY, keysOf, type Scene } from "./board";

const PIVOT = [380, 560];
const HUB = [1520, 380];
const CALIPER = [1394, 380];
const PRESSED = 0.32;
const BRAKE_LABELS: [string, Motion.Vector, number][] = [
  ["PEDAL", [340, 530], 0.9],
  ["MASTER CYLINDER", [580, 510], 1.25],
  ["PRESSURE", [1020, 360], 1.9],
  ["CLAMP", [1360, 470], 2.6],
];

/**
 * The pedal's angle in radians: it winds back to -0.03 at 0.45 s, meets 0.32 at 0.8 s while still
 * moving, swings on to 0.368 at about 1.1 s and settles at 0.32.
 */
const pedal = Motion.action({
  start: 0,
  prep: 0.45,
  contact: 0.8,
  settle: 1.6,
  rest: 0,
  hit: PRESSED,
  back: 0.03,
  over: 0.15,
});
/**
 * At angle 0 the arm hangs straight down, as y grows downwards, and a positive angle swings it to
 * the right. The full length ends where the foot presses; 90 is where the rod is fixed.
 */
const onArm = (angle: number, length = 220) => [
  PIVOT[0] + length * Math.sin(angle),
  PIVOT[1] + length * Math.cos(angle),
];
const onWheel = (angle: number, length = 120) => [
  HUB[0] + length * Math.cos(angle),
  HUB[1] + length * Math.sin(angle),
];
const rodEnd = (angle: number) => [550 + 260 * Math.sin(angle), 560];

const approach = Motion.track(
  keysOf([0, [220, 820], 0], [0.45, [300, 790]], [0.8, onArm(PRESSED), [260, -30]]),
);
/**
 * Past its last key `approach` would carry on in a straight line, so from the contact on the foot
 * takes its place from the arm, with a small offset.
 */
function footAt(t: number) {
  const [x, y] = onArm(pedal(t)[0]);
  return t <= 0.8 ? approach(t) : [x - 2, y + 2];
}

const pipe = Motion.polyline([
  [720, 560],
  [1000, 560],
  [1000, 380],
  [1380, 380],
]);
/**
 * The way of the force, from the pressed pedal to the caliper. It uses the arm's position at
 * contact, so its first point is where `approach` ends and the focus does not jump at 0.8 s.
 */
const route = Motion.polyline([onArm(PRESSED), onArm(PRESSED, 90), rodEnd(PRESSED), ...pipe.pts, CALIPER]);
/**
 * Arc length at which the pipe begins. The 14 is the last stretch, from the pipe's end at x 1380
 * to the caliper at 1394, and has to change with either of them.
 */
const pipeStart = route.total - pipe.total - 14;
/**
 * Share of the route covered: the token enters the pipe at 1.3 s and comes to rest at the caliper
 * at 2.4 s, the moment `clamping` meets its full value.
 */
const pacing = Motion.track(keysOf([0.8, 0, 0.25], [1.3, pipeStart / route.total], [2.4, 1, 0]));
const tokenAt = (t: number) => route.at(pacing(t)[0]);

const clamping = Motion.action({
  start: 2.1,
  prep: 2.25,
  contact: 2.4,
  settle: 3,
  rest: 0,
  hit: 1,
  back: 0.06,
  over: 0.1,
});
/**
 * Radians per second, from 9 down to 0 between 2.4 and 6.2 s. The clamp takes up to 15 % more: at
 * 2.4 s it is 1 and `left` is still 1, which gives 7.65. As the cut shrinks with `left`, the speed
 * does not fall below 0.
 */
function wheelSpeed(t: number) {
  const left = 1 - Motion.smooth(2.4, 6.2, t);
  return 9 * left * (1 - 0.15 * Motion.clamp(clamping(t)[0]) * left);
}

const forceFocus = Motion.relay([
  { fn: approach, from: 0, to: 0.8 },
  { fn: (t) => tokenAt(t).p, from: 0.8, to: 2.4 },
  { fn: () => CALIPER, from: 2.4, to: 8 },
]);
const WHOLE_BOARD = [960, 520, 0.92];
const following = keysOf(
  [0, [380, 640, 1.6], 0],
  [1.2, [620, 580, 1.4]],
  [2.3, [1150, 430, 1.25]],
  [3.4, [1420, 400, 1.35]],
  [5.2, WHOLE_BOARD],
);
/**
 * The key at 5.2 s has no velocity of its own, so the camera passes through it and rests only at
 * 6.4 s. From there two equal keys hold it still, which is the pause the scene declares.
 */
const brakeCamera = Motion.camera([...following, ...keysOf([6.4, WHOLE_BOARD, 0], [8, WHOLE_BOARD, 0])]);

/** How not to do it: this camera stops at every key. */
export const naiveBrakeCamera = () => Motion.camera(following.map((key) => ({ ...key, d: 0 })));

/**
 * The wheel's angle is added up from 0 again at each call, so seeking straight to a time gives the
 * same angle as playing up to it. `front` stays 0 until the token reaches the pipe, then grows to
 * 1.
 */
const brakeState = (t: number) => ({
  ang: pedal(t)[0],
  foot: footAt(t),
  rod: rodEnd(pedal(t)[0]),
  front: Motion.clamp((tokenAt(t).s - pipeStart) / pipe.total),
  clamp: clamping(t)[0],
  wheel: Motion.integrate(wheelSpeed, 0, t, 400),
  cam: brakeCamera(t),
  focus: forceFocus(t),
  token: tokenAt(t).p,
});

export const brake: Scene = {
  name: "brake",
  duration: 8,
  pauses: [[6.4, 8]],
  contacts: [0.8, 2.4],
  handoffs: [
    [0.8, 0.8],
    [1.3, 1.3],
    [2.4, 2.4],
  ],
  track: forceFocus,
  camera: brakeCamera,
  state: brakeState,
  movers(t, W, H) {
    const { ang, front, wheel, cam } = brakeState(t);
    // The fixed world point [0, 0] moves on the screen only with the camera, so a camera move
    // counts as motion too.
    return [onArm(ang), pipe.at(front).p, onWheel(wheel), [0, 0]].map((point) =>
      Motion.project(cam, point, W, H),
    );
  },
  draw(ctx, t, W, H) {
    const { ang, foot, rod, front, clamp, wheel, cam, token } = brakeState(t);
    const { line, ellipse, box, label, footer } = board(ctx, cam, W, H);
    line([PIVOT, onArm(ang)], IVORY, 6);
    ellipse([foot[0] - 30, foot[1] + 10], [46, 18, -0.4], "rgba(237,230,214,0.6)");
    line([onArm(ang, 90), rod], GOLD, 3);
    box([580, 526], [140, 68], IVORY, 2);
    box([rod[0], 530], [10, 60], GOLD);

    line(pipe.pts, "rgba(217,180,106,0.22)", 4);
    // Points at each hundredth before the front, which is then added itself: at 0.255 the samples
    // run from 0 to 0.25, and the line still ends exactly at 0.255.
    const filled = Array.from({ length: Math.ceil(front * 100) }, (_, i) => pipe.at(i / 100).p);
    line([...filled, pipe.at(front).p], GOLD, 4);
    if (t > 0.8 && t < 2.6) ellipse(token, [7], "#F2D38C");

    ellipse(HUB, [120], IVORY, 2);
    for (let k = 0; k < 6; k++)
      line([HUB, onWheel(wheel + (k * Math.PI) / 3, 108)], "rgba(237,230,214,0.55)", 1.5);
    // The pads stand 26 apart from the centre line's side when open, 8 at a clamp of 1 and 6.2 at
    // the overshoot of 1.1. The wind-up below 0 is cut off, so they do not open further first.
    const gap = 26 - 18 * Motion.clamp(clamp, 0, 1.2);
    for (const side of [-1, 1]) box([CALIPER[0] - 10, CALIPER[1] + side * (gap + 14) - 10], [20, 20], GOLD);

    for (const [words, at, from] of BRAKE_LABELS) label(words, at, 17, Motion.stagger(t, from, 0));
    footer(`foot → pedal → master cylinder → wheel  ·  pressure timing is schematic  t=${t.toFixed(2)}s`);
  },
};
