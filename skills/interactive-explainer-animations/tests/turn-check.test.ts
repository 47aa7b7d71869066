/*
 * Runs turn-check and turn-bench as separate processes in one shared folder and judges them by
 * exit code and printed report. Many cases plant a fault, in the packed scene data or in the
 * script of a page, and expect the report to name it. The browser tests build on the verify page
 * that their beforeAll writes. The two difference functions are also called directly, on small
 * made-up pictures.
 */
import { beforeAll, describe, expect, test } from "vitest";
import { firstDifference, secondDifference } from "../scripts/page/differences";
import { kitFolder } from "./folder.fixture";

const folder = kitFolder();
const check = (...args: string[]) => folder.node(["scripts/turn-check.mjs", ...args]);
/**
 * Milliseconds, so four minutes.
 */
const BUSY = 240_000;

/** What the turntable lacks: a pivot off the origin, a slanted prism, a cone, and a ringed cable with a gap. */
const SCENE = `
import { turning } from "./kit/turn-build.mjs";
export const P = { origin: [90, 70], scale: 3, azimuth: 30 };
export const T = turning(P);
T.layer("works");
const group = T.group("table", { turn: { pivot: [9, -6] } });
T.prism({ name: "wedge", group, F: { o: [0, 0, 0], a: [1, 0, 1] }, polygon: [[0, 0], [4, 0], [0, 3]], s0: 0, s1: 5 });
T.round({ name: "horn", group, F: { o: [14, 0, 3], a: [0, 1, 0.3] }, s0: 0, s1: 6, r0: 1.5, r1: 3 });
T.tube({ name: "hose", group, route: [[0, -14, 2], [20, -14, 8]], r: 1, gaps: [[8, 10]], rings: { pitch: 2, twist: 0.5 } });
T.build();
const specOf = (name) => T.data.parts.find((part) => part.name === name).spec;
`;

describe("fidelity", { timeout: BUSY }, () => {
  test("of the turntable passes, and its control fails", async () => {
    const run = await check("references/turntable.mjs", "--fidelity", "--angles", "7,127,247");
    // The pattern spans the whole output and wants at least ten faces and one tube chunk, so a run
    // that compared nothing cannot pass.
    expect(run.stdout).toMatch(
      /^control \(tower drawn 2° off\): fails as it should\nprisms at 3 angles: .* over [1-9]\d+ faces .*\nrounds: 12 frames .*\ntubes: [1-9]\d* chunk frames .*\nfidelity passed\n$/,
    );
    // The turntable is only loaded as a module here, and that must not write its page.
    expect([run.code, folder.has("turntable.html")]).toEqual([0, false]);
  });

  // Each plant runs after T.build(), so it changes the packed data alone, and the check has to see
  // that it no longer agrees with the static drawing. The plants are small: 0.05 more radius at a
  // scale of 3 shows as less than 0.2 px.
  test.each([
    ["nothing", "", /rings 0\.0[01]\d+ px\nfidelity passed/],
    [
      "a longer prism",
      'specOf("wedge").s1 += 0.1',
      /\n {2}wedge outline 0\.\d+ at \d+°\nprisms FAILED\n.*\n.*\nfidelity failed: 1/,
    ],
    [
      "a wider cone",
      'specOf("horn").r1 += 0.05',
      /\n {2}horn at \d+°: outline 0\.1\d+ px, .*\nrounds FAILED\n.*\nfidelity failed: 1/,
    ],
    [
      "shifted rings",
      "T.data.routes[0].rings.phase = 0.1",
      /\n {2}hose:0 rings at 7°: .*\ntubes FAILED\nfidelity failed: 1/s,
    ],
    ["a thicker cable", "T.data.routes[0].r += 0.05", /\n {2}hose:0 body at 7°: 0\.1\d+\n.*tubes FAILED/s],
  ])("finds %s in the packed data", async (_, plant, told) => {
    folder.write("scene.mjs", SCENE + plant);
    const run = await check("scene.mjs", "--angles", "7,200");
    expect(run.stdout).toMatch(told);
    // The first case plants nothing and must pass, which shows that the failures of the others
    // come from their plants.
    expect(run.code).toBe(plant ? 1 : 0);
  });
});

describe("in the browser", { timeout: BUSY }, () => {
  beforeAll(async () => {
    // Writes turntable-verify.html, which the tests below open or copy from.
    expect((await folder.node(["references/turntable.mjs", "--verify"])).code).toBe(0);
  }, BUSY);

  /** The turntable's page with some more of its script, which knows the controller as `figure`. */
  function pageWith(script: string) {
    // Only the first closing script tag is replaced, so the added code lands at the end of the
    // page's first script, where `figure` is in scope. Because it goes in as a replacement string,
    // a dollar sign in it could be read as a pattern. Each call overwrites the same file.
    folder.write(
      "changed.html",
      folder.read("turntable-verify.html").replace("</script>", `;${script}</script>`),
    );
    return "changed.html";
  }

  test("the turntable is in order and has no loose lines, also in a low window, and every control fails", async () => {
    const run = await check("turntable-verify.html", "--lines", "--order", "--step", "30", "--height", "200");
    // The whole report is compared, down to the empty string after the last newline. The 12 states
    // are 360 / 30, and the page keeps its 320 although the window is only 200 high.
    expect(run.stdout.split("\n")).toEqual([
      "page 480×320 · live layers works · theme dark",
      expect.stringMatching(/^order: \d+ live parts and 3 static items meshed, z-buffer 960×640$/),
      expect.stringMatching(/^order control .* mismatched px · fails as it should$/),
      "order: 12 states · 0 with a live pair drawn out of order (4+ interior px at 2x) · worst live pair 0 px",
      "lines control (a planted floating line): fails as it should",
      "lines: 24 angles · 0 floating ends",
      "console: clean",
      "turn check passed",
      "",
    ]);
    expect(run.code).toBe(0);
  });

  test("flipped pair normals fail the order, and a static in the wrong layer is noted", async () => {
    // Of every five numbers in the packed list the last three change sign, which turns the order
    // of the pairs round. The bollard's rank is changed apart from that, and is reported on a line
    // of its own.
    const page = pageWith(`
      const { planar } = figure.scene().layers[0];
      for (let i = 0; i < planar.length; i++) if (i % 5 > 1) planar[i] *= -1;
      __isoVerify.statics.find(({ name }) => name === "bollard").rank = 0;`);
    const run = await check(page, "--order", "--step", "180");
    expect(run.stdout).toMatch(
      /\n {2}180\.000°: platter over \w+ \d+ px.*\norder: 2 states · [12] with a live pair/,
    );
    expect(run.stdout).toMatch(/\n {2}static × live .*: platter \/ bollard \d+px/);
    expect(run.code).toBe(1);
  });

  test("a part that vanishes from 90° on fails the pops, and what the page logs counts too", async () => {
    // A state is either a bare angle or a set of named values. Only the small step from 89.99
    // crosses 90, where the arm is hidden, so one step of the four may be flagged.
    folder.write("states.json", JSON.stringify([30, 89.99, { table: 120 }, { table: 120.01 }]));
    // The array runs the real set first, then shows or hides the arm by the new value, and still
    // returns what set returned.
    const page = pageWith(`
      const { set } = figure;
      figure.set = (next) => [set(next), (figure.node("arm").style.display = figure.values.table < 90 ? "" : "none")][0];
      readout.parentNode.append(Object.assign(document.createElement("style"), { textContent: "a { b: '&' }" }));
      console.error("oh");`);
    const run = await check(page, "--pops", "--states", "states.json", "--no-webgl");
    // The two failures are the surviving region and the console error.
    expect(run.stdout).toMatch(
      /px flagged · fails as it should\n {2}first difference 89\.990°: \d+ px survive two erosions in [\d.,]+\npops, first difference: 4 steps · 1 with a surviving region\nconsole.error: oh\nturn check failed: 2\n$/,
    );
    expect(run.code).toBe(1);
  });

  test("what a page logs a moment after it has loaded counts without a mode", async () => {
    // The error comes 900 ms after the script has run, so the tool has to keep listening for a
    // while even when it has no mode to work through.
    const page = pageWith(`setTimeout(() => console.error("late"), 900)`);
    expect((await check(page)).stdout).toMatch(/\nconsole.error: late\nturn check failed: 1\n$/);
  });

  test("a page without a turning figure fails", async () => {
    folder.write("empty.html", "<p>");
    expect(await check("empty.html", "--perf")).toMatchObject({ code: 1, stdout: "turn check failed: 1\n" });
  });
});

const W = 40;
const picture = (grey: (x: number, y: number) => number) =>
  Float32Array.from({ length: W * W }, (_, i) => grey(i % W, Math.floor(i / W)));
/**
 * A step from 20 to 170 that is one pixel wide and can stand between pixels: with the edge at
 * 20.4, column 21 gets 20 + 150 × 0.6 = 110.
 */
const edgeAt = (at: number) => picture((x) => 20 + 150 * Math.min(1, Math.max(0, x - at)));
const patch = (by: number) => picture((x, y) => 20 + (x >= 10 && x < 20 && y >= 10 && y < 20 ? by : 0));

// The moving edge changes a single column, too thin to survive erosion, and the even brightening
// cancels out as 0 - 2 × 4 + 8. The patch is 10 × 10: 36 is what remains with two pixels gone from
// each side, and 64 with one. The part that appears does so in the third picture, which the first
// difference does not get.
test.each([
  ["an edge that moves on", [edgeAt(20), edgeAt(20.4), edgeAt(20.8)], 0, 0],
  ["a face that brightens evenly", [patch(0), patch(4), patch(8)], 0, 0],
  ["a face that changes its tone at once", [patch(0), patch(8), patch(8)], 36, 36],
  ["a part that appears", [patch(0), patch(0), patch(100)], 0, 64],
])("the differences of %s", (_, [a, b, c], first, second) => {
  expect([firstDifference(a, b, W).n, secondDifference(a, b, c, W).n]).toEqual([first, second]);
});

test("the bench times every part", { timeout: BUSY }, async () => {
  folder.write("benched.mjs", SCENE);
  const run = await folder.node(["scripts/turn-bench.mjs", "benched.mjs", "--rounds", "2"]);
  // The six parts are the wedge, the horn and four chunks of the hose.
  expect(run.stdout).toMatch(
    /^turn-bench benched.mjs · 6 parts · 360 angles · median of 2 rounds · unit 1\n/,
  );
  expect(run.stdout).toMatch(
    /\n {2}tube chunk {5}4 parts · .*\n {2}order [\d.]+ ms per frame \(works: 6 parts, /s,
  );
  // Without a match this is NaN, which fails as well.
  expect(Number(run.stdout.match(/frame ([\d.]+) ms wall/)?.[1])).toBeGreaterThan(0);
});

test.each([
  ["turn-check page.html --ordr", "unknown option --ordr"],
  ["turn-check page.html --fidelity", "unknown option --fidelity"],
  [
    "turn-check page.html --order --step 0",
    "--step must be a finite number greater than 0 and at most 360 degrees",
  ],
  [
    "turn-check page.html --pops --fine 200",
    "--fine must be a finite number greater than 0 and at most 180 degrees",
  ],
  ["turn-check page.html --states none.json", "--states must contain a nonempty JSON list of poses"],
  ["turn-check still.mjs --angles 7,x", "--angles needs a list of numbers, separated by commas"],
  ["turn-check kit/tube.mjs", "kit/tube.mjs must export T, a turning scene that is built"],
  ["turn-bench still.mjs", "still.mjs has no turn group"],
  ["turn-bench still.mjs --rounds 0", "--rounds must be a whole number above 0"],
])("%s is refused before a browser starts", async (command, message) => {
  // Both files are written anew for each case, so any case can run alone. The scene has no groups
  // and the list no poses.
  folder.write("none.json", "[]");
  folder.write("still.mjs", "export const T = { data: {}, groups: [] };");
  const [tool, ...args] = command.split(" ");
  // Chrome's path points to a program that only exits with an error, so a tool that got as far as
  // starting a browser would not print just the expected message.
  const run = await folder.node([`scripts/${tool}.mjs`, ...args], {
    env: { ...process.env, CHROME_PATH: "/bin/false" },
  });
  expect([run.code, run.stdout, run.stderr]).toEqual([1, "", `${message}\n`]);
});
