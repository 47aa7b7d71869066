// Ripples of two dippers on shallow water, and how a lamp projects them. Build and page run this same text.
// A wave is in SI units; the tank's state, the optics and the pattern are in millimetres.
import type { Flat, Plane, Point3 } from "../../kit/iso-kit";

export const WATER = {
  depth: 0.006,
  gravity: 9.81,
  tension: 0.0728,
  density: 998,
  index: 1.333,
  viscosity: 1e-6,
};
/** The refractive index of the tank's bottom. */
export const GLASS = 1.52;
export const RANGE = { frequency: [8, 28], spacing: [20, 80] };
/** The strobe flashes this many hertz slower than the dippers dip. */
export const BEAT = 0.75;
/** The steepness k·a of a crest one wavelength out. */
export const SLOPE = 0.03;
/** The near field of the spreading law, in millimetres. */
export const REACH = 24;

const TAU = 2 * Math.PI;

export type Rectangle = [x0: number, y0: number, x1: number, y1: number];
export type RippleState = ReturnType<typeof stateOf>;

export interface Optics {
  magnification: number;
  caustic: number;
}

export interface PatternGeometry {
  /** The x of both dippers. */
  xs: number;
  inside: Rectangle;
  lamp: Point3;
  zWater: number;
  zPaper: number;
}

export const omegaOf = (k: number) =>
  Math.sqrt((WATER.gravity * k + (WATER.tension / WATER.density) * k ** 3) * Math.tanh(k * WATER.depth));

export function wavenumberOf(frequency: number) {
  let [low, high] = [1, 20000];
  for (let round = 0; round < 60; round++) {
    const middle = (low + high) / 2;
    if (omegaOf(middle) < TAU * frequency) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}

export function waveOf(frequency: number) {
  const { viscosity, depth } = WATER;
  const [k, omega] = [wavenumberOf(frequency), TAU * frequency];
  const group = (omegaOf(1.001 * k) - omegaOf(0.999 * k)) / (0.002 * k);
  // At the free surface, and in the boundary layer of the bottom.
  const damping = 2 * viscosity * k * k + (k * Math.sqrt((viscosity * omega) / 2)) / Math.sinh(2 * k * depth);
  return { frequency, k, lambda: TAU / k, speed: omega / k, group, damping, decay: damping / group };
}

export const nodalCount = (spacing: number, lambda: number) => 2 * Math.floor(spacing / lambda + 0.5);

/** Where the nodal lines cross the line through the dippers, from their midpoint. */
export function nodalVertices(spacing: number, lambda: number) {
  const vertices: number[] = [];
  for (let m = 0.5; m * lambda < spacing; m++) vertices.push((m * lambda) / 2, (-m * lambda) / 2);
  return vertices.sort((a, b) => a - b);
}

export const magnificationOf = (zLamp: number, zPaper: number, zWater: number) =>
  (zLamp - zPaper) / (zLamp - zWater);

/** How far a unit of surface slope shifts a ray on its way through water, glass and air, at the water's scale. */
export function causticOf(zLamp: number, zPaper: number, zWater: number, zFloor = zWater, zBed = zFloor) {
  const n = WATER.index;
  const bend =
    (zWater - zFloor) * (1 - 1 / n) + ((zFloor - zBed) * (n - 1)) / GLASS + (zBed - zPaper) * (n - 1);
  return bend / magnificationOf(zLamp, zPaper, zWater);
}

export const amplitudeOf = (kMm: number) => SLOPE / kMm;

/** The paper's distance as a share of a crest's focal length. */
export const focusOf = (kMm: number, caustic: number) => caustic * amplitudeOf(kMm) * kMm * kMm;

export function stateOf(frequency: number, spacing: number, { caustic }: Optics) {
  const { k, lambda, speed, group, decay } = waveOf(frequency);
  const [lambdaMm, kMm] = [1000 * lambda, k / 1000];
  return {
    frequency,
    spacing,
    lambdaMm,
    kMm,
    speed,
    group,
    decay: decay / 1000,
    nodal: nodalCount(spacing, lambdaMm),
    amplitude: amplitudeOf(kMm),
    focus: focusOf(kMm, caustic),
  };
}

const cm = (mm: number, decimals: number) => (mm / 10).toFixed(decimals);

export const readoutOf = ({ frequency, lambdaMm, spacing, nodal }: RippleState) =>
  `f ${frequency.toFixed(1)} Hz · λ ${cm(lambdaMm, 2)} cm · d ${cm(spacing, 1)} cm · ${nodal} nodal lines`;

export const wordsOf = ({ frequency, lambdaMm, spacing, nodal }: RippleState) =>
  `${frequency.toFixed(1)} hertz, wavelength ${cm(lambdaMm, 2)} centimetres, dippers ${cm(spacing, 1)} centimetres apart, ${nodal} nodal lines`;

function clippedRunsOf(points: Plane[], [x0, y0, x1, y1]: Rectangle, project: (point: Plane) => Flat) {
  const runs: string[][] = [[]];
  for (const [x, y] of points) {
    const run = runs[runs.length - 1];
    if (x >= x0 && x <= x1 && y >= y0 && y <= y1) {
      const [across, down] = project([x, y]);
      run.push(`${across.toFixed(1)} ${down.toFixed(1)}`);
    } else if (run.length) runs.push([]);
  }
  return runs.map((run) => (run.length > 1 ? `M${run.join("L")}` : "")).join("");
}

/** The nodal lines and the crests as the lamp throws them on the paper, as path data. */
export function patternOf(
  { spacing, lambdaMm }: RippleState,
  { xs, inside, lamp, zWater, zPaper }: PatternGeometry,
  project: (point: Point3) => Flat,
  phase = 0,
) {
  const lift = magnificationOf(lamp[2], zPaper, zWater);
  const onPaper = ([x, y]: Plane) =>
    project([lamp[0] + (x - lamp[0]) * lift, lamp[1] + (y - lamp[1]) * lift, zPaper]);
  const curve = (segments: number, at: (share: number) => Plane) =>
    clippedRunsOf(
      Array.from({ length: segments + 1 }, (_, i) => at(i / segments)),
      inside,
      onPaper,
    );
  const half = spacing / 2;

  const branches = nodalVertices(spacing, lambdaMm).map((vertex) => {
    const b = Math.sqrt(Math.max(half * half - vertex * vertex, 1e-6));
    return curve(240, (share) => [xs + b * Math.sinh(8 * share - 4), vertex * Math.cosh(8 * share - 4)]);
  });

  const [x0, y0, x1, y1] = inside;
  const turns = phase / TAU;
  let crests = "";
  for (const y of [-half, half]) {
    const reach = Math.hypot(Math.max(xs - x0, x1 - xs), Math.max(y - y0, y1 - y));
    for (let r = lambdaMm * (1 + turns - Math.floor(turns)); r < reach; r += lambdaMm) {
      const segments = Math.max(24, Math.round(1.2 * r));
      crests += curve(segments, (share) => [xs + r * Math.cos(TAU * share), y + r * Math.sin(TAU * share)]);
    }
  }
  return { nodal: branches.join(""), crests };
}
