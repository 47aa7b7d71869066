// The magnetic base, its post, and the arm that holds the dial.
import {
  cylinder,
  insetPlan,
  lineOnTop,
  type Plan,
  type Point3,
  planOutline,
  sideArc,
  slabOf,
} from "../../kit/iso-kit";
import { L, S } from "../shared/pen";
import { block, D, knob, MID, P, PLAIN, POST, POST_TOP } from "./view";

const MAG: Plan = { x: -112, y: -20, w: 44, d: 40, r: 3 };
const MAG_H = 24;
/**
 * The underside of the arm. The clamp, from 96 to 108, the dial's lug and the thumb screw are all
 * measured from it, so they move together.
 */
const CLAMP_Z = 100;

function magneticBase() {
  // The upper half is slightly smaller, which leaves a narrow step around the base at height 11.
  const upper = insetPlan(MAG, 0.8);
  return [
    block(MAG, 0, 11, 6, 0.8),
    block(upper, 11, MAG_H - 11, 6, 0.8),
    L(planOutline(insetPlan(MAG, 3), MAG_H, P), { tone: "faint" }),
    D(
      [
        [-107, -15, MAG_H],
        [-107, 15, MAG_H],
        [-73, -15, MAG_H],
      ],
      { size: 0.45 },
    ),
    knob([-80, 8], 6, MAG_H, 4, 32, 36),
    L(lineOnTop([-80, 8], [-74, 8], MAG_H + 4, P), { tone: "hi" }),
    D([[-80, 8, MAG_H + 4]], { tone: "hi" }),
  ];
}

function post() {
  // Takes the heights of both ends, where cylinder() wants a start and a length.
  const round = (radius: number, from: number, to: number) =>
    cylinder(...POST, radius, from, to - from, P, 28);
  // Goes from bottom to top, so each piece covers the upper end of the one below. The rod is split
  // in two because the clamp sits around it between 96 and 108.
  return [
    S(round(5, MAG_H, MAG_H + 4), MID),
    S(round(3.2, MAG_H + 4, CLAMP_Z - 4), PLAIN),
    L([60, 80].map((z) => sideArc(...POST, 3.2, z, P)).join(""), { tone: "faint" }),
    block({ x: -105, y: -7, w: 14, d: 14, r: 2.5 }, CLAMP_Z - 4, 12, 4, 0.6),
    S(round(3.2, CLAMP_Z + 8, POST_TOP), PLAIN),
    S(round(3.8, POST_TOP, POST_TOP + 2), MID),
  ];
}

/**
 * The arm ends at x 40, flush with the lug, whose top meets its underside at 100. The lug reaches
 * 2 past the dial's edge at x 38, so no gap shows between them.
 */
const arm = () => [
  // The dial's back lug comes before the arm, which rests on it.
  block({ x: 32, y: -4, w: 8, d: 8, r: 1.5 }, 84, CLAMP_Z - 84, 3, 0.4),
  block({ x: -91, y: -3, w: 131, d: 6, r: 2 }, CLAMP_Z, 4, 4, 0.5),
  D(
    [-87, 35].map((x): Point3 => [x, 0, CLAMP_Z + 4]),
    { size: 0.45 },
  ),
];

/**
 * The shank starts at y 7, the clamp's front face, and the knob overlaps its outer end. Both are
 * centred on the clamp at x -98.
 */
const thumbScrew = () => [
  S(slabOf({ x: -99.4, y: 7, w: 2.8, d: 3, r: 0.8 }, CLAMP_Z + 1, 4, P, 2), PLAIN),
  knob([-98, 11.4], 2.6, CLAMP_Z, 6),
];

export const fixture = () => [...magneticBase(), ...post(), ...arm(), ...thumbScrew()].join("");
