// The still layer behind the plume: deck, flame cone, deluge ring and columns.
import { FLOOR } from "../../../kit/audit";
import {
  corners,
  cylinder,
  dotsSvg,
  lineOnTop,
  type Plane,
  type Point3,
  ring,
  sideSeam,
  slabOf,
} from "../../../kit/iso-kit";
import * as G from "../../../kit/lathe";
import { tubePieces, tubeSvg } from "../../../kit/tube";
import { benchSvg } from "../../shared/bench";
import { L, penFor, S } from "../../shared/pen";
import { BEAM_Z, COLUMN, COLUMN_AT, CONE_TIP, facing, P } from "./scene";
import { boltsOn, FAINT } from "./solids";

const { D } = penFor(P);
const HALF = 142;
/**
 * Pairs of height and radius, from the bottom up. The foot stands on the round plate, whose top is
 * at 4 and whose radius is 56; the plate's bolts at 52 fall between its rim and the cone's foot at
 * 48.
 */
const CONE: G.Meridian = [
  [4, 48],
  [8, 43],
  [13, 35],
  [19, 25],
  [25, 14.5],
  [29.5, 6],
  [CONE_TIP, 2],
];
const RING = { radius: 68, z: 6.4, tube: 2.1 };
const MID = { tone: "mid" } as const;

const square = ([x, y]: Plane, half: number, r: number) => ({
  x: x - half,
  y: y - half,
  w: 2 * half,
  d: 2 * half,
  r,
});

function floor() {
  const edge = HALF - 5;
  const seams = [-92, 92].map(
    (at) => lineOnTop([at, -edge], [at, edge], 0, P) + lineOnTop([-edge, at], [edge, at], 0, P),
  );
  return [
    benchSvg(P, {
      plan: square([0, 0], HALF, 8),
      thickness: 12,
      footHeight: 12,
      footInset: 16,
      footRadius: 8,
      padRadius: 11,
      padHeight: 2.4,
    }),
    L(seams.join(""), FAINT),
    L(ring(0, 0, 84, 0, P, 96), FAINT),
  ];
}

function deluge() {
  const circle = G.arcPoints(FLOOR, RING.z, RING.radius, 0, 2 * Math.PI, 180);
  const chunks = tubePieces(circle, RING.tube, P, { closed: true, maxLength: 30, spacing: 1.5 });
  // The arc goes a full turn, so its first and last points coincide; dropping the first avoids two
  // stools in one place.
  const stools = G.arcPoints(FLOOR, 0, RING.radius, 0.2, 0.2 + 2 * Math.PI, 12).slice(1);
  const depth = ([x, y]: Point3) => facing([x, y, 0]);
  // Stools come before the tube in each half because they reach 4.9 while the tube's underside is
  // at 6.4 - 2.1 = 4.3, so the tube has to be painted over their tops.
  const half = (side: number) => [
    ...stools
      .filter((at) => depth(at) * side > 0)
      .map(([x, y]) => S(cylinder(x, y, 1.8, 0, RING.z - 1.5, P, 16), MID)),
    ...chunks.filter(({ mid }) => depth(mid) * side > 0).map((chunk) => tubeSvg(chunk, MID)),
  ];
  return {
    far: half(-1),
    near: [...half(1), dotsSvg(G.dotsOf(FLOOR, RING.z + RING.tube, RING.radius, 48, P, { least: -0.55 }))],
  };
}

function column(at: Plane) {
  const [plate, shaft] = [square(at, COLUMN / 2 + 4, 2), square(at, COLUMN / 2, 1.6)];
  const heights = Array.from({ length: 7 }, (_, i) => 64 * (i + 1));
  // Rivets sit 3 above and below a seam, on the column's +x and +y faces only: 7 heights by 3
  // places by 2 rows by 2 faces makes 84.
  const rivets = heights.flatMap((z) =>
    [-7, 0, 7].flatMap((by) =>
      [-3, 3].flatMap((up): Point3[] => [
        [at[0] + COLUMN / 2, at[1] + by, z + up],
        [at[0] + by, at[1] + COLUMN / 2, z + up],
      ]),
    ),
  );
  // Listed from the ground up, as later parts paint over earlier ones. The shaft starts at 4 and
  // is BEAM_Z - 8 tall, so it ends where the cap begins, and the cap ends at the beam's underside.
  return [
    S(slabOf(plate, 0, 4, P, 4, 0.5), MID),
    D(corners(plate, 2.2).map(([x, y]): Point3 => [x, y, 4])),
    S(slabOf(shaft, 4, BEAM_Z - 8, P, 4), MID),
    L(heights.map((z) => sideSeam(shaft, z, P, 4)).join("")),
    D(rivets, { tone: "lo" }),
    S(slabOf(square(at, COLUMN / 2 + 1.5, 2), BEAM_Z - 4, 4, P, 4, 0.5), MID),
  ];
}

export function deck() {
  // The ring is split so that the cone can be painted between its halves: over the far one and
  // under the near one.
  const { far, near } = deluge();
  return [
    ...floor(),
    ...far,
    S(cylinder(0, 0, 56, 0, 4, P, 96, 0.8), MID),
    boltsOn(FLOOR, 4, 52, 36),
    S(G.solidOf(CONE, FLOOR, P), { tone: "mid", crease: "lo" }),
    ...near,
    ...COLUMN_AT.flatMap(column),
  ];
}
