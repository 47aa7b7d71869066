// What never moves: the base on its feet, the posts, the door plate with its window, and the index.
import * as A from "../../kit/audit";
import {
  corners,
  cylinder,
  extrude,
  groupSvg,
  haloOf,
  insetPlan,
  onTop,
  type Plane,
  type Point3,
  pathOf,
  planOutline,
  ring,
  roundedPlan,
  SHADES,
  sideSeam,
  slabOf,
  towardViewer,
} from "../../kit/iso-kit";
import { clamp } from "../shared/numbers";
import { L, penFor, S } from "../shared/pen";
import { polar } from "./frames";
import {
  BASE,
  BASE_H,
  DIAL_R,
  FOOT_H,
  INDEX_AT,
  LOCK_Z0,
  P,
  PLATE,
  PLATE_Z0,
  PLATE_Z1,
  WHEEL_AT,
  WINDOW,
} from "./sizes";
import { putStill, withMaterial } from "./stage";

const { at, D, byDepth } = penFor(P);
/**
 * The plan direction toward the eye. Its dot product with a point or a wall's normal is positive
 * on the viewer's side; the posts' layers and the window's walls are both chosen by that sign.
 */
const [towardX, towardY] = towardViewer(P);
const FLOOR = -BASE_H - FOOT_H;
/**
 * The posts and the screws drawn on the plate share these points, so a screw stays above its post
 * if the inset changes.
 */
const PLATE_SCREWS = corners(PLATE, 12);

const screwRings = (points: Plane[], r: number, z: number, steps: number) =>
  L(points.map(([x, y]) => ring(x, y, r, z, P, steps)).join(""));
const screwDots = (points: Plane[], z: number) => D(points.map((point): Point3 => [...point, z]));

export const baseHalo = () => `<path class="iso-halo" d="${haloOf(BASE, FLOOR, BASE_H, P)}"/>`;

export function base(R: A.AuditRecorder) {
  for (const [x, y] of byDepth(corners(BASE, 22))) {
    // A foot is a wide pad from z = -12 to -10.4 with a narrower leg on it up to -7, the underside
    // of the base. The two heights add up to FOOT_H, so a thicker pad shortens the leg and leaves
    // no gap.
    const [pad, leg] = [FLOOR + 1.6, FOOT_H - 1.6];
    putStill(R, {
      name: `stand.foot.${x}.${y}`,
      at: [x, y, FLOOR],
      svg:
        S(cylinder(x, y, 7, FLOOR, 1.6, P, 28), { tone: "lo" }) +
        S(cylinder(x, y, 5.4, pad, leg, P, 28), { tone: "mid" }),
      shapes: [A.cylinder(x, y, 7, FLOOR, 1.6, { ground: true }), A.cylinder(x, y, 5.4, pad, leg)],
    });
  }
  const screws = corners(BASE, 7);
  putStill(R, {
    name: "stand.base",
    at: [0, 0, -BASE_H],
    bias: 4,
    svg: [
      S(slabOf(BASE, -BASE_H, BASE_H, P, 8, 1.6), { tone: "mid" }),
      L(sideSeam(BASE, -BASE_H + 4, P), { tone: "faint" }),
      screwRings(screws, 2.1, 0, 16),
      screwDots(screws, 0),
    ].join(""),
    shapes: [A.slab(BASE, -BASE_H, BASE_H, { ground: true })],
  });
}

/**
 * Posts on the viewer's side of the dial's axis go to the plate's layer, "mid", and the others to
 * "back". The split is taken through the origin, not through the plate's centre, which lies at x =
 * 22.
 */
export function backPosts(R: A.AuditRecorder) {
  for (const [x, y] of byDepth(PLATE_SCREWS)) {
    putStill(R, {
      name: `stand.post.${x}.${y}`,
      layer: x * towardX + y * towardY > 0 ? "mid" : "back",
      at: [x, y, 0],
      svg: S(cylinder(x, y, 3.4, 0, PLATE_Z0, P, 28), { tone: "mid", crease: "none" }),
      shapes: [A.cylinder(x, y, 3.4, 0, PLATE_Z0)],
    });
  }
  // One washer under each axis, from the base's top up to LOCK_Z0.
  for (const [name, [x, y], r] of [
    ["dial", [0, 0], 4.2],
    ["wheel", WHEEL_AT, 6.4],
  ] as const) {
    putStill(R, {
      name: `stand.washer.${name}`,
      at: [x, y, 0],
      svg: S(cylinder(x, y, r, 0, LOCK_Z0, P, 32), { tone: "lo" }),
      shapes: [A.cylinder(x, y, r, 0, LOCK_Z0)],
    });
  }
}

/** Only the window's far walls face the viewer. */
function windowWalls(outline: Plane[]) {
  // One path string for each shade, so that walls of equal light share one element. Shades that no
  // wall uses stay empty and yield no element.
  const shades: string[] = Array(SHADES).fill("");
  let bottom = "";
  for (const [i, a] of outline.entries()) {
    const b = outline[(i + 1) % outline.length];
    const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
    // The edge's direction turned a quarter: an edge along +x has the normal (0, 1). Whether it
    // points into the hole depends on the order of the outline's points, and a reversed outline
    // would pick the near walls instead.
    const [nx, ny] = [(a[1] - b[1]) / length, (b[0] - a[0]) / length];
    // Written as a negated test so that a zero-length edge, whose normal is NaN, is skipped too.
    if (!(nx * towardX + ny * towardY > 1e-9)) continue;
    // The sideways part of the normal, from -1 to 1, is spread over the shades. A wall square to
    // the viewer gets the middle one; a value of exactly 1 would land on SHADES, hence the clamp
    // below.
    const light = Math.floor(((ny * towardX - nx * towardY + 1) / 2) * SHADES);
    // Runs back from b to a, so that after the upper edge from a to b the quad closes without
    // crossing itself.
    const low = [at([...b, PLATE_Z0]), at([...a, PLATE_Z0])];
    shades[clamp(light, 0, SHADES - 1)] += pathOf([at([...a, PLATE_Z1]), at([...b, PLATE_Z1]), ...low], true);
    bottom += pathOf(low);
  }
  const walls = shades.map((d, shade) => d && `<path class="iso-shade" data-shade="${shade}" d="${d}"/>`);
  return walls.join("") + L(bottom);
}

function windowed() {
  const slab = slabOf(PLATE, PLATE_Z0, PLATE_Z1 - PLATE_Z0, P, 8, 1);
  const outline = roundedPlan(WINDOW, 4);
  // The same closed contour serves as the clip for the walls, as the hole in the plate's paths and
  // as the gap in the shadow, so the three cannot drift apart.
  const hole = onTop(outline, PLATE_Z1, P, true);
  const inner = [
    `<clipPath id="td-window"><path d="${hole}"/></clipPath>`,
    groupSvg(windowWalls(outline), { "clip-path": "url(#td-window)" }),
    L(planOutline(insetPlan(PLATE, 4), PLATE_Z1, P), { tone: "faint" }),
    screwRings(PLATE_SCREWS, 2.4, PLATE_Z1, 18),
    L(planOutline(insetPlan(WINDOW, -1.4), PLATE_Z1, P, 4), { tone: "faint" }),
  ].join("");
  // A second contour inside the first becomes a hole under the even-odd rule, which the group
  // around this drawing sets. Without that rule the window could be filled in.
  const pierced = { ...slab, fill: slab.fill + hole, top: slab.top + hole, outline: slab.outline + hole };
  // The shadow is painted after the wheel, so it has the window too, or it would cover the digits.
  const shadow = haloOf(insetPlan(PLATE, 4), PLATE_Z0, 0.1, P);
  // A huge rectangle with the window cut out of it: the clip lets through everything but the hole.
  const outside = `<clipPath id="td-shadow"><path clip-rule="evenodd" d="M-999-999H9999V9999H-999Z${hole}"/></clipPath>`;
  return [
    outside,
    groupSvg(`<path class="iso-halo" style="filter:blur(5px)" d="${shadow}"/>`, {
      "clip-path": "url(#td-shadow)",
    }),
    groupSvg(S(pierced, { tone: "mid", inner }), { "fill-rule": "evenodd" }),
    screwDots(PLATE_SCREWS, PLATE_Z1),
  ].join("");
}

export function midStatic(R: A.AuditRecorder) {
  putStill(R, {
    name: "stand.plate",
    layer: "mid",
    at: [0, 0, PLATE_Z0],
    svg: windowed(),
    shapes: [A.slab(PLATE, PLATE_Z0, PLATE_Z1 - PLATE_Z0)],
  });
  // The wedge is laid out as distance from the axis and offset across it, then turned to INDEX_AT.
  // At -90° the corner (47.2, 0.7) lands at x = 0.7, y = -47.2. The narrow end faces the dial and
  // clears its rim by 1.2.
  const [cos, sin] = polar(1, INDEX_AT);
  const wedge = [
    [DIAL_R + 1.2, 0.7],
    [DIAL_R + 1.2, -0.7],
    [DIAL_R + 7.4, -2.6],
    [DIAL_R + 7.4, 2.6],
  ].map(([r, t]): Plane => [r * cos - t * sin, r * sin + t * cos]);
  putStill(R, {
    name: "stand.index",
    layer: "mid",
    at: [...polar(48, INDEX_AT), PLATE_Z1],
    svg: withMaterial("brass", S(extrude(wedge, PLATE_Z1, 3, P, { bevel: 0.35 }), { lit: true })),
    shapes: [A.extruded(wedge, PLATE_Z1, 3)],
  });
}
