/*
 * Draws the screen as two openings, one inside the other: a shallow bezel, and in its back the
 * deeper glass with the picture on it. The picture's group, the beam and the dot carry the
 * data-part names by which the page script finds them and plays the power changes.
 */
import { type Flat, groupSvg, pathOf } from "../../kit/iso-kit";
import { L } from "../shared/pen";
import { type Opening, recess } from "./recess";
import { FRONT, flat, repeat } from "./view";

const BEZEL: Opening = { x0: -48, x1: 48, z0: 68, z1: 158, r: 6, depth: 1.6 };
const CRT: Opening = { x0: -40, x1: 40, z0: 77, z1: 150, r: 8, depth: 5 };
/**
 * The height to which the picture collapses, (77 + 150) / 2 = 113.5. The page script gets it too,
 * because it scales about the same line.
 */
export const CRT_MID = (CRT.z0 + CRT.z1) / 2;
export const TEXT_X = CRT.x0 + 8;
const EMBLEM_H = 19;

/** A cube's three faces, as shares of the emblem's height from its lower left corner. */
const CUBE: Flat[][] = [
  [
    [0.63, 1],
    [1.07, 0.78],
    [0.63, 0.56],
    [0.19, 0.78],
  ],
  [
    [0.15, 0.71],
    [0.59, 0.49],
    [0.59, 0],
    [0.15, 0.22],
  ],
  [
    [0.67, 0.49],
    [1.11, 0.71],
    [1.11, 0.22],
    [0.67, 0],
  ],
];

function picture() {
  // Heights are negated because flat drawing counts downward. The emblem stands 2 above the tube's
  // middle, from 115.5 to 134.5.
  const emblem = CUBE.map((face) =>
    pathOf(
      face.map(([x, z]) => [(x - 0.61) * EMBLEM_H, -(CRT_MID + 2 + z * EMBLEM_H)]),
      true,
    ),
  );
  // 45 lines, 1.6 apart, run from height 78.2 to 148.6, which stays inside the glass at 77 to 150.
  const scan = repeat(45, (k) => pathOf([CRT.x0, CRT.x1].map((x) => [x, -(78.2 + 1.6 * k)])));
  // The beam and dot sit outside the "crt" group, so they keep their own size while that group is
  // squeezed flat.
  return [
    groupSvg(
      [
        `<path class="pc-glow" d="${flat(-30, 85, 30, 142, 26, 10)}"/>`,
        `<path class="pc-scan" d="${scan}"/>`,
        `<path class="pc-logo" d="${emblem.join("")}"/>`,
        `<text class="pc-text" data-part="text" x="${TEXT_X}" y="-91" font-size="5.2">&gt; </text>`,
        '<rect class="pc-cursor" data-part="cursor" x="-25.4" y="-95.2" width="3" height="5"/>',
      ],
      { "data-part": "crt", transform: "" },
    ),
    `<path class="pc-beam" data-part="beam" opacity="0" d="M-36 ${-CRT_MID}H36"/>`,
    `<circle class="pc-dot" data-part="dot" opacity="0" cy="${-CRT_MID}" r="1.4"/>`,
    L("M-34 -134Q-33 -143 -24 -144", { free: true }),
  ].join("");
}

export function screen() {
  // The glass starts at the bezel's back, 1.6 behind the case front, and goes 5 deeper, so the
  // picture lies 6.6 behind the front.
  const nested = recess(CRT, FRONT - BEZEL.depth, { backClass: "pc-glass", back: picture() });
  return recess(BEZEL, FRONT, { backClass: "pc-bezel", nested });
}
