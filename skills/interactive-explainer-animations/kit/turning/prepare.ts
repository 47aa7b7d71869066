/*
 * Packed scene data becomes the runs and layers that rendering works from. Each part first gets
 * its roles and a shape made for its kind, and the two join into one run whose place in the list
 * equals the part's index. Layers come second, because they read the group of each run to gather
 * the members of group pairs. Pair tables are unpacked and checked on the way, so a damaged one
 * stops the preparation with an error.
 */
import { cameraOf } from "../geometry/camera";
import type { PartData, TurnData } from "./data";
import { unpackPairs } from "./pair-tables";
import { prepareBall } from "./parts/ball";
import { prepareFixed } from "./parts/fixed";
import { prepareLathe } from "./parts/lathe";
import { preparePrism } from "./parts/prism";
import { prepareRound } from "./parts/round";
import { prepareTube } from "./parts/tube-chunk";
import { centroidOf, type GroupPair, type PreparedLayer, type PreparedScene, type TurnRun } from "./records";
import { rolesOf } from "./roles";

/** `pixels` is the number of page pixels in one model unit. */
function shapeOf(part: PartData, data: TurnData, pixels: number) {
  switch (part.kind) {
    case "prism":
      return preparePrism(part);
    case "round":
      return prepareRound(part, pixels);
    case "ball":
      return prepareBall(part, pixels);
    case "lathe":
      return prepareLathe(part, pixels);
    case "tube":
      return prepareTube(part, data.routes[part.spec.route]);
    case "fixed":
      return prepareFixed(part);
    // The box is inside out, with 1e9 in the first two places and -1e9 in the last two, so it
    // encloses no point.
    default:
      // Until the page supplies its shape, an item overlaps nothing.
      return {
        cloud: Float64Array.from(part.cloud ?? []),
        axes: [],
        itemBox: [1e9, 1e9, -1e9, -1e9],
        itemHull: [],
      };
  }
}

/**
 * `k * unit` turns model units into page pixels: a `k` of 20 at 1.5 pixels per view-box unit
 * samples the shape for 30 pixels. The shape is spread last, so its fields win over any of the
 * same name above.
 */
function runOf(part: PartData, index: number, data: TurnData, unit: number): TurnRun {
  const roles = rolesOf(part);
  const shape = shapeOf(part, data, cameraOf(data.P).k * unit);
  return {
    index,
    name: part.name,
    kind: part.kind,
    layer: part.layer,
    group: part.group ?? -1,
    part,
    roles,
    role: Object.fromEntries(roles.map(({ name }, at) => [name, at])),
    planes: (part.planes ?? []).map((plane) => ({
      ...plane,
      fade: plane.fade ?? [0.04, 0.3],
      billboard: !!plane.billboard,
    })),
    dots: (part.dots ?? []).map(({ p, n = null, size = 0.5, fade = [0.04, 0.42] }) => ({ p, n, size, fade })),
    unit,
    slots: part.spec.slots ?? {},
    centroid: centroidOf(shape.cloud),
    version: 0,
    ...shape,
  } as TurnRun;
}

function layerOf(data: TurnData, index: number, runs: TurnRun[]): PreparedLayer {
  const { name, parts, rest = parts } = data.layers[index];
  // Maps scene index to place in the layer: parts [7, 3, 9] give 7→0, 3→1 and 9→2.
  const local = new Map(parts.map((part, at) => [part, at]));
  const table = (field: "planes" | "framed") => {
    const framed = field === "framed";
    const pairs = unpackPairs(data[field]?.[name], framed);
    let sound = !!pairs;
    // A planar row has 5 numbers and a framed row 6, the extra one being the frame at offset 2.
    // Both parts must belong to this layer. A frame of -1 passes the test as well. One bad row
    // settles the result for the whole table.
    for (let at = 0; pairs && at < pairs.length; at += framed ? 6 : 5) {
      sound &&=
        local.has(pairs[at]) && local.has(pairs[at + 1]) && (!framed || pairs[at + 2] < data.groups.length);
    }
    if (!pairs || !sound)
      throw new Error(`TURN.prepare: the pair table data.${field} of layer ${name} is damaged`);
    return pairs;
  };
  // Members are scene indexes, not places in the layer, and only parts of this layer count.
  const membersOf = (group: number) => Int32Array.from(parts.filter((part) => runs[part].group === group));
  const groupPairs: GroupPair[] = [];
  const entries = data.groupPairs?.[name] ?? [];
  for (let at = 0; at < entries.length; at += 6) {
    const [a, b, frame, nx, ny, nz] = entries.slice(at, at + 6);
    const [boxA, boxB] = [new Float64Array(4), new Float64Array(4)];
    groupPairs.push({ a: membersOf(a), b: membersOf(b), frame, n: [nx, ny, nz], boxA, boxB });
  }
  // The set drops duplicates. `free` holds scene indexes while `looseAt` goes by place in the
  // layer: parts [4, 8, 9] with 8 free give [0, 1, 0].
  const free = new Set(data.free?.[name]);
  return {
    index,
    name,
    parts: Int32Array.from(parts),
    local,
    rest: Int32Array.from(rest),
    planar: table("planes"),
    framed: table("framed"),
    groupPairs,
    dynamic: Int32Array.from(data.dynamic?.[name] ?? []),
    free: Int32Array.from(free),
    looseAt: Uint8Array.from(parts, (part) => (free.has(part) ? 1 : 0)),
  };
}

export function prepare(data: TurnData, { unit = 1 } = {}): PreparedScene {
  const runs = data.parts.map((part, index) => runOf(part, index, data, unit));
  const layers = data.layers.map((_, index) => layerOf(data, index, runs));
  return { P: data.P, data, unit, groups: data.groups, runs, layers };
}
