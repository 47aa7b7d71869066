// What stands on the base plate: the paper, the control box, the post, and the lamp on its arm.
import {
  corners,
  faceTextSvg,
  groupSvg,
  iso,
  knurl,
  type Plane,
  type Point3,
  radialTicks,
  ring,
  sideArc,
  sideSeam,
  topMatrix,
} from "../../kit/iso-kit";
import { disc, frameAlong, solidOf } from "../../kit/lathe";
import { benchSvg } from "../shared/bench";
import { radians } from "../shared/numbers";
import { L, S } from "../shared/pen";
import { DATA } from "./data";
import { patternOf, type RippleState } from "./model";
import { DIAL_SWING, KNOB_H, METER_H, type Pose } from "./moving";
import { around, block, D, drum, livePath, screwX } from "./pieces";
import {
  BASE,
  BASE_ROUND,
  BOX,
  BOX_TOP,
  KNOB,
  LAMP,
  METER,
  MOUTH,
  P,
  PAPER,
  PAPER_ROUND,
  POST,
  planOf,
  Z,
} from "./sizes";

const POST_AT: Plane = [POST.x, POST.y];
const ARM = { z: 638, r: 3, clamp: 8.5, half: 8 };
const HOUSING = { r: 8.5, from: 628, to: 650 };

export function table(start: RippleState) {
  const { crests, nodal } = patternOf(start, DATA.pattern, (point) => iso(point, P), DATA.phase);
  return [
    benchSvg(P, {
      plan: planOf(BASE, BASE_ROUND),
      thickness: 12,
      footHeight: 10,
      bevel: 2.4,
      footInset: 20,
      footRadius: 11,
      padRadius: 14,
      padHeight: 3,
      lineInset: 6,
      screwInset: 13,
      screwRadius: 4,
    }),
    block(PAPER, 0, Z.paper, PAPER_ROUND, 0, { tone: "mid", crease: "none" }),
    groupSvg([livePath("crests", crests, "mid"), livePath("nodal", nodal, "hi")], { class: "rt-pattern" }),
  ];
}

function scale([x, y]: Plane, r: number, z: number, lengths: [number, number]) {
  const { minor, major } = radialTicks(
    x,
    y,
    r,
    20,
    5,
    z,
    lengths,
    P,
    radians(-DIAL_SWING),
    radians(2 * DIAL_SWING),
  );
  return L(minor) + L(major, { tone: "mid" });
}

export function controlBox({ d }: Pose) {
  const plan = planOf(BOX, 4);
  const [face, knobTop] = [BOX_TOP + METER_H, BOX_TOP + KNOB_H];
  return [
    block(BOX, 0, BOX_TOP, plan.r, 1.2, { tone: "hi" }) +
      L(sideSeam(plan, BOX_TOP - 6, P, 4)) +
      D(corners(plan, 4.5).map((point): Point3 => [...point, BOX_TOP])),
    drum(METER, 14, BOX_TOP, face) +
      L(ring(...METER, 12.4, face, P)) +
      scale(METER, 12.4, face, [1.8, 3.2]) +
      faceTextSvg(topMatrix([METER[0], METER[1] + 9.6], face, P), "Hz", { size: 5.5, anchor: "middle" }) +
      livePath("needle", d.needle, "lit") +
      D([[...METER, face]], { size: 0.9, tone: "hi" }),
    scale(KNOB, 13, BOX_TOP, [1.8, 3.2]) +
      drum(KNOB, 8.6, BOX_TOP, BOX_TOP + 1.6) +
      drum(KNOB, 6.6, BOX_TOP + 1.6, knobTop, { tone: "hi" }) +
      L(knurl(...KNOB, 6.6, BOX_TOP + 1.6, knobTop, 20, P)) +
      livePath("pointer", d.pointer, "lit"),
  ];
}

/** Up to the arm's clamp. */
export function post() {
  const bolts = corners(planOf(around(POST_AT, 6.2))).map((point): Point3 => [...point, 4]);
  return [
    drum(POST_AT, 11, 0, 4) + D(bolts),
    drum(POST_AT, 6.8, 4, 24),
    drum(POST_AT, POST.r, 24, ARM.z - ARM.half),
  ];
}

export function lamp() {
  const [x, y, z] = LAMP;
  const axis: Plane = [x, y];
  const { r, from, to } = HOUSING;
  const shade = solidOf(
    [
      [0, MOUTH],
      [2, MOUTH],
      [from - z, r],
    ],
    frameAlong(LAMP, [0, 0, 1]),
    P,
  );
  const toPost = frameAlong([x, y, ARM.z], [POST.x - x, POST.y - y, 0]);
  const reach = Math.hypot(POST.x - x, POST.y - y);
  const shining = (d: string) => L(d, { tone: "lit", className: "rt-shine" });
  return [
    S(shade) + shining(sideArc(x, y, MOUTH, z, P)),
    drum(axis, r, from, to, { tone: "hi" }) +
      L(knurl(x, y, r, to - 7, to - 2, 18, P, 0)) +
      L([to - 7, to - 2].map((height) => sideArc(x, y, r, height, P)).join("")) +
      shining(knurl(x, y, r, to - 7, to - 2, 18, P, 0)),
    drum(axis, 4, to, to + 4),
    S(disc(r - 0.4, reach - ARM.clamp + 1, ARM.r, toPost, P), { tone: "mid" }),
    drum(POST_AT, ARM.clamp, ARM.z - ARM.half, ARM.z + ARM.half, { tone: "hi" }),
    screwX([POST.x + ARM.clamp, POST.y, ARM.z], 5, 11),
    drum(POST_AT, POST.r, ARM.z + ARM.half, POST.top),
  ];
}
