// A tube on screen is a flat ribbon. These are its sides, stripes and caps, for still and for turning tubes alike.
import { frameAlong } from "./frames";
import { TAU, times } from "./numbers";
import { signedArea } from "./polygons";
import { add3, cross3, type Flat, len3, lerp2, mul3, type Point3, sub2, unit3 } from "./vectors";

/** A point of the centre line on screen, the unit normal there, and half the tube's width. */
export interface SideFrame {
  p: Flat;
  nx: number;
  ny: number;
  half: number;
}

export function sideFrame(p: Flat, [dx, dy]: Flat, half: number): SideFrame {
  const length = Math.hypot(dx, dy);
  // Seen end-on, the direction is rounding noise, and the sides would criss-cross the cap.
  return length < 1e-9 ? { p, nx: 0, ny: 1, half } : { p, nx: -dy / length, ny: dx / length, half };
}

const beside = ({ p, nx, ny }: SideFrame, offset: number): Flat => [p[0] + nx * offset, p[1] + ny * offset];

/** Stripes are lit from the screen's upper left, wherever the camera stands. */
const SHINE_X = -0.55 / Math.hypot(0.55, 0.835);
const SHINE_Y = -0.835 / Math.hypot(0.55, 0.835);
/** Middle and half width, in half widths of the tube. */
const STRIPES = { shine: [0.44, 0.24], shade: [-0.62, 0.2] };

function stripeOffsets(stripe: keyof typeof STRIPES, { nx, ny, half }: SideFrame): [number, number] {
  const [middle, width] = STRIPES[stripe];
  const centre = half * middle * (nx * SHINE_X + ny * SHINE_Y);
  return [centre + half * width, centre - half * width];
}

export interface CapRim {
  ring: Flat[];
  /** The half that bulges away from the body. */
  arc: Flat[];
  /** The half that bulges into it. */
  inner: Flat[];
}

const CAP_POINTS = 28;

/** `inward` points on screen from the cap into the body; V is the direction to the viewer. */
export function capOf(
  project: (point: Point3) => Flat,
  V: Point3,
  centre: Point3,
  tangent: Point3,
  radius: number,
  inward: Flat,
): CapRim {
  const side = cross3(tangent, V);
  const n1 = len3(side) < 1e-6 ? frameAlong(centre, tangent).u : unit3(side);
  const n2 = unit3(cross3(tangent, n1));
  const ring = times(CAP_POINTS, (j) => {
    const angle = (TAU * j) / CAP_POINTS;
    return project(
      add3(centre, add3(mul3(n1, radius * Math.cos(angle)), mul3(n2, radius * Math.sin(angle)))),
    );
  });
  const [x, y] = sub2(project(add3(centre, n2)), project(centre));
  const half = CAP_POINTS / 2;
  const outer = x * inward[0] + y * inward[1] > 0 ? half : 0;
  const halfFrom = (start: number) => times(half + 1, (j) => ring[(start + j) % CAP_POINTS]);
  return { ring, arc: halfFrom(outer), inner: halfFrom(outer + half) };
}

/** The part of half a rim between two offsets from the centre line, from the first to the second. */
export function stripeEnd(rim: readonly Flat[], { p, nx, ny }: SideFrame, from: number, to: number): Flat[] {
  const lo = Math.min(from, to);
  const hi = Math.max(from, to);
  const offsets = rim.map(([x, y]) => (x - p[0]) * nx + (y - p[1]) * ny);
  const found: [number, Flat][] = [];
  offsets.forEach((offset, i) => {
    if (offset >= lo && offset <= hi) found.push([offset, rim[i]]);
    const next = offsets[i + 1] ?? offset;
    for (const level of [lo, hi]) {
      if ((offset - level) * (next - level) < 0)
        found.push([level, lerp2(rim[i], rim[i + 1], (level - offset) / (next - offset))]);
    }
  });
  return found.sort((a, b) => (from > to ? b[0] - a[0] : a[0] - b[0])).map(([, point]) => point);
}

/** A capped end: its rim, and whether its face turns to the viewer. */
export interface Cap extends CapRim {
  facing: boolean;
}

export interface Ribbon {
  left: Flat[];
  right: Flat[];
  /** Closed polygons of one winding: the band, then the caps. */
  body: Flat[][];
  /** Open lines: the two sides, then what shows of the caps' rims. */
  edges: Flat[][];
  /** Closed polygon of a stripe along `frames`, which at a joint reach farther than the body's. */
  stripe(kind: keyof typeof STRIPES, frames: readonly SideFrame[]): Flat[];
}

export function ribbonOf(frames: readonly SideFrame[], start: Cap | null, finish: Cap | null): Ribbon {
  const left = frames.map((frame) => beside(frame, frame.half));
  const right = frames.map((frame) => beside(frame, -frame.half));
  const band = [...left, ...[...right].reverse()];
  const winding = Math.sign(signedArea(band));
  const body = [band];
  const edges = [left, right];
  for (const cap of [start, finish]) {
    if (!cap) continue;
    body.push(Math.sign(signedArea(cap.ring)) === winding ? cap.ring : [...cap.ring].reverse());
    edges.push(cap.arc);
    if (cap.facing) edges.push(cap.inner);
  }
  const stripe: Ribbon["stripe"] = (kind, along) => {
    const line = (side: number) => along.map((frame) => beside(frame, stripeOffsets(kind, frame)[side]));
    const over = (cap: Cap | null, frame: SideFrame, side: number) => {
      const offsets = stripeOffsets(kind, frame);
      return cap ? stripeEnd(cap.facing ? cap.inner : cap.arc, frame, offsets[side], offsets[1 - side]) : [];
    };
    return [
      ...line(0),
      ...over(finish, frames[frames.length - 1], 0),
      ...line(1).reverse(),
      ...over(start, frames[0], 1),
    ];
  };
  return { left, right, body, edges, stripe };
}
