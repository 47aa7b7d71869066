/*
 * Projects points on a unit sphere onto a flat square and builds the wire rings drawn there.
 * Cameras and wires go through the same projection, so their places and depths can be compared.
 * The rings are computed once at load; turning and splitting them happens anew for each view.
 */
import type { Camera } from "./cameras";

export const SIDE = 260;
export const CENTRE = SIDE / 2;
export const RADIUS = 88;

/** How far the wire sphere is turned, in degrees. */
export interface View {
  yaw: number;
  pitch: number;
}
type Vector = [number, number, number];
type Point = { x: number; y: number; depth: number };

const { sin, cos, PI } = Math;

/**
 * Tilts the point about the horizontal axis, then turns it about the vertical one. Depth is
 * positive towards the viewer, and y is subtracted because SVG counts downwards.
 */
function project([x, y, z]: Vector, { yaw, pitch }: View): Point {
  const [turn, tilt] = [(yaw * PI) / 180, (pitch * PI) / 180];
  const height = y * cos(tilt) + z * sin(tilt);
  const near = -y * sin(tilt) + z * cos(tilt);
  return {
    x: CENTRE + RADIUS * (x * cos(turn) + near * sin(turn)),
    y: CENTRE - RADIUS * height,
    depth: -x * sin(turn) + near * cos(turn),
  };
}

/**
 * A camera starts at the front pole and is moved by its own angles. At 90 degrees and level it
 * lands at x 218, y 130 with depth 0, on the right edge.
 */
export const placeOf = (camera: Camera) =>
  project([0, 0, 1], { yaw: camera.horizontalAngle, pitch: camera.verticalAngle });

/**
 * The 65 points span 64 steps of a full turn, so the last repeats the first and the ring closes.
 */
const ring = (at: (angle: number) => Vector) => Array.from({ length: 65 }, (_, step) => at((step * PI) / 32));
const parallel = (latitude: number) =>
  ring((c) => [cos(latitude) * sin(c), sin(latitude), cos(latitude) * cos(c)]);
const meridian = (a: number) => ring((b) => [sin(a) * cos(b), sin(b), cos(a) * cos(b)]);

export const WIRES = [
  ...[0, 1, 2, 3, 4, 5].map((k) => meridian((k * PI) / 6)),
  ...[1, -1, 2, -2].map((k) => parallel((k * PI) / 6)),
];
export const EQUATOR = [parallel(0)];

/** Rings as two paths: what lies on the near half, and what lies behind. */
export function splitByDepth(rings: Vector[][], view: View) {
  const paths = { front: "", back: "" };
  const at = ({ x, y }: Point) => `${x.toFixed(1)} ${y.toFixed(1)}`;
  for (const points of rings.map((one) => one.map((vector) => project(vector, view)))) {
    let before = "";
    for (let step = 1; step < points.length; step += 1) {
      // A segment belongs to the side of its end point. When the side changes, a new subpath
      // starts from the previous point, so no gap opens at the edge.
      const side = points[step].depth >= 0 ? "front" : "back";
      paths[side] += `${side === before ? "" : `M${at(points[step - 1])}`}L${at(points[step])}`;
      before = side;
    }
  }
  return paths;
}
