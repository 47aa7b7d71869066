// The clutter on the bench around the turntable. All of it lies behind or under the hand.
import * as A from "../../kit/audit";
import {
  cylinder,
  extrude,
  haloOf,
  type Plan,
  type Plane,
  type Point3,
  type Projection,
  rise,
  sideArc,
  sideSeam,
  slabOf,
  type Tone,
} from "../../kit/iso-kit";
import { fillet } from "../../kit/lathe";
import { tubePieces, tubeSvg } from "../../kit/tube";
import { L, S } from "../shared/pen";
import { polar, rectangle } from "./frames";
import { putStill, withMaterial } from "./stage";

export const BENCH: Plan = { x: -120, y: -105, w: 240, d: 210, r: 6 };
/**
 * Several heights and anchors below are written out as -20 or -18 rather than derived, so moving
 * the bench means changing those too.
 */
export const [BENCH_BOTTOM, BENCH_TOP] = [-26, -20];

/**
 * Sets both the drawn flange and the place where the feeds end, so a new radius keeps them joined.
 */
const FLANGE_R = 48;
const POWER: Plan = { x: -104, y: -62, w: 34, d: 26, r: 2 };
/**
 * Centres in plan on top of the power supply, which covers x from -104 to -70 and y from -62 to
 * -36.
 */
const KNOBS: Plane[] = [
  [-98, -54],
  [-90, -49],
  [-82, -44],
];
const WRENCH: Plane[] = [
  [70, -70],
  [96, -64],
  [97, -61],
  [71, -67],
];

/** The last stretch of a feed, square onto the flange's rim. */
const intoFlange = (angle: number) => [polar(-FLANGE_R - 7, angle), polar(-FLANGE_R, angle)];

/**
 * The feeds start on the supply's side at x = -70, and the loose cable on the reel's rim at -88 +
 * 9 = -79. `intoFlange` uses negative radii to reach the opposite side: at 0.6 radians, -55 gives
 * about (-45.4, -31.1). Its two points lie on one radius, so the feed arrives square to the rim.
 * `bend` is the radius passed to `fillet`.
 */
const CABLES: { name: string; r: number; points: Plane[]; bend: number; hue: string; loose?: true }[] = [
  { name: "stand.feed", r: 1, points: [[-70, -54], [-60, -54], ...intoFlange(0.6)], bend: 9, hue: "red" },
  {
    name: "stand.feed.2",
    r: 0.8,
    points: [[-70, -46], [-62, -46], ...intoFlange(0.5)],
    bend: 7,
    hue: "blue",
  },
  {
    name: "stand.loose",
    r: 0.7,
    points: [
      [-79, 40],
      [-72, 40],
      [-66, 52],
      [-60, 76],
      [-30, 84],
    ],
    bend: 6,
    hue: "green",
    loose: true,
  },
];

export const benchHalo = (P: Projection) =>
  `<path class="iso-halo" d="${haloOf(BENCH, BENCH_BOTTOM, BENCH_TOP - BENCH_BOTTOM, P)}"/>`;

function furniture(R: A.AuditRecorder) {
  const { P } = R;
  // The three makers build the drawn paths and the audit's shape from the same numbers, so that
  // the audit checks the solid that is seen.
  const slab = (plan: Plan, height: number, steps: number, bevel: number) => ({
    paths: slabOf(plan, BENCH_TOP, height, P, steps, bevel),
    shape: A.slab(plan, BENCH_TOP, height),
  });
  const drum = ([x, y]: Plane, r: number, z: number, height: number, steps: number) => ({
    paths: cylinder(x, y, r, z, height, P, steps),
    shape: A.cylinder(x, y, r, z, height),
  });
  const prism = (outline: Plane[], z: number, height: number) => ({
    paths: extrude(outline, z, height, P),
    shape: A.extruded(outline, z, height),
  });
  type Solid = { paths: ReturnType<typeof slabOf>; shape: A.AuditShape };
  // `at` is passed apart from the solid and does not move the drawing; when a solid is moved, its
  // anchor has to be changed by hand.
  function put(name: string, { paths, shape }: Solid, at: Point3, material: string, tone: Tone, marks = "") {
    const svg = withMaterial(material, S(paths, { tone }) + L(marks, { tone: "faint" }));
    putStill(R, { name: `stand.${name}`, at, svg, shapes: [shape] });
  }

  const thickness = BENCH_TOP - BENCH_BOTTOM;
  putStill(R, {
    name: "stand.bench",
    at: [0, 0, BENCH_BOTTOM],
    bias: 8,
    svg:
      S(slabOf(BENCH, BENCH_BOTTOM, thickness, P, 8, 1.2), { tone: "lo" }) +
      L(sideSeam(BENCH, -22.4, P), { tone: "faint" }),
    shapes: [A.slab(BENCH, BENCH_BOTTOM, thickness, { ground: true })],
  });
  // The flange fills z = -20 to -18 and the base -18 to -4, where the turntable's platter begins.
  // A change in either height opens a gap or an overlap there.
  put("base.flange", drum([0, 0], FLANGE_R, BENCH_TOP, 2, 96), [0, 0, -20], "gunmetal", "mid");
  put("base", drum([0, 0], 44, -18, 14, 96), [0, 0, -18], "gunmetal", "mid", sideArc(0, 0, 44, -11, P, 96));

  // On the long face that the camera sees.
  const vents = Array.from({ length: 9 }, (_, i) => rise([-100 + 3.2 * i, POWER.y + POWER.d], -15, -5, P));
  // 20 high on a bench at -20, so its top is z = 0, the height from which the knobs rise. It skips
  // `put` because the vents are drawn with `free`, which `put` does not pass.
  const power = slab(POWER, 20, 4, 0.8);
  putStill(R, {
    name: "stand.power",
    at: [-87, -49, -20],
    svg: withMaterial("gunmetal", S(power.paths) + L(vents.join(""), { tone: "faint", free: true })),
    shapes: [power.shape],
  });
  // The anchor is not the knob's own place: y = -35.4 is just in front of the supply's front at
  // -36, and z = 2 is above its top.
  for (const [i, knob] of KNOBS.entries())
    put(`power.knob.${i}`, drum(knob, 1.6, 0, 1.6, 24), [knob[0], -35.4, 2], "brass", "hi");

  put("rack", slab({ x: -60, y: -100, w: 70, d: 10, r: 1 }, 26, 2, 0.6), [-25, -95, -20], "steel", "mid");
  // The tools hang on the rack's front at y = -90. Their undersides step through -14, -12 and -10,
  // so the highest top is 6, level with the rack's.
  for (let i = 0; i < 7; i++) {
    const x = -54 + 9.4 * i;
    const tool = prism(rectangle(x - 1, x + 1, -90, -88.6), -14 + 2 * (i % 3), 16);
    put(`rack.tool.${i}`, tool, [x, -90, -12], i % 2 ? "chrome" : "steel", "hi");
  }
  put("reel", drum([-88, 40], 9, BENCH_TOP, 4, 64), [-88, 40, -20], "copper", "hi");
  put("tray", slab({ x: 62, y: 46, w: 36, d: 22, r: 2 }, 3, 4, 0.5), [80, 57, -20], "steel", "mid");
  put("wrench", prism(WRENCH, BENCH_TOP, 0.9), [84, -66, -20], "chrome", "hi");
}

function benchCables(R: A.AuditRecorder) {
  for (const { name, r, points, bend, hue, loose = false } of CABLES) {
    // Raised by its own radius, the cable's centre line lets it lie on the bench, which is why
    // `touch` names the bench.
    const route = fillet(
      points.map((point): Point3 => [...point, BENCH_TOP + r]),
      bend,
      12,
    );
    // One record for the whole route and for its chunks, so the audit sees the same owner and the
    // same permitted contact in both.
    const meta = { owner: name, touch: ["stand.bench"] };
    // Both ends of a feed are attached. The loose cable is held at the reel, its first point, and
    // free at its last.
    R.route(name, route, r, { ...meta, limp: true, ends: [true, !loose], free: [false, loose] });
    // Cut into pieces of at most 30, each anchored at its own middle, so that a long cable can be
    // sorted by depth piece by piece.
    for (const [chunk, piece] of tubePieces(route, r, R.P, { maxLength: 30, spacing: 0.9 }).entries()) {
      // A string pattern replaces just the first match, and if the class were written differently
      // the hue would be dropped without an error.
      const svg = tubeSvg(piece, { tone: "hi" }).replace('class="tb"', `class="tb" data-hue="${hue}"`);
      R.put({
        name: `${name}:${chunk}`,
        layer: "back",
        route: name,
        chunk,
        at: piece.mid,
        svg: withMaterial("rubber", svg),
        shapes: [A.tube(piece.points, piece.radii, meta)],
      });
    }
  }
}

export function workshop(R: A.AuditRecorder) {
  furniture(R);
  benchCables(R);
}
