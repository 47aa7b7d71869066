// What all kinds of part share. A part is put together apart from the scene, and joins it only when it is sound.
import { type AxisFrame, frameAlong } from "../geometry/frames";
import { rounded } from "../geometry/numbers";
import { cross3, dot3, type Flat, len3, mul3, type Point3, sub3, unit3 } from "../geometry/vectors";
import { TURN } from "../turn";
import type { PartKind } from "../turning/data";
import type { GivenFrame, PartBase, PartOptions, SceneRecord, TurnGroup, TurnPart } from "./records";
import { directionOf, mustBeFinite, mustBeGiven, refuse } from "./refusals";

export const whoIs = ({ name }: { name: string }) => `part ${name}`;

/**
 * A string is looked up among the scene's groups, while an object must be the very record the
 * scene holds. Null and undefined both end as null: the part belongs to no group.
 */
export function groupNamed(
  { groups }: SceneRecord,
  given: PartOptions["group"],
  who: string,
): TurnGroup | null {
  if (typeof given === "string")
    return groups.find(({ name }) => name === given) ?? refuse(`unknown group ${given}`);
  if (given && !groups.includes(given)) refuse(`${who} has the group ${given.name} of another scene`);
  return given ?? null;
}

export function newPart(scene: SceneRecord, options: PartOptions, kind: PartKind): PartBase {
  // The id is the place the part will take in `scene.parts`, but only addPart puts it there. A
  // second newPart before that call would get the same id.
  const id = scene.parts.length;
  const {
    name = `${kind}#${id}`,
    owner,
    tone = "hi",
    crease = "faint",
    lit = false,
    material = null,
    details = {},
  } = options;
  const who = whoIs({ name });
  const group = groupNamed(scene, options.group, who);
  // With no layer given, the first one serves. A scene without layers and an unknown name both
  // leave this undefined, and are refused next.
  const given = options.layer ?? scene.layers[0];
  const layer = typeof given === "string" ? scene.layers.find((other) => other.name === given) : given;
  if (!layer) refuse(`${who} has no live layer`);
  if (!scene.layers.includes(layer)) refuse(`${who} has the layer ${layer.name} of another scene`);
  if (material !== null && !TURN.materials.includes(material)) {
    refuse(`${who} has material ${material}; use one of ${TURN.materials.join(", ")}`);
  }
  mustBeFinite(who, options);
  return {
    id,
    name,
    group,
    layer,
    owner,
    tone,
    crease,
    lit,
    material,
    details,
    shapes: [],
    planes: [],
    dots: [],
    samples: [],
    hints: [],
  };
}

/** With `recorded` off the recorder does not get the part's shapes. */
export function addPart<Part extends TurnPart>(scene: SceneRecord, part: Part, recorded = true): Part {
  // These numbers were worked out after newPart checked the options, so they are checked too,
  // before the recorder or the scene has taken anything of the part.
  const { samples, dots, planes, spec } = part;
  mustBeFinite(whoIs(part), { samples, dots, planes, spec });
  for (const shape of part.shapes) {
    shape.name ??= part.name;
    if (part.owner) shape.owner ??= part.owner;
    if (recorded) scene.R?.solid(shape);
  }
  scene.parts.push(part);
  return part;
}

export function mustBeInScene(scene: SceneRecord, part: TurnPart) {
  // Asked first, so that a split part gets this message whether or not the scene still lists it.
  if (part?.dead) refuse(`${whoIs(part)} has been split; use its halves`);
  if (!scene.parts.includes(part)) refuse(`part ${part?.name ?? part} is not of this scene`);
}

export const localOf = ({ group }: Pick<PartBase, "group">, point: Point3): Point3 =>
  sub3(point, group?.origin ?? [0, 0, 0]);

/**
 * Only the origin shifts. At rest a group is moved but not turned, so the directions are the same
 * in both.
 */
export const localFrame = (part: PartBase, F: AxisFrame): AxisFrame => ({ ...F, o: localOf(part, F.o) });

/** Orthonormal; a mirrored frame stays mirrored. */
export function squared({ o, a: axis, u: givenU, v: givenV }: GivenFrame): AxisFrame {
  const a = unit3(axis);
  // What is left of the given u once its share along the axis is taken off. A u parallel to the
  // axis leaves nothing, and frameAlong then chooses one.
  const across = givenU && sub3(givenU, mul3(a, dot3(givenU, a)));
  const u = across && len3(across) > 1e-9 ? unit3(across) : frameAlong(o, a).u;
  // A given v counts only if it lies along a × u, either way. With a = [0, 0, 1] and u = [1, 0,
  // 0], v = [0, -1, 0] has the dot product -1 and is kept, which leaves the frame mirrored.
  const v = givenV && Math.abs(dot3(unit3(givenV), cross3(a, u))) > 0.999 ? unit3(givenV) : cross3(a, u);
  return { o: [...o], a, u, v };
}

export function frameFor(part: PartBase, F: GivenFrame | undefined): AxisFrame {
  mustBeGiven(whoIs(part), { F, "F.o": F?.o });
  // Called for its refusal alone: `squared` brings the axis to unit length itself.
  directionOf(whoIs(part), "an axis", F!.a);
  return squared(F!);
}

/** Its axis is vertical in every pose. */
export const staysUpright = ({ group }: PartBase, { a }: AxisFrame) =>
  Math.abs(a[2]) > 0.9999 && (group?.upright ?? true);

/** Path text in model units, which the page magnifies. */
export const finePath = (points: Flat[], closed = true) =>
  points.map(([x, y], i) => `${i ? "L" : "M"}${rounded(x, 3)} ${rounded(y, 3)}`).join("") +
  (closed ? "Z" : "");
