/*
 * Pins the audit's rules on small scenes built in memory, without a page or a browser. Signed
 * distances are held against inside tests from the ray caster, patches of cells against a slow
 * version made of sets, and other results against values worked out by hand. Scenes that need a
 * recorder go one way: A.recorder makes it, route, solid and put fill it, and then a check such as
 * clearances, terminals or audit reads it. Recording therefore has to be complete before the check
 * runs. The tests make their own recorders and share just the camera and a few lines and frames.
 */
import { describe, expect, test } from "vitest";
import * as A from "../kit/audit";
import { Cells } from "../kit/audits/regions";
import {
  cylinder,
  fitProjection,
  type Plane,
  type Point3,
  sideTicks,
  solidSvg,
  topTicks,
} from "../kit/iso-kit";
import { add3, frameAlong, mul3, resample } from "../kit/lathe";
import { tubePieces } from "../kit/tube";
import * as rays from "./ray-caster.fixture";

const P = { origin: [0, 0] as Plane, scale: 2 };
const O: Point3 = [0, 0, 0];
/**
 * The frame starts off the origin and leans towards no axis, so that a shape which mixes up its
 * axes cannot pass by symmetry.
 */
const F = frameAlong([1, -1, 0.5], [2, 1, 3]);
const LINE: Point3[] = [
  [-6, -2, 0],
  [6, 3, 2],
];

/**
 * A repeatable source of numbers between 0 and 1: the state is multiplied by 16807 modulo 2^31 - 1
 * and divided by that modulus. dice(1) starts with about 0.0000078. The seed must not be 0, which
 * would stay 0. The products stay far below 2^53, so they are exact.
 */
function dice(seed: number) {
  return () => (seed = (seed * 16807) % 2147483647) / 2147483647;
}

describe("a signed distance", () => {
  const TRIANGLE: Plane[] = [
    [-5, -3],
    [0, 6],
    [6, -2],
  ];
  // The radius is 3 in the middle and 3 + 25 / 10 = 5.5 at s = -5 and s = 5, which is why the
  // waisted body's profile gives 5.5 at both ends.
  const waist = (s: number) => 3 + (s * s) / 10;
  // Long enough to leave the box on both sides, so that the hole goes right through.
  const bore = rays.cone(F, -9, 2, 9, 2);
  const hollow = rays.box([-5, -5, -3], [5, 5, 3]);
  // Pairs a shape of the audit with an independent inside test of the same body. The prism gets
  // its ends as 5 and -4 where the reference has -4 and 5, so their order must not matter.
  test.each<[string, A.AuditShape, Pick<rays.Solid, "inside">]>([
    ["box", A.box([-4, -2, -6], [5, 3, 1]), rays.box([-4, -2, -6], [5, 3, 1])],
    ["prism", A.prism(F, TRIANGLE, 5, -4), rays.prism(F, TRIANGLE, -4, 5)],
    [
      "cone",
      A.solid(F, [
        [-5, 6],
        [5, 2],
      ]),
      rays.cone(F, -5, 6, 5, 2),
    ],
    [
      "waisted body",
      A.solid(
        F,
        [
          [-5, 5.5],
          [5, 5.5],
        ],
        { radius: waist },
      ),
      rays.revolved(F, -5, 5, waist),
    ],
    [
      "ball with a flat",
      A.ball([1, 0, 0], 6, { flats: [[0, 0, 1, 2]] }),
      rays.ball([1, 0, 0], 6, [[0, 0, 1, 2]]),
    ],
    ["tube", A.tube(LINE, 3), rays.tube(LINE, 3)],
    [
      "tapered tube",
      A.tube(
        [
          [-6, 0, 0],
          [6, 0, 0],
        ],
        [5, 2],
      ),
      rays.cone({ o: O, a: [1, 0, 0] }, -6, 5, 6, 2),
    ],
    [
      "round-ended tube",
      A.tube(
        [
          [-3, 0, 0],
          [3, 0, 0],
        ],
        4,
        { round: [true, true] },
      ),
      rays.capsule({ o: O, a: [1, 0, 0] }, -3, 3, 4),
    ],
    [
      "bored box",
      A.box([-5, -5, -3], [5, 5, 3], { cut: [A.disc(F, -9, 9, 2)] }),
      { inside: (p) => hollow.inside(p) && !bore.inside(p) },
    ],
  ])("has the sign of the inside test, and moves with its shape: %s", (_, shape, solid) => {
    // The same seed in each row gives the same 3000 points, spread over a cube from -9 to 9, so a
    // failure can be repeated.
    const roll = dice(7);
    const offset: Point3 = [30, -4, 9];
    const { min, max } = A.boundsOf(shape);
    const copy = A.moved(shape, offset);
    const points = Array.from(
      { length: 3000 },
      (): Point3 => [roll() * 18 - 9, roll() * 18 - 9, roll() * 18 - 9],
    );
    const inside = points.filter((p) => solid.inside(p));
    // A shape that the sample hardly hits would pass the sign check below without proving much.
    expect(inside.length).toBeGreaterThan(50);
    // The distance is negative inside. Points within 0.03 of the surface are left out, as small
    // errors may decide their sign.
    expect(
      points.filter((p) => Math.abs(A.sdf(shape, p)) > 0.03 && A.sdf(shape, p) < 0 !== solid.inside(p)),
    ).toEqual([]);
    // Moving the shape and the point by the same offset must leave the distance as it was.
    expect(points.filter((p) => Math.abs(A.sdf(copy, add3(p, offset)) - A.sdf(shape, p)) > 1e-6)).toEqual([]);
    // A point is passed as a box with equal corners, so this asks that no inside point falls
    // outside the bounds.
    expect(inside.filter((p) => !A.overlaps({ min, max }, { min: p, max: p }))).toEqual([]);
    expect(A.boundsOf(copy).min[0]).toBeCloseTo(min[0] + 30);
    // Surface samples have to lie on the surface within 0.01; a tube whose first end is round is
    // exempt.
    expect(
      A.surfaceOf(shape).filter(
        (p) => Math.abs(A.sdf(shape, p)) > 0.01 && !(shape.kind === "tube" && shape.round[0]),
      ),
    ).toEqual([]);
  });

  test("keeps a run's end flat where a gap begins on a point of its route", () => {
    // The gap from 5 to 8 begins on the route's middle point, so the first run ends there. At x 6
    // a flat end is 1 away; a round one of radius 2 would already contain the point and give -1.
    const [run] = A.recorder(P).route("hose", [O, [5, 0, 0], [10, 0, 0]], 2, { gaps: [[5, 8]] });
    expect(A.sdf(run, [6, 0, 0])).toBeCloseTo(1);
  });

  test("of a sliding rod grows at its far end only", () => {
    // The rod spans z 0 to 4 and is moved by 6, yet the near end stays at 0 while the far end goes
    // to 10. So z -1 and z 11 lie 1 outside and z 9 lies 1 inside. The 3 along x has no effect, or
    // these points would miss the rod.
    const rod = A.moved(A.slide(A.FLOOR, 0, 4, 1), [3, 0, 6]);
    expect([-1, 9, 11].map((z) => A.sdf(rod, [0, 0, z]))).toEqual([1, -1, 1]);
  });
});

test("a patch of cells is cleaned and measured as it would be cell by cell", () => {
  const roll = dice(3);
  // Two sizes can be followed by hand. The full 4 by 4 grid loses its border and leaves a patch of
  // 4 cells; the full 70 by 2 grid is nothing but border and leaves 0.
  for (const [w, h, density] of [
    [4, 4, 1],
    [30, 9, 0.5],
    [31, 12, 0.35],
    [62, 20, 0.3],
    [95, 30, 0.42],
    [70, 2, 1],
  ]) {
    const all = Array.from({ length: w * h }, (_, i) => [i % w, Math.floor(i / w)]);
    // A cell counts as its own neighbour, so growing keeps it and shrinking tests it as well.
    const near = ([x, y]: number[]) => [
      [x, y],
      [x - 1, y],
      [x + 1, y],
      [x, y - 1],
      [x, y + 1],
    ];
    const outside = ([x, y]: number[]) => x < 0 || y < 0 || x >= w || y >= h;
    const setOf = (keep: (cell: number[]) => boolean) => new Set(all.filter(keep).map(String));
    // The dice are made once for the whole loop, so each size draws on from where the last one
    // stopped, and reordering the sizes changes the patterns.
    const on = setOf(() => roll() < density);
    const grown = setOf((cell) => near(cell).some((other) => on.has(`${other}`)));
    // Growing and then shrinking closes small holes. Cells beyond the grid count as filled here,
    // so that closing does not eat into a patch at the border.
    const shut = setOf((cell) => near(cell).every((other) => outside(other) || grown.has(`${other}`)));
    // This second shrinking treats cells beyond the grid as empty, so border cells drop out, along
    // with strands that are too thin.
    const core = setOf((cell) => near(cell).every((other) => shut.has(`${other}`)));
    // delete returns true just once per cell, which marks it as visited. The first cell of a patch
    // therefore returns its full size and the later ones return 0. The set is empty afterwards, so
    // it can be walked only once.
    const flood = (cell: number[]): number =>
      core.delete(`${cell}`) ? near(cell).reduce((sum, other) => sum + flood(other), 1) : 0;

    const cells = new Cells(w, h);
    for (const [x, y] of all) if (on.has(`${x},${y}`)) cells.add(x, y);
    expect(cells.largestPatch()).toBe(Math.max(...all.map(flood)));
  }
});

describe("the order", () => {
  const side = (area: number): A.FrontRegion => ({ area, depth: 1, at: [0, 0] });
  // Builds by hand what would otherwise be measured from shapes. The first item covers the second
  // over the given area and the other side has area 0, so a pair yields one rule in one direction.
  const overlapsOf = (
    pairs: [front: number, back: number, area: number][],
    state: A.ExplodeState,
  ): A.OverlapSet => ({
    least: 0.25,
    step: 0.25,
    states: [state],
    V: [0, 0, 1],
    pairs: pairs.map(([a, b, area]) => ({ state, a, b, front: [side(area), side(0)] })),
  });

  // The numbers are the expected problems and passing faults. A ring at share 0 or in a labelled
  // pose counts as a problem; at a bare share of 0.4 it is merely passing.
  test.each<[A.ExplodeState, number, number]>([
    [0, 1, 0],
    [0.4, 0, 1],
    [{ label: "apart", shares: {} }, 1, 0],
  ])(
    "gives up the weakest rule of a ring, which counts unless no page shows the state: %j",
    (state, problems, passing) => {
      const R = A.recorder(P);
      const items = ["a", "b", "c"].map((name) => R.put({ name, shapes: [A.ball(O, 1)] }));
      // a covers b, b covers c and c covers a, which no single order can satisfy.
      const overlaps = overlapsOf(
        [
          [0, 1, 9],
          [1, 2, 2],
          [2, 0, 5],
        ],
        state,
      );
      const solved = A.orderKeys(items, overlaps);
      // The rule with the smallest area, 2, is given up: b over c. What remains puts a above b and
      // c above a, hence 0 for b, 0.02 for a and 0.04 for c.
      expect(solved).toMatchObject({ keys: [0.02, 0, 0.04], rules: 3, dropped: [{ front: 1, back: 2 }] });
      // orderKeys returns the keys without the items, so they are joined here before depthOrder
      // judges them.
      const settled = items.map((item, i) => ({ ...item, key: solved.keys[i] }));
      const check = A.depthOrder(settled, P, { overlaps, solved });
      expect([check.problems.length, check.passing.length]).toEqual([problems, passing]);
      expect(
        A.report({ depth: check }).includes("0 interlocked pairs, 1 pairs no linear key can order"),
      ).toBe(passing > 0);
      // The exception names the pair as c, b although b is the front one of the dropped rule.
      expect(A.depthOrder(settled, P, { overlaps, solved, allow: [["c", "b"]] }).problems).toEqual([]);
    },
  );

  // The lid's ball rises by 20, from z 0 to z 20, and ends up behind a post that begins at z 22.
  // Its key must grow enough on the way, but not past the post's. settle has to run before the
  // keys are compared.
  test("of a piece that flies behind another allows for how much nearer it comes", () => {
    const R = A.recorder(P, { order: ["lid"] });
    const lid = R.put({ piece: "lid", move: [0, 0, 20], shapes: [A.ball(O, 3)] });
    const post = R.put({ shapes: [A.box([10, 10, 22], [14, 14, 36])] });
    A.settle(R);
    const { V } = A.cameraBasis(P);
    expect(A.keyAt(post, 1, V)).toBeGreaterThan(A.keyAt(lid, 1, V));
  });

  test("is tried in the poses of the page's springs, also when the viewer turns back", () => {
    const states = A.springStates(["a", "b"], { reversals: [0.02] });
    // Labels begin with the script's name and the time, so a prefix picks out one run or one
    // moment of it.
    const of = (script: string) =>
      states.filter(({ label }) => label.startsWith(script)).map(({ shares }) => shares);
    // One frame of 1/60 s after the click the first piece has barely started and the second still
    // waits.
    expect(of("apart 0.017 s")).toEqual([{ a: expect.closeTo(0.0104, 3), b: 0 }]);
    // On the way back the last piece out is the first to move, so a is still fully out.
    expect(of("together 0.017 s")).toEqual([{ a: 1, b: expect.closeTo(0.9896, 3) }]);
    expect(of("apart 0.").at(-1)!.b).toBeGreaterThan(0.99);
    // The second piece was still waiting, and never sets off.
    expect(new Set(of("apart, back at 0.02 s,").map(({ b }) => b))).toEqual(new Set([0]));
    // Pieces before the moving one are out, those after it are still in.
    expect(A.prefixStates(["a", "b", "c"]).at(-2)).toEqual({
      label: "first 1 out, b at 0.75",
      shares: { a: 1, b: 0.75, c: 0 },
    });
  });
});

describe("a cable beside another part", () => {
  const wall = (meta?: A.ShapeMeta) => A.box([9, -4, -4], [11, 4, 4], { name: "wall", ...meta });
  const HOSE: Point3[] = [O, [20, 0, 0]];
  const beside = (by: number): Point3[] => [
    [0, by, 0],
    [20, by, 0],
  ];
  // The hose has radius 1 and runs from x 0 to 20. A gap of 0.3 is too near for it, while 0.2 is
  // enough for the thin cable of radius 0.4, so the need grows with the radius. Two cables 2 apart
  // just touch, which is allowed within a bundle; at 1.8 they overlap, which is not. A socket at x
  // 20 may hold the end, but one that begins at x 14 is pierced.
  test.each<[string, (R: A.AuditRecorder) => unknown, string[]]>([
    ["passes too near", (R) => R.solid(A.box([5, 1.3, -1], [7, 3, 1], { name: "wall" })), ["close"]],
    [
      "keeps just the distance that it needs",
      (R) => [
        R.solid(A.box([-9, -9, 2], [29, 9, 4], { name: "shelf" })),
        R.route(
          "thin",
          [
            [0, 0, 4.6],
            [20, 0, 4.6],
          ],
          0.4,
        ),
      ],
      [],
    ],
    ["may touch it by name", (R) => R.solid(wall({ touch: ["ho*"] })), []],
    ["owns it", (R) => R.solid(wall({ owner: "hose" })), []],
    ["ends on it", (R) => R.solid(A.box([20, -4, -4], [24, 4, 4], { name: "socket" })), []],
    ["ends deep in it", (R) => R.solid(A.box([14, -4, -4], [21, 4, 4], { name: "socket" })), ["through"]],
    ["runs along a stranger", (R) => R.route("other", beside(2), 1), ["close"]],
    ["runs along one of its bundle", (R) => R.route("other", beside(2), 1, { bundle: "loom" }), []],
    ["runs into one of its bundle", (R) => R.route("other", beside(1.8), 1, { bundle: "loom" }), ["through"]],
  ])("%s", (_, add, kinds) => {
    const R = A.recorder(P);
    // The hose is recorded first, so the row's part is always judged against the same cable.
    R.route("hose", HOSE, 1, { bundle: "loom" });
    add(R);
    expect(A.clearances(R.tubes, R.solids).map(({ kind }) => kind)).toEqual(kinds);
  });

  // Both ends have their centre on the wall. The first meets it at a right angle and lies flat;
  // the second comes in at a slant, so part of its rim stands off. It is reported although the
  // centre's distance d is 0. The starts claim no mount and are not checked.
  test("lands only with its whole rim", () => {
    const R = A.recorder(P);
    R.solid(wall());
    R.route("square", [O, [9, 0, 0]], 1, { ends: [false, true] });
    R.route(
      "askew",
      [
        [20, -5, 2],
        [11, 0, 2],
      ],
      1,
      { ends: [false, true] },
    );
    expect(A.terminals(R.tubes, R.solids)).toMatchObject([
      { tube: "askew", end: "end", d: 0, nearest: "wall" },
    ]);
  });
});

describe("on screen, the end of a cable", () => {
  const { R: right, D, V } = A.cameraBasis(P);
  // Turns a place on screen and a depth into a point in space. A larger depth is nearer to the
  // viewer: the cover at 30 hides the end at 15.
  const facing = (x: number, y: number, depth: number) =>
    add3(add3(mul3(right, x), mul3(D, y)), mul3(V, depth));
  const cable = (R: A.AuditRecorder, name: string, points: Point3[]) =>
    R.put({ name, route: name, shapes: R.route(name, points, 1) });
  const put = (R: A.AuditRecorder, shape: A.AuditShape) =>
    R.put({ name: shape.name, shapes: [R.solid(shape)] });
  const across = (R: A.AuditRecorder) => cable(R, "far", [facing(-20, 0, 0), facing(20, 0, 0)]);
  const bar = frameAlong(O, right);
  // The near cable stops at y 1, right on the outline of a line of radius 1 around y 0. A bar 40
  // long and 2 thick counts as a line too, one 3.8 long does not. The clamp's edge stays 0.5 from
  // the cable's side.
  test.each<[string, (R: A.AuditRecorder) => unknown, string[]]>([
    ["crowds a line", across, ["near end far"]],
    [
      "crowds a slender solid",
      (R) => put(R, A.disc(bar, -20, 20, 1, { name: "bar" })),
      ["near end bar (rod)"],
    ],
    ["does not crowd a stout one", (R) => put(R, A.disc(bar, -1.9, 1.9, 1, { name: "bar" })), []],
    [
      "does not crowd where it is hidden",
      (R) => [across(R), put(R, A.ball(facing(0, 2, 30), 8, { name: "cover" }))],
      [],
    ],
    [
      "is crowded by a fitting",
      (R) => put(R, A.disc(frameAlong(facing(3.5, 10, 0), V), 0, 1, 2, { name: "clamp", fitting: true })),
      ["clamp fitting near"],
    ],
  ])("%s", (_, add, found) => {
    const R = A.recorder(P);
    cable(R, "near", [facing(0, 20, 15), facing(0, 1, 15)]);
    add(R);
    expect(A.audit(R).crowding.map(({ a, where, b }) => `${a} ${where} ${b}`)).toEqual(found);
    // The exception takes a wildcard, and it must silence the finding whichever of the two names
    // comes first.
    expect(A.audit(R, P, { crowd: [["*", "near"]] }).crowding).toEqual([]);
  });
});

test("cables of one owner do not crowd each other", () => {
  // Lays cables of radius 1 side by side, 3.5 from centre to centre, so that only the owner
  // decides whether they crowd.
  const crowdingOf = (...owners: string[]) => {
    const R = A.recorder(P);
    owners.forEach((owner, i) => {
      const points: Point3[] = [
        [0, 3.5 * i, 0],
        [30, 3.5 * i, 0],
      ];
      R.route(`cable ${i}`, points, 1, { owner });
    });
    return A.crowding(R.routes, P).length;
  };
  expect([crowdingOf("harness", "harness"), crowdingOf("harness", "mains")]).toEqual([0, 1]);
});

const SQUARE = '<rect width="10" height="10"/>';
// In the first row the moved square ends at 20, 15 and the plain one begins at 0, 0. In the second
// the scale applies first: a 20 by 10 block is then turned about (10, 0). A clip cuts the box down
// to x 4 to 6. An empty clip, content in defs and a halo add nothing, so the last box is null.
test.each([
  [`<g transform="translate(10,5)">${SQUARE}</g>${SQUARE}`, [0, 0, 20, 15]],
  [`<g transform='rotate(90 10 0)scale(2 1)'>${SQUARE}</g>`, [0, -10, 10, 10]],
  ['<path data-note="a > b" d="M1 1c10-10 20-10 30 0v4e0a5 5 0 0 1 2 2zl-3 0"/>', [-2, -9, 33, 7]],
  ['<circle r="5" transform="scale(2 1)"/><line x2="&#49;2" y2=40 />', [-10, -5, 12, 5]],
  [
    `<clipPath id="c"><rect x="4" width="2" height="50"/></clipPath><g clip-path="url(#c)">${SQUARE}</g>`,
    [4, 0, 6, 10],
  ],
  [
    `<clipPath id="c"/><g clip-path="url(#c)">${SQUARE}</g><defs>${SQUARE}</defs><path class="x iso-halo" d="M0 0L9 9"/>`,
    null,
  ],
])("the box of %s", (markup, box) => {
  // Adding 0 turns -0 into 0, since toEqual tells the two apart.
  expect(A.markupBox(markup)?.map((value) => Math.round(value) + 0) ?? null).toEqual(box);
});

// The text is matched as a part of the error message, so it has to name the function and the
// argument. The last radius is a function that becomes infinite at share 0.
test.each<[string, (R: A.AuditRecorder) => unknown]>([
  ["fitProjection: points", () => fitProjection([O, O], 100, 100)],
  ["fitProjection: points", () => fitProjection([], 100, 100)],
  ["topTicks: step", () => topTicks(0, 5, 0, 1, 0, 0, [1, 2], P)],
  ["sideTicks: step", () => sideTicks(0, 5, -1, 1, 0, 0, [1, 2], P)],
  ["resample: spacing", () => resample(LINE, Number.NaN)],
  ["tubePieces: spacing", () => tubePieces(LINE, 1, P, { spacing: 0 })],
  ["tubePieces: maxLength", () => tubePieces(LINE, 1, P, { maxLength: 0 })],
  ["tubePieces: rings.pitch", () => tubePieces(LINE, 1, P, { rings: { pitch: 0 } })],
  [
    'put: a number in shapes of "knob"',
    (R) => R.put({ name: "knob", shapes: [A.ball(O, 1, { cut: A.ball(O, Number.NaN) })] }),
  ],
  [
    'put: a number in svg of "knob"',
    (R) =>
      R.put({ name: "knob", svg: solidSvg(cylinder(0, 0, Number.NaN, 0, 9, P)), shapes: [A.ball(O, 1)] }),
  ],
  ["solid: a number in shape", (R) => R.solid(A.cylinder(0, 0, 1, 0, Infinity))],
  ["route: a number in points", (R) => R.route("hose", [O, [Number.NaN, 0, 0]], 1)],
  ["route: a number in radius", (R) => R.route("hose", LINE, (share) => 1 / share)],
])("bad input is refused by name: %s", (message, call) => {
  const R = A.recorder(P);
  expect(() => call(R)).toThrow(message);
  // Input must be checked before anything is stored, or a caller that catches the error would keep
  // half an item.
  expect([R.items, R.solids, R.tubes, R.routes].flat()).toEqual([]);
});

test("a cable is found when it flies through a wall, unless the wall flies with it", () => {
  // The cable flies from y 0 to y 30 and the wall stands at y 14 to 16. Both end poses are free,
  // so only a check along the way can find the hit. The argument adds a piece and a move to the
  // wall's item.
  const flightOf = (wall: object) => {
    const R = A.recorder({ origin: [0, 0], scale: 1 }, { order: ["cable"] });
    const flying = { piece: "cable", move: [0, 30, 0] as [number, number, number] };
    R.route(
      "cable",
      [
        [0, 0, 0],
        [20, 0, 0],
      ],
      1,
      flying,
    );
    R.put({ shapes: [R.solid(A.box([5, 14, -5], [15, 16, 5], { name: "wall" }))], ...wall });
    return A.audit(R).flight.map(({ tube, other }) => [tube, other]);
  };
  expect(flightOf({})).toEqual([["cable", "wall"]]);
  expect(flightOf({ piece: "cable", move: [0, 30, 0] })).toEqual([]);
});

// At the socket the centre lines are 0.3 apart while the radii add up to 1, so the cables overlap
// there. That is accepted as long as the socket rides along, but once they leave it behind they
// are reported as a pair.
test("two cables that leave their socket together are held against each other", () => {
  const flightOf = (socket: object) => {
    const R = A.recorder({ origin: [0, 0], scale: 1 }, { order: ["a", "b"] });
    const flying = { piece: "a", move: [-30, 0, 0] as [number, number, number] };
    for (const side of [-1, 1]) {
      const line: [number, number, number][] = [
        [-20, 8 * side, 0],
        [0, 0.15 * side, 0],
      ];
      R.route(`c${side}`, line, 0.5, flying);
    }
    R.put({ shapes: [R.solid(A.box([0, -3, -3], [6, 3, 3], { name: "socket" }))], ...socket });
    return A.audit(R).flight.map(({ tube, other }) => `${tube} × ${other}`);
  };
  expect(flightOf({ piece: "b", move: [0, 0, 0] })).toContain("c-1 × c1");
  expect(flightOf({ piece: "a", move: [-30, 0, 0] })).toEqual([]);
});
