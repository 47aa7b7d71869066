import { clamp } from "../../../../common/values";
import type { CanvasNode } from "../../core/types";

export interface PanoramaCamera {
  /** Radians; positive turns to the left. */
  yaw: number;
  /** Radians; positive looks up. */
  pitch: number;
  /** The vertical field of view in degrees. */
  fov: number;
}

export const FRONT: PanoramaCamera = { yaw: 0, pitch: 0, fov: 90 };
/** How agents see a panorama until they look elsewhere. */
export const AGENT_CAMERA: PanoramaCamera = { yaw: 0, pitch: 0, fov: 75 };
const FOV = { min: 30, max: 110 };
const MAX_PITCH = 1.2;

const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** The node's own camera, to be changed in place. */
export function panoramaCameraOf(node: CanvasNode): PanoramaCamera {
  node.panoramaCamera ??= { ...FRONT };
  return node.panoramaCamera;
}

export const widened = (camera: PanoramaCamera, degrees: number): PanoramaCamera => ({
  ...camera,
  fov: clamp(camera.fov + degrees, FOV.min, FOV.max),
});

/** What is seen once the picture was dragged by so many radians. */
export const dragged = (camera: PanoramaCamera, right: number, down: number): PanoramaCamera => ({
  ...camera,
  yaw: camera.yaw - right,
  pitch: clamp(camera.pitch + down, -MAX_PITCH, MAX_PITCH),
});

/** Round the horizon; for twelve also from below and above. One is the view as it stands. */
export function panoramaAngles(count: number): Partial<PanoramaCamera>[] {
  if (count === 1) return [{}];
  const pitches = count === 4 ? [0] : [0, -30, 30];
  return pitches.flatMap((pitch) =>
    [0, 90, 180, 270].map((yaw) => ({ yaw: radians(yaw), pitch: radians(pitch), fov: 90 })),
  );
}
