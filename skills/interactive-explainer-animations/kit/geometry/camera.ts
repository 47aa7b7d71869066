import type { Flat, Plane, Point3 } from "./vectors";

/** The one camera of a figure. Angles are degrees. */
export interface Projection {
  /** Where the model's origin lands on screen. */
  origin: Flat;
  scale: number;
  azimuth?: number;
  elevation?: number;
}

export interface Camera {
  sinA: number;
  cosA: number;
  sinE: number;
  cosE: number;
  /** Screen units for one model unit. */
  k: number;
}

export const AZIMUTH = 45;
export const ELEVATION = 30;

const RADIANS = Math.PI / 180;
/** Under the default camera this makes a step along x or y exactly one drawing unit long. */
const UNIT = Math.sqrt(1.6);

export function cameraOf({ scale, azimuth, elevation }: Projection): Camera {
  const a = (azimuth ?? AZIMUTH) * RADIANS;
  const e = (elevation ?? ELEVATION) * RADIANS;
  return { sinA: Math.sin(a), cosA: Math.cos(a), sinE: Math.sin(e), cosE: Math.cos(e), k: scale * UNIT };
}

/** `iso` for many points: the camera is worked out once. */
export function projector(P: Projection): (point: Point3) => Flat {
  const { sinA, cosA, sinE, cosE, k } = cameraOf(P);
  const [ox, oy] = P.origin;
  return ([x, y, z]) => [ox + (x * sinA - y * cosA) * k, oy + ((x * cosA + y * sinA) * sinE - z * cosE) * k];
}

export const iso = (point: Point3, P: Projection): Flat => projector(P)(point);

export function pointsAt(points: readonly Point3[], P: Projection): Flat[] {
  return points.map(projector(P));
}

/** The direction in plan from the figure to the viewer. */
export function towardViewer(P: Projection): Plane {
  const { sinA, cosA } = cameraOf(P);
  return [cosA, sinA];
}

/** Larger is nearer. Of a normal: positive when it faces the camera. */
export function depthOf([x, y, z]: Point3, P: Projection): number {
  const { sinA, cosA, sinE, cosE } = cameraOf(P);
  return (x * cosA + y * sinA) * cosE + z * sinE;
}

/** The unit vector from the figure to the viewer. */
export function viewOf(P: Projection): Point3 {
  const { sinA, cosA, sinE, cosE } = cameraOf(P);
  return [cosA * cosE, sinA * cosE, sinE];
}

export const scaleOf = (P: Projection): number => P.scale * UNIT;
