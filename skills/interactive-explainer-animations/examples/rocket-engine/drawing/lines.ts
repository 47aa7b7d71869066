// Pipes with their collars and valves, and cables with their shells.
import * as A from "../../../kit/audit";
import { corners, insetPlan, type Point3, planOutline, type Tone } from "../../../kit/iso-kit";
import * as G from "../../../kit/lathe";
import { crossingsOf, type Stretch, tubePieces, tubeSvg } from "../../../kit/tube";
import { clamp, mix } from "../../shared/numbers";
import { L, penFor } from "../../shared/pen";
import { along, facing, motionOf, P, type Piece, type Placing, R, UP } from "./scene";
import { boltsOn, boxAt, CLAMP_HALF, type Clamp, drum, FAINT, flangeAt, padOn, turned } from "./solids";

const { D } = penFor(P);
/** The length of a cable's connector. */
const SHELL = 2.2;

type Ends = [start: boolean, end: boolean];

interface TubeLook
  extends Placing,
    Pick<A.RouteOptions, "touch" | "bundle" | "limp" | "gaps" | "rims" | "free"> {
  tone?: Tone;
  maxLength?: number;
  spacing?: number;
}

/** Records a route, and draws it in chunks that are ordered one by one. Answers the route's name. */
export function tubeItems(piece: Piece, route: Point3[], radius: number, look: TubeLook) {
  const { tone, bias, maxLength, spacing, gaps, touch, bundle, limp, rims, free } = look;
  const name = R.nameFor(look.name ?? `${piece}.tube`);
  // The route and its chunks get the same motion, so that they move as one.
  const motion = motionOf(piece, look.ride);
  // The route is recorded once and whole, while the chunks are recorded singly below. A long tube
  // can pass in front of one solid and behind another, which a single depth could not express;
  // route and chunk number link the pieces back.
  R.route(name, route, radius, { gaps, touch, bundle, limp, rims, free, ...motion });
  tubePieces(route, radius, P, { maxLength, spacing, gaps }).forEach((part, chunk) => {
    const shapes = [A.tube(part.points, part.radii)];
    const svg = tubeSvg(part, { tone });
    R.put({ name: `${name}:${chunk}`, at: part.mid, bias, svg, shapes, route: name, chunk, ...motion });
  });
  return name;
}

/**
 * The line is the centre line after its corners are rounded. Positions for valves must be measured
 * along it, not along the points first passed in.
 */
export interface Pipe {
  name: string;
  line: Point3[];
}

/** Above 1 a length along the line, else a share of it. */
const lengthAt = (position: number, total: number) => (position > 1 ? position : position * total);

/**
 * Rims and gaps are left out because pipe derives them from the collars and the valve.
 */
export interface PipeLook extends Omit<TubeLook, "limp" | "rims" | "gaps"> {
  flanges?: Ends;
  /** In pipe radii. */
  flangeR?: number;
  /** In place of the last flange. */
  coupling?: boolean;
  /** At these shares of the length. */
  bands?: number[];
  bellows?: [from: number, to: number, count: number];
  valve?: [position: number, radius: number];
}

function collarsOf(
  total: number,
  r: number,
  { flanges = [true, true], flangeR = 1.55, coupling, bands = [], bellows }: PipeLook,
) {
  const collars: { kind: string; at: number; radius: number; thickness: number }[] = [];
  const add = (kind: string, at: number, factor: number, thickness: number) =>
    collars.push({ kind, at, radius: factor * r, thickness });
  // Thickness follows the pipe but has a floor, so thin lines keep visible collars: radius 4 gives
  // a flange of 2.2 and a sleeve of 5.6, radius 0.55 gives 0.9 and 1.6.
  const [flange, sleeve] = [Math.max(0.9, 0.55 * r), Math.max(1.6, 1.4 * r)];
  // Centring the flange half its thickness in puts its outer face flush with the pipe's end.
  if (flanges[0]) add("flange", flange / 2, flangeR, flange);
  // A coupling wins over the last flange, even if one is asked for.
  if (coupling) add("coupling", total - sleeve / 2, 1.5, sleeve);
  else if (flanges[1]) add("flange", total - flange / 2, flangeR, flange);
  for (const share of bands) add("band", share * total, 1.18, Math.max(0.8, 0.7 * r));
  // The rings are spread from the first share to the last, both included. That divides by the
  // count less one, so a bellows needs at least two rings.
  for (let i = 0; bellows && i < bellows[2]; i++) {
    add("bellows", mix(bellows[0], bellows[1], i / (bellows[2] - 1)) * total, 1.26, Math.max(0.6, 0.3 * r));
  }
  // The widest radius at each end, for the audit. With r = 4 and flangeR = 1.45 it is 5.8, the
  // size of the ports that such pipes are given.
  const [start, end] = flanges.map((flanged) => (flanged ? flangeR * r : r));
  return { collars, rims: [start, coupling ? 1.5 * r : end] as const };
}

export function pipe(piece: Piece, points: Point3[], r: number, look: PipeLook): Pipe {
  const line = G.fillet(points, Math.max(r * 2.6, 3), r > 3 ? 24 : 12, { P, tube: r });
  const total = G.pathLength(line);
  const { collars, rims } = collarsOf(total, r, look);
  // The tube is left out wherever a collar stands, so the collar is not drawn over a hidden
  // stretch of pipe.
  const gaps = collars.map(({ at, thickness }): Stretch => [at - thickness / 2, at + thickness / 2]);
  if (look.valve) {
    // 2.4 radii each way is the half length of valveBody, so the gap fits the valve exactly. Keep
    // the two factors equal. This only opens the gap; the valve itself comes from valveOn.
    const [at, half] = [lengthAt(look.valve[0], total), 2.4 * look.valve[1]];
    gaps.push([at - half, at + half]);
  }
  const spacing = clamp(r * 0.18, 0.8, 2.4);
  // The order of the spread matters: look may replace the name, length and spacing above it, but
  // not the gaps and rims worked out here.
  const name = tubeItems(piece, line, r, {
    name: `${piece}.pipe`,
    maxLength: 26,
    spacing,
    ...look,
    gaps,
    rims,
  });
  for (const { kind, at, radius, thickness } of collars) {
    flangeAt(piece, G.pointAlong(line, at), G.tangentAlong(line, at), radius, thickness, {
      name: `${name}.${kind}`,
      owner: name,
      bolts: kind === "flange" && r > 3 ? 8 : 0,
      tone: kind === "band" || kind === "bellows" ? "mid" : look.tone,
    });
  }
  return { name, line };
}

function valveBody(piece: Piece, F: G.AxisFrame, r: number, look: Placing) {
  const [ends, crown, bulge, half] = [1.45 * r, 1.998 * r, 1.6 * r, 2.4 * r];
  // Half an ellipse on top of the end radius: 1.998r in the middle, falling to 1.45r at 1.6r
  // either way. Beyond that the root's argument would be negative, so it is held at 0 and the ends
  // stay straight.
  const radius = (s: number) => ends + (crown - ends) * Math.sqrt(Math.max(0, 1 - (s / bulge) ** 2));
  // The derivative of radius. The ellipse is infinitely steep where the bulge ends, so x is held
  // within 0.995 to keep the slope finite.
  const slope = (s: number) => {
    const x = clamp(s / bulge, -0.995, 0.995);
    return Math.abs(s) > bulge ? 0 : (-(crown - ends) * x) / (bulge * Math.sqrt(1 - x * x));
  };
  // The sine crowds the knots toward the bulge's ends, where the wall bends most. The first and
  // last knots, i = 0 and 16, are plain corners where the straight ends begin.
  const knots = Array.from({ length: 17 }, (_, i): G.Knot => {
    const s = bulge * Math.sin(((i - 8) / 16) * Math.PI);
    return i % 16 ? [s, radius(s), 1] : [s, ends];
  });
  // The far face's bolts would shine through the body.
  const extra =
    Math.abs(facing(F.a)) > 0.12 ? boltsOn(F, Math.sign(facing(F.a)) * half, 1.2 * r, 4, 0.4) : "";
  return turned(piece, F, [[-half, ends], ...knots, [half, ends]], {
    ...look,
    extra,
    steps: 36,
    curve: { radius, slope },
  });
}

/** Answers where a cable ends on the actuator, and the point before that. */
export function valveOn(piece: Piece, { name: owner, line }: Pipe, position: number, r: number, side = UP) {
  const at = lengthAt(position, G.pathLength(line));
  const centre = G.pointAlong(line, at);
  const name = `${owner}.valve`;
  const body = valveBody(piece, G.frameAlong(centre, G.tangentAlong(line, at)), r, { name, owner });
  // The neck starts at the body's crown, 1.998r, and is 0.8325r long. With r = 4 the actuator
  // begins 11.3 from the centre and its port is 20.1 out.
  const [neck, length] = [(1.998 + 0.8325) * r, 2.2 * r];
  padOn(piece, body, along(centre, side, 1.998 * r), side, 0.5 * r, 0.8325 * r, {
    name: `${name}.neck`,
    owner,
    bias: 0.2,
  });

  const actuator = { name: `${name}.actuator`, owner, bias: 0.3 };
  const port = along(centre, side, neck + length);
  // A side that points almost straight up gets a square box, which is built level; another
  // direction needs a drum turned about that side.
  if (side[2] > 0.99) {
    const plan = { x: centre[0] - 1.5 * r, y: centre[1] - 1.5 * r, w: 3 * r, d: 3 * r, r: 0.8 };
    const screws = corners(plan, 1.2).flatMap(([x, y], i): Point3[] => (i % 2 ? [[x, y, port[2]]] : []));
    const extra = L(planOutline(insetPlan(plan, 0.8), port[2], P), FAINT) + D(screws);
    boxAt(piece, plan, port[2] - length, length, { ...actuator, extra });
  } else {
    const F = G.frameAlong(centre, side);
    const extra =
      L(G.circleOf(F, neck + length, 1.1 * r, P), FAINT) +
      boltsOn(F, neck + length, 1.25 * r, 4, 0.42, Math.PI / 4);
    drum(piece, F, neck, neck + length, 1.5 * r, { ...actuator, extra, steps: 32, bevel: 0.6 });
  }
  // The approach lies 5 beyond the port on the same line, so a cable routed through both arrives
  // straight.
  return { port, approach: along(port, side, 5) };
}

export interface CableLook extends Placing, Pick<TubeLook, "bundle" | "free"> {
  r?: number;
  bend?: number;
  clamps?: Clamp[];
  shells?: Ends;
}

export function cable(piece: Piece, points: Point3[], look: CableLook) {
  const { r = 0.62, bend = 6, bias = 0.2, clamps = [], shells = [false, false], ride } = look;
  const route = G.fillet(points, bend, 12, { P, tube: r });
  const total = G.pathLength(route);
  // A cable may pass through a clamp's circle more than once, and each crossing gets its own gap,
  // 0.05 wider than the clamp at either side.
  const gaps = clamps.flatMap(({ centre, axis, radius }) =>
    crossingsOf(route, centre, axis, radius).map(
      (at): Stretch => [at - CLAMP_HALF - 0.05, at + CLAMP_HALF + 0.05],
    ),
  );
  if (shells[0]) gaps.push([0, SHELL]);
  if (shells[1]) gaps.push([total - SHELL, total]);
  const name = tubeItems(piece, route, r, {
    name: `${piece}.cable`,
    ...look,
    bias,
    gaps,
    tone: "mid",
    limp: true,
    maxLength: 14,
    spacing: 1,
    touch: clamps.map((one) => one.name),
    rims: [shells[0] ? 2 * r : r, shells[1] ? 2 * r : r],
  });

  shells.forEach((shelled, end) => {
    // Index 0 is the start and 1 the end. In both cases next is the neighbour inward, which gives
    // the shell its direction along the cable.
    const [tip, next] = end ? [points[points.length - 1], points[points.length - 2]] : points;
    if (!shelled) {
      const shapes = [A.ball(tip, 0.5 / P.scale)];
      const svg = D([tip], { tone: "hi" });
      R.put({
        name: R.nameFor(`${name}.end`),
        at: tip,
        bias: bias + 0.15,
        svg,
        shapes,
        ...motionOf(piece, ride),
      });
      // This leaves only the callback for one end; the other end is still handled.
      return;
    }
    const F = G.frameAlong(tip, G.sub3(next, tip));
    // The shell's axis points inward, so its cable side is visible only when that axis turns
    // toward the viewer.
    const extra = facing(F.a) > 0.2 ? L(G.circleOf(F, SHELL, 1.1 * r, P), FAINT) : "";
    drum(piece, F, 0, SHELL, 2 * r, {
      name: `${name}.shell`,
      owner: name,
      tone: "mid",
      bevel: 0.25,
      bias: bias + 0.1,
      extra,
      ride,
    });
  });
}
