// Coin → dot → the head of a curve: one object, whose meaning changes.
import * as Motion from "../motion";
import { board, DIM, GOLD, keysOf, type Scene } from "./board";

const FLIPS = 200;

/**
 * Entry `i` is the share of heads after `i + 1` flips. The generator starts from a fixed number,
 * so each run gives the same curve.
 */
function runningFrequencies(): number[] {
  // The product needs more bits than a number has.
  let s = 11n;
  let heads = 0;
  return Array.from({ length: FLIPS }, (_, i) => {
    s = (1103515245n * s + 12345n) % 2n ** 31n;
    heads += Number(s % 2n);
    return heads / (i + 1);
  });
}
const freq = runningFrequencies();

/**
 * The number of flips runs on a logarithmic axis: 1 lies at x 980, 10 at about 1310 and 200 at
 * 1740. A share of 1 lies at y 300, one half at 520 and 0 at 740.
 */
const chart = (n: number, f: number) => [980 + (760 * Math.log(n)) / Math.log(FLIPS), 300 + 440 * (1 - f)];
/**
 * Time drives the exponent, so the dot's place across the logarithmic axis follows the eased time
 * itself. It is 1 until 3 s, about 10.9 at 5 s and 200 from 7 s on.
 */
const nAt = (t: number) => FLIPS ** (Motion.smooth(3, 7, t) ** 1.15);

/**
 * Between two whole flips the share is interpolated: 10.25 lies a quarter of the way from
 * `freq[9]` to `freq[10]`. The last flip has no next entry, hence the case for it.
 */
function curveAt(n: number) {
  const i = Math.floor(n) - 1;
  return chart(n, i >= FLIPS - 1 ? freq[FLIPS - 1] : Motion.lerp(freq[i], freq[i + 1], n % 1));
}

/**
 * An arc of 1.2 s. Halfway, `u` is 0.5 and the coin is at y 380, which is 300 above the straight
 * line between its ends.
 */
function flight(t: number) {
  const u = (t - 0.6) / 1.2;
  return [Motion.lerp(702, 700, u), Motion.lerp(700, 660, u) - 1200 * u * (1 - u)];
}

// The thumb dips, and hands the coin over at the speed with which the flight begins.
const thumb = Motion.track(
  keysOf([0, [700, 720], 0], [0.45, [700, 732], 0], [0.6, [702, 700], [-2 / 1.2, -1240 / 1.2]]),
);
/**
 * The flight comes in at about 967 units per second and the landing goes on at 260. This break is
 * why 1.8 is a declared contact.
 */
const landing = Motion.track(
  keysOf([1.8, [700, 660], [0, 260]], [2.05, [700, 670], 0], [2.35, [700, 660], [140, -60]]),
);
/**
 * Nothing covers 2.35 to 3.1 s, so `relay` bridges it. The curve is joined at 3.1 and not at 3,
 * where `nAt` still has velocity 0 and the bridge would end in a stop.
 */
const sample = Motion.relay([
  { fn: thumb, from: 0, to: 0.6 },
  { fn: flight, from: 0.6, to: 1.8 },
  { fn: landing, from: 1.8, to: 2.35 },
  { fn: (t) => curveAt(nAt(t)), from: 3.1, to: 8 },
]);
const radius = Motion.track(keysOf([0, 64, 0], [2, 64, 0], [2.9, 9], [3.4, 8, 0]));
/**
 * Four whole turns, so the coin lands with its full face showing. Before its first key the track
 * would turn at its starting rate, which is why `coinState` holds the time at 0.6 or later.
 */
const spinning = Motion.track(keysOf([0.6, 0, 9 * Math.PI], [1.8, 8 * Math.PI, 0]));
const coinCamera = Motion.camera(
  keysOf(
    [0, [760, 640, 1.7], 0],
    [1.2, [720, 480, 1.35]],
    [2.4, [900, 600, 1.1]],
    [3.8, [1200, 540, 0.98]],
    [7, [1300, 520, 1.08], 0],
    [8, [1300, 520, 1.08], 0],
  ),
);

const coinState = (t: number) => ({
  sample: sample(t),
  r: radius(t)[0],
  spin: spinning(Math.max(0.6, t))[0],
  cam: coinCamera(t),
  n: nAt(t),
});

export const coin: Scene = {
  name: "coin",
  duration: 8,
  pauses: [[7, 8]],
  contacts: [1.8],
  handoffs: [
    [0.6, 0.6],
    [1.8, 1.8],
    [2.35, 3.1],
  ],
  track: sample,
  camera: coinCamera,
  state: coinState,
  // The chart's origin is fixed in the world, so it shows the camera's movement.
  movers: (t, W, H) => [sample(t), chart(1, 0)].map((point) => Motion.project(coinCamera(t), point, W, H)),
  draw(ctx, t, W, H) {
    const { r, spin, cam, n } = coinState(t);
    const { px, line, ellipse, label, footer } = board(ctx, cam, W, H);
    for (let i = 0; i < 5; i++) ellipse([700 + 60 * i, 660], [12], "rgba(217,180,106,0.25)", px);

    const axes = Motion.smooth(2.2, 2.9, t);
    // Fades the lines of the axes only. Each label sets the alpha back to 1, so the labels below
    // take `axes` as their own.
    ctx.globalAlpha = axes;
    line([chart(1, 1), chart(1, 0), chart(FLIPS, 0)], DIM, 1.5 * px);
    ctx.setLineDash([6, 6]);
    line([chart(1, 0.5), chart(FLIPS, 0.5)], DIM, 1.5 * px);
    ctx.setLineDash([]);
    for (const tick of [1, 10, 100])
      label(String(tick), [chart(tick, 0)[0] - 4 * px, 762], 14, axes, DIM, 400);
    label("50%", [936, 520 + 5 * px], 14, Motion.stagger(t, 2.5, 1) * axes, DIM, 400);

    if (t > 3.1 && n > 1.01) {
      const travelled = [];
      // The step is 0.25 up to 10 flips and then a fortieth of `k`, which keeps the points about
      // evenly spaced on the logarithmic axis. The line is closed at `n` itself, so it meets the
      // dot.
      for (let k = 1; k <= n; k += Math.max(0.25, k / 40)) travelled.push(curveAt(k));
      line([...travelled, curveAt(n)], GOLD, 2.2 * px);
    }
    // The turn is shown by squashing the height; at least 0.12 of it stays, so the coin does not
    // vanish edge-on.
    ellipse(sample(t), [r, r * Math.max(0.12, Math.abs(Math.cos(spin)))], GOLD);
    label("HEADS", [670, 610], 18, Motion.stagger(t, 1.95, 0) * (1 - Motion.smooth(2.9, 3.3, t)));
    label("FREQUENCY → 50%", [1520, 270], 18, Motion.stagger(t, 6.4, 0));
    footer(`coin → dot → curve  t=${t.toFixed(2)}s  n=${Math.floor(n)}`);
  },
};
