// What the runtime makes of a packed scene, and the frame into which it draws each part.
import type { Projection } from "../geometry/camera";
import type { Point3 } from "../geometry/vectors";
import type { GroupData, PartData, PartKind, Range, Slots, TurnData } from "./data";
import type { BallShape } from "./parts/ball";
import type { FixedShape } from "./parts/fixed";
import type { LatheShape } from "./parts/lathe";
import type { PrismShape } from "./parts/prism";
import type { RoundShape } from "./parts/round";
import type { TubeShape } from "./parts/tube-chunk";

/** One element of a part. Its position in the list indexes every per-role list of the frame. */
export interface TurnRole {
  name: string;
  type: "path" | "face" | "slot" | "xform" | "plane" | "dot" | "self";
  cls?: string;
  tone?: string;
  shade?: number;
  size?: number;
}

export interface RunBase {
  index: number;
  name: string;
  layer: number;
  /** -1 for the world. */
  group: number;
  part: PartData;
  roles: TurnRole[];
  role: Record<string, number>;
  planes: { o: Point3; u: Point3; v: Point3; n: Point3; fade: Range; billboard: boolean }[];
  dots: { p: Point3; n: Point3 | null; size: number; fade: Range }[];
  unit: number;
  slots: Slots;
  centroid: Point3;
  /** Rises whenever the cloud is replaced. */
  version: number;
}

/** What the search for a separating direction knows of a part: x, y, z triples and likely directions. */
export interface Body {
  cloud: Float64Array;
  axes: Point3[];
}

interface Shapes {
  prism: PrismShape;
  round: RoundShape;
  ball: BallShape;
  lathe: LatheShape;
  tube: TubeShape;
  fixed: FixedShape;
  item: Body & { itemBox: number[]; itemHull: number[] };
}

export type RunOf<Kind extends PartKind> = RunBase & { kind: Kind } & Shapes[Kind];
export type TurnRun = { [Kind in PartKind]: RunOf<Kind> }[PartKind];

export interface GroupPair {
  a: Int32Array;
  b: Int32Array;
  frame: number;
  n: Point3;
  boxA: Float64Array;
  boxB: Float64Array;
}

export interface PreparedLayer {
  index: number;
  name: string;
  parts: Int32Array;
  /** From a part's index in the scene to its position in `parts`. */
  local: Map<number, number>;
  rest: Int32Array;
  /** i, j, nx, ny, nz */
  planar: Float64Array;
  /** i, j, frame, nx, ny, nz */
  framed: Float64Array;
  groupPairs: GroupPair[];
  dynamic: Int32Array;
  free: Int32Array;
  looseAt: Uint8Array;
}

export interface PreparedScene {
  P: Projection;
  data: TurnData;
  /** Page pixels per view-box unit; it sets how finely round parts are sampled. */
  unit: number;
  groups: GroupData[];
  runs: TurnRun[];
  layers: PreparedLayer[];
}

/** A convex screen polygon: x, y pairs and their count. */
export type Piece = [Float64Array, number];

export interface TurnFrame {
  /** Path text, or tokens into `arena`. */
  d: string[];
  /** Tone level of a face. */
  q: Int32Array;
  /** Stroke width of a thin face, else -1. */
  w: Float64Array;
  /** Transform text, or the token that points to `tm`. */
  t: string[];
  o: Float64Array;
  cx: Float64Array;
  cy: Float64Array;
  box: Float64Array;
  hull: Float64Array;
  hullN: number;
  /** A tube is not convex on screen: it has pieces instead of a hull. */
  quads: Piece[] | null;
  quadList: Piece[];
  quadN: number;
  tm: Float64Array[];
  arena: Float64Array;
  arenaN: number;
  /** The faded lines last drawn, by the prefix of their slots. */
  fade: Record<string, { key: number[]; alpha: number[] }>;
  levels: number;
  /** How far the drawing has been slid across the screen since it was emitted. */
  sx: number;
  sy: number;
}

export function frameOf({ roles: { length } }: Pick<TurnRun, "roles">): TurnFrame {
  return {
    d: new Array(length).fill(""),
    q: new Int32Array(length),
    w: new Float64Array(length).fill(-1),
    t: new Array(length).fill(""),
    o: new Float64Array(length).fill(1),
    cx: new Float64Array(length),
    cy: new Float64Array(length),
    box: new Float64Array(4),
    hull: new Float64Array(64),
    hullN: 0,
    quads: null,
    quadList: [],
    quadN: 0,
    tm: [],
    arena: new Float64Array(0),
    arenaN: 0,
    fade: {},
    levels: 0,
    sx: 0,
    sy: 0,
  };
}

export function centroidOf(cloud: Float64Array): Point3 {
  const sum: Point3 = [0, 0, 0];
  for (let i = 0; i < cloud.length; i++) sum[i % 3] += cloud[i];
  const count = Math.max(1, cloud.length / 3);
  return [sum[0] / count, sum[1] / count, sum[2] / count];
}
