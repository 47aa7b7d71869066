import { type Projection, viewOf } from "../geometry/camera";
import { cut, pathLength, tangentAlong, withoutRepeats } from "../geometry/polylines";
import { runsBetween, type Stretch } from "../geometry/spans";
import { dot3, type Point3 } from "../geometry/vectors";
import { type Radius, radiusFunction } from "../tubes/pieces";
import { ZERO } from "./bounds";
import type { SpringOptions } from "./explode";
import type { SettledOrder } from "./order";
import { type AuditShape, isFiniteShape, type Moving, type ShapeMeta, type TubeShape, tube } from "./shapes";

/** One thing that is painted, and the shapes that stand for it. */
export interface AuditItem extends Required<Moving> {
  name: string;
  /** Items are painted in rising order of this. */
  key: number;
  shapes: AuditShape[];
  layer?: string;
  svg?: string;
  /** Of a tube's piece: its route, and its number on it. */
  route?: string;
  chunk?: number;
  static?: boolean;
}

export interface ItemInput extends Partial<AuditItem> {
  /** Without a `key`, the depth of this point plus `bias` is the key. */
  at?: Point3;
  bias?: number;
}

export interface RouteRecord extends Moving {
  name: string;
  points: readonly Point3[];
  /** The radius half way along. */
  r: number;
  /** What it belongs to, when that is not the route itself. */
  owner?: string;
  bundle?: string;
}

export interface RouteOptions extends Moving, Pick<ShapeMeta, "owner" | "touch" | "bundle" | "limp"> {
  gaps?: readonly Stretch[];
  closed?: boolean;
  /** The ends that must sit on something. */
  ends?: readonly boolean[];
  /** The radii at the two ends, where a shell makes them wider than the tube. */
  rims?: readonly [number, number];
  /** The ends that may hang loose when the figure is apart. */
  free?: readonly boolean[];
}

export type Ground = (shape: AuditShape) => boolean;

/** `Extra` is what a figure keeps on its items for its own use. */
export interface AuditRecorder<Extra = unknown> {
  P: Projection;
  /** The pieces, in the order in which they come apart. */
  order: readonly string[];
  spring: SpringOptions;
  ground: Ground;
  items: (AuditItem & Extra)[];
  solids: AuditShape[];
  tubes: TubeShape[];
  routes: RouteRecord[];
  settled: SettledOrder | null;
  nameFor(base: string): string;
  solid<Shape extends AuditShape>(shape: Shape): Shape;
  put(item: ItemInput & Extra): AuditItem & Extra;
  route(name: string, points: readonly Point3[], radius: Radius, options?: RouteOptions): TubeShape[];
}

export const grounded: Ground = (shape) => !!shape.ground || !!shape.name?.startsWith("stand.");

/** Neighbouring pieces of one route overlap on purpose. */
export function sameRun(
  a: Pick<AuditItem, "route" | "chunk">,
  b: Pick<AuditItem, "route" | "chunk">,
): boolean {
  return !!a.route && a.route === b.route && Math.abs((a.chunk ?? Number.NaN) - (b.chunk ?? Number.NaN)) <= 1;
}

/** A browser passes over such an element, so the part is not there, and no check would miss it. */
const BROKEN_DRAWING = /\s(?:d|cx|cy|transform)="[^"]*(?:NaN|Infinity)/;

function mustBeFinite(caller: string, argument: string, name: string | undefined, finite: boolean) {
  if (!finite)
    throw new Error(`${caller}: a number in ${argument}${name ? ` of "${name}"` : ""} is not finite`);
}

function runsOfRoute(
  name: string,
  points: readonly Point3[],
  radius: Radius,
  options: RouteOptions,
): TubeShape[] {
  const {
    owner = name,
    touch,
    bundle,
    limp = false,
    gaps = [],
    closed = false,
    ends = [true, true],
    free = [],
    move,
    ride,
    piece,
  } = options;
  const total = pathLength(points);
  const radiusAt = radiusFunction(radius);
  const stretches = runsBetween(total, gaps);
  return stretches.map(([from, to], i) => {
    const [first, last] = [i === 0, i === stretches.length - 1];
    return tube(
      withoutRepeats(cut(points, from, to)),
      (share) => radiusAt((from + (to - from) * share) / total),
      {
        name,
        owner,
        touch,
        bundle,
        limp,
        move,
        ride,
        piece,
        joined: true,
        // A shell over a cable's end is a gap, and the tip is still the route's own end.
        tips: [
          !closed && first && ends[0] ? points[0] : null,
          !closed && last && ends[1] ? points[points.length - 1] : null,
        ],
        tipAxes: [tangentAlong(points, 0), tangentAlong(points, total)],
        tipRims: options.rims ?? [radiusAt(0), radiusAt(1)],
        free: [first && !!free[0], last && !!free[1]],
        offset: from,
        total,
      },
    );
  });
}

export function recorder<Extra = unknown>(
  P: Projection,
  {
    order = [],
    spring = {},
    ground = grounded,
  }: Partial<Pick<AuditRecorder, "order" | "spring" | "ground">> = {},
): AuditRecorder<Extra> {
  const asked = new Map<string, number>();
  const R: AuditRecorder<Extra> = {
    P,
    order,
    spring,
    ground,
    items: [],
    solids: [],
    tubes: [],
    routes: [],
    settled: null,
    nameFor(base) {
      const count = (asked.get(base) ?? 0) + 1;
      asked.set(base, count);
      return count === 1 ? base : `${base}#${count}`;
    },
    solid(shape) {
      mustBeFinite("solid", "shape", shape.name, isFiniteShape(shape));
      R.solids.push(shape);
      return shape;
    },
    put({
      at,
      bias = 0,
      key = (at ? dot3(at, viewOf(P)) : 0) + bias,
      name,
      piece = "",
      move = ZERO,
      ride = piece,
      shapes = [],
      ...rest
    }) {
      mustBeFinite("put", "shapes", name, shapes.every(isFiniteShape));
      mustBeFinite("put", "key, at or move", name, [key, ...move].every(Number.isFinite));
      mustBeFinite("put", "svg", name, !BROKEN_DRAWING.test(rest.svg ?? ""));
      const item = {
        ...(rest as Extra),
        piece,
        ride,
        key,
        move,
        shapes,
        name: name ?? R.nameFor(`${piece || "item"}.item`),
      };
      for (const shape of shapes) Object.assign(shape, { move, ride, piece });
      R.items.push(item);
      return item;
    },
    route(name, points, radius, options = {}) {
      const { piece = "", move = ZERO, ride = piece, owner, bundle } = options;
      mustBeFinite(
        "route",
        "points, gaps or move",
        name,
        [points, options.gaps ?? [], move].flat(2).every(Number.isFinite),
      );
      const runs = runsOfRoute(name, points, radius, { ...options, piece, move, ride });
      mustBeFinite("route", "radius", name, runs.every(isFiniteShape));
      R.tubes.push(...runs);
      R.routes.push({ name, points, r: radiusFunction(radius)(0.5), owner, bundle, move, ride, piece });
      return runs;
    },
  };
  return R;
}
