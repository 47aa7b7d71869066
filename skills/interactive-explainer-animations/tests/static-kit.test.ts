/*
 * Checks the drawing functions of iso-kit, lathe and tube, then the built kit as a folder of
 * files. Most drawing tests read the written path data back through linesOf and compare counts,
 * extents or points, while the first table compares whole strings. Marks on round bodies go a step
 * further: their screen points are cast as rays onto a matching solid, to learn where in space
 * they show. The tests of the built kit share one folder, and the last of them changes files in
 * it.
 */
import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import * as K from "../kit/iso-kit";
import * as G from "../kit/lathe";
import * as T from "../kit/tube";
import { fingerprintOf, fingerprintOfSkill } from "../scripts/fingerprint";
import { BUILT, kitFolder } from "./folder.fixture";
import { linesOf } from "./judge.fixture";
import * as rays from "./ray-caster.fixture";

const P: K.Projection = { origin: [0, 0], scale: 1 };
const O: K.Point3 = [0, 0, 0];
const count = (d: string) => linesOf(d).length;

// Whole strings are compared, so rounding and attribute order count. Alphas of 0.51 and 0.49 both
// become 0.50 and share one group, 1.2 is drawn without an opacity, and 0.02 is dropped. For rings
// the limit lies between 0.024, which is dropped, and 0.025, which is written as 0.05.
test.each([
  [
    K.pathOf(
      [
        [1.25, -0.04],
        [-1.25, 4.96],
      ],
      true,
    ),
    "M1.3 0L-1.2 5Z",
  ],
  [K.pathOf([], true), ""],
  [K.translateAlong({ ...P, origin: [9, 9] }, [1, 0, 0]), "translate(0.89 0.45)"],
  [K.topMatrix([0, 0], 0, P, "y"), "matrix(0.894 -0.447 0.894 0.447 0 0)"],
  [K.sideMatrix([0, 0], 10, P, "left"), "matrix(0.894 0.447 0 1.095 0 -10.954)"],
  [
    K.lineSvg("M0 0", { free: true, flow: true, className: 'a"b' }),
    '<path class="iso-line a&quot;b" data-tone="lo" data-free="" data-flow="" d="M0 0"/>',
  ],
  [
    K.fadedSvg([["M1 1", 0.51], { d: "M2 2", alpha: 1.2 }, ["M3 3", 0.49], ["M4 4", 0.02]]),
    '<g opacity="0.50"><path class="iso-line" data-tone="lo" d="M1 1M3 3"/></g><path class="iso-line" data-tone="lo" d="M2 2"/>',
  ],
  [
    K.solidSvg(
      { fill: "F", outline: "O", crease: "C", top: "", shades: ["", "S", "", ""], seamless: true },
      { crease: "none", inner: "<i/>" },
    ),
    '<g class="iso-solid" data-seamless=""><path class="iso-fill" d="F"/><path class="iso-shade" data-shade="1" d="S"/><path class="iso-top" d=""/><i/><path class="iso-line iso-edge" data-tone="hi" d="O"/></g>',
  ],
  [
    T.ringsSvg([
      { d: "A", alpha: 0.024 },
      { d: "B", alpha: 0.025 },
    ]),
    '<path class="tb-ring" data-tone="lo" d="B" opacity="0.05"/>',
  ],
  [
    K.pageHtml({ title: "", body: "", script: '"</SCRIPT>"' }).split("</main>")[1],
    '<script type="module">"<\\/SCRIPT>"</script></body></html>',
  ],
])("is written as other code expects it, case %#", (written, expected) => {
  expect(written).toBe(expected);
});

test("a figure is fitted below its headroom", () => {
  const cube = K.boxCorners({ x: 0, y: 0, w: 10, d: 10, r: 0 }, 0, 10);
  const heights = K.pointsAt(cube, K.fitProjection(cube, 200, 160, { headroom: 40 })).map(([, y]) => y);
  // The drawing leaves 24 below it, from 136 to 160, and the same 24 above it once the headroom of
  // 40 is taken off 64.
  expect([Math.min(...heights), Math.max(...heights)]).toEqual([expect.closeTo(64), expect.closeTo(136)]);
});

test("fades that are longer than their line share it, and a ramp is named after what it is", () => {
  const markup = K.fadeLineSvg(
    [
      [0, 0],
      [10, 0],
    ],
    { fade: 20 },
  );
  // Two fades of 20 do not fit on a line of 10, so each gets half and they meet at 5, with no
  // solid middle left for a third path.
  expect([...markup.matchAll(/data-free="(\w+)" d="(.*?)"/g)].map((found) => found.slice(1))).toEqual([
    ["start", "M0 0L5 0"],
    ["end", "M5 0L10 0"],
  ]);
  expect(markup).toContain('style="stroke:url(#iso-fade-hby9hs)"');
  expect(markup.match(/<path/g)).toHaveLength(2);
});

// From -6 to 0 the major ticks are -5 and 0, not the start of the range. From 2.1 to 3 both ends
// must survive floating-point rounding: 2.1, 2.4 and 2.7 are minor, and 3, the tenth multiple of
// 0.3, is major. A full circle of 60 gets no second tick where it closes, while a half circle of
// 10 steps has one at both ends, eleven in all.
test.each([
  [K.topTicks(-6, 0, 1, 5, 0, 0, [1, 2], P), 5, 2],
  [K.sideTicks(0.5, 10, 1, 5, 0, 0, [1, 2], P, "y"), 8, 2],
  [K.topTicks(2.1, 3, 0.3, 10, 0, 0, [1, 2], P), 3, 1],
  [K.radialTicks(0, 0, 9, 60, 5, 0, [1, 2], P), 48, 12],
  [K.radialTicks(0, 0, 9, 10, 5, 0, [1, 2], P, 0, Math.PI), 8, 3],
])("ticks are counted from zero, case %#", ({ minor, major }, minors, majors) => {
  expect([count(minor), count(major)]).toEqual([minors, majors]);
});

describe("marks lie on the side that is seen", () => {
  const view = { ...P, scale: 8 };
  const F = G.frameAlong(O, [1, -0.4, 0.3]);
  // This is the slope of the cone below, from 8 to 4 over 20 units, which makes its radius 6 at
  // station 0 and 5.6 at station 2. The marks are drawn with those radii, so these numbers must
  // change together.
  const slope = -0.2;
  const cone = rays.cone(F, -10, 8, 10, 4);
  const post = rays.cone(rays.FLOOR, -9, 6, 9, 6);
  const rod = rays.cone({ o: O, a: [1, 0, 0] }, -20, 6, 20, 6);
  const pointsOf = (d: string) => linesOf(d).flat();
  const ribs = G.ribsOf(F, 0, 2, 6, 24, view, { r1: 5.6, fade: [0.1, 0.5] });
  // The route starts at x = -1.5, so a phase of 1.5 puts a ring at x = 0, the station expected in
  // the table.
  const [{ rings }] = T.tubePieces(
    [
      [-1.5, 0, 0],
      [1.5, 0, 0],
    ],
    6,
    view,
    { rings: { phase: 1.5, fade: [0.2, 0.5] } },
  );

  // The far half of a ring shows through at another place along the axis than its own.
  test.each<[string, number[][], rays.Solid, K.Point3, number[]]>([
    ["a seam ring", pointsOf(G.arcOf(F, 0, 6, view, { slope, least: 0.1 })), cone, F.a, [0]],
    ["dots", G.dotsOf(F, 0, 6, 24, view, { slope }), cone, F.a, [0]],
    ["ribs", ribs.flatMap(({ d }) => pointsOf(d)), cone, F.a, [0, 2]],
    ["a knurl", pointsOf(K.knurl(0, 0, 6, -1, 3, 24, view, 1)), post, [0, 0, 1], [0, 2]],
    ["a side arc", pointsOf(K.sideArc(0, 0, 6, 0, view)).slice(1, -1), post, [0, 0, 1], [0]],
    [
      "the front of a coil",
      pointsOf(K.coil(0, 0, [0, 0], 6, 1, "x", view, 32).front).filter((_, i) => i % 8 === 3),
      rod,
      [1, 0, 0],
      [0],
    ],
    ["a tube's rings", rings.flatMap(({ d }) => pointsOf(d)), rod, [1, 0, 0], [0]],
  ])("%s", (_, points, solid, axis, stations) => {
    const { R, D, V, k } = rays.axesOf(view);
    const cast = rays.caster(view, { solid });
    const astray = points.filter(([x, y]) => {
      // A screen point only fixes a line of sight; the depth of the hit along V picks the point on
      // the solid. A ray that misses gets an infinite depth and so counts as astray.
      const at = rays.step(rays.step(rays.step(O, R, x / k), D, y / k), V, cast(x, y)?.depth ?? Infinity);
      return !stations.some((s) => Math.abs(rays.dot(at, axis) - s) < 0.2);
    });
    // The number of points is checked too, since a mark that draws nothing would have nothing
    // astray.
    expect([points.length > 1, astray]).toEqual([true, []]);
  });
});

test("a rod's clip shows the rod at full stroke, and not what is left in the bore", () => {
  const F = G.frameAlong(O, [0, 0, 1]);
  // The fill reaches from 20 below the mouth to 10 above it, so there is rod left to slide out.
  // The clip starts at the mouth and goes up to the reach, 10 + 20 = 30.
  const { paths, clip, reach } = G.rodOut(F, 0, 10, 1, P, { stroke: 20 });
  const span = (d: string) =>
    [Math.min, Math.max].map((pick) =>
      Math.round(
        pick(
          ...linesOf(d)
            .flat()
            .map(([, y]) => y),
        ),
      ),
    );
  expect([reach, span(paths.fill), span(clip)]).toEqual([30, [-12, 23], [-34, 1]]);
});

test("a fillet keeps to its legs, and is wider where the bend is seen edge-on", () => {
  const corner: K.Point3[] = [[-10, 0, 0], O, [0, 0, 10]];
  const startOf = (...args: [number, number?, object?]) => G.fillet(corner, ...args)[1][0];
  const edgeOn = { P: { ...P, azimuth: 0 }, tube: 0.1 };
  // A radius of 2 takes 2 off the leg at this right angle. A radius of 9 is held to 4.8, just
  // under half the leg of 10, and the edge-on bend is widened from 2 to that same limit.
  expect([startOf(2), startOf(9), startOf(2, 7, edgeOn)]).toEqual(
    [-2, -4.8, -4.8].map((x) => expect.closeTo(x)),
  );
});

describe("a route is cut into chunks", () => {
  const straight: K.Point3[] = [O, [60, 0, 0]];
  const loop: K.Point3[] = [O, [12, 0, 0], [12, 12, 0], [0, 12, 0], O];
  // A break at 99 is ignored on a route of 60. The gap written as 12 to 10 is read as 10 to 12,
  // and the one up to 70 runs off the end, so nothing follows 40.
  test.each<[string, K.Point3[], T.TubeOptions, string[]]>([
    ["by length", straight, {}, ["0–30 1 cap", "30–60 1 cap"]],
    [
      "at breaks",
      straight,
      { breaks: [45, 99], maxLength: 50, caps: [false, true] },
      ["0–45 0 cap", "45–60 1 cap"],
    ],
    [
      "at gaps, which are always capped",
      straight,
      {
        gaps: [
          [12, 10],
          [40, 70],
        ],
        caps: false,
      },
      ["0–10 1 cap", "12–40 2 cap"],
    ],
    ["all round", loop, { closed: true, spacing: 2 }, ["0–24 0 cap", "24–48 0 cap"]],
  ])("%s", (_, route, options, chunks) => {
    const pieces = T.tubePieces(route, 1, P, options);
    // The body path holds one line for the outline and one more for each cap, hence the minus one.
    expect(
      pieces.map(({ from, to, body }) => `${Math.round(from)}–${Math.round(to)} ${count(body) - 1} cap`),
    ).toEqual(chunks);
    for (const { points, from, to, ends } of pieces) {
      // At an end that is only a joint between chunks, the points run on by 0.5, so neighbours
      // overlap.
      expect(G.pathLength(points)).toBeCloseTo(to - from + 0.5 * ends.filter((real) => !real).length);
    }
  });

  test("and no ring is drawn at a loop's seam that does not stand there", () => {
    const rings = { pitch: 5, phase: 4.5, steps: 1, fade: null };
    const pieces = T.tubePieces(loop, 1, P, { closed: true, spacing: 2, rings });
    // Rings stand at 4.5, 9.5 and so on up to 44.5. The one at 24.5 lies in the overlap past the
    // first chunk's end at 24, so both chunks draw it and have five each. Counting back to -0.5
    // would add a sixth, at 47.5 along the loop, where no ring stands.
    expect(pieces.map((piece) => piece.rings.length)).toEqual([5, 5]);
  });

  test("where it passes through a clamp", () => {
    expect(T.crossingsOf(loop, [6, 0, 0], [3, 0, 0], 2)).toEqual([6]);
  });
});

describe("the built kit", () => {
  const folder = kitFolder();

  test("runs inlined, where only its exports are seen", async () => {
    // A function body cannot hold export statements, so they are stripped from the lathe. The
    // typeof shows that projector, which the kit uses inside, does not leak into the code around
    // it.
    folder.write(
      "inline.mjs",
      `import { readFileSync } from "node:fs";
       import { kitScript } from "./scripts/inline-kit.mjs";
       const lathe = readFileSync("kit/lathe.mjs", "utf8").replace(/^export /gm, "");
       console.log(new Function(kitScript() + lathe + "return [pathOf(hullOf([[1, 2], [0, 0]])), runsOf([true]), typeof projector]")());`,
    );
    expect((await folder.node(["inline.mjs"])).stdout).toBe("[ 'M0 0L1 2', [ [ 0, 0 ] ], 'undefined' ]\n");
    expect(folder.read("kit/iso.css")).toBe(K.ISO_CSS);
    expect(folder.read("kit/components/live.mjs")).toMatch(/^"use client"/);
  });

  test("is told of, export by export", async () => {
    const told = folder.read("references/static-kit.md") + folder.read("references/audit.md");
    const modules = await Promise.all(
      ["iso-kit", "lathe", "tube", "audit"].map((name) => import(folder.path(`kit/${name}.mjs`))),
    );
    // A name counts when it follows a backtick and ends at a word boundary, so it may be shown
    // with its arguments, but a longer name does not stand in for it.
    expect(modules.flatMap(Object.keys).filter((name) => !new RegExp(`\`${name}\\b`).test(told))).toEqual([]);
  });

  test("has a fingerprint that follows its files, and a second copy overwrites none of them", async () => {
    const built = fingerprintOfSkill(BUILT);
    mkdirSync(folder.path("kit/.cache"));
    folder.write("kit/.cache/x", "x");
    folder.write("scripts/mine.mjs", "");
    expect(fingerprintOfSkill(folder.root)).toBe(built);
    appendFileSync(folder.path("kit/iso/theme.ts"), " ");
    await folder.node([join(BUILT, "scripts/copy-kit.mjs")]);
    // The edit must outlive the copy: had copy-kit put the file back, the fingerprint would equal
    // the built one again.
    expect(fingerprintOfSkill(folder.root)).not.toBe(built);
    expect(() => fingerprintOf([["scripts/capture.mjs", ""]])).toThrow("fingerprint: no kit files found");
  });
});
