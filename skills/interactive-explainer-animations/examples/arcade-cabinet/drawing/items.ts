// Each function draws one thing, records the shape that stands for it, and puts it among the items to be ordered.
import * as A from "../../../kit/audit";
import type { Plane, Point3, SolidStyle } from "../../../kit/iso-kit";
import * as K from "../../../kit/iso-kit";
import * as G from "../../../kit/lathe";
import { tubePieces, tubeSvg } from "../../../kit/tube";
import { penFor, S } from "../../shared/pen";
import { DATA, P } from "../layout";
import { makeParts } from "../parts";
import { placeIn, prismPaths } from "./prism-paths";

/**
 * One recorder for the whole drawing. The helpers below put their items here, and `pictureTube`
 * and `stand` also use it directly.
 */
export const R = A.recorder(P);
export const { D } = penFor(P);
/**
 * The parts get the kit, the projection and the data as arguments, so they share the measurements
 * used by the fixed drawing.
 */
export const parts = makeParts(K, G, P, DATA);

export const X: Point3 = [1, 0, 0];
export const Y: Point3 = [0, 1, 0];
export const Z: Point3 = [0, 0, 1];
/** Profiles are (y, z), stations are x. */
export const BOARD = G.frameOf([0, 0, 0], X, Y, Z);

/**
 * Corners run around the edge from (u0, v0), ready to be joined as a polygon. Callers also use
 * them as four separate points, for screws and feet.
 */
export const rect = (u0: number, v0: number, u1: number, v1: number): Plane[] => [
  [u0, v0],
  [u1, v0],
  [u1, v1],
  [u0, v1],
];
export const rounded = (halfW: number, halfH: number, r: number) =>
  K.roundedPlan({ x: -halfW, y: -halfH, w: 2 * halfW, d: 2 * halfH, r }, 6);
export const loop = (points: Point3[]) => K.pathOf(K.pointsAt(points, P), true);
/** A polygon on an upright face that looks at the player: (x, z). */
export const onFront = (y: number, polygon: Plane[]) => loop(polygon.map(([x, z]) => [x, y, z]));
/** A polygon on an upright face that looks out of the open side: (y, z). */
export const onSide = (x: number, polygon: Plane[]) => loop(polygon.map(([y, z]) => [x, y, z]));
export const shape = (className: string, d: string) => `<path class="${className}" d="${d}"/>`;
export const led = (name: string, at: Point3) =>
  K.groupSvg(D([at], { size: 1.1, tone: "hi" }), { class: "ac-led", "data-led": name });

/**
 * `extra` is markup painted after the body, `inner` is handed to the pen with the body's paths,
 * and `owner` travels with the recorded shape rather than with the drawing.
 */
interface Options {
  extra?: string;
  inner?: string;
  bias?: number;
  owner?: string;
  /** Of a group around the drawing, for the page to find. */
  hook?: Record<string, string>;
}

function put(
  name: string,
  at: Point3,
  paths: K.SolidPaths,
  solid: A.AuditShape,
  style: SolidStyle,
  options: Options,
) {
  // `style` is spread last, so it can replace the default tone. With a hook, the group encloses
  // `extra` too, which is how a button's ring line belongs to its lamp.
  const { extra = "", inner, bias, owner, hook } = options;
  const svg = S(paths, { tone: "mid", inner, ...style }) + extra;
  R.put({
    name,
    at,
    bias,
    svg: hook ? K.groupSvg(svg, hook) : svg,
    shapes: [R.solid({ ...solid, name, owner })],
  });
}

/** A group that the page draws into. The stand-in gives it its place in the order; it is no solid. */
export function live(name: string, standIn: A.AuditShape[], svg = "") {
  const { min, max } = A.boundsOf(standIn[0]);
  R.put({ name, at: G.lerp3(min, max, 0.5), svg: K.groupSvg(svg, { "data-part": name }), shapes: standIn });
}

export function prism(
  name: string,
  F: G.AxisFrame,
  polygon: Plane[],
  s0: number,
  s1: number,
  style: SolidStyle = {},
  options: Options & { ref?: Point3 } = {},
) {
  // This is the average of the corners, not the centre of the area, so closely spaced corners pull
  // it toward them. The ten corners of the side wall give y 116.6, z 206.1. Pass `ref` where that
  // point would be a poor place in the order.
  const mean = (axis: number) => polygon.reduce((sum, point) => sum + point[axis], 0) / polygon.length;
  const at = options.ref ?? placeIn(F, (s0 + s1) / 2, [mean(0), mean(1)]);
  put(name, at, prismPaths(F, polygon, s0, s1, P), A.prism(F, polygon, s0, s1), style, options);
}

export function board(
  name: string,
  profile: Plane[],
  x0: number,
  x1: number,
  style: SolidStyle = {},
  { holes = [], extra = "", ...options }: Options & { holes?: Plane[]; ref?: Point3 } = {},
) {
  // Holes are marked on the x0 end, the side toward the open side of the cabinet, and lie under
  // whatever `extra` adds.
  const dots = holes.length
    ? D(
        holes.map(([y, z]) => [x0, y, z]),
        { tone: "lo" },
      )
    : "";
  prism(name, BOARD, profile, x0, x1, style, { ...options, extra: dots + extra });
}

export function box(
  name: string,
  from: Point3,
  to: Point3,
  style: SolidStyle = {},
  {
    r = 0.4,
    steps = 2,
    bevel = 0,
    ...options
  }: Options & { r?: number; steps?: number; bevel?: number } = {},
) {
  // `from` must hold the smaller value on each axis, because the differences are used directly as
  // width, depth and height.
  const [w, d, h] = G.sub3(to, from);
  // The radius rounds the corners seen from above and is held to half the thinner side: a plate
  // 0.6 deep gets 0.3 instead of the default 0.4.
  const plan = { x: from[0], y: from[1], w, d, r: Math.min(r, w / 2, d / 2) };
  put(
    name,
    G.lerp3(from, to, 0.5),
    K.slabOf(plan, from[2], h, P, steps, bevel),
    A.slab(plan, from[2], h, {}, steps),
    style,
    options,
  );
}

export function turned(
  name: string,
  F: G.AxisFrame,
  profile: G.Meridian,
  style: SolidStyle = {},
  options: Options & Pick<G.LatheOptions, "smooth" | "steps" | "rims" | "bevel"> = {},
) {
  const { smooth, steps, rims, bevel } = options;
  // A radius given for smoothing goes to the recorded solid as well, so that it follows the drawn
  // profile.
  const radius = typeof smooth === "object" ? smooth.radius : undefined;
  // Halfway along the axis between the first and last stations; the radii play no part. A profile
  // from -62 to -19 is placed at -40.5.
  const at = G.pointOf(F, (profile[0][0] + profile[profile.length - 1][0]) / 2, 0, 0);
  put(
    name,
    at,
    G.solidOf(profile, F, P, { smooth, steps, rims, bevel }),
    A.solid(F, profile, { radius }),
    style,
    options,
  );
}

export const rod = (s0: number, s1: number, r: number): G.Meridian => [
  [s0, r],
  [s1, r],
];

/**
 * Pairs are start first, then end. A shell takes precedence over `ends`, so a dot appears only at
 * an end without a shell.
 */
interface CableOptions extends Pick<A.RouteOptions, "limp" | "touch" | "bundle"> {
  tone?: K.Tone;
  bend?: number;
  ends?: [boolean, boolean];
  shells?: [boolean, boolean];
  rings?: { pitch: number };
  maxLength?: number;
  bias?: number;
}

export function cable(name: string, points: Point3[], r = 0.5, options: CableOptions = {}) {
  const { tone = "mid", bend = 3, ends = [true, true], shells = [false, false], rings } = options;
  const { maxLength = 16, bias = 0.05, limp = true, touch, bundle } = options;
  // The bend never falls below 2.6 times the cable's radius: a radius of 1.2 raises the default 3
  // to 3.12. Later steps measure along this rounded route, not along the given points.
  const route = G.fillet(points, Math.max(bend, 2.6 * r), 10, { P, tube: r });
  const total = G.pathLength(route);
  // A thin cable still gets a shell 1.6 long; at radius 1.2 it is 2.88.
  const shell = Math.max(1.6, 2.4 * r);
  const shelled: [number, number][] = [
    [0, shell],
    [total - shell, total],
  ];
  const gaps = shelled.filter((_, end) => shells[end]);
  // Where there is a shell the rim is the shell's radius, 1.9 * r, the same factor as in the rod
  // drawn at the tips.
  const [first, last] = shells.map((has) => (has ? 1.9 * r : r));
  R.route(name, route, r, { gaps, limp, touch, bundle, rims: [first, last], piece: "cab" });

  const spacing = Math.min(1.6, Math.max(0.6, r));
  // The cable is cut up so that its pieces can take different places in the order, each at its own
  // middle. A smaller `maxLength` gives more pieces. The shared `route` name ties them to the
  // route recorded above.
  tubePieces(route, r, P, { maxLength, spacing, gaps, rings }).forEach((piece, chunk) => {
    const shapes = [A.tube(piece.points, piece.radii)];
    R.put({
      name: `${name}:${chunk}`,
      at: piece.mid,
      bias,
      svg: tubeSvg(piece, { tone }),
      shapes,
      route: name,
      chunk,
    });
  });

  [route[0], route[route.length - 1]].forEach((tip, end) => {
    if (shells[end]) {
      // The tangent points along the route, which is inward at the start but outward at the far
      // end, so it is flipped there. Both shells then grow from the tip into the cable, over the
      // gap left for them.
      const inward = G.mul3(G.tangentAlong(route, end * total), end ? -1 : 1);
      turned(
        `${name}.shell${end}`,
        G.frameAlong(tip, inward),
        rod(0, shell, 1.9 * r),
        {},
        { steps: 20, bevel: 0.2, bias: bias + 0.1, owner: name },
      );
    } else if (ends[end]) {
      // The dot is sized on the page, with a floor of 0.5, and divided by the scale again to give
      // the recorded ball its radius in model units.
      const size = Math.max(0.5, 0.9 * r * G.scaleOf(P));
      const svg = D([tip], { size: Number(size.toFixed(3)), tone: "hi" });
      R.put({
        name: `${name}.end${end}`,
        at: tip,
        bias: bias + 0.15,
        svg,
        shapes: [A.ball(tip, size / G.scaleOf(P))],
      });
    }
  });
  return route;
}
