/*
 * Runs the audit of turning scenes in child processes and reads its report, exit code and page.
 * `audited` makes a script from the source fragments of a `Scene`, runs it in the shared folder
 * and takes the last line of its output as the verdict. One table plants faults and expects each
 * under its own heading; the other checks which verdict different scenes and options get. The
 * turntable of the references is run as it stands.
 */
import { describe, expect, test } from "vitest";
import { kitFolder } from "./folder.fixture";

const folder = kitFolder();

test("the turntable of the references passes both audits", async () => {
  const { stdout, code } = await folder.node(["references/turntable.mjs", "--audit", "--verify"]);
  expect(stdout).toMatch(/\naudit passed\nseparation: 0\n.*\nturn audit passed\n$/s);
  // These counts pin how much was examined, so an audit that looked at fewer states would fail
  // here. The states with swaps need only be 10 or more.
  expect(stdout).toMatch(
    /halving 0 of 4\d\d\norder changes: [1-9]\d+ states with swaps · 1322 order states · 216 posed states/,
  );
  expect(stdout.match(/ reorder \(/g)).toHaveLength(20);
  expect(code).toBe(0);
  expect(folder.read("turntable-verify.html")).toContain('__isoVerify = {"parts":[{"name":"platter"');
});

/**
 * The fields are source text pasted into the script of `audited`: `parts` and `spoil` as
 * statements, `build` and `audit` as the inside of an object literal. `spoil` runs between the
 * build and the audit, so the audit meets the altered result.
 */
interface Scene {
  /** Declares the parts. */
  parts: string;
  /** Options of the build; what is done to its result; options of the audit. */
  build?: string;
  spoil?: string;
  /**
   * Lands after `quick: true`, so `quick: false` here wins. The bare word `clips` is a shorthand
   * property that passes the script's own list.
   */
  audit?: string;
}

let written = 0;

/** A tiny figure on a table that turns, audited by a process of its own. */
async function audited({ parts, build = "", spoil = "", audit = "" }: Scene, args = ["--audit"]) {
  // Taken before the first `await`, so scenes that run concurrently in the one folder cannot get
  // the same name.
  const name = `scene-${written++}`;
  // `box` spreads `more` last, which lets `group: slider()` replace the table's group. `still`
  // goes to the recorder and not to `T`, so what it places does not turn. The clip ends at 10 × 2
  // = 20, the slider's full travel. The page is written after the audit call, so its existence
  // shows that the script went on.
  folder.write(
    `${name}.mjs`,
    `import { writeFileSync } from "node:fs";
    import * as A from "./kit/audit.mjs";
    import { fillet } from "./kit/lathe.mjs";
    import { orbitOrExit } from "./kit/turn-audit.mjs";
    import { turning } from "./kit/turn-build.mjs";
    const P = { origin: [100, 100], scale: 2 };
    const R = A.recorder(P);
    const T = turning(P, { recorder: R });
    T.layer("live");
    T.stack(["back", "live", "front"]);
    const group = T.group("table", { turn: {} });
    const box = (name, [x, y, z], [w, d, h], more) => T.prism({ name, group, plan: { x, y, w, d, r: 0 }, z, h, ...more });
    const still = (name, layer, min, max) => R.put({ name, layer, shapes: [A.box(min, max)] });
    const slider = () => T.group("slider", { parent: group, slide: { direction: [1, 0, 0], travel: 20 } });
    const clips = [{ name: "push", to: 2, at: (t) => ({ slider: 10 * t }) }];
    ${parts};
    const out = T.build({ ${build} });
    ${spoil};
    orbitOrExit(T, R, P, { quick: true, ${audit} });
    writeFileSync("${name}.html", out.layerSvg("live", { width: 200, height: 200 }));`,
  );
  const run = await folder.node([`${name}.mjs`, ...args]);
  return { ...run, verdict: run.stdout.trimEnd().split("\n").at(-1), wrotePage: folder.has(`${name}.html`) };
}

/**
 * Two columns with a gap of 8: a spans x from -12 to -4 and b from 4 to 12. Half a turn exchanges
 * their places, so the order of drawing has to change on the way.
 */
const PAIR = `box("a", [-12, -4, 0], [8, 8, 20]); box("b", [4, -4, 0], [8, 8, 20])`;
/**
 * The ram's front starts at x = -14 + 6 = -8 and moves 10 a second, so it meets the wall at x = 4
 * after 1.2 s. At 2 s it spans 6 to 12 and still overlaps the wall's 4 to 8.
 */
const PUSHED = `box("ram", [-14, -2, 1], [6, 4, 4], { group: slider() }); box("wall", [4, -6, 0], [4, 12, 8])`;
/** Three sticks, each over the next. */
const WEAVE = `for (const i of [0, 1, 2]) {
  const [c, s] = [Math.cos(i * 2.0944), Math.sin(i * 2.0944)];
  T.round({ name: "stick" + i, group, F: { o: [6 * c, 6 * s, 0], a: [-s, c, 0.2] }, s0: -16, s1: 16, r: 1.2 });
}`;
/**
 * The legs start 6 apart and meet at a corner eased by only 0.4, while the hose is 4 wide. The
 * bend is too tight and the legs overlap near it, so one route serves both `folds` and `self`.
 */
const HAIRPIN = `T.tube({ name: "hose", group, r: 2, turn: 200, chunk: 60, route: fillet([[-14, -3, 0], [8, 0, 0], [-14, 3, 0]], 0.4) })`;

/**
 * Some numbers are chosen to hit exactly. `probe` lies 15° round from the x axis and rises 10 over
 * 17.32, which is 30°, so a sweep of 30° takes it to 45° and end-on to the view. The dot with
 * `fade: [0.2, 0.2]` has no span to fade over, and `jerk` throws the table from 0 to 20 at 0.51 s.
 */
const FAULTS: [line: string, entry: RegExp, Scene][] = [
  [
    "separation",
    /interlock a × b -1\.00: split, flats or a flush contact/,
    { parts: `box("a", [0, 0, 0], [8, 8, 8]); box("b", [7, 0, 0], [8, 8, 8])`, build: "strict: false" },
  ],
  [
    "unseparated",
    /push \d\.\d{3} s {2}ram × wall margin -\d+\.\d\d while their hulls overlap \(framed plane: the build's poses\(\) missed/,
    { parts: PUSHED, build: "poses: [{}]", audit: "clips" },
  ],
  [
    "unseparated",
    /ram × wall margin -\d\.\d\d while their hulls overlap$/m,
    { parts: PUSHED, audit: "clips" },
  ],
  [
    "cycles",
    /live: stick0, stick1, stick2 in \d+ states from sweep .*° to sweep .*°: split stick\d on n = \(/,
    { parts: `box("lid", [-20, -20, 8], [40, 40, 1]); ${WEAVE}` },
  ],
  ["forced", /sweep \d+\.\d{3}° {2}live: 1 forced pick$/m, { parts: WEAVE }],
  [
    "swaps",
    /live: a \/ b swap at sweep 45\.000° while overlapping \d+\.\d\d px²/,
    { parts: PAIR, spoil: "out.data.planes.live = [0, 1, 0, 1, 0]" },
  ],
  [
    "layers",
    /fence \(under live\) is in front of a at sweep .*°: \d+\.\d\d px²/,
    { parts: `${PAIR}; still("fence", "back", [16, -20, 0], [18, 20, 20])` },
  ],
  [
    "layers",
    /floor \(over live\) is behind a at/,
    { parts: `${PAIR}; still("floor", "front", [-20, -20, -2], [20, 20, 0])` },
  ],
  [
    "rigid",
    /fixed {2}crate leaves its drawing by/,
    {
      parts: `T.fixed({ name: "crate", group, svg: "", anchor: [0, 0, 0], shapes: [A.box([-9, -2, 0], [9, 2, 4])] })`,
    },
  ],
  [
    "rigid",
    /route {2}the end of lead leaves ram by 50\.60 px at push 2\.000 s/,
    {
      parts: `box("ram", [0, -2, 0], [6, 4, 4], { group: slider() }); T.tube({ name: "lead", group, r: 1, route: [[-10, 0, 2], [0, 0, 2]] })`,
      audit: "clips",
    },
  ],
  [
    "swept",
    /a runs into pillar at sweep .*°: \d\.\d\d deep/,
    { parts: `${PAIR}; still("pillar", "front", [-3, 8, 0], [3, 14, 9])` },
  ],
  ["posed", /ram runs into wall at push .* s: \d\.\d\d deep/, { parts: PUSHED, audit: "clips" }],
  ["folds", /hose bends more tightly than it is wide on screen at sweep/, { parts: HAIRPIN }],
  ["self", /the outline of hose crosses itself at sweep/, { parts: HAIRPIN }],
  [
    "crowding",
    /the bend of loop touches main on screen at sweep/,
    {
      parts: `T.tube({ name: "main", group, r: 1, route: [[-15, 0, 0], [15, 0, 0]] }); T.tube({ name: "loop", group, r: 1, route: fillet([[-12, 12, 0], [0, 1.6, 0], [12, 12, 0]], 3) })`,
    },
  ],
  [
    "endon",
    /probe points at the viewer at sweep 30\.000°, 0\.0° off the view/,
    { parts: `T.tube({ name: "probe", group, r: 1, route: [[0, 0, 0], [16.73, 4.483, 10]] })` },
  ],
  [
    "coverage",
    /the shapes of sign cover \d+% of its drawing/,
    {
      parts: `T.fixed({ name: "sign", group, svg: '<rect x="70" y="70" width="60" height="60"/>', anchor: [0, 0, 0], shapes: [A.ball([0, 0, 0], 2)] })`,
    },
  ],
  [
    "depth",
    /live at sweep .*°: b is in front of a but drawn first \(\d+\.\d\d px²\)/,
    { parts: PAIR, spoil: "out.data.planes.live = [0, 1, -1, 0, 0]" },
  ],
  [
    "continuity",
    /a \(table\) at \d+\.\d{3}: dot 1\.000/,
    {
      parts: `box("a", [-4, -4, 0], [8, 8, 8], { details: { dots: [{ at: [4, 4, 0], normal: [1, 0, 0], fade: [0.2, 0.2] }] } })`,
    },
  ],
  [
    "continuity",
    /a \(jerk\) at 0\.\d{3}: halving .* tone·px² step stays .* at a half, a quarter and an eighth of the frame/,
    {
      parts: `box("a", [-4, -4, 0], [8, 8, 8])`,
      audit: `clips: [{ name: "jerk", to: 1, at: (t) => ({ table: t < 0.51 ? 0 : 20 }) }]`,
    },
  ],
];

describe.concurrent("a planted fault", () => {
  test.each(FAULTS)("is counted under %s", async (line, entry, scene) => {
    const { stdout, stderr, code, verdict, wrotePage } = await audited(scene);
    expect(stderr).toBe("");
    // Cuts out one section: the heading with a count above zero and the indented entries below it.
    // Without such a section the whole output is matched, and a failure then shows all of it.
    expect(stdout.match(new RegExp(`^${line}: [1-9]\\d*\\n(  .*\\n)+`, "m"))?.[0] ?? stdout).toMatch(entry);
    expect(verdict).toMatch(
      /^turn audit failed: \d+ problems? \(quick run, undersampled: the full run is the proof\)$/,
    );
    // A failed audit sets the exit code yet lets the script finish, so the page is still written.
    expect({ code, wrotePage }).toEqual({ code: 1, wrotePage: true });
  });
});

describe.concurrent("the verdict", () => {
  const LEVER = `const lever = T.group("lever", { hinge: { point: [0, 0, 0], axis: [0, 1, 0], range: [-5, 5] } });
    box("lever", [-1, -1, 0], [2, 2, 60], { group: lever })`;

  // A plain "passed" takes a full run of all checks: `only` makes the verdict partial, and a quick
  // run adds its own remark. `creep` turns the table just 0.05° in its sixth of a second, while
  // `fly` covers the slider's whole travel of 20 in half a second.
  test.each([
    ["of an upright lever on a level hinge", { parts: LEVER, audit: "quick: false" }, 0, "turn audit passed"],
    [
      "of a large block, whose faces come into view as broad slivers",
      { parts: `box("block", [-30, -30, 0], [60, 60, 60])`, audit: `only: ["continuity"]` },
      0,
      "turn audit partial: no problems in what ran (14 lines skipped by only; quick run, undersampled: the full run is the proof)",
    ],
    [
      "of a leaning strut, whose light bands open like roots",
      {
        parts: `T.round({ name: "strut", group, F: { o: [0, 0, 0], a: [1, 0, 1] }, s0: 0, s1: 20, r: 3 })`,
        audit: `only: ["continuity"], clips: [{ name: "creep", to: 1 / 6, at: (t) => ({ table: 150.3 + 0.3 * t }) }]`,
      },
      0,
      "turn audit partial: no problems in what ran (14 lines skipped by only; quick run, undersampled: the full run is the proof)",
    ],
    [
      "of a small part that flies fast",
      {
        parts: `box("shot", [0, 0, 0], [2, 2, 2], { group: slider() })`,
        audit: `only: ["continuity"], clips: [{ name: "fly", to: 0.5, at: (t) => ({ slider: 40 * t }) }]`,
      },
      0,
      "turn audit partial: no problems in what ran (14 lines skipped by only; quick run, undersampled: the full run is the proof)",
    ],
    [
      "of a cable that leaves a wall toward the viewer",
      {
        parts: `box("wall", [-4, -6, 1.4], [4, 12, 7]); T.tube({ name: "lead", group, r: 2, route: [[0, 0, 4.2], [12, 0, 4.2]] })`,
        spoil: "out.data.layers[0].rest = [2, 0, 1]",
        audit: `only: ["depth"], sweep: { from: 45, to: 46 }`,
      },
      0,
      "turn audit partial: no problems in what ran (13 lines skipped by only; quick run, undersampled: the full run is the proof)",
    ],
    [
      "of a contact that is allowed",
      {
        parts: `${PUSHED}; T.parts[0].shapes[0].touch = ["wall"]`,
        audit: `clips, quick: false, only: ["posed"]`,
      },
      0,
      "turn audit partial: no problems in what ran (14 lines skipped by only)",
    ],
    [
      "of a quick run",
      { parts: PAIR },
      0,
      "turn audit quick: no problems in what ran (quick run, undersampled: the full run is the proof)",
    ],
    [
      "on a mistyped check",
      { parts: PAIR, audit: `only: ["ordr"]` },
      1,
      'turning: unknown check "ordr"; use one of order, rigid, swept, posed, routes, coverage, continuity, depth',
    ],
  ])("%s", async (_, scene, code, verdict) => {
    expect(await audited(scene)).toMatchObject({ code, verdict });
  });

  test("is not given without the switch", async () => {
    // `WEAVE` has a fault to report under `--audit`, so silence and exit code 0 show that
    // `--audit=1` is not taken for the switch.
    expect(await audited({ parts: WEAVE }, ["--audit=1"])).toMatchObject({
      code: 0,
      stdout: "",
      wrotePage: true,
    });
  });
});
