// A turning scene as a build script describes it. What a part stores for the page is group-local: the world
// point at rest minus the origin of its group.
import type { AuditRecorder, AuditShape } from "../audit";
import type { Projection } from "../geometry/camera";
import type { AxisFrame } from "../geometry/frames";
import type { RingOptions } from "../geometry/ring-stations";
import type { Stretch } from "../geometry/spans";
import type { Flat, Point3 } from "../geometry/vectors";
import type { Tone } from "../iso/styles";
import type { Meridian, ProfileCurve } from "../surface/meridian";
import type {
  Cut,
  DotData,
  GroupData,
  PartKind,
  PlaneData,
  Range,
  RibSpec,
  RoundEnd,
  Specs,
  TurnData,
} from "../turning/data";
import type { TurnBuild } from "./build";

export interface TurnGroup extends Omit<GroupData, "parent" | "loose"> {
  index: number;
  parent: TurnGroup | null;
  /** It is free, or lies under a free group. */
  loose: boolean;
}

export interface TurnLayer {
  name: string;
  index: number;
  live: true;
}

interface Mark {
  tone?: string;
  fade?: Range;
}

/** Positions are [s, x, y] in the part's frame. */
export interface PartDetails {
  seams?: number[];
  ribs?: RibSpec;
  bevel?: number;
  dots?: (Mark & { at: Point3; normal?: Point3 | null; size?: number })[];
  bolts?: (Mark & { s: number; r: number; count: number; phase?: number; size?: number })[];
  rings?: (Mark & { at: Point3; r: number; normal?: Point3 })[];
  rules?: (Mark & { points: Point3[]; normal?: Point3; free?: boolean | string })[];
}

export interface PartOptions {
  name?: string;
  group?: TurnGroup | string | null;
  layer?: TurnLayer | string | null;
  owner?: string;
  tone?: Tone;
  crease?: Tone | "none";
  lit?: boolean;
  material?: string | null;
  details?: PartDetails;
}

/** A frame as an author gives it: the directions across the axis may be left out. */
export type GivenFrame = Pick<AxisFrame, "o" | "a"> & Partial<AxisFrame>;

export interface RoundForm {
  F: AxisFrame;
  s0: number;
  s1: number;
  r0: number;
  r1: number;
  ends: RoundEnd[];
}

export interface PartBase {
  id: number;
  name: string;
  group: TurnGroup | null;
  layer: TurnLayer;
  owner?: string;
  tone: Tone;
  crease: Tone | "none";
  lit: boolean;
  material: string | null;
  details: PartDetails;
  /** In the world at rest. */
  shapes: AuditShape[];
  planes: (PlaneData & { svg: string })[];
  dots: DotData[];
  /** Points that cover the solid, and likely directions of a plane between it and another. */
  samples: Point3[];
  hints: Point3[];
  /** It has been split. */
  dead?: boolean;
}

/** `world` holds what the part was given, in the world at rest. */
interface KindFields {
  prism: {
    world: { F: AxisFrame; ring: Flat[]; s0: number; s1: number };
    planPath?: string;
    localSeams: number[];
  };
  round: { world: RoundForm & { profile: Meridian } };
  ball: { world: { c: Point3; r: number; flats: Cut[] } };
  lathe: { world: { F: AxisFrame; profile: Meridian; curve: ProfileCurve; knots: number[] } };
  tube: {
    world: { route: Point3[]; r: number; index: number };
    route: string;
    chunk: number;
    hue: string | null;
  };
  fixed: { svg: string; round?: RoundForm };
  item: { cloud: number[] };
}

export type PartOfKind<Kind extends PartKind> = PartBase & {
  kind: Kind;
  spec: Specs[Kind];
} & KindFields[Kind];
export type TurnPart = { [Kind in PartKind]: PartOfKind<Kind> }[PartKind];

export interface TurnRoute {
  name: string;
  group: TurnGroup | null;
  /** Resampled. */
  points: Point3[];
  r: number;
  spacing: number;
  wide: boolean;
  hue: string | null;
  rings: RingOptions | null;
  /** As it was given. */
  world: Point3[];
  gaps: Stretch[];
  breaks: number[];
  chunk: number;
  caps: boolean | [boolean, boolean];
}

export interface SceneRecord {
  P: Projection;
  R: AuditRecorder | null;
  /** Page pixels per view-box unit for which the markup is drawn. */
  scale: number;
  groups: TurnGroup[];
  layers: TurnLayer[];
  /** The names of all layers, live and static, the lowest first. */
  order: string[];
  parts: TurnPart[];
  routes: TurnRoute[];
  built: TurnBuild | null;
  data?: TurnData;
}

export const stackOf = ({ order, layers }: SceneRecord) =>
  order.length ? order : layers.map(({ name }) => name);

export const indexOf = (group: TurnGroup | null) => group?.index ?? -1;

export const isRootTurn = (group: TurnGroup | null) => group?.kind === "turn" && !group.parent;

/** Neighbouring chunks of one cable overlap on purpose, and are never ordered against each other. */
export const areNeighbours = (a: TurnPart, b: TurnPart) =>
  a.kind === "tube" && b.kind === "tube" && a.spec.route === b.spec.route && Math.abs(a.chunk - b.chunk) <= 1;

/** The members by group, in the order in which the groups first come. */
export function byGroup(members: TurnPart[]): Map<TurnGroup | null, TurnPart[]> {
  const groups = new Map<TurnGroup | null, TurnPart[]>();
  for (const part of members) groups.get(part.group)?.push(part) ?? groups.set(part.group, [part]);
  return groups;
}
