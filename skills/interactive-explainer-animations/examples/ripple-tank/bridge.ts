// The bridge over the tank and what hangs from it: two springs, the bar, its motor and the dippers.
import {
  cylinder,
  groupSvg,
  lineOnTop,
  type Plane,
  type Point3,
  pathOf,
  towardViewer,
} from "../../kit/iso-kit";
import { arcOf, disc, frameAlong, sphereOf } from "../../kit/lathe";
import { mix } from "../shared/numbers";
import { L, S } from "../shared/pen";
import type { Pose } from "./moving";
import { around, at, block, D, drum, livePath, screwX } from "./pieces";
import { BALL, BAR, BAR_Z, BEAM, BEAM_Z, CLAMP, LEG, MOTOR, P, XS, Z } from "./sizes";

/**
 * Draws the bridge as a list of SVG pieces, ordered from the far side (negative y) to the near
 * side, with the beam last. The bar, the motor and both dippers sit in named groups whose
 * transforms come from the pose, so the page can move them without drawing them again. Piers,
 * springs and beam stay outside those groups and keep still. The dippers are the same drawing,
 * made at y = 0 and set apart by their transforms alone.
 */
const [BAR_LOW, BAR_TOP] = BAR_Z;
const SPRING = { y: 58, r: 3, turns: 6 };
/** Of a dipper's clamp, along the bar. */
const CLAMP_HALF = 3;

/** A helix about an upright axis, in the half that faces the viewer and the half that does not. */
function vcoil([cx, cy]: Plane, r: number, z0: number, z1: number, turns: number) {
  const [vx, vy] = towardViewer(P);
  // Each turn gets 24 steps, so 6 turns make 144 steps and 145 points.
  const count = Math.round(turns * 24);
  const runs: { facing: boolean; points: Point3[] }[] = [];
  for (let i = 0; i <= count; i++) {
    const angle = (i / count) * turns * 2 * Math.PI;
    const point: Point3 = [cx + r * Math.cos(angle), cy + r * Math.sin(angle), mix(z0, z1, i / count)];
    const facing = Math.cos(angle) * vx + Math.sin(angle) * vy > 0;
    // The point closes the old run before a new one opens with it, so the two halves meet without
    // a gap. On the first round there is no run yet: nothing is pushed, and the comparison with
    // undefined opens one.
    runs.at(-1)?.points.push(point);
    if (runs.at(-1)?.facing !== facing) runs.push({ facing, points: [point] });
  }
  // A run of one point, left when the side changes at the very last step, has no length and is
  // dropped.
  const half = (front: boolean) =>
    runs
      .map(({ facing, points }) => (facing === front && points.length > 1 ? pathOf(points.map(at)) : ""))
      .join("");
  return { front: half(true), back: half(false) };
}

function spring(side: number) {
  const place: Plane = [XS, side * SPRING.y];
  const seat = BAR_TOP + 1;
  // The coil spans from its seat on the bar to the beam's underside at the bar's resting height.
  // Its back half is painted before the front, so the near wires cross over the far ones.
  const { front, back } = vcoil(place, SPRING.r, seat, BEAM_Z[0], SPRING.turns);
  return drum(place, SPRING.r, BAR_TOP, seat) + L(back) + L(front, { tone: "hi" });
}

/** A shoe on the wall's rim, and a column up to the beam. */
function pier(side: number) {
  const place: Plane = [XS, side * LEG.y];
  const shoe = Z.rim + 6;
  return block(around(place, 10, 4.5), Z.rim, shoe, 0.8, 0.5) + drum(place, 3.6, shoe, BEAM_Z[0]);
}

function beam() {
  const [, top] = BEAM_Z;
  const nut = (y: number, r: number) => drum([XS, y], r, top, top + 2.4) + D([[XS, y, top + 2.4]]);
  return [block(BEAM, BEAM_Z[0], top, 1, 0.8, { tone: "hi" })]
    .concat(nut(-LEG.y, 3.6), nut(-SPRING.y, 2.6), nut(SPRING.y, 2.6), nut(LEG.y, 3.6))
    .join("");
}

/** The bar again where it leaves a clamp toward the viewer: the clamp is painted over it, and moves along it. */
function barStub() {
  const [x0, , x1] = BAR;
  // Each edge is a pair of points: index 0 at the clamp's face, y = 3, and index 1 at y = 12, 9
  // further along the bar.
  const edge = (x: number, z: number) => [CLAMP_HALF, CLAMP_HALF + 9].map((y) => at([x, y, z]));
  const [far, ridge, low] = [edge(x0, BAR_TOP), edge(x1, BAR_TOP), edge(x1, BAR_LOW)];
  // Both faces share the ridge. Its points are taken in reverse, so that each path runs round its
  // face instead of crossing itself.
  const [top, side] = [far, low].map(([from, to]) => pathOf([from, to, ridge[1], ridge[0]], true));
  // The outline stays open at the y = 12 end, so no line is drawn across the bar where the stub
  // runs on into it.
  const outline = pathOf([far[1], far[0], ridge[0], low[0], low[1]]);
  return S({ fill: top + side, top, shades: [side], crease: pathOf(ridge), outline });
}

/** At y = 0. */
function dipper() {
  const centre = Z.water + BALL.over;
  const [low, top] = [BAR_LOW - CLAMP, BAR_TOP + 2];
  const [x0, x1] = [BAR[0] - CLAMP, BAR[2] + CLAMP];
  // The rod starts inside the ball, 0.7 of a radius above its centre, so that no gap shows between
  // them.
  const foot = centre + 0.7 * BALL.r;
  return [
    S(sphereOf([XS, 0, centre], BALL.r, P), { lit: true }),
    S(cylinder(XS, 0, 0.8, foot, low - foot, P, 12), { lit: true, crease: "none" }),
    block([x0, -CLAMP_HALF, x1, CLAMP_HALF], low, top, 0.8),
    L(lineOnTop([x0 + 0.8, 0], [x0 + 4.2, 0], top, P), { tone: "lit" }),
    barStub(),
    screwX([x1, 0, BAR_LOW + 2.4], 1.9, 4.6),
  ];
}

function motor() {
  const { from, face, r, z } = MOTOR;
  const F = frameAlong([0, 0, z], [1, 0, 0]);
  // The body stops 5.6 short of the face. A collar takes 1.4 of that and the disc at the face 1.6,
  // which leaves 2.6 of thin shaft in view.
  const end = face - 5.6;
  const round = (s0: number, s1: number, radius: number) => S(disc(s0, s1, radius, F, P), { tone: "mid" });
  return [
    block([BAR[0], -4, BAR[2], 4], BAR_TOP, z - r + 1),
    round(from - 1.6, from, 3),
    S(disc(from, end, r, F, P)),
    L(arcOf(F, from + 3, r, P) + arcOf(F, end - 3, r, P)),
    round(end, end + 1.4, 3),
    round(end + 1.4, face - 1.6, 0.9),
    S(disc(face - 1.6, face, 4.4, F, P)),
  ];
}

export function bridge({ transform, d }: Pose) {
  // The part's name is also the key of its transform in the pose. The page finds the group by that
  // name, so renaming one means renaming both.
  const moving = (part: keyof Pose["transform"], svg: string | string[]) =>
    groupSvg(svg, { "data-part": part, transform: transform[part] });
  return [
    pier(-1),
    moving("bar", block(BAR, BAR_LOW, BAR_TOP, 0, 0, { tone: "hi" })),
    spring(-1),
    moving("dipper-far", dipper()),
    moving("motor", motor()),
    livePath("eccentric", d.eccentric, "lit"),
    moving("dipper-near", dipper()),
    spring(1),
    pier(1),
    beam(),
  ];
}
