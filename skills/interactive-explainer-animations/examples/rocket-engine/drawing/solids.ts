// The solids that the engine is made of. Each call draws one, and records the shape that stands for it.
import * as A from "../../../kit/audit";
import { dotsSvg, type Plan, type Point3, slabOf, type Tone } from "../../../kit/iso-kit";
import * as G from "../../../kit/lathe";
import { L, S } from "../../shared/pen";
import { along, facing, motionOf, P, type Piece, type Placing, pieceOf, put, V } from "./scene";

export const CLAMP_HALF = 0.8;
export const FAINT = { tone: "faint" } as const;

export interface Look extends Placing {
  tone?: Tone;
  /** Markup over the solid. */
  extra?: string;
}

/** How far from a ball's centre a circle of radius `r` lies on it. */
export const chord = (ball: number, r: number) => Math.sqrt(ball * ball - r * r);

export const boltsOn = (F: G.AxisFrame, s: number, r: number, count: number, size = 0.42, phase = 0) =>
  dotsSvg(G.dotsOf(F, s, r, count, P, { all: true, phase }), { size });

interface TurnedLook extends Look {
  /** Faint lines under the edge. */
  inner?: string;
  bevel?: number;
  steps?: number;
  curve?: { radius(s: number): number; slope(s: number): number };
}

export function turned(piece: Piece, F: G.AxisFrame, profile: G.Meridian, look: TurnedLook = {}) {
  const { tone = "hi", extra = "", inner = "", bevel = 0, steps, curve } = look;
  const [s0, s1] = [profile[0][0], profile[profile.length - 1][0]];
  const soft = profile.some((knot) => knot[2]);
  const rows = Math.max(...profile.map(([, r]) => r)) < 20 ? 3 : 5;
  const paths = G.solidOf(profile, F, P, { bevel, steps, smooth: soft && { rows, ...curve } });
  return put(
    piece,
    along(F.o, F.a, (s0 + s1) / 2),
    S(paths, { tone, inner: L(inner, FAINT) }) + extra,
    A.solid(F, profile, { radius: curve?.radius, curve: soft && !curve ? profile : undefined }),
    { name: `${piece}.turned${Math.round(s0)}`, ...look },
  );
}

export const drum = (piece: Piece, F: G.AxisFrame, s0: number, s1: number, r: number, look?: TurnedLook) =>
  turned(
    piece,
    F,
    [
      [s0, r],
      [s1, r],
    ],
    look,
  );

/** A solid whose radius is a smooth function of `s`. */
export function curved(
  piece: Piece,
  F: G.AxisFrame,
  s0: number,
  s1: number,
  radius: (s: number) => number,
  look: TurnedLook = {},
) {
  const profile = Array.from({ length: 13 }, (_, i): G.Knot => {
    const s = s0 + ((s1 - s0) * i) / 12;
    return i % 12 ? [s, radius(s), 1] : [s, radius(s)];
  });
  return turned(piece, F, profile, { ...look, curve: { radius, slope: slopeOf(radius) } });
}

export const slopeOf = (radius: (s: number) => number) => (s: number) =>
  (radius(s + 0.01) - radius(s - 0.01)) / 0.02;

/** The radius of a barrel that swells from `ends` to `crown`. */
export const swelling = (s0: number, s1: number, ends: number, crown: number) => (s: number) => {
  const x = ((2 * s - s0 - s1) / (s1 - s0)) * 0.9;
  const edge = Math.sqrt(1 - 0.81);
  return ends + ((crown - ends) * (Math.sqrt(Math.max(0, 1 - x * x)) - edge)) / (1 - edge);
};

interface FlangeLook extends Look {
  bolts?: number;
  boltCircle?: number;
}

export function flangeAt(
  piece: Piece,
  centre: Point3,
  axis: Point3,
  radius: number,
  thickness: number,
  look: FlangeLook = {},
) {
  const { bolts = 8, boltCircle = 0.74 * radius } = look;
  const F = G.frameAlong(centre, axis);
  const seen = bolts > 0 && Math.abs(facing(F.a)) > 0.12;
  const extra = seen ? boltsOn(F, (Math.sign(facing(F.a)) * thickness) / 2, boltCircle, bolts) : "";
  return drum(piece, F, -thickness / 2, thickness / 2, radius, { name: `${piece}.flange`, ...look, extra });
}

export function boxAt(
  piece: Piece,
  plan: Plan,
  z: number,
  height: number,
  look: Look & { bevel?: number } = {},
) {
  const { tone = "hi", extra = "", bevel = 0.5 } = look;
  const { x, y, w, d } = plan;
  return put(
    piece,
    [x + w / 2, y + d / 2, z + height / 2],
    S(slabOf(plan, z, height, P, 3, bevel), { tone }) + extra,
    A.box([x, y, z], [x + w, y + d, z + height]),
    { name: `${piece}.box`, ...look },
  );
}

export function ballAt(
  piece: Piece,
  centre: Point3,
  r: number,
  look: Look & Pick<A.BallShape, "flats"> = {},
) {
  const svg = S(G.sphereOf(centre, r, P, { steps: G.stepsFor(r, 32) }), { tone: look.tone ?? "mid" });
  return put(piece, centre, svg, A.ball(centre, r, { flats: look.flats }), {
    name: `${piece}.ball`,
    ...look,
  });
}

/** A ball on a round face. Answers where a pipe of radius `rim` leaves it for `target`. */
export function elbow(
  piece: Piece,
  face: Point3,
  normal: Point3,
  faceRadius: number,
  target: Point3,
  ball: number,
  rim: number,
  look: Placing,
) {
  const centre = along(face, normal, chord(ball, faceRadius));
  ballAt(piece, centre, ball, { tone: "hi", ...look });
  return along(centre, G.unit3(G.sub3(target, centre)), chord(ball, rim));
}

/** Where a line leaves the hosts, between a length inside them and one outside. */
function leaving(
  hosts: A.AuditShape[],
  pointAt: (length: number) => Point3,
  inside: number,
  outside: number,
) {
  const isInside = (length: number) => hosts.some((host) => A.sdf(host, pointAt(length)) < 0);
  if (!isInside(inside)) return 0;
  for (let step = 0; step < 40; step++) {
    const middle = (inside + outside) / 2;
    if (isInside(middle)) inside = middle;
    else outside = middle;
  }
  return inside;
}

interface PadLook extends Look {
  ring?: boolean;
}

const topRing = (F: G.AxisFrame, s: number, r: number) =>
  facing(F.a) > 0.15 ? L(G.circleOf(F, s, 0.55 * r, P), FAINT) : "";

/** A stub on its host's silhouette has half of its foot round the back, and that half is not drawn. */
function farFoot(piece: Piece, { o, a: axis }: G.AxisFrame, radius: number, ride?: Piece) {
  if (Math.abs(facing(axis)) > 0.01) return [];
  const size = 2 * radius;
  const centre = along(o, G.add3(axis, V), -size);
  return [A.orientedBox(centre, [axis, V, G.cross3(axis, V)], [size, size, size], motionOf(piece, ride))];
}

/** A stub whose foot follows its hosts. Answers the centre of its top. */
export function padOn(
  piece: Piece,
  host: A.AuditShape | A.AuditShape[],
  point: Point3,
  outward: Point3,
  a: number,
  h: number,
  look: PadLook = {},
) {
  const hosts = [host].flat();
  const F = G.frameAlong(point, outward);
  const startAt = (angle: number) => leaving(hosts, (s) => G.pointOf(F, s, a, angle), -2.5 * a, h);
  const lowest = Math.min(...Array.from({ length: 48 }, (_, i) => startAt((i * Math.PI) / 24)));
  put(
    piece,
    along(point, F.a, h / 2),
    S(G.saddleOf(F, a, startAt, h, P), { tone: look.tone ?? "hi" }) + (look.ring ? topRing(F, h, a) : ""),
    A.disc(F, lowest - 0.05, h, a, { seated: true, cut: [...hosts, ...farFoot(piece, F, a, look.ride)] }),
    { name: `${piece}.pad`, bias: 0.1, ...look },
  );
  return along(point, F.a, h);
}

/** A stub on a flat face, or with `host` on a curved one. Answers the centre of its outer face. */
export function boss(
  piece: Piece,
  point: Point3,
  outward: Point3,
  radius: number,
  length: number,
  look: PadLook & { host?: A.AuditShape } = {},
) {
  const full = { name: `${piece}.boss`, bias: 0.1, ring: true, ...look };
  if (look.host) return padOn(piece, look.host, point, outward, radius, length, full);
  const F = G.frameAlong(point, outward);
  drum(piece, F, 0, length, radius, { ...full, extra: full.ring ? topRing(F, length, radius) : "" });
  return along(point, F.a, length);
}

/** Where a line from a point inside the host comes out of it. */
export const surfaceOf = (host: A.AuditShape, from: Point3, outward: Point3) =>
  along(
    from,
    outward,
    leaving([host], (length) => along(from, outward, length), 0, 80),
  );

/** A port for a line: a boss of the host's own piece, where a line from `from` inside it comes out. */
export const tap = (
  host: A.AuditShape,
  from: Point3,
  outward: Point3,
  radius: number,
  length = radius + 1.2,
) =>
  boss(pieceOf(host), surfaceOf(host, from, outward), outward, radius, length, {
    host,
    ring: false,
    tone: radius < 3 ? "mid" : "hi",
  });

export interface Clamp {
  name: string;
  centre: Point3;
  axis: Point3;
  radius: number;
}

export function clampAt(piece: Piece, centre: Point3, axis: Point3, radius: number, bundle: string): Clamp {
  const F = G.frameAlong(centre, axis);
  const shape = A.disc(F, -CLAMP_HALF, CLAMP_HALF, radius, { fitting: true, anchor: false, bundle });
  const svg = S(G.disc(-CLAMP_HALF, CLAMP_HALF, radius, F, P), { tone: "mid" });
  const { name = "" } = put(piece, centre, svg, shape, { name: `${piece}.clamp`, bias: 0.3 });
  return { name, centre, axis, radius };
}

type StrutEnd = [host: A.AuditShape, point: Point3, normal: Point3];

/** A rod between two ball studs, each of which stays with its host. */
export function strut(
  piece: Piece,
  ends: [StrutEnd, StrutEnd],
  { r = 1.1, ball = 2.2, stem = 1.3, lift = 1.2 } = {},
) {
  const [from, to] = ends.map(([host, point, normal]) => {
    const stud = { name: `${pieceOf(host)}.ball-stud`, owner: `${piece}.strut.stud` };
    const face = boss(pieceOf(host), point, normal, stem, lift, { ...stud, host, ring: false });
    const centre = along(face, normal, chord(ball, stem));
    ballAt(pieceOf(host), centre, ball, { ...stud, tone: "hi" });
    return centre;
  });
  const F = G.frameAlong(from, G.sub3(to, from));
  const length = G.len3(G.sub3(to, from));
  drum(piece, F, chord(ball, r), length - chord(ball, r), r, {
    name: `${piece}.strut`,
    inner: G.arcOf(F, length / 2, r, P),
  });
}
