/*
 * Draws the computer as one SVG group, painted in array order so that later pieces cover earlier
 * ones: plinth, case, surface marks, then the openings and the parts that stand out from the side.
 * Marks on the front are flat drawing laid onto the plane at FRONT, while marks on the side and
 * top are projected point by point. The page script depends on the data attributes set here: a
 * click inside the group switches the power, which then changes the lamp and the two rocker poses.
 */
import { groupSvg, insetPlan, type Plan, pathOf, planOutline, roundedPlan } from "../../kit/iso-kit";
import { L } from "../shared/pen";
import { type Opening, recess } from "./recess";
import { screen } from "./screen";
import { at, block, CASE, D, FAINT, FRONT, flat, halo, P, planeOf, repeat, SIDE, TOP } from "./view";

const PLINTH_H = 5;
/**
 * The seam runs over the top and down the side, 12 behind the front face.
 */
const SEAM = FRONT - 12;
const HANDLE: Plan = { x: -42, y: -55, w: 84, d: 11, r: 5.5 };
const SLOT: Opening = { x0: 8, x1: 46, z0: 45, z1: 50.5, r: 2.4, depth: 4 };
const PORT = { y: 28, z: 9 };

const onFront = (svg: string) => groupSvg(svg, { transform: planeOf(FRONT) });

/**
 * Borrows roundedPlan for an upright shape: the plan's x stands for depth along the side and its y
 * for height, and each point is then set at x = SIDE. With y -52, z0 20 and z1 30, the slot covers
 * depths -52.8 to -51.2 and heights 20 to 30.
 */
function sideSlot(y: number, z0: number, z1: number) {
  const ring = roundedPlan({ x: y - 0.8, y: z0, w: 1.6, d: z1 - z0, r: 0.8 }, 4);
  return pathOf(
    ring.map(([along, z]) => at([SIDE, along, z])),
    true,
  );
}

const vents = (count: number, z0: number, z1: number) =>
  repeat(count, (i) => sideSlot(-52 + 3.2 * i, z0, z1));

/**
 * One half stands 2.4 out and the other 0.8: the lower half for "on", the upper for "off". Both
 * poses are in the drawing, and setPower() shows one and hides the other, so no shape has to be
 * rebuilt.
 */
function rocker(pose: "on" | "off") {
  const half = (z: number, proud: boolean) =>
    block({ x: SIDE + 1.2, y: -52.5, w: proud ? 2.4 : 0.8, d: 9, r: 0.6 }, z, 5.6, 2);
  return groupSvg([half(13, pose === "on"), half(20.4, pose === "off")], {
    "data-rocker": pose,
    display: pose === "off" && "none",
  });
}

/**
 * Builds outward from the side: collar, socket, then plug. The plug's outer end is centred at x
 * 72.4, y 32, z 12.5, which is where the cord begins. The cord has those numbers written out, so
 * moving PORT means moving them too.
 */
const port = ({ y, z } = PORT) => [
  block({ x: SIDE - 0.4, y: y - 1, w: 1.4, d: 10, r: 1 }, z - 1, 9, 3, 0, { tone: "lo" }),
  block({ x: SIDE + 1, y, w: 4.4, d: 8, r: 1 }, z, 7, 3, 0.4),
  block({ x: SIDE + 5.4, y: y + 2, w: 5, d: 4, r: 1.6 }, z + 1.5, 4, 4),
  D(
    [
      [SIDE + 3.2, y + 1.6, z + 7],
      [SIDE + 3.2, y + 6.4, z + 7],
    ],
    { size: 0.4 },
  ),
];

export const computer = () =>
  groupSvg(
    [
      halo(CASE, 8),
      block(insetPlan(CASE, 3), 0, PLINTH_H, 8, 0, { tone: "lo" }),
      block(CASE, PLINTH_H, TOP - PLINTH_H, 8, 1.6),
      L(planOutline(HANDLE, TOP, P)),
      L(planOutline(insetPlan(HANDLE, 2.2), TOP, P), FAINT),
      L(
        repeat(7, (i) => planOutline({ x: -34, y: -34.7 + 3.4 * i, w: 68, d: 1.4, r: 0.7 }, TOP, P, 4)),
        FAINT,
      ),
      L(pathOf([at([CASE.x, SEAM, TOP]), at([SIDE, SEAM, TOP]), at([SIDE, SEAM, PLINTH_H])])),
      L(vents(14, 122, 156) + vents(10, 20, 30), FAINT),
      onFront(L(flat(-58, 9, 58, 166, 5), FAINT)),
      screen(),
      recess(SLOT, FRONT, { backClass: "pc-dark", back: L(`M${SLOT.x0} ${-(SLOT.z0 + 1.6)}H${SLOT.x1}`) }),
      D([[50, FRONT, 44]]),
      onFront(L(repeat(9, (i) => flat(-46.7 + 3 * i, 42, -45.3 + 3 * i, 54, 0.7, 4)))),
      groupSvg(D([[-46, FRONT, 36]], { size: 0.8, tone: "hi" }), { "data-part": "led" }),
      block({ x: SIDE, y: -54, w: 1.2, d: 12, r: 1 }, 12, 15),
      rocker("on"),
      rocker("off"),
      ...port(),
    ],
    { class: "pc-computer", "data-part": "computer" },
  );
