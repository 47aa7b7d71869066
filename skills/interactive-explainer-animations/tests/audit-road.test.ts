/*
 * Tests a reference figure, and the audit that judges figures, by running scripts in a scratch
 * folder. One part runs references/figure.mjs, reads the pump.html it leaves, and compares the
 * drawing with a ray-cast model of the same solids; it also plays the page's own script frame by
 * frame. The other part writes short scenes with a planted fault and matches the text that the
 * audit prints. The figure tests run the script again before they read pump.html, so none of them
 * leans on a page left by another.
 */
import { Window } from "happy-dom";
import { describe, expect, test, vi } from "vitest";
import { springStates } from "../kit/audit";
import { boxCorners, fitProjection, roundedPlan } from "../kit/iso-kit";
import { fillet } from "../kit/lathe";
import { kitFolder } from "./folder.fixture";
import { around, painter } from "./judge.fixture";
import * as rays from "./ray-caster.fixture";

const folder = kitFolder();

describe("the figure of the references", () => {
  // An entry holds a floor plan with its corner radius r, then the bottom and top height: the
  // housing stands from z 4 to z 20.
  const plans = {
    "stand.base": [{ x: 0, y: 0, w: 90, d: 60, r: 4 }, 0, 4],
    housing: [{ x: 8, y: 20, w: 30, d: 30, r: 3 }, 4, 20],
    inlet: [{ x: 50, y: 44, w: 8, d: 10, r: 0 }, 4, 12],
    outlet: [{ x: 77, y: 6, w: 10, d: 8, r: 0 }, 4, 12],
  } as const;
  // The cast and the drawing are compared at the same pixel, so this fit has to match the one that
  // the figure draws with. Another box or page size would shift every ray against the paths.
  const P = fitProjection(
    [...boxCorners(plans["stand.base"][0], 0, 4), ...boxCorners(plans.housing[0], 4, 50)],
    600,
    420,
  );
  // The axis starts at z 0, so the distances given along it are plain heights.
  const upright = (x: number, y: number) => ({ o: [x, y, 0] as rays.Vec, a: rays.FLOOR.a });
  // The model at a share of the way apart, 0 assembled and 1 fully apart. Only the housing and the
  // lid depend on it: at share 1 the housing spans z 18 to 34 and the lid z 50 to 54, while the
  // other parts stay where they are.
  const solidsAt = (share: number) => ({
    ...Object.fromEntries(
      Object.entries(plans).map(([name, [plan, z0, z1]]) => {
        const lift = name === "housing" ? 14 * share : 0;
        return [name, rays.prism(rays.FLOOR, roundedPlan(plan), z0 + lift, z1 + lift)];
      }),
    ),
    lid: rays.cone(upright(23, 35), 20 + 30 * share, 10, 24 + 30 * share, 10),
    tank: rays.union(rays.cone(upright(60, 20), 4, 9, 18, 9), rays.cone(upright(60, 20), 18, 9, 24, 4)),
    cable: rays.tube(
      fillet(
        [
          [58, 49, 8],
          [82, 49, 8],
          [82, 14, 8],
        ],
        10,
      ),
      1.4,
    ),
  });

  test("passes its audit though it is recorded front to back, and its keys show the nearest part", async () => {
    const run = await folder.node(["references/figure.mjs", "--audit"]);
    expect(run.stdout).toMatch(
      /\naudit · 1 tubes · 6 solids · 8 items · \d+ depth states · .* s\naudit passed\n$/,
    );
    expect(run.code).toBe(0);

    // Text before the first item is dropped by the slice. What is left starts with an item's name,
    // followed by its attributes and its path.
    const items = folder
      .read("pump.html")
      .split('<g data-name="')
      .slice(1)
      .map((text) => {
        const [key, lift, dx, dy] = text
          .match(/data-key="(.*?)" data-lift="(.*?)" data-move="(.*?),(.*?)"/)!
          .slice(1)
          .map(Number);
        // The name ends at the first quote or number sign, so several items of one part, such as x
        // and x#2, count as the same solid when compared with the cast.
        return {
          name: text.split(/["#]/)[0],
          key,
          lift,
          dx,
          dy,
          paints: painter(text.match(/class="(?:iso-fill|tb-body)" d="(.*?)"/)![1]),
        };
      });
    for (const share of [0, 1]) {
      const cast = rays.caster(P, solidsAt(share));
      // The paint order depends on the pose: the effective key is key + lift × share, and a higher
      // key is painted later. The list is copied first, because sort works in place and the next
      // share needs the items too.
      const order = [...items].sort((a, b) => a.key + a.lift * share - b.key - b.lift * share);
      const seen = new Set<string | undefined>();
      const wrong: string[] = [];
      for (let y = 0; y < 420; y += 4) {
        for (let x = 0; x < 600; x += 4) {
          const truth = cast(x, y)?.name;
          // The path is written for the assembled pose. Instead of moving it by its share of (dx,
          // dy), the sample point is moved back by the same amount. The last item that paints
          // there is the one on top.
          const shown = order.findLast(({ paints, dx, dy }) => paints(x - dx * share, y - dy * share))?.name;
          seen.add(shown);
          // Beside an outline the drawing and the rays may disagree by a fraction of a pixel, so a
          // mismatch counts only where the surrounding points hit the same solid too.
          if (shown !== truth && around(x, y, 2).every((point) => cast(...point)?.name === truth))
            wrong.push(`${shown} over ${truth}`);
        }
      }
      // Eight values are the seven solids and undefined for bare background, so each part has to
      // be visible somewhere in both poses.
      expect([seen.size, wrong]).toEqual([8, []]);
    }
  });

  test("says nothing without the switch, and its two themes differ in one word", async () => {
    const pages = [];
    // The first switch merely begins like the real one, so it must leave the audit silent.
    for (const more of [["--audit-not"], ["--light"]]) {
      expect(await folder.node(["references/figure.mjs", ...more])).toMatchObject({
        code: 0,
        stdout: "",
        stderr: "",
      });
      pages.push(folder.read("pump.html"));
    }
    expect(pages[1]).toBe(
      pages[0].replace('<body class="iso" data-theme="dark"', '<body class="iso" data-theme="light"'),
    );
    // A replace that finds nothing returns its text unchanged, so the comparison above would also
    // hold for two equal pages without that tag.
    expect(pages[1]).not.toBe(pages[0]);
  });

  test("comes apart, and together again, through the poses that its audit looks at", async () => {
    await folder.node(["references/figure.mjs"]);
    // The split takes the module script out of the markup, so that it can be run by hand below
    // with its surroundings passed in.
    const [markup, script] = folder.read("pump.html").split(/<script type="module">|<\/script>/);
    const window = new Window();
    window.document.write(markup);
    // Holds the callback that the page asked for last. The test calls it with a clock of its own,
    // so the animation takes no real time.
    let frame: (now: number) => void = () => {};
    // The parameters shadow the globals of the same names. Listeners added through the bare
    // addEventListener are dropped; the click still works because it is sent to the svg element
    // itself.
    new Function("document", "addEventListener", "requestAnimationFrame", script)(
      window.document,
      () => {},
      (next: typeof frame) => {
        frame = next;
      },
    );
    // Reads back from the drawing how far a piece is out: the vertical part of its present
    // transform over that of its full move. With translate(0,-30) and a move of 0,-60 that is 0.5;
    // parseFloat ignores the closing bracket. The full move must have a vertical part, or this
    // divides by zero.
    const shareOf = (piece: string) => {
      const group = window.document.querySelector(`[data-ride="${piece}"]`)!;
      const heightIn = (name: string) => Number.parseFloat(group.getAttribute(name)!.split(",")[1]);
      return heightIn("transform") / heightIn("data-move");
    };
    const svg = window.document.querySelector("svg")!;
    // The spy still calls the real append, so the page reorders its groups as usual while the
    // calls are counted.
    const reordered = vi.spyOn(svg, "append");
    const poses = springStates(["lid", "body"]);
    // The clock runs on from the first click to the second, as it would in a browser; it must not
    // jump back between the two.
    let now = 0;
    for (const word of ["apart", "together"]) {
      svg.dispatchEvent(new window.Event("click"));
      const passed = poses.filter(({ label }) => label.startsWith(word));
      // Without a lower limit, a label that matches no pose would leave the loop empty and the
      // test would pass.
      expect(passed.length).toBeGreaterThan(30);
      for (const { shares } of passed) {
        // One pose is compared per frame of 1/60 s, so the poses have to be listed at that step
        // and in order of time.
        frame((now += 1000 / 60));
        expect([shareOf("lid"), shareOf("body")]).toEqual([
          expect.closeTo(shares.lid, 2),
          expect.closeTo(shares.body, 2),
        ]);
      }
    }
    // A browser drops the click on an element that is moved while the button is down.
    expect(reordered.mock.calls.length).toBeLessThan(10);
  });
});

/**
 * Goes before each planted scene. facing(x, y, depth) turns a place on screen into a point in
 * space, so that a scene can say how a cable looks. up(10) lets an item ride with the lid and rise
 * by 10. posts() sets blocks that end at x 0 and begin at x 20, so a cable from 0 to 20 at height
 * 4 reaches both.
 */
const PRELUDE = `
import { writeFileSync } from "node:fs";
import * as A from "./kit/audit.mjs";
import * as K from "./kit/iso-kit.mjs";
import * as G from "./kit/lathe.mjs";
const P = { origin: [100, 60], scale: 2 };
const R = A.recorder(P, { order: ["lid"] });
const { R: right, D: down, V } = A.cameraBasis(P);
const facing = (x, y, depth = 0) => G.add3(G.add3(G.mul3(right, x), G.mul3(down, y)), G.mul3(V, depth));
const up = (by) => ({ piece: "lid", move: [0, 0, by] });
const put = (shape, more) => R.put({ name: shape.name, shapes: [R.solid(shape)], ...more }).shapes[0];
const block = (name, min, max, more, meta) => put(A.box(min, max, { name, ...meta }), more);
const cable = (name, points, r, options) => {
  R.route(name, points, r, options);
  R.put({ name, route: name, chunk: 0, shapes: [A.tube(points, r)] });
};
const inTheAir = { ends: [false, false], limp: true };
const posts = (more) => [block("stand.a", [-4, -4, 0], [0, 4, 8]), block("stand.b", [20, -4, 0], [24, 4, 8], more)];
`;

/**
 * A row is a name, the script that follows the prelude, and the report it must cause. In the
 * first, the hose's middle lies 1 inside the wall and its radius is 1, hence the clearance of
 * -2.00. The lid that rises by 20 goes from z 0–2 to 20–22 past a shelf at 9–12: both end poses
 * are free, only the flight is not. The m flag lets the patterns anchor at single lines of the
 * report.
 */
const PLANTED: [fault: string, scene: string, told: RegExp][] = [
  [
    "a cable through a wall",
    `posts(); block("stand.wall", [9, -4, 0], [11, 4, 8]); cable("hose", [[0, 0, 4], [20, 0, 4]], 1);`,
    /^clearance: 1 problem\n {2}through hose {2}× {2}stand.wall {3}clearance -2.00 < 0.50 {3}along 8.00–12.00 of 20.00 {3}at \[10.0, 0.0, 4.0\]$/m,
  ],
  [
    "a lid that ends in a shelf",
    `block("stand.lid", [0, 0, 0], [4, 4, 2], up(10)); block("stand.shelf", [-2, -2, 9], [6, 6, 13]);`,
    /^clearance apart: 1 problem\n {2}solid {3}share 1 {2}stand.lid {2}× {2}stand.shelf {3}sunk 2.00 deep/m,
  ],
  [
    "a cable that starts in the air",
    `posts(); cable("hose", [[10, 0, 4], [20, 0, 4]], 1, { free: [true, false] });`,
    /^terminals: 1 end not on a mount\n {2}hose start {2}∞ from nothing \(rim -\) {3}at \[10.0, 0.0, 4.0\]\nloose ends: 0$.*^free ends apart \(marked free, not failing\): 1\n {2}hose start {3}at .*\naudit failed: 1 problem$/ms,
  ],
  [
    "a socket that leaves its cable",
    `posts(up(12)); cable("hose", [[0, 0, 4], [20, 0, 4]], 1);`,
    /^loose ends: 1\n {2}share 1 {2}hose end touches nothing that moves with it {3}at \[20.0, 0.0, 4.0\]$/m,
  ],
  [
    "a pinch, beside a tighter one that its cap hides",
    `cable("hose", [facing(1.8, 0.9), facing(0, 0), facing(30, 0), facing(22, 19)], 1, inTheAir);`,
    /^screen folds: 1\n {2}hose {2}turns \d+° on screen round a [\d.]+ px bend, under 5.06 px for a 2.53 px tube {3}at \[2\d\.\d, -\d/m,
  ],
  [
    "a gentle turn that doubles back on screen",
    `cable("hose", [facing(0, 0), facing(8, 0, 30), facing(0, 1, 60)], 1, inTheAir);`,
    /^screen folds: 2\n.*\n {2}hose {2}turns 1[4-7]\d° on screen for \d\d° in 3D/m,
  ],
  [
    "a floating block, a tube short of its posts, and a sunk block",
    `posts(); block("cloud", [8, 8, 20], [12, 12, 22]); block("peg", [-3, -1, 6], [-1, 1, 12]);
     cable("hose", [[1, 0, 4], [19, 0, 4]], 1.5, { ends: [false, false] });`,
    /^support: 1 unsupported solid · 1 hanging tube · 1 sunk pair\n {2}loose {3}cloud\n {2}hanging hose\n {2}sunk {4}stand.a × peg {3}2.00 deep$/m,
  ],
  [
    "two bars through each other",
    `block("stand.x", [-9, -1, 0], [9, 1, 4], {}, { owner: "cross" }); block("stand.y", [-1, -9, 0], [1, 9, 4], {}, { owner: "cross" });`,
    /^depth order: \d+ problems\n {2}cycle {2}share 0 {2}stand.x \(k 0.00\) is in front of stand.y \(k 0.00\) but drawn first {3}[\d.]+ px² \([\d.]+ px² the other way\), up to/m,
  ],
  [
    "a lid that flies through a shelf",
    `block("stand.lid", [0, 0, 0], [4, 4, 2], up(20)); block("stand.shelf", [-2, -2, 9], [6, 6, 12]);`,
    /^clearance apart: 0 problems$.*^through in mid-flight: 1 pair\n {2}solid {3}(apart|together).*? s {2}stand.lid {2}× {2}stand.shelf {3}sunk 1.\d\d deep/ms,
  ],
  [
    "a bend tighter than its tube",
    `cable("hose", G.fillet([facing(0, 0), facing(20, 0), facing(20, 20)], 1), 3, inTheAir);`,
    /^self-overlap: 1 chunk whose outline crosses itself on screen\n {2}hose {2}its outline folds back on screen: the line turns on a [\d.]+ px radius, under its 7.59 px half-width/m,
  ],
  [
    "a profile that wobbles",
    `const curve = [[0, 2], [4, 5, 1], [8, 2, 1], [12, 5]]; put(A.solid(A.FLOOR, curve, { name: "stand.vase", curve }));`,
    /^wobble: 1 smoothed profile whose slope turns between its ends\n {2}stand.vase {2}dr\/ds turns at s = 6 on the run 0.00–12.00;/m,
  ],
  [
    "a saddle on another piece than its host",
    `const host = put(A.ball([0, 0, 0], 6, { name: "stand.ball" }), { piece: "body" });
     put(A.cylinder(0, 0, 2, 3, 6, { name: "stub", cut: host, seated: true }), up(9));`,
    /^support: 0 .* 0 sunk pairs$.*^saddles off their host apart: 1\n {2}stub \(lid\) is cut to stand.ball \(body\); apart, its cut base is on show$/ms,
  ],
  [
    "a small shape for a large drawing",
    `block("stand.slab", [0, 0, 0], [4, 4, 4], { svg: K.solidSvg(K.slabOf({ x: 0, y: 0, w: 20, d: 20, r: 0 }, 0, 4, P)) });`,
    /^stand-in shapes: 1 item whose .*\n {2}stand.slab {2}its shapes cover 9% of its drawing \(drawn 64,51,136,96, recorded 93,51,107,67\)/m,
  ],
  [
    "an end that stops on a line far behind it",
    `cable("far", [facing(-20, 0), facing(20, 0)], 1, inTheAir); cable("near", [facing(0, 20, 15), facing(0, 1, 15)], 1, inTheAir);`,
    /^crowding: 2 pairs where .*\n {2}share 0 {2}near end {2}× {2}far {3}outlines (0.00 apart|overlap 0.00) px, 15.00 apart in depth {3}at screen 100.0,65.1$/m,
  ],
  [
    "an item without a shape",
    `R.put({ piece: "lid" }); R.put({ piece: "lid" });`,
    /^items with no shape: 2 {2}lid.item, lid.item#2$/m,
  ],
];

// Concurrent tests take expect from their own context, so that a failure is booked to the right
// one. Unlike each, for hands over the row as one array.
test.concurrent.for(PLANTED)(
  "the audit names %s, and the page is still written",
  async ([fault, scene, told], { expect }) => {
    // The scenes run side by side in one folder, so the files take their names from the fault: "a
    // lid that ends in a shelf" becomes a-lid-that-ends-in-a-shelf.
    const name = fault.replace(/\W+/g, "-");
    // The page is written after the audit, so finding it shows that a failed audit sets the exit
    // code without cutting the script short.
    folder.write(`${name}.mjs`, `${PRELUDE}${scene}\nA.auditOrExit(R);\nwriteFileSync("${name}.html", "");`);
    const run = await folder.node([`${name}.mjs`, "--audit"]);
    // A scene that crashes would also end with a code other than 0; its error would show up here.
    expect(run.stderr).toBe("");
    expect(run.stdout).toMatch(told);
    expect(run.stdout).toMatch(/\naudit failed: \d+ problems?\n$/);
    expect([run.code, folder.has(`${name}.html`)]).toEqual([1, true]);
  },
);
