/*
 * Checks a builder of turning scenes, from declaring a part to the paths drawn in a pose. Scene
 * tests take the fixture from scene(), declare groups and parts on it and build it, then either
 * match the text of a refusal or pass the built scene to shown(). That runs TURN on the data for
 * given values of the groups: prepare, cameras, one frame for each run, then the painting order.
 * The last tests leave scenes aside and give the pair records, the order graph and keptOf small
 * literal inputs.
 */
import { describe, expect, test } from "vitest";
import * as A from "../kit/audit";
import { TURN } from "../kit/turn";
import { eventsOf } from "../kit/turn-audit";
import { type TurnScene, turning } from "../kit/turn-build";
import type { Values } from "../kit/turning/data";
import { keptOf, OrderGraph } from "../kit/turning/order-graph";
import { packPairs, unpackPairs } from "../kit/turning/pair-tables";
import { cameraFor } from "../kit/turning/poses";
import { linesOf } from "./judge.fixture";
import * as rays from "./ray-caster.fixture";

type Vec = rays.Vec;
const P: rays.View = { origin: [100, 100], scale: 2 };
const X = { o: [0, 0, 0] as Vec, a: [1, 0, 0] as Vec };

function scene() {
  const T = turning(P, { recorder: A.recorder(P) });
  T.layer("live");
  T.stack(["back", "live", "front"]).group("table", { turn: {} });
  return T;
}

/**
 * The box runs from [x, y, z] over w, d and h, so [0, 5, 0] with [10, 4, 4] fills y from 5 to 9.
 * As more is spread last, it can replace the group or add a layer, material, bevel or details.
 */
const box = (T: TurnScene, name: string | undefined, [x, y, z]: Vec, [w, d, h]: Vec, more = {}) =>
  T.prism({ name, group: "table", plan: { x, y, w, d, r: 0 }, z, h, ...more });

const lengthOf = (line: [number, number][]) =>
  line.reduce((sum, [x, y], i) => sum + (i ? Math.hypot(x - line[i - 1][0], y - line[i - 1][1]) : 0), 0);

/** The built scene in one pose. */
function shown(T: TurnScene, values: Values, previous?: number[]) {
  // Going through JSON leaves only what can be written as text, so a function in T.data would not
  // reach TURN. Nothing that prepare does to the copy changes T.data, so one scene can be shown in
  // many poses.
  const prepared = TURN.prepare(JSON.parse(JSON.stringify(T.data)));
  const cams = TURN.cams(prepared, values);
  const frames = prepared.runs.map((run) => TURN.emit(run, cameraFor(cams, run.group)));
  const order = TURN.order(prepared.layers[0], frames, cams, previous ?? null, null, prepared);
  const d = (part: number, role: string) => frames[part].d[prepared.runs[part].role[role]];
  return { d, names: Array.from(order, (part) => T.parts[part].name) };
}

// Each row pairs a message, without its prefix, with a declaration on a scene that already has the
// group table. The L lists its inner corner [1, 1] twice: the edge between has no length, so a
// test of neighbouring edges alone would see no turn the wrong way. The glass has radius 1 at s =
// 5, where a straight line between its ends has 2, so its profile is not concave.
test.each<[string, (T: TurnScene) => unknown]>([
  ["duplicate group table", (T) => T.group("table", { turn: {} })],
  ["unknown group nobody", (T) => T.group("g", { parent: "nobody", turn: {} })],
  ["group g needs turn, slide, hinge or free", (T) => T.group("g", {})],
  [
    "group g has a number that is not finite in turn",
    (T) => T.group("g", { turn: { pivot: [Number.NaN, 0] } }),
  ],
  [
    "group g needs an axis that is not zero",
    (T) => T.group("g", { hinge: { point: [0, 0, 0], axis: [0, 0, 0] } }),
  ],
  ["group g needs a direction that is not zero", (T) => T.group("g", { slide: { direction: [0, 0, 0] } })],
  ["part prism#0 has no live layer", (T) => box(T, undefined, [0, 0, 0], [1, 1, 1], { layer: "back" })],
  [
    "part a has the group table of another scene",
    (T) => box(T, "a", [0, 0, 0], [1, 1, 1], { group: scene().groups[0] }),
  ],
  [
    "part a has the layer live of another scene",
    (T) => box(T, "a", [0, 0, 0], [1, 1, 1], { layer: scene().layers[0] }),
  ],
  [
    "part a has material wood; use one of gold, chrome, steel, gunmetal, rubber, brass, copper",
    (T) => box(T, "a", [0, 0, 0], [1, 1, 1], { material: "wood" }),
  ],
  ["part a has a number that is not finite in h", (T) => box(T, "a", [0, 0, 0], [1, 1, Infinity])],
  [
    "part L is not convex; split it into convex pieces",
    (T) =>
      T.prism({
        name: "L",
        F: X,
        s0: 0,
        s1: 1,
        polygon: [
          [0, 0],
          [2, 0],
          [2, 1],
          [1, 1],
          [1, 1],
          [1, 2],
          [0, 2],
        ],
      }),
  ],
  ["round round#0 needs s0 < s1", (T) => T.round({ F: X, s0: 1, s1: 0, r: 1 })],
  ["part round#0 needs r", (T) => T.round({ F: X, s0: 0, s1: 1 })],
  [
    "part round#0 needs an axis that is not zero",
    (T) => T.round({ F: { ...X, a: [0, 0, 0] }, s0: 0, s1: 1, r: 1 }),
  ],
  [
    "round round#0 can only have a dome where the end radius equals the side's (a capsule)",
    (T) => T.round({ F: X, s0: 0, s1: 1, r: [2, 1], ends: ["dome", "flat"] }),
  ],
  [
    "lathe glass is not convex near s = 5.00 (r(s) must be concave); split it",
    (T) =>
      T.lathe({
        name: "glass",
        F: X,
        profile: [
          [0, 2],
          [5, 1],
          [10, 2],
        ],
      }),
  ],
  ["tube tube#0 needs chunk above 0", (T) => T.tube({ route: [X.o, X.a], r: 1, chunk: 0 })],
  ["tube tube#0 needs spacing above 0", (T) => T.tube({ route: [X.o, X.a], r: 1, spacing: -1 })],
  ["tube tube#0 needs pitch above 0", (T) => T.tube({ route: [X.o, X.a], r: 1, rings: { pitch: 0 } })],
])("the builder refuses, and keeps nothing of it: %s", (message, declare) => {
  const T = scene();
  expect(() => declare(T)).toThrow(new Error(`turning: ${message}`));
  // The one group is table from scene(). A refusal has to come before anything is stored, or a
  // part left behind would take an index and be built with the rest.
  expect([T.groups.length, T.parts, T.routes, T.R!.solids]).toEqual([1, [], [], []]);
});

describe("a split", () => {
  // The points whose product with n is d, here the plane x = 4. A box from x = 0 to 4 only touches
  // it and counts as missed, while one 9 wide is cut into 4 and 5.
  const ACROSS = { n: [1, 0, 0] as Vec, d: 4 };

  test.each<[string, (T: TurnScene) => unknown]>([
    ["split plane misses a", (T) => T.split(box(T, "a", [0, 0, 0], [4, 4, 4]), ACROSS)],
    [
      "a prism can only be split by a plane along or across its axis (a)",
      (T) => T.split(box(T, "a", [0, 0, 0], [9, 9, 9]), { n: [1, 0, 1], d: 4 }),
    ],
    [
      "a round can only be split across its axis (a)",
      (T) => T.split(T.round({ name: "a", F: X, s0: 0, s1: 9, r: 1 }), { n: [0, 1, 0], d: 0 }),
    ],
    ["split supports prisms and rounds (a)", (T) => T.split(T.ball({ name: "a", c: X.o, r: 9 }), ACROSS)],
    ["part a is not of this scene", (T) => T.split(box(scene(), "a", [0, 0, 0], [9, 9, 9]), ACROSS)],
    [
      "part a has been split; use its halves",
      (T) => {
        const part = box(T, "a", [0, 0, 0], [9, 9, 9]);
        T.split(part, ACROSS);
        T.split(part, ACROSS);
      },
    ],
  ])("is refused: %s", (message, declare) => {
    expect(() => declare(scene())).toThrow(new Error(`turning: ${message}`));
  });

  test("gives seams, ribs, dots and planes to the half on which they lie", () => {
    const T = scene();
    const dots = [2, 8].map((s) => ({ at: [s, 0, 1] as Vec }));
    // The rod is cut at x = 4. Seam 1 and dot 2 fall to one side, seam 9, dot 8 and the billboard
    // at 7 to the other. The ribs from 3 to 7 lie across the cut, so they become 3 to 4 and 4 to
    // 7.
    const rod = T.round({
      name: "rod",
      F: X,
      s0: 0,
      s1: 10,
      r: 1,
      details: { seams: [1, 9], dots, ribs: { s0: 3, s1: 7, count: 5 } },
    });
    const plate = box(T, "plate", [0, 5, 0], [10, 4, 4], { details: { seams: [2] } });
    T.billboard({ part: rod, at: [7, 0, 1], normal: [0, 0, 1], svg: "<g/>" });
    // With both signs turned this is still the plane x = 4, and rod.a is still the half with the
    // lower s.
    T.split(rod, { n: [-1, 0, 0], d: -4 });
    T.split(plate, ACROSS);
    const summary = T.parts.map(({ id, name, details, dots: own, planes }) => ({
      id,
      name,
      seams: details.seams,
      ribs: details.ribs && [details.ribs.s0, details.ribs.s1],
      marks: [...own.map(({ p }) => p[0]), ...planes.map(({ o }) => o[0])],
    }));
    expect(summary).toEqual([
      { id: 0, name: "rod.a", seams: [1], ribs: [3, 4], marks: [2] },
      { id: 1, name: "rod.b", seams: [9], ribs: [4, 7], marks: [8, 7] },
      { id: 2, name: "plate.a", seams: [2], marks: [] },
      { id: 3, name: "plate.b", seams: [2], marks: [] },
    ]);
    expect(T.R!.solids.map(({ name }) => name)).toEqual(["rod.a", "rod.b", "plate.a", "plate.b"]);
  });

  test.each(["round", "prism"] as const)(
    "leaves no line across a slanted %s, however it was packed",
    (kind) => {
      const T = scene();
      const F = { o: [31.234, -17.777, 9.1] as Vec, a: rays.unit([3, 1.1, 0.7]) };
      const options = {
        group: "table",
        F,
        s0: -15,
        s1: 15,
        r: 3,
        polygon: [
          [-3, -2],
          [3, -2],
          [0, 3],
        ] as [number, number][],
      };
      const at = (s: number) => ({ n: F.a, d: rays.dot(F.a, F.o) + s });
      // The first split leaves -15 to -5 and -5 to 15. Its second half is split again at 5, which
      // makes the piece from -5 to 5 part 1.
      T.split(T.split(T[kind](options), at(-5))[1], at(5));
      T.build();
      // The middle piece has two cut ends: only its two sides are left.
      for (const table of [0, 100, 200])
        expect(linesOf(shown(T, { table }).d(1, "edge")).map(({ length }) => length)).toEqual([2, 2]);
    },
  );

  const block = (T: TurnScene, group: string, y: number) =>
    box(T, group, [0, y, 0], [9, 14, 8], { group, bevel: 1.5 });
  const capsule = (T: TurnScene, group: string, y: number) =>
    T.round({ name: group, group, F: { o: [0, y, 4], a: X.a }, s0: 0, s1: 9, r: 4, ends: ["dome", "dome"] });
  test.each<[string, typeof block | typeof capsule, Vec]>([
    ["along a bevelled block", block, [0, 1, 0]],
    ["across a bevelled block", block, [0, 0, 1]],
    ["across a capsule", capsule, [1, 0, 0]],
  ])("%s leaves its lines as they were", (_, declare, n) => {
    // Gives the summed length of the drawn lines for four table angles. Two whole parts and their
    // four halves must give nearly the same sums: a line drawn along a cut, or one lost beside it,
    // would change them.
    const lines = (cut: boolean) => {
      const T = scene();
      T.group("lid", { parent: "table", hinge: { point: [0, 20, 0], axis: [1, 0, 0], range: [0, 40] } });
      for (const [group, y] of Object.entries({ table: 0, lid: 20 })) {
        const part = declare(T, group, y);
        // The plane goes through [4, y + 5, 5], which puts it within the solid in each case:
        // normal y gives d = 5 for the table and 25 for the lid, normal z gives 5 and normal x
        // gives 4.
        if (cut) T.split(part, { n, d: rays.dot(n, [4, y + 5, 5]) });
      }
      T.build();
      return [0, 100, 200, 300].map((table) => {
        const { d } = shown(T, { table, lid: 25 });
        const roles = ["edge", "crease", ...Array.from({ length: 6 }, (__, slot) => `v${slot}`)];
        const drawn = T.parts.flatMap(({ id }) => roles.flatMap((role) => linesOf(d(id, role) ?? "")));
        return drawn.reduce((sum, line) => sum + lengthOf(line), 0);
      });
    };
    const whole = lines(false);
    for (const [i, length] of lines(true).entries()) expect(Math.abs(length - whole[i])).toBeLessThan(0.2);
  });
});

describe("the build", () => {
  const still = (name: string, layer: string | undefined, min: Vec, max: Vec) => ({
    name,
    layer,
    shapes: [A.box(min, max)],
  });

  // The drum added below fills -5 to 5 in x and y and 0 to 10 in z. So b, starting at x = 4.9,
  // reaches 0.10 into it. A static from z = 5 to 15 can be split at the drum's top, 10, but one
  // from 2 to 8 has no such height. The static with the corner [8, 8] is 11.3 from the z axis and
  // the drum's corners 7.07, so a cylinder fits between them.
  test.each<[string, (T: TurnScene) => unknown]>([
    [
      "1 pair with no separating plane\n  interlock drum × b -0.10: split, flats or a flush contact",
      (T) => box(T, "b", [4.9, -5, 0], [9, 10, 10]) && T.build(),
    ],
    ["1 layer problem\n  live layer live is missing from T.stack", (T) => T.stack(["back"]).build()],
    [
      "2 layer problems\n  static s has layer (none), which is not in T.stack\n  static t has layer cellar, which is not in T.stack",
      (T) =>
        T.build({ statics: [still("s", undefined, X.o, [1, 1, 1]), still("t", "cellar", X.o, [1, 1, 1])] }),
    ],
    [
      "1 layer problem\n  static s interleaves live layer live: split s at z = 10.00, or move it",
      (T) => T.build({ statics: [still("s", "back", [-20, -20, 5], [20, 20, 15])] }),
    ],
    [
      "1 layer problem\n  static s interleaves live layer live: split s into a piece behind and a piece in front of the table axis, or move it",
      (T) => T.build({ statics: [still("s", "back", [-20, -20, 2], [20, 20, 8])] }),
    ],
    [
      "1 layer problem\n  static s is in front of live layer live (cylinder) but its layer back is under it: move it to a layer over live",
      (T) => T.build({ statics: [still("s", "back", [8, 8, 0], [10, 10, 20])] }),
    ],
    [
      "1 layer problem\n  static s is behind live layer live (horizontal plane) but its layer front is over it: move it to a layer under live",
      (T) =>
        box(T, "still", [-2, -2, 10], [4, 4, 4], { group: undefined }) &&
        T.build({ statics: [still("s", "front", [-9, -9, -2], [9, 9, 0])] }),
    ],
    ...["back", "front"].map((layer): [string, (T: TurnScene) => unknown] => [
      "1 layer problem\n  static s interleaves live layer live: split s into a piece behind table and a piece in front of world, or move it",
      (T) =>
        box(T, "still", [-3, -3, -20], [6, 6, 20], { group: undefined }) &&
        T.build({ statics: [still("s", layer, [3.5, 3.5, -12], [9, 9, 0])] }),
    ]),
    [
      // The arm has 8 corners. Thinned evenly over so many poses, the same one would stand for it in all of them.
      "1 layer problem\n  static s interleaves live layer live: split s at z = 21.00, or move it",
      (T) => {
        T.group("arm", { parent: "table", hinge: { point: X.o, axis: [0, 0, 1] } });
        box(T, "arm", [-40, 0, 20], [40, 1, 1], { group: "arm" });
        // Steps of 0.09 degrees make the 4000 poses one full turn. The arm, 40 long with its top
        // at z = 21, sweeps through the static, which stands about 21 to 28 from the axis.
        const poses = Array.from({ length: 4000 }, (_, i) => ({ arm: i * 0.09 }));
        T.build({ poses, statics: [still("s", "back", [-20, -20, 0], [-15, -15, 30])] });
      },
    ],
    [
      "1 layer problem\n  live layer live interleaves live layer upper (table × table): move parts between them or reorder T.stack",
      (T) => box(T, "b", [9, 0, 0], [2, 2, 8], { layer: T.layer("upper") }) && T.stack([]).build(),
    ],
    [
      "group table has a number that is not finite in pose 1",
      (T) => T.build({ poses: [{}, { table: Number.NaN }] }),
    ],
    [
      "part item#65536 is one more than a pair record can name",
      (T) => {
        // The drum is part 0, so the loop ends with 65537 parts and the last has index 65536, one
        // above the greatest that 16 bits can hold.
        while (T.parts.length <= 65536) T.item();
        T.build();
      },
    ],
  ])("is refused: %s", (message, build) => {
    const T = scene();
    box(T, "drum", [-5, -5, 0], [10, 10, 10]);
    expect(() => build(T)).toThrow(new Error(`turning: ${message}`));
    expect(T.built).toBeNull();
  });

  test("places a still thing by what passes it on the screen, up to the end of its way", () => {
    const build = (layer: string) => {
      const T = scene();
      box(T, "drum", [-5, -5, 0], [10, 10, 10]);
      // The car rises from z = 10 to 100, where it fills 100 to 100.5, within the beam's 99 to
      // 104. At the start the two are 88.5 apart in height, so that state alone does not settle
      // which is in front.
      T.group("lift", { parent: "table", slide: { direction: [0, 0, 1], travel: 90 } });
      box(T, "car", [-5, -5, 10], [10, 10, 0.5], { group: "lift" });
      // Above the drum, and behind the car when that has come all the way up.
      return T.build({ statics: [still("beam", layer, [-40, -10, 99], [0, -8, 104])] }).report.proofs;
    };
    expect(() => build("front")).toThrow("move it to a layer under live");
    expect(build("back").map(({ group, side }) => `${group} ${side}`)).toEqual([
      "table apart",
      "lift behind",
    ]);
  });

  test("accepts no plane that holds only in the states it was searched in", () => {
    const T = scene();
    T.group("slider", { parent: "table", slide: { direction: [1, 0, 0], travel: 100 } });
    box(T, "slider", [-4, 0, 0], [4, 4, 10], { group: "slider" });
    // At slide s the slider fills x from s - 4 to s, and the post 90 to 92. A plane at x = 90
    // parts them only up to s = 90. In y the post ends at -1 and the slider starts at 0, so a
    // plane between these holds along the whole way.
    box(T, "post", [90, -3, 0], [2, 2, 10]);
    T.build();
    // Over most of its way the slider lies before the post; near its far end it lies beside it.
    expect(shown(T, { slider: 93, table: 80 }).names).toEqual(["slider", "post"]);
    expect(shown(T, { slider: 93, table: 10 }).names).toEqual(["post", "slider"]);
  });

  test("orders two far parts of a free group when it tumbles", () => {
    const T = scene();
    T.group("bell", { free: {} });
    for (const x of [-10, 10]) T.ball({ name: String(x), group: "bell", c: [x, 0, 0], r: 2 });
    T.build();
    const { V } = rays.axesOf(P);
    // The axis is at right angles to both the x axis and V, and the angle is the one between these
    // two, in degrees. Half a turn more swaps the two balls, so the order must be reversed as
    // well.
    const axis = rays.cross(X.a, V);
    const angle = (Math.acos(V[0]) * 180) / Math.PI;
    expect(shown(T, { bell: { axis, angle } }).names).toEqual(["-10", "10"]);
    expect(shown(T, { bell: { axis, angle: angle + 180 } }).names).toEqual(["10", "-10"]);
  });

  test("names the angles at which two parts change places", () => {
    const T = scene();
    box(T, "a", [-4, -2, 0], [4, 4, 4]);
    box(T, "b", [0, -2, 0], [4, 4, 4]);
    T.build();
    expect(eventsOf(T, "live").map(Math.round)).toEqual([135, 315]);
    expect([134, 136].map((table) => shown(T, { table }).names[0])).toEqual(["a", "b"]);
  });

  test.each([
    ["the light", 50.194],
    ["the viewer", 30],
  ])("keeps a capsule's tones within its outline as it passes %s", (_, degrees) => {
    const [rise, along] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)];
    const T = scene();
    // Packing rounds each axis differently, and makes it a little longer or shorter than 1.
    for (let turn = 0; turn < 12; turn++) {
      const a: Vec = [along * Math.cos(turn / 2), along * Math.sin(turn / 2), rise];
      // A capsule reaches at most 3 + 4 = 7 from its centre, and the centres are 20 apart in z, so
      // none touches another, whatever its direction.
      T.round({
        group: "table",
        F: { o: [0, 0, 20 * turn], a },
        s0: -3,
        s1: 3,
        r: 4,
        ends: ["dome", "dome"],
      });
    }
    T.build();
    const reach = (d: string) =>
      Math.max(...linesOf(d).flatMap((line) => line.map(([x, y]) => Math.hypot(x, y))));
    for (let table = 0; table < 360; table += 4) {
      const { d } = shown(T, { table });
      for (const { id } of T.parts) {
        const tones = ["s0", "s1", "s2", "s3", "s4"].map((role) => d(id, role)).join("");
        expect(reach(tones)).toBeLessThan(reach(d(id, "fill")) + 0.2);
      }
    }
  });

  test("draws once what turning cannot change, with its ribs under its outline, and escapes names", () => {
    const T = scene();
    // The three parts stand on this one upright axis, from z = 0 to 4, 4 to 8 and 8 to 9. A turn
    // about a vertical axis leaves the look of such a solid as it is.
    const F = { o: [9, 0, 0] as Vec, a: [0, 0, 1] as Vec };
    T.round({ group: "table", F, s0: 0, s1: 4, r: 3, details: { ribs: { s0: 0, s1: 4, count: 2 } } });
    T.lathe({
      name: 'a"&b',
      group: "table",
      F,
      profile: [
        [4, 2],
        [6, 3],
        [8, 2],
      ],
      details: { rings: [{ at: [8, 0, 0], r: 1 }] },
    });
    T.round({ group: "table", F, s0: 8, s1: 9, r: 1, fixed: false, lit: true });
    const { svg, data, layerSvg } = T.build();
    expect(data.parts.map(({ name, kind }) => `${kind} ${name}`)).toEqual([
      "fixed fixed#0",
      'fixed a"&b',
      "round round#2",
    ]);
    expect(data.parts[0].spec.slots).toEqual({ bevel: 0, ribs: 1 });
    // SVG paints in document order, so the outline must follow the rib path r0 for the ribs to lie
    // under it.
    expect(svg.live).toMatch(/data-r="r0"[^>]*\/><path class="iso-line iso-edge"/);
    expect(svg.live).toMatch(
      /data-name="a&quot;&amp;b".*<g data-r="plane0" transform="matrix\([^"]+" opacity="1"><path class="iso-line"/,
    );
    expect(svg.live).toContain(
      '<g class="iso-solid" data-p="2" data-name="round#2" data-lit="" data-seamless="">',
    );
    expect(() => layerSvg("back", { width: 1, height: 1 })).toThrow("turning: unknown live layer back");
  });
});

test("a pair record keeps its bytes, and its normal within a ten-thousandth", () => {
  expect([packPairs([3, 7, 0, 0, 1], false), packPairs([3, 7, -1, 0, 0, 1], true)]).toEqual([
    "AAMAB4AAgAA=",
    "AAMABwAAgACAAA==",
  ]);
  for (const normal of [
    [0, 0, -1],
    [0.6, 0, -0.8],
    [-1, 2, -3],
    [-5, -1, 2],
  ] as Vec[]) {
    // 65535 is the last index a record can name, and 256 the first that needs a second byte. The
    // normal comes back rounded, so its distance from the unit vector is measured instead of
    // comparing exactly.
    const [i, j, frame, ...read] = unpackPairs(packPairs([65535, 256, 2, ...rays.unit(normal)], true), true)!;
    expect([i, j, frame]).toEqual([65535, 256, 2]);
    expect(Math.hypot(...rays.step(read as Vec, rays.unit(normal), -1))).toBeLessThan(1e-4);
  }
});

// An edge [a, b] puts a before b, and the ranks below make 3, 2, 1, 0 the previous order. In the
// first case 2 waits for 1 and nothing else changes. In the second both edges between 0 and 1 are
// dropped, but 0 still comes before 3. In the third 2 is taken first although 1 should precede it,
// after which 0 and 1 follow by their edges.
test.each([
  [
    "keeps the previous order where no edge speaks",
    [[1, 2]],
    true,
    { order: [3, 1, 2, 0], forced: 0, refined: 0 },
  ],
  [
    "drops the edges of a cycle between parts that are apart",
    [
      [0, 1],
      [1, 0],
      [0, 3],
    ],
    true,
    { order: [2, 1, 0, 3], forced: 0, refined: 2 },
  ],
  [
    "forces open a cycle of parts that overlap",
    [
      [0, 1],
      [1, 2],
      [2, 0],
    ],
    false,
    { order: [3, 2, 0, 1], forced: 1, refined: 0 },
  ],
])("the painter's order %s", (_, edges, apart, expected) => {
  const graph = new OrderGraph(4);
  graph.clear();
  graph.rank.set([3, 2, 1, 0]);
  for (const [back, front] of edges) graph.add(back, front);
  // Fields are evaluated from left to right, and order has to come first: the counts are to be
  // read after sorted() has run.
  expect({ order: [...graph.sorted(() => apart)], forced: graph.forced, refined: graph.refined }).toEqual(
    expected,
  );
});

test("as many elements as possible stay where they are", () => {
  // The elements kept are those whose places already rise: 0, 1, 3 in the first list, so only the
  // 2 in front moves. Of [1, 0] either could stay, and the later one does.
  expect([[2, 0, 1, 3], [1, 0], []].map((places) => [...keptOf(places)])).toEqual([[0, 1, 1, 1], [0, 1], []]);
});
