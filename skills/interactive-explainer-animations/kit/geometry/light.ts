import { cameraOf, type Projection } from "./camera";
import { dot3, type Point3, unit3 } from "./vectors";

/** The light scores at which the next of five tones begins. */
export const BANDS = [0, 0.2, 0.42, 0.62];
const LIGHT_UP = 1.2;

/** The light turns with the camera about the vertical, so it always comes from the upper left. */
export function lightOf(P: Projection): Point3 {
  const { sinA, cosA } = cameraOf(P);
  return unit3([-sinA, cosA, LIGHT_UP]);
}

export function bandOf(score: number): number {
  let band = 0;
  while (band < BANDS.length && score >= BANDS[band]) band++;
  return band;
}

export const toneOf = (normal: Point3, P: Projection): number => bandOf(dot3(unit3(normal), lightOf(P)));
