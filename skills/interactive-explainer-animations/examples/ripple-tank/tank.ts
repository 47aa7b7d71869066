// The tank on its legs. Its glass is only outlined, so that the paper shows through it.
import {
  corners,
  insetPlan,
  knurl,
  type Plane,
  type Point3,
  pathOf,
  planOutline,
  rise,
  roundedPlan,
  sideArc,
  sideSeam,
} from "../../kit/iso-kit";
import { lerp3 } from "../../kit/lathe";
import { L } from "../shared/pen";
import type { Rectangle } from "./model";
import { around, at, block, byDepth, D, drum } from "./pieces";
import { BEACH, INSIDE, LEG, OUTSIDE, P, planOf, Z } from "./sizes";

const [[x0, y0, x1, y1], [left, back, right, front]] = [INSIDE, OUTSIDE];
const inner = planOf(INSIDE);
const LEGS = byDepth(corners(planOf(around([0, 0], LEG.x, LEG.y))));
const HALF_WALL = (right - x1) / 2;

function leg(place: Plane) {
  const [wheel, shaft] = [12, 19];
  return [
    drum(place, 7, Z.paper, 2.5, { tone: "lo" }),
    drum(place, 2.8, 2.5, wheel),
    drum(place, 9, wheel, shaft, { tone: "hi" }),
    L(knurl(...place, 9, wheel, shaft, 26, P)),
    drum(place, LEG.r, shaft, Z.rail),
    L(sideArc(...place, LEG.r, shaft + 14, P)),
  ].join("");
}

function rails() {
  return [
    block([left, back, x0, front], Z.rail, Z.bed),
    block([x0, back, x1, y0], Z.rail, Z.bed),
    block([x0, y1, x1, front], Z.rail, Z.bed),
    block([x1, back, right, front], Z.rail, Z.bed),
  ];
}

/** It slopes from the water line at the walls down to the floor. */
function beach() {
  const high = roundedPlan(inner).map((point): Point3 => [...point, Z.water]);
  const low = roundedPlan(insetPlan(inner, BEACH)).map((point): Point3 => [...point, Z.floor]);
  const slopes = high.map((_, i) => {
    const next = (i + 1) % high.length;
    const d = pathOf([high[i], high[next], low[next], low[i]].map(at), true);
    const pores = Array.from({ length: 64 }, (_, j) => {
      const along = (j + 0.5) / 64;
      return lerp3(
        lerp3(high[i], high[next], along),
        lerp3(low[i], low[next], along),
        0.25 + 0.5 * ((j * 0.618) % 1),
      );
    });
    return `<path class="iso-shade" data-shade="${i % 2 ? 3 : 2}" d="${d}"/>${L(d)}${D(pores, { size: 0.45, tone: "lo" })}`;
  });
  return slopes.join("");
}

/** Between two corner posts. */
function glassWall(wall: Rectangle) {
  const plan = planOf(wall);
  const joints = corners(plan)
    .slice(1)
    .map((corner) => rise(corner, Z.bed, Z.rim, P));
  return L(sideSeam(plan, Z.floor, P) + joints.join("")) + L(planOutline(plan, Z.rim, P), { tone: "mid" });
}

const cornerPost = (place: Plane) =>
  block(around(place, HALF_WALL), Z.bed, Z.top, 0, 0, { tone: "hi" }) + D([[...place, Z.top]]);

export const tank = () => [
  ...LEGS.map(leg),
  ...rails(),
  cornerPost(LEGS[0]),
  beach(),
  glassWall([left, y0, x0, y1]),
  glassWall([x0, back, x1, y0]),
  ...LEGS.slice(1, 3).map(cornerPost),
  glassWall([x0, y1, x1, front]),
  glassWall([x1, y0, right, y1]),
];

/** It stands before the water, so it belongs over the water's layer. */
export const nearCorner = () => cornerPost(LEGS[3]);
