// What the compiler writes and a page carries. Positions are group-local: the world point at rest minus the
// origin of the part's group.
import type { Projection } from "../geometry/camera";
import type { AxisFrame } from "../geometry/frames";
import type { RingOptions } from "../geometry/ring-stations";
import type { Span } from "../geometry/spans";
import type { Flat, Point3 } from "../geometry/vectors";

export type Range = [number, number];

export interface GroupData {
  name: string;
  /** Always a smaller index, or -1. */
  parent: number;
  kind: "turn" | "slide" | "hinge" | "free";
  origin: Point3;
  pivot?: Flat;
  direction?: Point3;
  travel?: number;
  point?: Point3;
  axis?: Point3;
  range: Range | null;
  upright: boolean;
  loose?: true;
}

/** The value of a free group. With `world` it ignores its parent. */
export interface FreeValue {
  R?: ArrayLike<number>;
  q?: number[];
  axis?: Point3;
  angle?: number;
  t?: Point3;
  world?: boolean;
}

/** By group name; a page may keep entries of its own beside them. */
export type Values = Record<string, unknown>;

/** The plane n·p = d. */
export interface Cut {
  n: Point3;
  d: number;
}

/** How many opacity levels of faded lines a part can show at once. */
export interface Slots {
  bevel?: number;
  ribs?: number;
}

export type RoundEnd = "flat" | "open" | "dome";

export interface Specs {
  prism: { ring: number[]; bevel: number; cuts?: Cut[] } & (
    | { up: 1; z0: number; z1: number }
    | { up: 0; F: AxisFrame; s0: number; s1: number }
  );
  round: { F: AxisFrame; s0: number; s1: number; r0: number; r1: number; ends: RoundEnd[]; cuts?: Cut[] };
  /** A flat cuts away n·(p − c) > d. */
  ball: { c: Point3; r: number; flats: Cut[] };
  /** Four numbers a level: s, r, and the radial and axial parts of the normal. */
  lathe: { F: AxisFrame; levels: number[]; caps: boolean[] };
  tube: Span & {
    route: number;
    caps: boolean[];
    wide: boolean;
    rings: { tone?: string } | null;
  };
  fixed: { anchor: Point3; home: Flat; box: number[]; hull: number[]; F: AxisFrame | null };
  item: { item: 1 };
}

export type PartKind = keyof Specs;

export interface RibSpec {
  s0: number;
  s1: number;
  count: number;
  r?: number;
  r0?: number;
  r1?: number;
  phase?: number;
  twist?: number;
  fade?: Range;
  tone?: string;
  seams?: boolean | "first" | "last";
}

export interface SeamRing {
  s: number;
  r: number;
  slope: number;
}

export interface PlaneData {
  o: Point3;
  u: Point3;
  v: Point3;
  n: Point3;
  fade?: Range;
  billboard?: boolean;
}

export interface DotData {
  p: Point3;
  n?: Point3 | null;
  size?: number;
  tone?: string;
  fade?: Range;
}

export interface PartOf<Kind extends PartKind> {
  name: string;
  kind: Kind;
  group?: number;
  layer: number;
  tone?: string;
  crease?: string;
  lit?: true;
  mat?: string;
  spec: Specs[Kind] & { slots?: Slots };
  details?: { seams?: (number | SeamRing)[]; ribs?: RibSpec };
  planes?: PlaneData[];
  dots?: DotData[];
  cloud?: number[];
}

export type PartData = { [Kind in PartKind]: PartOf<Kind> }[PartKind];

export interface RouteData {
  points: number[];
  r: number;
  spacing: number;
  wide: boolean;
  hue: string | null;
  rings: RingOptions | null;
}

type ByLayer<T> = Record<string, T | null | undefined>;

export interface TurnData {
  P: Projection;
  groups: GroupData[];
  layers: { name: string; parts: number[]; rest?: number[] }[];
  parts: PartData[];
  routes: RouteData[];
  /** Pair tables (see `pair-tables.ts`): parts of one group, and parts of different groups. */
  planes?: ByLayer<string | number[]>;
  framed?: ByLayer<string | number[]>;
  /** Six numbers an entry: group a, group b, the normal's frame, the normal. */
  groupPairs?: ByLayer<number[]>;
  /** Pairs whose plane is searched in the page. */
  dynamic?: ByLayer<number[]>;
  free?: ByLayer<number[]>;
  skip?: ByLayer<number[]>;
  values?: Values;
}
