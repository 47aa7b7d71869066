// What the engine hangs from: beam, crosshead, load cell and the two actuators.
import * as A from "../../../kit/audit";
import {
  cylinder,
  dotsSvg,
  extrude,
  fadedSvg,
  knurl,
  type Plane,
  type Point3,
  segment,
  sideArc,
} from "../../../kit/iso-kit";
import * as G from "../../../kit/lathe";
import { L, penFor, S } from "../../shared/pen";
import { LUG_BALL, LUGS } from "./core";
import { tubeItems } from "./lines";
import { along, BEAM_H, BEAM_Z, dir, facing, P, put, R, RIGHT, TOP, UP, Z_EXIT } from "./scene";
import { ballAt, boss, boxAt, chord, drum, FAINT, turned } from "./solids";

const { D } = penFor(P);
const [BEAM_END, BEAM_HALF] = [196, 14];
/**
 * The crosshead is 8 thick, so from here its top just meets the beam's underside.
 */
const CROSSHEAD_Z = BEAM_Z - 8;
const CELL_R = 12.6;
const CLEVIS_BALL = 4;
/** From an actuator's axis to its motor's. */
const MOTOR = 10.9;
const MID = { tone: "mid" } as const;

function beam() {
  const top = BEAM_Z + BEAM_H;
  // Turns beam coordinates into a point: length runs along the -45 degree direction, across is
  // square to it, and the height is the beam's top unless given.
  const on = (length: number, across: number, z = top) =>
    along(along([0, 0, z], dir(-45), length), dir(45), across);
  // The corners go round the outline in order; listed row by row, they would give a plan that
  // crosses itself.
  const plan = [
    [-1, -1],
    [1, -1],
    [1, 1],
    [-1, 1],
  ].map(([a, b]) => on(a * BEAM_END, b * BEAM_HALF).slice(0, 2) as Plane);
  // Offsets centred on zero: 7 at a pitch of 56 run from -168 to 168, which stays inside the
  // beam's half length of 196.
  const spaced = (count: number, pitch: number) =>
    Array.from({ length: count }, (_, i) => (i - (count - 1) / 2) * pitch);
  const svg = [
    S(extrude(plan, BEAM_Z, BEAM_H, P, { bevel: 0.9 }), MID),
    L([-9, 9].map((across) => segment(on(-BEAM_END, across), on(BEAM_END, across), P)).join("")),
    L(
      spaced(7, 56)
        .map((length) => segment(on(length, BEAM_HALF, BEAM_Z), on(length, BEAM_HALF), P))
        .join(""),
      FAINT,
    ),
    D(
      spaced(12, 32).flatMap((length) => [on(length, -8.5), on(length, 8.5)]),
      { size: 0.45 },
    ),
  ];
  put("stand", [0, 0, BEAM_Z], svg.join(""), A.extruded(plan, BEAM_Z, BEAM_H), {
    name: "stand.beam",
    bias: 200,
  });
}

function loadCell() {
  const bolts = dotsSvg(G.dotsOf(A.FLOOR, BEAM_Z, 29.5, 16, P, { fade: [-0.2, 0.4] }));
  const head = S(cylinder(0, 0, 34, CROSSHEAD_Z, 8, P, 72, 0.8), MID) + bolts;
  put("stand", [0, 0, CROSSHEAD_Z], head, A.cylinder(0, 0, 34, CROSSHEAD_Z, 8), {
    name: "stand.crosshead",
    bias: 60,
  });

  // The cell fills whatever gap is left between the engine's top and the crosshead, so its height
  // follows if either moves.
  const foot = Z_EXIT + TOP;
  const svg = [
    S(cylinder(0, 0, CELL_R, foot, CROSSHEAD_Z - foot, P, 40), MID),
    L(knurl(0, 0, CELL_R, foot + 4, foot + 10, 40, P, 0)),
    L([4, 10, 11.5].map((up) => sideArc(0, 0, CELL_R, foot + up, P)).join(""), FAINT),
  ];
  const shape = A.cylinder(0, 0, CELL_R, foot, CROSSHEAD_Z - foot);
  const host = put("stand", [0, 0, foot], svg.join(""), shape, { name: "stand.loadcell", bias: 50 });
  const side = along([0, 0, foot + 7], RIGHT, CELL_R);
  const gland = boss("stand", side, RIGHT, 2, 4, { ...MID, host, name: "stand.gland", bias: 61 });
  const corner = along(side, RIGHT, 11);
  // The cable leaves level, then climbs straight to the crosshead's underside. The corner is 12.6
  // + 11 = 23.6 from the axis, so the climb ends beneath the crosshead, whose radius is 34.
  const route = G.fillet([gland, corner, [corner[0], corner[1], CROSSHEAD_Z]], 4, 12);
  tubeItems("stand", route, 0.62, {
    ...MID,
    name: "stand.loadcell-cable",
    maxLength: 60,
    spacing: 1,
    bias: 61,
  });
}

function actuator(angle: number, eye: Point3) {
  // The name is asked for once per actuator and shared as owner, which ties its parts together.
  const owner = R.nameFor("stand.actuator");
  const part = (name: string) => ({ name: `${owner}.${name}`, owner });
  // The ball hangs just under the mount, which is 3 thick, so its centre is 3 + 4 = 7 below the
  // beam. The lug angles, -45 and 135, follow the beam, which keeps the pivot under it.
  const pivot = along([0, 0, BEAM_Z - 3 - CLEVIS_BALL], dir(angle), 92);
  const axis = G.unit3(G.sub3(eye, pivot));
  // This cross product would vanish for a vertical axis. The pivot is 92 out and the eye 36, so
  // the actuator leans and the side is well defined.
  const side = G.unit3(G.cross3(axis, UP));
  const F = G.frameOf(pivot, axis, side, G.cross3(axis, side));
  const motor = { ...F, o: along(pivot, side, MOTOR) };
  // One distance both cuts the ball flat and starts the clevis, so the two meet at the same plane.
  const clevis = chord(CLEVIS_BALL, 3);

  boxAt("stand", { x: pivot[0] - 5, y: pivot[1] - 5, w: 10, d: 10, r: 1 }, BEAM_Z - 3, 3, {
    ...part("mount"),
    ...MID,
    bevel: 0.4,
  });
  // The cap that lies inside the clevis is not there to be seen.
  ballAt("stand", pivot, CLEVIS_BALL, { ...part("pivot"), tone: "hi", flats: [[...axis, clevis]] });
  drum("stand", F, clevis, 9, 3, { ...part("clevis"), ...MID });
  turned(
    "stand",
    F,
    [
      [9, 6.2],
      [11, 6.6],
      [13, 6.6],
    ],
    part("head"),
  );
  // The gearbox spans 13 to 15 along the axis; the dots go on whichever end faces the viewer.
  const face = facing(axis) > 0 ? 15 : 13;
  // The audit gets the outline as a disc at each end and a box between their centres. The box is
  // only as wide as the smaller disc, 5 each way, so it does not claim room outside the drawn
  // shape.
  put(
    "stand",
    along(pivot, axis, 14),
    S(G.prismOf(F, G.stadium(7.4, 5, MOTOR), 13, 15, P)) + D([F, motor].map(({ o }) => along(o, axis, face))),
    [
      A.disc(F, 13, 15, 7.4),
      A.disc(motor, 13, 15, 5),
      A.orientedBox(along(along(pivot, axis, 14), side, MOTOR / 2), [axis, side, F.v], [1, MOTOR / 2, 5]),
    ],
    part("gearbox"),
  );
  const inner = [21, 27, 32].map((s) => G.arcOf(F, s, 6.6, P)).join("");
  turned(
    "stand",
    F,
    [
      [15, 6.6],
      [35, 6.6],
      [37, 6.2],
      [39, 4],
    ],
    { ...part("barrel"), inner },
  );
  const extra = fadedSvg(G.ribsOf(motor, 15, 29, 4.2, 14, P, { fade: [0.1, 0.55] }));
  drum("stand", motor, 15, 29, 4.2, { ...part("motor"), extra, bias: -0.5 });
  // Distances run from the pivot, so the rod starts at the barrel's end, 39, and stops short of
  // the eye's centre, at the ball's surface.
  drum("stand", F, 39, G.len3(G.sub3(eye, pivot)) - chord(LUG_BALL, 2.1), 2.1, part("rod"));
  ballAt("stand", eye, LUG_BALL, { ...part("eye"), tone: "hi" });
}

export function head() {
  beam();
  loadCell();
  for (const { angle, eye } of LUGS) actuator(angle, eye);
}
