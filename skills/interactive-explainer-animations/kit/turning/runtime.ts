/*
 * The separate modules are gathered into one object, mostly by passing their functions through
 * unchanged, with thin wrappers where a page needs names or a fixed setting.
 */
import { anchorOf, floorOf, poseUniforms } from "./anchors";
import { type MountOptions, mount } from "./controller";
import { coverOf } from "./cover";
import type { GroupData, TurnData, Values } from "./data";
import { emit } from "./emit";
import { FADE_LEVELS, TONE_STEPS } from "./levels";
import { MATERIALS } from "./materials";
import { orderOf } from "./order";
import { switches } from "./paths";
import { camerasOf, groupCamera, posesOf } from "./poses";
import { prepare } from "./prepare";
import { frameOf } from "./records";
import { compose, rotationAbout, rotationOfQuaternion } from "./rotations";
import { disjoint, gjk, hintsOf } from "./separation";
import { materialCss, runtimeCss } from "./stylesheet";

/** The object through which pages, the compiler and the tools reach the runtime. */
export const runtimeOf = ({ svgOnly }: { svgOnly: boolean }) => ({
  materials: Object.keys(MATERIALS),
  materialCss,
  rotation: rotationAbout,
  quat: rotationOfQuaternion,
  compose,
  floorOf,
  anchor: anchorOf,
  camera: groupCamera,
  // Poses come back in group order and are keyed by name here, so of two groups with one name the
  // later wins.
  poses: (groups: GroupData[], values?: Values | Map<string, unknown>) =>
    new Map(posesOf(groups, values).map((pose, at) => [groups[at].name, pose])),
  prepare,
  emit,
  order: orderOf,
  mount: (stage: Element, data: TurnData, options?: MountOptions) => mount(stage, data, options, svgOnly),
  cover: coverOf,
  poseUniforms,
  css: runtimeCss,
  frame: frameOf,
  cams: camerasOf,
  gjk,
  hintsOf,
  disjoint,
  levels: FADE_LEVELS,
  q: TONE_STEPS,
  // Holds for all mounts of the page until it is called again; a render does not reset it. Paths
  // then keep 6 decimals instead of 2, so 1.23456 is no longer cut to 1.23.
  exact(on: unknown) {
    switches.exact = !!on;
  },
});
