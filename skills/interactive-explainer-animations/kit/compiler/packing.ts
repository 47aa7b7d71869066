// From the builder's records to the plain values that a page embeds.
import type { AuditShape } from "../audit";
import { rounded } from "../geometry/numbers";
import type { GroupData, PartData, RouteData } from "../turning/data";
import type { StaticItem } from "./layer-proof";
import { localOf } from "./part";
import { indexOf, type SceneRecord, stackOf, type TurnGroup, type TurnPart, type TurnRoute } from "./records";
import { thinCloud } from "./samples";

/** A deep copy with rounded numbers, plain lists, and without absent fields. */
function packTo<T>(decimals: number, value: T): T {
  // With 4 decimals, 1.23456 becomes 1.2346.
  if (typeof value === "number") return rounded(value, decimals) as T;
  // Strings, booleans, null and undefined pass through unchanged.
  if (!value || typeof value !== "object") return value;
  const copy = (inner: unknown) => packTo(decimals, inner);
  // Typed arrays become plain lists, because JSON would write them as objects with numbered keys.
  if (Array.isArray(value) || ArrayBuffer.isView(value))
    return Array.from(value as ArrayLike<unknown>, copy) as T;
  // Only undefined fields are dropped; null is kept and stays distinct from absent. A Map or a Set
  // would come out as an empty object, so none may be passed in.
  const present = Object.entries(value).filter(([, inner]) => inner !== undefined);
  return Object.fromEntries(present.map(([field, inner]) => [field, copy(inner)])) as T;
}

export const pack = <T>(value: T): T => packTo(4, value);

export function groupData(group: TurnGroup): GroupData {
  const { name, kind, origin, pivot, direction, travel, point, axis, range, upright } = group;
  // The parent becomes an index, since a reference to another group cannot be embedded.
  const parent = indexOf(group.parent);
  return pack({
    name,
    parent,
    kind,
    origin,
    pivot,
    direction,
    travel,
    point,
    axis,
    range,
    upright,
    loose: group.loose || undefined,
  });
}

/**
 * The points are flattened to one list of numbers: (1, 2, 3) and (4, 5, 6) become 1, 2, 3, 4, 5,
 * 6.
 */
export const routeData = ({ points, r, spacing, wide, hue, rings }: TurnRoute): RouteData =>
  pack({ points: points.flat(), r, spacing, wide, hue, rings });

/**
 * Turns an empty list into undefined, which `packTo` then drops from the data.
 */
const unlessEmpty = <T>(list: T[] | undefined) => (list?.length ? list : undefined);

export function partData(part: TurnPart): PartData {
  const { name, kind, tone, crease, details } = part;
  const revolved = kind === "round" || kind === "lathe";
  // Prisms have their own local seams, round and lathe parts take them from the details, and other
  // kinds store none.
  const seams = unlessEmpty(part.kind === "prism" ? part.localSeams : revolved ? details.seams : []);
  const ribs = revolved || kind === "fixed" ? details.ribs : undefined;
  // Values equal to a default are left out: tone "hi", crease "faint" and unlit. Whoever reads the
  // data has to assume the same defaults. The drawings of planes are left out too, as they are
  // already in the markup.
  const data = packTo(3, {
    name,
    kind,
    group: indexOf(part.group),
    layer: part.layer.index,
    tone: tone === "hi" ? undefined : tone,
    crease: crease === "faint" ? undefined : crease,
    lit: part.lit || undefined,
    mat: part.material ?? undefined,
    spec: part.spec,
    details: seams || ribs ? { seams, ribs } : undefined,
    planes: unlessEmpty(
      part.planes.map(({ o, u, v, n, fade, billboard }) => ({ o, u, v, n, fade, billboard })),
    ),
    dots: unlessEmpty(part.dots),
    cloud: part.kind === "item" ? part.cloud : kind === "fixed" ? thinCloud(part.samples).flat() : undefined,
  } as PartData);
  // At the far end of a long part a direction's rounding shows.
  if ("F" in data.spec && "F" in part.spec) data.spec.F = packTo(5, part.spec.F);
  // Where a side turns into view, its light moves a thousand times as far as its normal.
  if (data.kind === "lathe" && part.kind === "lathe") data.spec.levels = packTo(6, part.spec.levels);
  return data;
}

/** The geometry of a shape alone, in its group's frame. */
function localShape(shape: AuditShape, group: TurnGroup | null): AuditShape {
  const local = (point: TurnGroup["origin"]) => localOf({ group }, point);
  // A list of what to keep, so a new geometric field on a shape is lost until it is named here.
  // Positions are missing on purpose: `F`, `o` and `points` are added below after conversion to
  // the group's frame.
  const kept = ["kind", "poly", "s0", "s1", "r", "radii", "flats", "axes", "half"];
  return pack({
    ...Object.fromEntries(Object.entries(shape).filter(([field]) => kept.includes(field))),
    ...("F" in shape && { F: { ...shape.F, o: local(shape.F.o) } }),
    ...((shape.kind === "ball" || shape.kind === "box") && { o: local(shape.o) }),
    ...(shape.kind === "tube" && { points: shape.points.map(local) }),
  } as AuditShape);
}

/** What a page publishes as `__isoVerify`, so that its order can be held against a depth buffer. */
export function verifyData(scene: SceneRecord, statics: StaticItem[]) {
  // Statics are ranked among the layers that are not live. In a stack of base, live and top, an
  // item in top has rank 1.
  const still = stackOf(scene).filter((name) => !scene.layers.some((layer) => layer.name === name));
  // Shapes are compared by identity, so one that a part shares with a static item is listed with
  // the part alone, while a copied shape would appear in both.
  const moving = new Set(scene.parts.flatMap(({ shapes }) => shapes));
  return {
    parts: scene.parts.map(({ name, group, layer, shapes }) => ({
      name,
      group: indexOf(group),
      layer: layer.index,
      shapes: shapes.map((shape) => localShape(shape, group)),
    })),
    statics: statics
      .filter(({ layer = "", shapes }) => shapes?.length && still.includes(layer))
      .map(({ name, layer = "", shapes }) => ({
        name,
        rank: still.indexOf(layer),
        shapes: shapes.filter((shape) => !moving.has(shape)).map((shape) => localShape(shape, null)),
      })),
  };
}

export type VerifyData = ReturnType<typeof verifyData>;
