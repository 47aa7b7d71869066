/*
 * Collects groups, layers and parts in one mutable `SceneRecord`, which `build` later reads.
 * `turning` creates that record and puts the building methods on the same object, so they all
 * share its lists. Groups are made before the parts or child groups that name them, and each
 * copies what it needs from its parent when it is added. Parts go through the adders of the other
 * modules, while plain items are handled here.
 */
import type { AuditRecorder } from "../audit";
import type { Projection } from "../geometry/camera";
import type { Flat, Point3 } from "../geometry/vectors";
import type { Cut, Range } from "../turning/data";
import { type BuildOptions, build } from "./build";
import { addBillboard, addPlane, type BillboardOptions, type PlaneOptions } from "./details";
import { addFixed, type FixedOptions } from "./fixed";
import { addPart, groupNamed, localOf, mustBeInScene, newPart } from "./part";
import { addPrism, type PrismOptions } from "./prisms";
import type { PartOptions, SceneRecord, TurnGroup, TurnLayer, TurnPart } from "./records";
import { directionOf, mustBeFinite, mustBeGiven, refuse } from "./refusals";
import {
  addBall,
  addLathe,
  addRound,
  type BallOptions,
  type LatheOptions,
  type RoundOptions,
} from "./revolved";
import { split } from "./split";
import { addTube, type TubeOptions } from "./tubes";

export interface GroupOptions {
  /**
   * A group or the name of one; `addGroup` looks it up at once, so the parent must already be in
   * the scene.
   */
  parent?: TurnGroup | string | null;
  turn?: { pivot?: Flat; range?: Range | null };
  slide?: { direction: Point3; travel?: number };
  hinge?: { point: Point3; axis: Point3; range?: Range };
  free?: { origin?: Point3 };
}

/**
 * Exactly one motion is used, tried in the order turn, slide, hinge, free; a later one given
 * beside it is ignored. `inherited` is the parent's origin, from which a slide starts, and a free
 * group too unless it has its own origin.
 */
function motionOf(who: string, { turn, slide, hinge, free }: GroupOptions, inherited: Point3) {
  type Motion = Omit<TurnGroup, "name" | "index" | "parent" | "upright" | "loose">;
  if (turn) {
    const { pivot = [0, 0], range = null } = turn;
    // The pivot lies in the plane z = 0, so the pivot [3, 4] gives the origin [3, 4, 0]. A null
    // range sets no limits to the turn.
    return { kind: "turn", origin: [pivot[0], pivot[1], 0], pivot, range } satisfies Motion;
  }
  if (slide) {
    const { travel = 0 } = slide;
    const direction = directionOf(who, "a direction", slide.direction);
    // Range and travel must agree: a travel of 5 gives the range [0, 5], and the default of 0
    // leaves the group in place.
    return { kind: "slide", origin: [...inherited], direction, travel, range: [0, travel] } satisfies Motion;
  }
  if (hinge) {
    const { point, range = [0, 0] } = hinge;
    mustBeGiven(who, { point });
    const axis = directionOf(who, "an axis", hinge.axis);
    return { kind: "hinge", origin: [...point], point: [...point], axis, range } satisfies Motion;
  }
  if (!free) refuse(`${who} needs turn, slide, hinge or free`);
  return { kind: "free", origin: [...(free.origin ?? inherited)], range: null } satisfies Motion;
}

function addGroup(scene: SceneRecord, name: string, options: GroupOptions = {}): TurnGroup {
  const who = `group ${name}`;
  // Names must be unique because groups are found by name and poses are keyed by it.
  if (scene.groups.some((other) => other.name === name)) refuse(`duplicate group ${name}`);
  const parent = groupNamed(scene, options.parent, who);
  mustBeFinite(who, options);
  const motion = motionOf(who, options, parent?.origin ?? [0, 0, 0]);
  const free = motion.kind === "free";
  // Upright means that the z axis keeps its direction in every pose. Turns and slides keep it, a
  // hinge only if its axis is within about 0.8 degrees of z, and one tilting ancestor is enough to
  // lose it for all groups below.
  const upright =
    !free && (parent?.upright ?? true) && (motion.kind !== "hinge" || Math.abs(motion.axis[2]) > 0.9999);
  // The index is the group's place in `scene.groups`, so it must be read before the push. `loose`
  // passes down from a free group to all its descendants.
  const group = {
    name,
    index: scene.groups.length,
    parent,
    ...motion,
    upright,
    loose: free || !!parent?.loose,
  };
  scene.groups.push(group);
  return group;
}

/** The page draws an item itself; the runtime only orders it among the others. */
function addItem(scene: SceneRecord, options: PartOptions & { cloud?: Point3[] } = {}) {
  const part = newPart(scene, options, "item");
  // Without a cloud, or with an empty one, the item stands at the world origin. The points are
  // given in world coordinates and stored in those of the part's group.
  const samples = (options.cloud?.length ? options.cloud : [[0, 0, 0] as Point3]).map((point) =>
    localOf(part, point),
  );
  // `samples` keeps whole points, `cloud` the same numbers in one flat list: two points become six
  // numbers.
  return addPart(scene, { ...part, kind: "item", spec: { item: 1 }, cloud: samples.flat(), samples });
}

/** Begins a scene of movable groups and parts. With a recorder, the figure's audit sees them too. */
export function turning(P: Projection, { recorder = null as AuditRecorder | null, scale = 1 } = {}) {
  const record: SceneRecord = {
    P,
    R: recorder,
    scale,
    groups: [],
    layers: [],
    order: [],
    parts: [],
    routes: [],
    built: null,
  };
  // Wraps an adder that changes an existing part. It checks that the part belongs to this scene
  // and hands the same part back, with its own type, so that calls can be nested.
  const decorating =
    <Options>(add: (part: TurnPart, options: Options) => void) =>
    <Part extends TurnPart>(options: Options & { part: Part }) => {
      mustBeInScene(record, options.part);
      add(options.part, options);
      return options.part;
    };
  // `Object.assign` returns `record` itself, so the scene that callers hold and the record that
  // the adders change are one object.
  return Object.assign(record, {
    group: (name: string, options?: GroupOptions) => addGroup(record, name, options),
    layer(name: string): TurnLayer {
      record.layers.push({ name, index: record.layers.length, live: true });
      return record.layers.at(-1)!;
    },
    // Copies the names, so later changes to the caller's array have no effect, and returns the
    // scene for chaining. It needs `this`, so it must be called on the scene.
    stack<Self>(this: Self, names: string[]): Self {
      record.order = [...names];
      return this;
    },
    prism: (options: PrismOptions) => addPrism(record, options),
    round: (options: RoundOptions) => addRound(record, options),
    ball: (options: BallOptions) => addBall(record, options),
    lathe: (options: LatheOptions) => addLathe(record, options),
    tube: (options: TubeOptions) => addTube(record, options),
    fixed: (options: FixedOptions) => addFixed(record, options),
    item: (options?: Parameters<typeof addItem>[1]) => addItem(record, options),
    plane: decorating<PlaneOptions>(addPlane),
    billboard: decorating<BillboardOptions>(addBillboard),
    split: (part: TurnPart, plane: Cut) => split(record, part, plane),
    build: (options?: BuildOptions) => build(record, options),
  });
}

export type TurnScene = ReturnType<typeof turning>;
