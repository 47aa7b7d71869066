/*
 * Draws the keyboard from the bench upward, and the coiled cord that joins it to the port on the
 * case. The caps are laid out from ROWS, and each carries its index in KEYS, by which the page
 * script finds the cap to move and learns which one was clicked. The cord is separate from the
 * keyboard so that it can be painted after everything it crosses.
 */
import {
  coil,
  corners,
  cylinder,
  groupSvg,
  insetPlan,
  type Plan,
  type Point3,
  pathOf,
  planOutline,
} from "../../kit/iso-kit";
import { L, S } from "../shared/pen";
import { KEYS, ROWS } from "./keys";
import { at, block, byDepth, D, FAINT, halo, P } from "./view";

const KB: Plan = { x: -76, y: 84, w: 152, d: 58, r: 4 };
const [KB_Z, KB_TOP] = [1.6, 8.6];
const U = 9.2;
/**
 * Each row in ROWS adds up to 15 units, so starting 7.5 units left of zero centres them all, from
 * x -69 to 69.
 */
const [KEYS_X, KEYS_Y] = [-7.5 * U, 88.5];
/**
 * One height for each row, tallest at the back. A new row needs an entry here.
 */
const ROW_H = [5.6, 5.2, 4.8, 4.4, 4];
const COIL = { x: 80, z: 3.6, r: 3.2, from: 44, to: 84, turns: 17 };

const caps = () =>
  ROWS.flatMap((keys, row) => {
    // Each cap is drawn 0.7 inside its cell on all sides, so neighbours stand 1.4 apart and a key
    // of width 1 is 7.8 wide. The running edge moves on by the full cell, not by the cap.
    let left = KEYS_X;
    return keys.map(([name, width]) => {
      const plan = { x: left + 0.7, y: KEYS_Y + row * U + 0.7, w: width * U - 1.4, d: U - 1.4, r: 1.4 };
      left += width * U;
      const dish = planOutline(insetPlan(plan, name === " " ? 1.8 : 1.6), KB_TOP + ROW_H[row], P, 3);
      return groupSvg([block(plan, KB_TOP, ROW_H[row], 3, 0.4), L(dish, FAINT)], {
        class: "pc-key",
        "data-key": KEYS.indexOf(name),
      });
    });
  });

export const keyboard = () =>
  [
    halo(KB, 4),
    ...byDepth(corners(KB, 8)).map(([x, y]) => S(cylinder(x, y, 2.8, 0, KB_Z, P, 16), { tone: "lo" })),
    block(KB, KB_Z, KB_TOP - KB_Z, 6, 1),
    L(planOutline({ x: KEYS_X - 1.4, y: KEYS_Y - 1.4, w: 15 * U + 2.8, d: 5 * U + 2.8, r: 2 }, KB_TOP, P, 4)),
    D(
      [
        [-72, 86.4, KB_TOP],
        [72, 86.4, KB_TOP],
      ],
      { size: 0.45 },
    ),
    ...caps(),
    block({ x: 76, y: 90, w: 4, d: 4, r: 1.5 }, 2.5, 4, 4),
  ].join("");

/**
 * The far halves of the loops go down first and the near halves over them, which makes the coil
 * read as round. The leads meet the coil at x + r, its outer side, and the last one ends at the
 * middle of the jack's outer face, (80, 92, 4.5).
 */
export function cord() {
  const { x, z, r, from, to, turns } = COIL;
  const { back, front } = coil(from, to, [x, z], r, turns, "y", P, 16);
  const style = { tone: "mid", className: "pc-cord" } as const;
  const lead = (...points: Point3[]) => L(pathOf(points.map(at)), style);
  return [
    lead([72.4, 32, 12.5], [76, 34, 11.4], [79, 37.5, 8], [81.6, 41, 5.2], [x + r, from, z]),
    L(back, { ...style, tone: "lo" }),
    L(front, style),
    lead([x + r, to, z], [82.6, 87, 3.8], [82.4, 91.4, 4.4], [80, 92, 4.5]),
  ].join("");
}
