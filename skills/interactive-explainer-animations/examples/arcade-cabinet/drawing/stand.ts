// What is painted before the cabinet: the bench, and the tray of quarters.
import * as A from "../../../kit/audit";
import { cylinder, groupSvg, insetPlan, type Plan, planOutline, ring, slabOf } from "../../../kit/iso-kit";
import { benchSvg } from "../../shared/bench";
import { L, S } from "../../shared/pen";
import { DATA, P } from "../layout";
import { D, parts, R, Z } from "./items";

/**
 * The slab recorded below starts at z -10 and is 10 thick, so its top is z 0, the level on which
 * the cabinet's feet and the tray stand.
 */
const BENCH: Plan = { x: -98, y: -18, w: 184, d: 236, r: 10 };
const LABEL: Plan = { x: 34, y: 192, w: 34, d: 9, r: 1.2 };
const TRAY_R = 9;
const TRAY_TOP = 1.6;

/**
 * Returns markup in painting order instead of putting items into the recorder. Just the bench is
 * recorded, as the ground solid.
 */
export function stand() {
  R.solid(A.slab(BENCH, -10, 10, { name: "bench", ground: true }));
  const { x, y, step, count } = DATA.tray;
  const tray = cylinder(x, y, TRAY_R, 0, TRAY_TOP, P, 40, 0.6);
  // Coins start 0.2 above the tray and climb by `step`. `data-stack` counts from 0 at the bottom.
  const quarters = Array.from({ length: count }, (_, i) =>
    groupSvg(parts.coin([x, y, TRAY_TOP + 0.2 + step * i], Z, 1.3 * i, { lit: false }), { "data-stack": i }),
  );
  // The halo reuses the tray's own fill path and must come before the tray, which is then painted
  // over it.
  return [
    benchSvg(P, { plan: BENCH, thickness: 10, footHeight: 5 }),
    S(slabOf({ x: -78, y: 206, w: 144, d: 3, r: 1.5 }, 0, 0.6, P, 3), { tone: "lo", crease: "none" }),
    S(slabOf(LABEL, 0, 0.8, P, 3), { tone: "lo", crease: "none" }),
    L(planOutline(insetPlan({ ...LABEL, x: LABEL.x + 4, w: LABEL.w - 8 }, 2), 0.8, P), { tone: "faint" }),
    D([
      [LABEL.x + 3, 196.5, 0.8],
      [LABEL.x + LABEL.w - 3, 196.5, 0.8],
    ]),
    `<path class="iso-halo" d="${tray.fill}"/>`,
    groupSvg([S(tray, { tone: "mid" }), L(ring(x, y, TRAY_R - 2.4, TRAY_TOP, P, 32)), ...quarters], {
      "data-part": "tray",
    }),
  ];
}
