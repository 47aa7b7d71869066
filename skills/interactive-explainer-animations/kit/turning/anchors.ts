// Where the groups stand now, for what a page draws over the figure. Points are given as they lie at rest.
import { type Flat, type Point3, sub3 } from "../geometry/vectors";
import { type CameraSet, cameraFor, screenOf } from "./poses";
import type { PreparedScene } from "./records";
import { EYE, rotated, toWorld } from "./rotations";

/** A name that no group has means the world. */
function groupNamed({ groups }: PreparedScene, name?: string | null): [index: number, origin: Point3] {
  const index = groups.findIndex((group) => group.name === name);
  return [index, groups[index]?.origin ?? [0, 0, 0]];
}

export function poseOf(scene: PreparedScene, cams: CameraSet, name: string): { R: number[]; t: Point3 } {
  const { R, t } = cameraFor(cams, groupNamed(scene, name)[0]);
  return { R: [...R], t: [...t] };
}

export function anchorOf(
  scene: PreparedScene,
  cams: CameraSet,
  name: string | null,
  point: Point3,
  direction?: Point3,
): { world: Point3; screen: Flat; direction?: Point3 } {
  const [index, origin] = groupNamed(scene, name);
  const cam = cameraFor(cams, index);
  const world = toWorld(cam, sub3(point, origin));
  return {
    world,
    screen: screenOf(cams.world, world),
    ...(direction && { direction: rotated(cam.R, direction) }),
  };
}

/** The lowest height, from the group's origin, that its parts reach when they are rotated by R. */
export function floorOf(scene: PreparedScene, name: string, R = EYE): number {
  const [index] = groupNamed(scene, name);
  let lowest = Infinity;
  for (const { group, cloud } of scene.runs) {
    for (let i = 0; group === index && i < cloud.length; i += 3) {
      lowest = Math.min(lowest, R[6] * cloud[i] + R[7] * cloud[i + 1] + R[8] * cloud[i + 2]);
    }
  }
  return lowest;
}

export function poseUniforms(
  controller: { scene(): PreparedScene; cams(): CameraSet },
  name: string,
  prefix = "uGroup",
): Record<string, Point3> {
  const [index, origin] = groupNamed(controller.scene(), name);
  const { R, t } = cameraFor(controller.cams(), index);
  return {
    [`${prefix}X`]: [R[0], R[3], R[6]],
    [`${prefix}Y`]: [R[1], R[4], R[7]],
    [`${prefix}Z`]: [R[2], R[5], R[8]],
    [`${prefix}T`]: sub3(t, rotated(R, origin)),
  };
}
