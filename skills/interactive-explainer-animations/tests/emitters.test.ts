/*
 * Compares the drawings of turning parts with an independent ray caster. Each entry in SOLIDS
 * pairs a part with the same body described for the rays. drawn() puts the part on a hinge, runs
 * prepare, cams and emit in that order, and collects the paths; judge() then holds the fill, the
 * toned sheets and the lines against the posed solid. Further tests cover upright prisms under the
 * plan light, a lathe with a ridge, and lines that fade toward the silhouette. The dimensions of a
 * part and of its solid have to be changed together.
 */
import { describe, expect, test } from "vitest";
import { roundedPlan } from "../kit/iso-kit";
import { TURN } from "../kit/turn";
import type { PartData, RouteData, TurnData } from "../kit/turning/data";
import { switches } from "../kit/turning/paths";
import { traceTokens } from "../kit/turning/tokens";
import { type Drawing, judge, linesOf, SOUND } from "./judge.fixture";
import * as rays from "./ray-caster.fixture";

const P: rays.View = { origin: [200, 150], scale: 4 };
const { V, R, D } = rays.axesOf(P);
const O: rays.Vec = [0, 0, 0];
const F = rays.FLOOR;

type Part = Pick<PartData, "kind" | "spec" | "details">;

/** One part on a hinge through the origin. */
function drawn(part: Part, axis: rays.Vec, degrees: number, routes: RouteData[] = []) {
  const data = {
    P,
    groups: [{ name: "hinge", parent: -1, kind: "hinge", origin: O, axis, range: null, upright: false }],
    layers: [{ name: "live", parts: [0] }],
    parts: [{ name: "part", group: 0, layer: 0, ...part }],
    routes,
  } as TurnData;
  const scene = TURN.prepare(data);
  const [run] = scene.runs;
  const cam = TURN.cams(scene, { hinge: degrees })[0];
  const frame = TURN.emit(run, cam);
  const d = (role: string) => frame.d[run.role[role]] ?? "";
  // Collects what is toned as pairs of tone and path. A face carries its tone as a number in the
  // frame, a sheet in the digit of its name. An xform has only a matrix, so its ring is multiplied
  // out here and given tone 4: matrix(2 0 0 3 5 7) takes the point 1, 1 to 7, 10.
  const sheets = run.roles.flatMap(({ name, type }, at): [number, string][] => {
    if (type === "face") return [[Math.round(frame.q[at] / TURN.q), frame.d[at]]];
    if (/^s\d$/.test(name)) return [[Number(name[1]), frame.d[at]]];
    if (type !== "xform" || !("ring" in part.spec)) return [];
    const m = frame.t[at].slice("matrix(".length, -1).split(" ").map(Number);
    const corners = part.spec.ring.flatMap((x, i, ring) =>
      i % 2 ? [] : [`${m[0] * x + m[2] * ring[i + 1] + m[4]} ${m[1] * x + m[3] * ring[i + 1] + m[5]}`],
    );
    return [[4, `M${corners.join("L")}Z`]];
  });
  const drawing: Drawing =
    part.kind === "tube"
      ? { fill: d("body"), lines: d("edges") }
      : { fill: d("fill"), sheets, lines: d("edge") + d("crease") };
  return { drawing, run, cam, frame, d };
}

const round = (r0: number, r1: number, ends: string[], half = 9) =>
  ({ kind: "round", spec: { F, s0: -half, s1: half, r0, r1, ends } }) as Part;

/**
 * Each station becomes four numbers: place, radius, and the outward and lengthwise parts of the
 * unit normal. For the barrel at 10 the slope is -0.5, which gives 10, 5.5, 0.894 and 0.447. The
 * slope is passed in by hand and must be the derivative of the radius.
 */
function lathe(stations: number[], radius: (s: number) => number, slope: (s: number) => number): Part {
  const levels = stations.flatMap((s) => [
    s,
    radius(s),
    1 / Math.hypot(1, slope(s)),
    -slope(s) / Math.hypot(1, slope(s)),
  ]);
  return { kind: "lathe", spec: { F, levels, caps: [true, true] } };
}

/**
 * from and to are lengths along the route. What is given in more comes last and so replaces the
 * defaults.
 */
const tube = (from: number, to: number, more = {}): Part => ({
  kind: "tube",
  spec: {
    route: 0,
    from,
    to,
    open0: false,
    open1: false,
    gap0: false,
    gap1: false,
    caps: [true, true],
    wide: true,
    rings: null,
    ...more,
  },
});
/**
 * Thirteen points 2 apart make a straight route of length 24, from -12 to 12. Length 12 therefore
 * falls exactly on the middle point, the origin.
 */
const ROUTE: RouteData = {
  points: Array.from({ length: 13 }, (_, i) => [0, 0, 2 * i - 12]).flat(),
  r: 4,
  spacing: 2,
  wide: true,
  hue: null,
  rings: null,
};

const TRAPEZIUM: [number, number][] = [
  [7, -4],
  [4, 5],
  [-3, 5],
  [-6, -4],
];
const BOX = roundedPlan({ x: -8, y: -5, w: 16, d: 10, r: 0 });
const PILL = roundedPlan({ x: -15, y: -5, w: 30, d: 10, r: 5 }, 4);
const barrel = (s: number) => 8 - (s * s) / 40;
/**
 * Makes both halves of a pair from one ring, so that they cannot differ.
 */
const slanted = (ring: [number, number][]): [Part, rays.Solid] => [
  { kind: "prism", spec: { up: 0, F, ring: ring.flat(), s0: -9, s1: 9, bevel: 0 } },
  rays.prism(F, ring, -9, 9),
];

const SOLIDS: Record<string, [Part, rays.Solid]> = {
  prism: slanted(TRAPEZIUM),
  pill: slanted(PILL),
  cylinder: [round(7, 7, ["flat", "flat"]), rays.cone(F, -9, 7, 9, 7)],
  cone: [round(9, 3, ["flat", "flat"]), rays.cone(F, -9, 9, 9, 3)],
  capsule: [round(6, 6, ["dome", "dome"], 6), rays.capsule(F, -6, 6, 6)],
  bullet: [round(6, 6, ["flat", "dome"], 6), rays.union(rays.cone(F, -6, 6, 6, 6), rays.ball([0, 0, 6], 6))],
  barrel: [lathe([-10, -7, -3, 0, 3, 7, 10], barrel, (s) => -s / 20), rays.revolved(F, -10, 10, barrel)],
  "ball with a flat": [
    { kind: "ball", spec: { c: O, r: 12, flats: [{ n: [0, 0, 1], d: 7 }] } },
    rays.ball(O, 12, [[0, 0, 1, 7]]),
  ],
  tube: [
    tube(0, 24),
    rays.tube(
      [
        [0, 0, -12],
        [0, 0, 12],
      ],
      4,
    ),
  ],
  "tube that ends at a gap on a point of its route": [
    tube(12, 24, { gap0: true, caps: [false, true] }),
    rays.tube([O, [0, 0, 12]], 4),
  ],
};

const tilted = (degrees: number) => rays.turning({ o: O, a: rays.unit(rays.step(R, D, 0.4)) }, degrees)(V);
const POSES: Record<string, rays.Vec> = {
  "along the view": V,
  "5° off the view": tilted(5),
  "side-on": tilted(90),
  slanted: rays.unit([2, -1, 0.7]),
  "pointing away": tilted(140),
};

/** The hinge and the angle that bring the vertical onto a direction. */
const hingeTo = (direction: rays.Vec): [rays.Vec, number] => [
  rays.unit(rays.cross(F.a, direction)),
  (Math.acos(direction[2]) * 180) / Math.PI,
];

describe.each(Object.keys(SOLIDS))("a turning %s", (name) => {
  const [part, solid] = SOLIDS[name];
  test.each(Object.keys(POSES))("is drawn as the rays see it: %s", (pose) => {
    const [axis, degrees] = hingeTo(POSES[pose]);
    const move = rays.turning({ o: O, a: axis }, degrees);
    // A ball's flat is found by its normal, which points along the turned axis; any other normal
    // belongs to the sphere.
    const isSphere = (normal: rays.Vec) => part.kind === "ball" && rays.dot(normal, move(F.a)) < 1 - 1e-9;
    // The sphere is expected one tone darker than its normal alone would give, but never below 0.
    // Flats and other parts keep the plain tone.
    const toneOf = (normal: rays.Vec) =>
      Math.max(0, rays.bandOfNormal(normal, P) - (isSphere(normal) ? 1 : 0));
    const { drawing, frame } = drawn(part, axis, degrees, [ROUTE]);
    expect(judge(drawing, rays.posed(solid, move), P, { toneOf })).toEqual(SOUND);
    // The box must hold every point of the fill, give or take 0.01.
    const [x0, y0, x1, y1] = frame.box;
    const outside = ([x, y]: number[]) => x < x0 - 0.01 || y < y0 - 0.01 || x > x1 + 0.01 || y > y1 + 0.01;
    expect(linesOf(drawing.fill).flat().filter(outside)).toEqual([]);
  });
});

describe.each([
  ["box", BOX],
  ["pill", PILL],
])("an upright %s", (_, ring) => {
  // The light stays fixed while the part turns. A top is 4; a side facing R is 0, one at a right
  // angle to it is 2, and one facing away would come to 4 and is held at 3.
  const planLight = (normal: rays.Vec) =>
    normal[2] > 0.5 ? 4 : Math.min(3, Math.floor((1 - rays.dot(normal, R)) * 2));
  test.each([0, 20, 100, 200, 292])("takes the plan light, turned by %i°", (degrees) => {
    const { drawing } = drawn(
      { kind: "prism", spec: { up: 1, ring: ring.flat(), z0: -4, z1: 4, bevel: 0 } },
      F.a,
      degrees,
    );
    const solid = rays.posed(rays.prism(F, ring, -4, 4), rays.turning(F, degrees));
    expect(judge(drawing, solid, P, { toneOf: planLight })).toEqual(SOUND);
  });
});

test("a lathe with a ridge keeps its width near the axis", () => {
  // The radius is 12 in the middle and 10 at both ends, so when seen almost along the axis the
  // outline comes from the ridge, not from a cap.
  const ridge = (s: number) => 12 - Math.abs(s) / 5;
  const part = lathe([-10, -5, 0, 5, 10], ridge, (s) => (s < 0 ? 0.2 : -0.2));
  const [axis, degrees] = hingeTo(tilted(3));
  const { fill } = drawn(part, axis, degrees).drawing;
  const solid = rays.posed(rays.revolved(F, -10, 10, ridge), rays.turning({ o: O, a: axis }, degrees));
  expect(judge({ fill, lines: fill }, solid, P)).toEqual(SOUND);
});

describe("faded lines", () => {
  const ribbed = (ribs: number) => ({
    ...round(7, 7, ["flat", "flat"]),
    spec: { ...round(7, 7, ["flat", "flat"]).spec, slots: { ribs } },
    details: { ribs: { s0: -8, s1: 8, count: 60 }, seams: [0] },
  });
  // The number of slots is how many separately faded paths the ribs may be spread over; the ribs
  // themselves stay at 60.
  const slotsOf = (count: number) => {
    const { run, frame } = drawn(ribbed(count) as Part, F.a, 10);
    return run.roles.flatMap(({ type }, at) =>
      type === "slot" ? [{ alpha: frame.o[at], lines: linesOf(frame.d[at]) }] : [],
    );
  };

  test("lie on the visible side and grow fainter toward the silhouette", () => {
    const cast = rays.caster(P, { solid: SOLIDS.cylinder[1] });
    // With the cylinder upright a rib is a vertical line, so its middle can be cast back onto the
    // solid to learn how far the surface there faces the viewer.
    const ribs = slotsOf(32).flatMap(({ alpha, lines }) =>
      lines.map(([a, b]) => ({ alpha, facing: rays.dot(cast(a[0], (a[1] + b[1]) / 2)!.normal, V) })),
    );
    // Of 60 ribs at most about half face the viewer, and those right at the silhouette are too
    // faint to be drawn.
    expect(ribs.length).toBeGreaterThan(20);
    expect(ribs.length).toBeLessThan(30);
    for (const { alpha, facing } of ribs) {
      // The expected strength is a smooth step: nothing at a facing of 0.1, half at 0.325, full
      // from 0.55.
      const t = Math.min(1, (facing - 0.1) / 0.45);
      expect(Math.abs(alpha - t * t * (3 - 2 * t))).toBeLessThan(0.025);
    }
  });

  test("are merged into the slots there are, and none is lost", () => {
    const count = (slots: ReturnType<typeof slotsOf>) => slots.flatMap(({ lines }) => lines).length;
    const few = slotsOf(2);
    // Fewer slots mean more lines in each, not fewer lines. The first slot holds the stronger
    // ones.
    expect(count(few)).toBe(count(slotsOf(32)));
    expect(few[0].alpha).toBeGreaterThan(few[1].alpha);
  });

  test("come out the same as tokens as they do as text", () => {
    const { run, cam, frame } = drawn(ribbed(4) as Part, R, 25);
    const numeric = TURN.frame(run);
    // The switch is shared by the whole module, so it is on only for this one emit and cleared
    // straight after.
    switches.numeric = numeric;
    TURN.emit(run, cam, numeric);
    switches.numeric = null;
    const traced = numeric.d.map((tokens) => {
      let text = "";
      // Offers the path methods of a canvas but writes text in the same form as the frame's paths,
      // so the two can be compared letter for letter.
      const pen = {
        moveTo: (x: number, y: number) => (text += `M${x} ${y}`),
        lineTo: (x: number, y: number) => (text += `L${x} ${y}`),
        closePath: () => (text += "Z"),
      };
      traceTokens(pen, tokens, numeric.arena);
      return text;
    });
    expect(traced).toEqual(frame.d);
  });
});
