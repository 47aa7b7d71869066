/*
 * Runs the capture, drive and lines scripts as command-line programs on real pages and checks
 * their exit codes, their output and the images they save. The reference pages are built once,
 * before the first test. The scripts get a private temporary directory, so a browser started here
 * can be told by its profile path, and after each test the suite waits until none is left. The
 * tables at the end check that bad options are refused early and where the browser program is
 * looked for.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { figureSvg, lineSvg, pageHtml, plateHtml } from "../kit/iso-kit";
import { chromePath } from "../scripts/browser/places";
import { kitFolder } from "./folder.fixture";

const folder = kitFolder();
// The browser's profile goes here, so the folder tells which browsers are ours. A socket in it allows no long path.
const temporary = mkdtempSync("/tmp/kelvo-");
afterAll(() => rmSync(temporary, { recursive: true, force: true }));
/**
 * Node takes its temporary directory from TMPDIR on Linux and macOS, so the scripts put their
 * browser profiles into the folder above.
 */
const env = { ...process.env, TMPDIR: temporary };
const tool = (name: string, ...args: string[]) => folder.node([`scripts/${name}.mjs`, ...args], { env });
const sizeOf = (name: string) =>
  sharp(folder.path(name))
    .metadata()
    .then(({ width, height }) => [width, height]);

/**
 * Lists the running processes whose command line names our profile folder. It reads /proc and so
 * needs Linux. Entries that are no process, and processes that end between the listing and the
 * reading, throw and count as not ours.
 */
function browsersLeft(): string[] {
  const isOurs = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(`--user-data-dir=${temporary}`);
    } catch {
      return false;
    }
  };
  return readdirSync("/proc").filter(isOurs);
}
const profilesLeft = () => readdirSync(temporary).filter((name) => name.startsWith("iso-"));

beforeAll(async () => {
  for (const figure of ["figure", "turntable"])
    expect((await folder.node([`references/${figure}.mjs`])).code).toBe(0);
});
// Processes may need a moment to end after the script has returned, so this asks again until the
// list is empty or the time is up.
afterEach(() => expect.poll(browsersLeft).toEqual([]));

describe("capture", () => {
  test("saves the card at the pixel ratio, after keys, and again later", async () => {
    const run = await tool(
      "capture",
      "turntable.html",
      "--wait",
      "0",
      "--out",
      "shots/a.png",
      "--key",
      "Tab,ArrowRight",
      "--times",
      "40,20",
    );
    const [, w, h, readout] = run.stdout.match(
      /^saved .*a\.png\nclip \d+,\d+ (\d+)x(\d+) · readout "(.*)" · scrolls sideways: no\n/,
    )!;
    // The saved page must not hold the readout that was captured, which shows that the keys
    // reached the page before the picture was taken.
    expect(folder.read("turntable.html")).not.toContain(`data-readout>${readout}<`);
    // The times are given as 40,20 but reported in ascending order.
    expect(run.stdout).toContain(
      `\nreadout over time: +20ms "${readout}" · +40ms "${readout}"\nconsole: clean\n`,
    );
    // The image is the clip plus 12 in width and height, at two pixels per unit. A precision of
    // -0.7 allows about 2.5 pixels of difference, for rounding.
    const size = [w, h].map((side) => expect.closeTo((Number(side) + 12) * 2, -0.7));
    expect([await sizeOf("shots/a.png"), await sizeOf("shots/a-40.png")]).toEqual([size, size]);
    expect([run.code, profilesLeft()]).toEqual([0, []]);
  });

  test("hovers, takes a close-up, and tells what the page logged", async () => {
    // The page writes where the pointer is and whether reduced motion is on. A hover at 0.25, 0.5
    // of the 2000 by 100 svg gives 500,50.
    const listen = `onpointermove = (e) => out.textContent = e.offsetX + "," + e.offsetY + " " + matchMedia("(prefers-reduced-motion)").matches`;
    folder.write(
      "bare.html",
      `<svg width="2000" height="100"></svg><p id="out" data-readout></p><script>${listen}; console.warn("a", 1); boom()</script>`,
    );
    const run = await tool(
      "capture",
      "bare.html",
      "--wait",
      "0",
      "--hover",
      "0.25,0.5",
      "--zoom",
      "5,5,30,20",
      "--reduced",
    );
    expect(run.stdout).toMatch(
      /2000x100 · readout "500,50 true" · scrolls sideways: YES\nconsole.warning: a 1\nexception: ReferenceError: boom/,
    );
    // The close-up of 30 by 20 comes out four times as large, under the default name because no
    // --out is given.
    expect([run.code, await sizeOf("capture.png")]).toEqual([0, [120, 80]]);
  });

  test("draws a figure at the page's edge as large as any other", async () => {
    folder.write(
      "red.svg",
      '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><rect width="90" height="60" fill="red"/></svg>',
    );
    expect(await tool("capture", "red.svg", "--wait", "0", "--out", "red.png")).toMatchObject({ code: 0 });
    // At two pixels per unit the figure ends at 180, 120, so this reads a pixel just inside its
    // lower right corner. Red there means that the figure was neither shrunk nor shifted.
    const corner = { left: 2 * 90 - 2, top: 2 * 60 - 2, width: 1, height: 1 };
    const pixel = await sharp(folder.path("red.png")).extract(corner).raw().toBuffer();
    expect([...pixel.subarray(0, 3)]).toEqual([255, 0, 0]);
  });

  test.each([
    [["pump.html", "--wait", "0", "--select", "p["], "Capture target not found: p[\n"],
    [["gone.html"], "Navigation failed: net::ERR_FILE_NOT_FOUND\n"],
  ])("fails, and leaves nothing behind: %j", async (args, stderr) => {
    expect(await tool("capture", ...args)).toMatchObject({ code: 1, stdout: "", stderr });
    expect(profilesLeft()).toEqual([]);
  });

  test("tells of a browser that ends at once", async () => {
    folder.write("broken", "#!/bin/sh\nexit 7\n");
    // A freshly written file is not executable, and without this the start would fail before the
    // script could exit with 7.
    chmodSync(folder.path("broken"), 0o755);
    const run = await folder.node(["scripts/capture.mjs", "pump.html"], {
      env: { ...env, CHROME_PATH: folder.path("broken") },
    });
    expect([run.code, run.stderr, profilesLeft()]).toEqual([1, "Chrome exited before startup: 7\n", []]);
  });
});

describe("drive", () => {
  // Passes the actions through a file; the killed run further down passes them as JSON on the
  // command line instead.
  const drive = (page: string, actions: unknown[], ...more: string[]) => {
    folder.write("actions.json", JSON.stringify(actions));
    return tool("drive", page, "--actions", "actions.json", ...more);
  };
  // Returns the results of the eval actions in the order in which they ran.
  const printed = (stdout: string) =>
    [...stdout.matchAll(/^eval: (.*)$/gm)].map(([, json]) => JSON.parse(json));

  test("drags, turns, slows, waits and writes sheets", async () => {
    // buttons is 1 while the main button is held and 0 otherwise, so the sum counts the moves of
    // the drag alone: six steps give 6.
    folder.write("count.js", `moves = 0; addEventListener("pointermove", (e) => (moves += e.buttons))`);
    const angle = ["eval", "__isoTurn.get().table"];
    const run = await drive(
      "turntable.html",
      [
        ["turn", 30],
        angle,
        ["drag", null, 0.3, 0.7, 0.7, 0.7, 6],
        angle,
        ["eval", "[moves, document.createElement('canvas').getContext('webgl')]"],
        ["slow", 0.001],
        ["eval", "void (began = [performance.now(), Date.now()]) ?? 0"],
        ["wait", 100],
        ["until", "Date.now() > began[1] + 300 && document.body"],
        [
          "eval",
          "new Promise(requestAnimationFrame).then((now) => (now - began[0]) / (Date.now() - began[1]))",
        ],
        ["slow", 1],
        ["orbit", "orbit.png", 90, 0, 30, null, 1, [0, 0, 100, 50]],
        angle,
        ["sheet", "sheet.png", 10, 3, null, 0.5, [0, 0, 100, 50], 3],
      ],
      ...["--preload", "count.js", "--no-webgl"],
    );
    // There are six evals. The fourth only stores the starting times and prints 0, so it is
    // skipped. The pace compares the page's frame clock with Date, which is not slowed. The orbit
    // ends at angle 0, which the last eval reads.
    const [turned, dragged, seen, , pace, last] = printed(run.stdout);
    expect([run.stderr, run.code, turned, seen, last]).toEqual(["", 0, 30, [6, null], 0]);
    expect(Math.abs(dragged - 30)).toBeGreaterThan(20);
    expect(pace).toBeCloseTo(0.001, 3);
    // The orbit shows 90, 60, 30 and 0 in two columns: 2 × 100 and three gaps of 4 make 212. The
    // sheet has three pictures at half size in one row: 3 × 50 and four gaps of 4 make 166.
    expect([await sizeOf("orbit.png"), await sizeOf("sheet.png")]).toEqual([
      [212, 152],
      [166, 53],
    ]);
  });

  test("clicks and presses keys, and stops at a wait that times out", async () => {
    // An action that waits until the readout shows exactly this text, so no fixed delay is needed
    // for the animation.
    const shown = (text: string) => [
      "until",
      `document.querySelector("[data-readout]").textContent === "${text}"`,
    ];
    const run = await drive("pump.html", [
      ["click", null],
      shown("已拆开"),
      ["shot", "apart.png"],
      ["key", "Enter"],
      shown("已装好"),
      ["until", "0", 100],
      ["eval", "1"],
    ]);
    expect(run).toMatchObject({ code: 1, stderr: "until timed out after 100 ms: 0\n" });
    // The expression "0" never becomes true, so the run stops there. The eval after it prints
    // nothing, yet the console summary still appears.
    expect(run.stdout).toBe(`saved ${folder.path("apart.png")} · readout "已拆开"\nconsole: clean\n`);
  });

  test("takes its browser with it when it is killed", async () => {
    // The eval's output tells that the browser is up; the wait of ten minutes then keeps the
    // script busy until it is killed.
    const actions = JSON.stringify([
      ["eval", "1"],
      ["wait", 600_000],
    ]);
    const child = spawn(process.execPath, ["scripts/drive.mjs", "pump.html", actions], {
      cwd: folder.root,
      env,
    });
    await once(child.stdout, "data");
    const running = browsersLeft();
    // SIGKILL cannot be caught, so the script gets no chance to clean up. That the browser ends
    // all the same is checked by the wait after each test.
    child.kill("SIGKILL");
    // Checked after the kill, so that a failure here does not leave the script running. Without it
    // the test would also pass if no browser had ever started.
    expect(running).not.toEqual([]);
  });
});

test("lines finds the ends that float, also below the fold, and rings them", async () => {
  // A patch over the lower end of one of the two long lines, which stop at y 1900. At opacity 0.6
  // it is solid enough to hold the end at x 300; at 0.4 the end at x 400 still floats.
  const cover = (x: number, opacity: number) =>
    `<rect x="${x}" y="1880" width="30" height="40" fill-opacity="${opacity}"/>`;
  const body = [
    '<path class="iso-line iso-edge" d="M0 10H600"/>',
    // A tick needs one end, a line both.
    lineSvg("M20 11v5M40 20v5M60 10v10"),
    lineSvg("M80 10v30", { free: "end" }),
    '<circle cx="100" cy="40" r="4"/><circle cx="120" cy="40" r="4" fill="none" stroke="red"/>',
    lineSvg("M100 10v30M120 10v30"),
    `<g opacity="0.2">${lineSvg("M130 40h40")}</g>`,
    lineSvg("M140 10q9 8 0 15t0 15M200 10v40a10 10 0 1 1 0-20M240 30h20v20z"),
    `<g data-part="deep">${lineSvg("M300 10V1900M400 10V1900")}</g>${cover(285, 0.6)}${cover(385, 0.4)}`,
  ];
  const plate = plateHtml({ fig: "1", body: figureSvg({ width: 602, height: 2000, label: "", body }) });
  folder.write("lines.html", pageHtml({ title: "", body: plate }));
  const run = await tool("lines", "--out", "rings.png", "lines.html", "--wait", "0", "--height", "600");
  const found = [...run.stdout.matchAll(/^ {2}iso-line lo (.*?) \S+ px at (\S+)/gm)].map(
    ([, which, at]) => `${which} ${at}`,
  );
  // Positions are page coordinates, 24 to the right and 52 below those of the drawing: the end at
  // 60, 20 is reported as 84,72. The hollow circle does not hold the line at x 120, while the
  // filled one holds its neighbour at x 100.
  expect(found.sort()).toEqual([
    "end 144,92",
    "end 64,77",
    "end 84,72",
    "in deep end 424,1952",
    "start 64,72",
  ]);
  expect(run.code).toBe(1);
  const pixel = await sharp(folder.path("rings.png"))
    .extract({ left: 424 + 4 + 4, top: 1952 + 4, width: 1, height: 1 })
    .raw()
    .toBuffer();
  // Red must clearly outweigh green beside the lowest end, so the ring is also drawn far below the
  // 600 pixel window.
  expect(pixel[0] - pixel[1]).toBeGreaterThan(100);
  expect(await tool("lines", "pump.html", "--wait", "0")).toMatchObject({ code: 0 });

  // Where the page's script breaks off, the lines that it would have drawn are not there to float.
  folder.write("broken.html", `${plateHtml({ fig: "1", body: "" })}<script>draw()</script>`);
  expect(await tool("lines", "broken.html", "--wait", "0")).toMatchObject({
    code: 1,
    stdout: expect.stringContaining("exception: ReferenceError"),
  });
});

test.each([
  [["capture", "pump.html", "--width", "wide"], "--width needs a number"],
  [["capture", "pump.html", "--zoom", "1,2,3"], "--zoom needs 4 numbers, separated by commas"],
  [["drive", "pump.html", "[]", "--reduce"], "unknown option --reduce"],
  [["drive", "pump.html", '[["wait", 1], ["jump"]]'], 'action 2 ["jump"]: unknown action'],
  [
    ["drive", "pump.html", '[["orbit", "o.png", 0, 90, 0]]'],
    'action 1 ["orbit","o.png",0,90,0]: step must be a number other than 0',
  ],
  [["lines", "pump.html", "--tolerance", "x"], "--tolerance needs a number"],
])("%j is refused before a browser starts", async ([name, ...args], message) => {
  // A browser started from this path would exit at once and cause another message, so the exact
  // text below shows that the options were refused first.
  const run = await folder.node([`scripts/${name}.mjs`, ...args], {
    env: { ...env, CHROME_PATH: "/bin/false" },
  });
  expect([run.code, run.stderr]).toEqual([1, `${message}\n`]);
});

const EDGE = "C:\\P\\Microsoft\\Edge\\Application\\msedge.exe";
const cached = (version: string) => join("/home/a/.cache/ms-playwright", version, "chrome-linux/chrome");

// The columns are the platform, its variables, the files that exist and the expected result. The
// first row's variable wins over an installed browser, a path that is no file is passed over, and
// of two cached versions the later one is taken.
test.each<[NodeJS.Platform, object, string[], string | undefined]>([
  ["linux", { KELVO_BROWSER: "/own" }, ["/usr/bin/chromium", "/own"], "/own"],
  ["linux", { CHROME_PATH: "/gone" }, [cached("1"), cached("2")], cached("2")],
  ["win32", { PROGRAMFILES: "C:\\P" }, [EDGE], EDGE],
  ["darwin", {}, [], undefined],
])("the browser is looked for on %s with %j", (platform, variables, files, found) => {
  // The machine is made up, and the cache's listing is passed in as well, so the result does not
  // depend on what is installed where the test runs.
  const machine = {
    platform,
    env: { ...variables },
    home: "/home/a",
    isFile: (path: string) => files.includes(path),
  };
  expect(chromePath(machine, () => ["1", "2"])).toBe(found);
});
