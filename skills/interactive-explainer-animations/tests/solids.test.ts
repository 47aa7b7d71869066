/*
 * Holds the drawings of the kit's solids against a ray caster that shares no formulas with it.
 * Each case builds one shape twice from the same numbers, as SVG paths by the kit and as a solid
 * for the rays. The judge compares the two in a given view and returns a verdict, which equals
 * SOUND when fill, tones and lines agree. Where a case concerns one property, just that part of
 * the verdict is matched. A few tests compare paths with paths instead, where two ways of
 * describing a solid must give the same result.
 */
import { describe, expect, test } from "vitest";
import { extrude, type Plane, roundedPlan, type SolidPaths, slabOf } from "../kit/iso-kit";
import * as G from "../kit/lathe";
import { tubePieces } from "../kit/tube";
import { type Drawing, judge, linesOf, painter, SOUND } from "./judge.fixture";
import * as rays from "./ray-caster.fixture";

const P: rays.View = { origin: [200, 150], scale: 4 };
/**
 * These are unit vectors at right angles to each other: toward the viewer, screen right and screen
 * down.
 */
const { V, R, D } = rays.axesOf(P);
const O: rays.Vec = [0, 0, 0];

/**
 * The index in the list is the tone, from the darkest shade up, with the top face last. Outline
 * and crease are judged together as lines.
 */
const drawingOf = ({ fill, shades, top, outline, crease }: SolidPaths): Drawing => ({
  fill,
  sheets: [...shades, top].map((d, tone) => [tone, d]),
  lines: outline + crease,
});

const TRAPEZIUM: Plane[] = [
  [-6, -4],
  [-3, 5],
  [4, 5],
  [7, -4],
];
/**
 * Falls from 8 in the middle to 8 − 100 / 40 = 5.5 at ±10, the radius the barrel's end stations
 * must repeat.
 */
const barrel = (s: number) => 8 - (s * s) / 40;
/**
 * Radius 6 between −6 and 6, then a quarter circle down to 0 at ±12. The outer maximum keeps
 * rounding at the tip from giving the root a negative number.
 */
const dome = (s: number) => Math.sqrt(Math.max(0, 36 - Math.max(0, Math.abs(s) - 6) ** 2));
const softly = (radius: (s: number) => number, stations: number[]): G.Meridian =>
  stations.map((s) => [s, radius(s), 1]);
/**
 * Thirteen stations from 6 to 12 that crowd toward the tip, where the radius drops fastest: the
 * last step is about 0.05, the first about 0.78.
 */
const quarter = Array.from({ length: 13 }, (_, i) => 6 + 6 * Math.sin((i * Math.PI) / 24));

/**
 * Each entry gives the drawing and the solid it must match. Change the sizes in both halves, or
 * the judge will compare two different shapes.
 */
const ON_AN_AXIS: Record<string, (F: G.AxisFrame) => [Drawing, rays.Solid]> = {
  prism: (F) => [drawingOf(G.prismOf(F, TRAPEZIUM, -9, 9, P)), rays.prism(F, TRAPEZIUM, -9, 9)],
  cylinder: (F) => [drawingOf(G.disc(-9, 9, 7, F, P)), rays.cone(F, -9, 7, 9, 7)],
  cone: (F) => [
    drawingOf(
      G.solidOf(
        [
          [-9, 9],
          [9, 3],
        ],
        F,
        P,
      ),
    ),
    rays.cone(F, -9, 9, 9, 3),
  ],
  barrel: (F) => [
    drawingOf(G.solidOf([[-10, 5.5], ...softly(barrel, [-7.5, -5, -2.5, 0, 2.5, 5, 7.5]), [10, 5.5]], F, P)),
    rays.revolved(F, -10, 10, barrel),
  ],
  capsule: (F) => [
    drawingOf(G.lathe(softly(dome, [...quarter.map((s) => -s).reverse(), ...quarter]), F, P)),
    rays.capsule(F, -6, 6, 6),
  ],
  // With a foot at the constant height −9 the saddle is a plain cylinder, so the rays can use a
  // cone of equal radii.
  stub: (F) => [drawingOf(G.saddleOf(F, 7, () => -9, 9, P, { steps: 96 })), rays.cone(F, -9, 7, 9, 7)],
  tube(F) {
    const ends = [G.mul3(F.a, -12), G.mul3(F.a, 12)];
    const [piece] = tubePieces(ends, 4, P);
    return [{ fill: piece.body, lines: piece.edges }, rays.tube(ends, 4)];
  },
};

/**
 * Turns the view direction about an axis that lies in the screen plane. The angle to the viewer is
 * therefore exactly the one given: 90 is side-on, and beyond 90 the axis points away.
 */
const tilted = (degrees: number) => rays.turning({ o: O, a: rays.unit(rays.step(R, D, 0.4)) }, degrees)(V);
const AXES: Record<string, rays.Vec> = {
  upright: [0, 0, 1],
  "along the view": V,
  "5° off the view": tilted(5),
  "side-on": tilted(90),
  slanted: [2, -1, 0.7],
  "pointing away": tilted(140),
};

describe.each(Object.keys(ON_AN_AXIS))("a %s", (solid) => {
  // The foot of a stub is open: it is never looked into.
  const poses = Object.keys(AXES).filter((pose) => solid !== "stub" || pose !== "pointing away");
  test.each(poses)("is drawn as the rays see it: %s", (pose) => {
    expect(judge(...ON_AN_AXIS[solid](G.frameAlong(O, AXES[pose])), P)).toEqual(SOUND);
  });
});

describe.each([45, 0, 100, 200, 292])("seen from %i°", (azimuth) => {
  const view = { ...P, azimuth };
  const { R: right } = rays.axesOf(view);
  // A wall's tone depends on how far it turns toward screen right: 1 gives 0, 0 gives 2, and −0.5
  // gives 3. The minimum catches −1, which would come out as 4, the tone kept for top faces.
  const planLight = (normal: rays.Vec) =>
    normal[2] > 0.5 ? 4 : Math.min(3, Math.floor((1 - rays.dot(normal, right)) * 2));

  test.each([
    ["box", { x: -8, y: -5, w: 16, d: 10, r: 0 }],
    ["pill", { x: -15, y: -5, w: 30, d: 10, r: 5 }],
    ["plan rounded to a circle", { x: -6, y: -6, w: 12, d: 12, r: 9 }],
  ])("a %s takes the plan light", (_, plan) => {
    const solid = rays.prism(rays.FLOOR, roundedPlan(plan), -4, 4);
    const drawing = drawingOf(slabOf(plan, -4, 8, view));
    // A face that looks straight at the viewer lies on the edge between two tones.
    if (azimuth === 0) drawing.sheets = undefined;
    expect(judge(drawing, solid, view, { toneOf: planLight })).toEqual(SOUND);
  });

  test("a star covers its own walls, and the edges behind it", () => {
    // The radius alternates between 14 and 6 every 36 degrees, which makes five tips with notches
    // between them.
    const plan = Array.from({ length: 10 }, (_, i): Plane => {
      const [r, angle] = [i % 2 ? 6 : 14, 0.4 + (i * Math.PI) / 5];
      return [r * Math.cos(angle), r * Math.sin(angle)];
    });
    // The prism of the ray caster takes convex polygons, so the star is put together from ten
    // triangles about its centre. The remainder joins the last corner to the first.
    const slices = plan.map((tip, i) => rays.prism(rays.FLOOR, [[0, 0], tip, plan[(i + 1) % 10]], -4, 4));
    const drawing = drawingOf(extrude(plan, -4, 8, view, { convex: false }));
    expect(judge(drawing, rays.union(...slices), view, { toneOf: planLight })).toEqual(SOUND);
  });

  test("a sphere is one band darker", () => {
    const toneOf = (normal: rays.Vec) => Math.max(0, rays.bandOfNormal(normal, view) - 1);
    expect(judge(drawingOf(G.sphereOf(O, 12, view)), rays.ball(O, 12), view, { toneOf })).toEqual(SOUND);
  });
});

test("a disc that stands straight across the view keeps its corners", () => {
  // This axis runs along screen right at the default azimuth, so the disc is seen exactly edge-on
  // as a rectangle.
  const F = G.frameAlong(O, [1, -1, 0]);
  const view = { ...P, scale: 20 };
  const heights = linesOf(G.disc(0, 1, 9, F, view).fill)[0].map(([, y]) => y);
  // Square corners leave two distinct heights, top and bottom; a cut or rounded corner would add
  // more.
  expect([...new Set(heights)]).toHaveLength(2);
});

test("the judge finds each kind of fault", () => {
  const F = G.frameAlong(O, AXES.slanted);
  const [drawing] = ON_AN_AXIS.cylinder(F);
  // The drawing is a cylinder of radius 7, the solid a cone from 9 to 3: too narrow at one end and
  // too wide at the other, which sets off several kinds at once.
  const verdict = judge(drawing, rays.cone(F, -9, 9, 9, 3), P);
  const faults = Object.entries(verdict).filter(([, found]) => Array.isArray(found) && found.length > 0);
  expect(faults.map(([kind]) => kind)).toEqual(["wrongFill", "wrongTones", "strayLines", "bareSilhouette"]);
});

test("a waist is left unpainted, and an S-curve is outlined as it is shaded", () => {
  // Screen down is perpendicular to the view, so the profile is seen side-on and its waist shows
  // fully.
  const F = G.frameAlong(O, D);
  const profile: G.Meridian = [
    [-14, 4],
    [-7, 9, 1],
    [7, 4, 1],
    [14, 9],
  ];
  const solid = rays.revolved(F, -14, 14, G.profileCurve(profile).radius);
  expect(judge(drawingOf(G.solidOf(profile, F, P)), solid, P)).toEqual(SOUND);
  // With this waist setting the fill must stop matching the solid, which shows that the check
  // above can tell the difference.
  expect(judge(drawingOf(G.solidOf(profile, F, P, { waist: 100 })), solid, P)).not.toMatchObject({
    wrongFill: [],
  });
});

test.each<[string, rays.Vec, G.Meridian]>([
  [
    "bulb",
    [1, 1, 0],
    [
      [0, 7],
      [7, 9.75],
      [16, 5],
      [32, 4.2],
    ],
  ],
  [
    "nozzle",
    [1, 0, 0],
    [
      [0, 3],
      [4, 6],
      [8, 4],
      [20, 9],
    ],
  ],
  [
    "plug",
    [0, 1, 0],
    [
      [0, 4],
      [10, 4],
      [14, 8],
      [20, 8],
    ],
  ],
  [
    "pawn",
    [0, 0, 1],
    [
      [0, 8],
      [3, 8],
      [8, 3],
      [16, 3],
      [20, 6],
      [24, 2],
    ],
  ],
  [
    "half soft handle",
    [0, 1, 0],
    [
      [0, 4],
      [6, 4],
      [12, 9],
      [20, 5, 1],
      [26, 2],
    ],
  ],
])("the outline of a %s goes round its ridge", (_, axis, profile) => {
  // The frame starts 12 units back along the axis, while the profile counts from 0 at that point.
  const F = G.frameAlong(rays.step(O, axis, -12), axis);
  const solid = rays.revolved(F, 0, profile.at(-1)![0], G.profileCurve(profile).radius);
  const drawing = drawingOf(G.solidOf(profile, F, P));
  expect(judge(drawing, solid, P)).toEqual(SOUND);
  // Without cuts there is one band. Its side lines, ends included, must also follow the solid;
  // silhouette parts they leave bare are not held against them here.
  const { d } = G.bandsOf(profile, [], F, P).sidesOf(undefined, undefined, { ends: true });
  expect(judge({ fill: drawing.fill, lines: d }, solid, P)).toMatchObject({ strayLines: [] });
});

describe("a collar", () => {
  // The two collars rise by the given height, one in the waist and one at the far end, over steps
  // of 0.1 so that they are nearly square.
  const vase = (height: number): G.Meridian => [
    [0, 6],
    [8, 11],
    [20, 5],
    [20.1, 5 + height],
    [21, 5 + height],
    [21.1, 5],
    [29.9, 7],
    [30, 7 + height],
  ];
  // Moves the start back by half the vase's length of 30, which centres it on the origin.
  const placed = (axis: rays.Vec) => G.frameAlong(rays.step(O, rays.unit(axis), -15), axis);

  test.each(["upright", "slanted"])("leaves a vase its waist when it is low: %s", (pose) => {
    const F = placed(AXES[pose]);
    const { fill, outline } = G.solidOf(vase(0.4), F, P);
    const solid = rays.revolved(F, 0, 30, G.profileCurve(vase(0.4)).radius);
    expect(judge({ fill, lines: outline }, solid, P)).toEqual(SOUND);
  });

  test("is hulled with its vase when it is high", () => {
    const F = placed(AXES.upright);
    // A collar of 3 bridges the waist, so the default must choose the same paths as an explicit
    // hull.
    expect(G.solidOf(vase(3), F, P)).toEqual(G.solidOf(vase(3), F, P, { fill: "hull" }));
  });
});

test("a curved part of two segments or one is shaded up to its silhouette", () => {
  const F = G.frameAlong(O, tilted(35));
  const bulge: G.Meridian = [
    [-10, 4],
    [0, 10, 1],
    [10, 4],
  ];
  const bulging = rays.revolved(F, -10, 10, G.profileCurve(bulge).radius);
  expect(judge(drawingOf(G.solidOf(bulge, F, P)), bulging, P)).toEqual(SOUND);

  // The profile of a sphere of radius 12. Two stations suffice for the cap because the curve
  // between them comes from this function.
  const radius = (s: number) => Math.sqrt(144 - s * s);
  const cap: G.Meridian = [
    [0, 12],
    [12, 0],
  ];
  const [x, y, z] = F.a;
  // The flat passes through the centre and faces against the axis, so the half on the positive
  // side of the axis stays.
  const dome = rays.ball(O, 12, [[-x, -y, -z, 0]]);
  // The slope is the derivative of the radius. The drawing must be right both when it is handed
  // over and when it is left out.
  for (const smooth of [{ radius }, { radius, slope: (s: number) => -s / radius(s) }])
    expect(judge(drawingOf(G.solidOf(cap, F, P, { smooth })), dome, P)).toEqual(SOUND);
});

test("a solid told from its far end is the same solid", () => {
  const F = G.frameAlong(O, AXES.slanted);
  const profile: G.Meridian = [
    [-9, 4],
    [-2, 7, 1],
    [5, 7],
    [9, 3],
  ];
  const plan = { x: -8, y: -5, w: 16, d: 10, r: 2 };
  // The last slab starts at 4 with height −8 and so spans −4 to 4, like its counterpart.
  expect([
    G.solidOf([...profile].reverse(), F, P),
    G.disc(9, -9, 7, F, P),
    G.ringBand(2, -2, 3, 7, F, P),
    G.prismOf(F, TRAPEZIUM, 9, -9, P),
    slabOf(plan, 4, -8, P),
  ]).toEqual([
    G.solidOf(profile, F, P),
    G.disc(-9, 9, 7, F, P),
    G.ringBand(-2, 2, 3, 7, F, P),
    G.prismOf(F, TRAPEZIUM, -9, 9, P),
    slabOf(plan, -4, 8, P),
  ]);
});

test("the notch of an L stays unpainted when it is not drawn as convex", () => {
  const plan: Plane[] = [
    [0, 0],
    [12, 0],
    [12, 4],
    [4, 4],
    [4, 12],
    [0, 12],
  ];
  // The two boxes overlap in the corner, which does no harm in a union, and leave the notch beyond
  // (4, 4) empty.
  const solid = rays.union(rays.box(O, [12, 4, 2]), rays.box(O, [4, 12, 2]));
  const fillOf = (convex: boolean) => ({ fill: extrude(plan, 0, 2, P, { convex }).fill, lines: "" });
  expect(judge(fillOf(false), solid, P)).toMatchObject({ wrongFill: [] });
  expect(judge(fillOf(true), solid, P)).not.toMatchObject({ wrongFill: [] });
});

test("bands together are the whole part, with a seam between each two", () => {
  const F = G.frameAlong(O, AXES["side-on"]);
  const profile = softly(barrel, [-10, -5, 0, 5, 10]);
  // The cuts come unsorted, with 3 twice, one on the end and one beyond it. What remains is −4 and
  // 3, hence three bands, and the last has no neighbour to share a seam with.
  const { bands, sidesOf } = G.bandsOf(profile, [3, -4, 3, 10, 40], F, P);
  expect(bands.map(({ s0, s1, seam }) => [s0, s1, seam !== ""])).toEqual([
    [-10, -4, true],
    [-4, 3, true],
    [3, 10, false],
  ]);
  const drawings = bands.map(({ paths }) => drawingOf(paths));
  // Sheets are listed band by band and keep their tones, while the lines come from one call over
  // the whole length, so that no band adds its own.
  const whole = {
    fill: drawings.map(({ fill }) => fill).join(""),
    sheets: drawings.flatMap(({ sheets }) => sheets!),
    lines: sidesOf(-10, 10, { ends: true }).d,
  };
  expect(judge(whole, rays.revolved(F, -10, 10, barrel), P)).toEqual(SOUND);
});

test("a tube keeps its caps where a gap ends on a point of its route", () => {
  // The gap is measured along the route from x = −10, so 6 to 12 is x = −4 to 2. With points every
  // 2 units both ends fall exactly on a point.
  const pieces = tubePieces(
    [
      [-10, 0, 0],
      [10, 0, 0],
    ],
    3,
    P,
    { spacing: 2, gaps: [[6, 12]] },
  );
  const stretches = [
    rays.tube(
      [
        [-10, 0, 0],
        [-4, 0, 0],
      ],
      3,
    ),
    rays.tube(
      [
        [2, 0, 0],
        [10, 0, 0],
      ],
      3,
    ),
  ];
  expect(pieces).toHaveLength(2);
  pieces.forEach(({ body, edges, shine }, i) => {
    expect(judge({ fill: body, lines: edges }, stretches[i], P)).toEqual(SOUND);
    const inBody = painter(body);
    // A shine point passes if it lies in the body after a diagonal shift of 0.2 either way, so a
    // point right on the edge is not rejected.
    expect(linesOf(shine)[0].filter(([x, y]) => ![-0.2, 0.2].some((by) => inBody(x + by, y + by)))).toEqual(
      [],
    );
  });
});
