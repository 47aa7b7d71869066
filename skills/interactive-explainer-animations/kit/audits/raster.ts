// The depth of an item under each cell of a fine screen grid. A ray is cast only when its cell is asked for.
import { type Box, boxOf, distanceToEdge } from "../geometry/polygons";
import type { Flat, Point3 } from "../geometry/vectors";
import { axisOf, boundsOf, type CameraBasis, grownBox, holds, onScreen, screenBox, under } from "./bounds";
import { BIG, sdf, tubeDistance } from "./distance";
import { type AuditShape, moved, type TubeShape } from "./shapes";

/** How near a ray must come to count as a hit, in model units. */
export const RAY_TOLERANCE = 0.02;

/** Where the ray c + V·t is inside a box. */
export function spanOf(c: Point3, V: Point3, min: Point3, max: Point3): [number, number] | null {
  let t0 = -BIG;
  let t1 = BIG;
  for (let i = 0; i < 3; i++) {
    if (Math.abs(V[i]) < 1e-12) {
      if (c[i] < min[i] || c[i] > max[i]) return null;
      continue;
    }
    const a = (min[i] - c[i]) / V[i];
    const b = (max[i] - c[i]) / V[i];
    t0 = Math.max(t0, Math.min(a, b));
    t1 = Math.min(t1, Math.max(a, b));
  }
  return t0 <= t1 ? [t0, t1] : null;
}

/** The t of the surface nearest the viewer on the ray c + V·t. `segments` narrows a tube down to those. */
export function rayDepth(
  shape: AuditShape,
  c: Point3,
  V: Point3,
  eps: number,
  segments?: readonly number[] | null,
): number | null {
  const { min, max } = boundsOf(shape);
  const span = spanOf(c, V, min, max);
  if (!span) return null;
  const p: Point3 = [0, 0, 0];
  for (let steps = 0, t = span[1] + eps; steps < 160 && t >= span[0] - eps; steps++) {
    p[0] = c[0] + V[0] * t;
    p[1] = c[1] + V[1] * t;
    p[2] = c[2] + V[2] * t;
    const distance = segments && shape.kind === "tube" ? tubeDistance(shape, p, segments) : sdf(shape, p);
    if (distance < eps) return t;
    t -= distance;
  }
  return null;
}

/** The depth of a shape at a screen point, with c the model point under it. */
type Probe = (x: number, y: number, c: Point3) => number | null;

function tubeProbe(shape: TubeShape, cam: CameraBasis, step: number): Probe {
  const points = shape.points.map((point) => onScreen(cam, point));
  const guides = points.slice(1).map((b, i) => {
    const reach = Math.max(shape.radii[i], shape.radii[i + 1]) * cam.k + step / 2;
    return { a: points[i], b, reach, box: grownBox(boxOf([points[i], b]), reach) };
  });
  return (x, y, c) => {
    let segments: number[] | undefined;
    for (let i = 0; i < guides.length; i++) {
      const { a, b, reach, box } = guides[i];
      if (holds(box, x, y) && distanceToEdge([x, y], a, b) <= reach) (segments ??= []).push(i);
    }
    return segments ? rayDepth(shape, c, cam.V, RAY_TOLERANCE, segments) : null;
  };
}

function probeOf(shape: AuditShape, cam: CameraBasis, step: number): Probe {
  if (shape.kind === "tube") return tubeProbe(shape, cam, step);
  const cast: Probe = (_x, _y, c) => rayDepth(shape, c, cam.V, RAY_TOLERANCE);
  if (shape.kind !== "body") return cast;
  const { ends, r } = axisOf(shape);
  const [a, b] = ends.map((end) => onScreen(cam, end));
  return (x, y, c) => (distanceToEdge([x, y], a, b) > r * cam.k + step ? null : cast(x, y, c));
}

export const UNKNOWN = Number.POSITIVE_INFINITY;

/** Cell (cx, cy) is the screen point (cx·step, cy·step) in every raster, so one can be shifted by whole cells. */
export class DepthRaster {
  readonly x0: number;
  readonly y0: number;
  readonly x1: number;
  readonly y1: number;
  readonly w: number;
  readonly h: number;
  private readonly parts: { box: Box; probe: Probe }[];
  private known: Float32Array | null = null;

  constructor(
    shapes: readonly AuditShape[],
    private readonly cam: CameraBasis,
    private readonly step: number,
    offset: Point3,
    readonly uid: number,
  ) {
    this.parts = shapes
      .map((shape) => moved(shape, offset))
      .map((shape) => ({ box: screenBox(shape, cam), probe: probeOf(shape, cam, step) }));
    const all = boxOf(
      this.parts.flatMap(({ box }): Flat[] => [
        [box[0], box[1]],
        [box[2], box[3]],
      ]),
    );
    this.x0 = Math.floor(all[0] / step);
    this.y0 = Math.floor(all[1] / step);
    this.x1 = Math.ceil(all[2] / step);
    this.y1 = Math.ceil(all[3] / step);
    this.w = this.x1 - this.x0 + 1;
    this.h = this.y1 - this.y0 + 1;
  }

  /** By cell: NaN where the item is not, UNKNOWN where no ray was cast yet. */
  get depths(): Float32Array {
    return (this.known ??= new Float32Array(this.w * this.h).fill(UNKNOWN));
  }

  cellOf(cx: number, cy: number): number {
    return (cy - this.y0) * this.w + cx - this.x0;
  }

  depthAt(cell: number): number {
    const { depths, w, step } = this;
    if (depths[cell] === UNKNOWN)
      depths[cell] = this.cast((this.x0 + (cell % w)) * step, (this.y0 + Math.floor(cell / w)) * step);
    return depths[cell];
  }

  private cast(x: number, y: number): number {
    const c = under(this.cam, x, y);
    let nearest = Number.NaN;
    for (const { box, probe } of this.parts) {
      const t = holds(box, x, y) ? probe(x, y, c) : null;
      if (t !== null && !(t <= nearest)) nearest = t;
    }
    return nearest;
  }
}
