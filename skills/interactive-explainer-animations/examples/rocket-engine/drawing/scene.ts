// The camera, the dimensions that drawing and shaders share, and the pieces. One unit is about a centimetre.
import { type AuditShape, recorder } from "../../../kit/audit";
import type { Point3, Projection } from "../../../kit/iso-kit";
import { add3, dot3, frameOf, mul3, viewOf } from "../../../kit/lathe";
import { radians } from "../../shared/numbers";

export const [W, H] = [932, 900];
const AZIMUTH = 38;
export const P: Projection = { origin: [466, 710.638], scale: 1.11258, azimuth: AZIMUTH, elevation: 27 };
export const V = viewOf(P);

/** The engine's heights are `s`, counted from the nozzle's exit. */
export const Z_EXIT = 172;
export const EXIT_R = 64.6;
export const TOP = 308;
export const CONE_TIP = 32;
export const [BEAM_Z, BEAM_H] = [515, 18];
export const COLUMN = 24;
export const COLUMN_AT: [number, number][] = [
  [-124, 124],
  [124, -124],
];

export const dir = (degrees: number): Point3 => [Math.cos(radians(degrees)), Math.sin(radians(degrees)), 0];
export const [X, Y, UP]: Point3[] = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
];
export const [RIGHT, LEFT] = [dir(AZIMUTH - 90), dir(AZIMUTH + 90)];

export const place = (x: number, y: number, s: number): Point3 => [x, y, Z_EXIT + s];
export const along = (from: Point3, direction: Point3, by: number) => add3(from, mul3(direction, by));
export const around = (degrees: number, r: number, s: number) => along(place(0, 0, s), dir(degrees), r);
/** So far to the screen's right of the axis. */
export const beside = (by: number, s: number) => along(place(0, 0, s), RIGHT, by);
/** An upright axis on which `s` is the engine's height. */
export const upright = ([x, y]: Point3) => frameOf(place(x, y, 0), UP, X, Y);
export const AXIS = upright([0, 0, 0]);
export const facing = (direction: Point3) => dot3(direction, V);

const moving = (right: number, down: number) => along([0, 0, -down], RIGHT, right);

/** "{N}" and "{M}" are counted from the drawing. */
export const PIECES = {
  gimbal: {
    name: "Gimbal and thrust puck",
    say: "gimbal · carries 230 tf into the stand",
    move: moving(0, 14),
  },
  otp: { name: "Oxygen turbopump", say: "oxygen turbopump · spun by oxygen-rich gas", move: moving(0, 32) },
  orpb: { name: "Oxygen-rich preburner", say: "oxygen-rich preburner · all the oxygen", move: moving(0, 52) },
  lox: { name: "Oxygen duct and main valve", say: "oxygen duct · pump to preburner", move: moving(-62, 6) },
  chamber: {
    name: "Injector and main chamber",
    say: "main chamber · 300 bar · no igniter",
    move: moving(0, 74),
  },
  nozzle: { name: "Nozzle", say: "nozzle · 1.3 m exit · methane cooled", move: moving(0, 100) },
  ftp: {
    name: "Methane turbopump and fuel-rich preburner",
    say: "methane turbopump · spun by fuel-rich gas",
    move: moving(40, 44),
  },
  hotgas: {
    name: "Hot-gas manifold",
    say: "hot-gas manifold · fuel-rich gas to the injector",
    move: moving(20, 60),
  },
  downcomer: {
    name: "Downcomer and main fuel valve",
    say: "downcomer · methane to the cooling jacket",
    move: moving(46, 104),
  },
  plumbing: {
    name: "Plumbing",
    say: "plumbing · {N} sense lines into a block · {M} feed, purge and igniter lines",
    // It lies across the front, so it comes forward as it goes to the right.
    move: [98, 8, 44] as Point3,
  },
  // Its harness reaches round the front, and is drawn off along the run of its tails.
  controller: {
    name: "Engine controller and harness",
    say: "engine controller · {N} cables",
    move: [0, 112, 0] as Point3,
  },
  stand: { name: "Stand", say: "", move: moving(0, 0) },
};
export type Piece = keyof typeof PIECES;

export const ORDER: Piece[] = [
  "gimbal",
  "otp",
  "orpb",
  "lox",
  "controller",
  "chamber",
  "hotgas",
  "ftp",
  "downcomer",
  "plumbing",
  "nozzle",
];
/** The order in which the pieces leave. */
export const STAGGER: Piece[] = [
  "nozzle",
  "downcomer",
  "controller",
  "plumbing",
  "lox",
  "ftp",
  "hotgas",
  "chamber",
  "orpb",
  "otp",
  "gimbal",
  "stand",
];
export const SPRING = { stagger: 0.035, stiffness: 64, damping: 14.2, substeps: 4 };

export const R = recorder(P, { order: STAGGER, spring: SPRING });

export interface Placing {
  name?: string;
  owner?: string;
  bias?: number;
  /** The piece that it moves with, when that is not its own. */
  ride?: Piece;
}

export const motionOf = (piece: Piece, ride: Piece = piece) => ({ piece, ride, move: PIECES[ride].move });

/** Records one drawn solid under a name of its own, and answers its first shape. */
export function put(
  piece: Piece,
  at: Point3,
  svg: string,
  drawn: AuditShape | AuditShape[],
  placing: Placing,
) {
  const name = R.nameFor(placing.name ?? `${piece}.part`);
  const shapes = [drawn].flat().map((shape) => R.solid({ ...shape, name, owner: placing.owner }));
  R.put({ name, at, svg, shapes, bias: placing.bias, ...motionOf(piece, placing.ride) });
  return shapes[0];
}

export const pieceOf = (shape: AuditShape) => shape.piece as Piece;
