/*
 * Tests the motion kit on three levels: its functions against worked numbers, its checker run as a
 * program, and its preview page in a browser. The first level calls the imported functions
 * directly, while the other two use the files in the kit's built folder. The checker is tried on a
 * copy, so that faults can be written into its examples without changing the kit.
 */
import { cpSync, readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { builtFile, testFolder } from "../../../_shared/folder.fixture";
import { testPage } from "../../../_shared/media.fixture";
import { runProcess } from "../../../_shared/process";
import { coin } from "./examples";
import { keysOf } from "./examples/board";
import { action, checks, integrate, polyline, relay, track } from "./motion";

const KIT = builtFile("vibe-knowledge-film/scripts/motion-kit");
/**
 * Leaves `prep`, `back` and `over` to their defaults: the wind-up is at 0.45 and the overshoot
 * peaks at 1.38.
 */
const strike = { start: 0, contact: 1, settle: 2, rest: 0 };
/**
 * Leaves a gap from 1 to 2, entered at 2 per second and left at -1, so the bridge has two
 * different velocities to meet.
 */
const handedOn = relay([
  { fn: (t) => 2 * t, from: 0, to: 1 },
  { fn: (t) => 10 - t, from: 2, to: 3 },
]);
/**
 * The doubled first point makes a piece of length 0, which must not lead to a division by 0.
 */
const corner = polyline([
  [0, 0],
  [0, 0],
  [10, 0],
  [10, 10],
]);
/**
 * Moves at 100 pixels per second, except from 1 to 2 s, where it stays at 300.
 */
const stillFrom1To2 = (t: number) => [[100 * (Math.min(t, 1) + Math.max(t, 2)), 0]];
const lowest = (path: (t: number) => number[]) =>
  Math.min(...Array.from({ length: 200 }, (_, i) => path(i / 100)[0]));

// Each row has a name, a function and the numbers it must give, compared to three decimals. The
// inner key's velocity is the slope between its neighbours, (30 - 0) / (2 - 0) = 15. The falling
// action stops at -1 - 0.12 = -1.12. The cubic comes out exact with only two steps, (0 + 4 + 8) /
// 3 = 4, and a time before the start gives 0.
test.each<[string, () => number[], number[]]>([
  ["one key stays", () => track(keysOf([1, 5, 3]))(9), [5]],
  ["an inner key is moved through, in any order", () => track(keysOf([2, 30], [0, 0], [1, 10])).vel(1), [15]],
  [
    "an end's velocity carries on, in every component",
    () => track(keysOf([0, [0, 0]], [1, [1, 2], 5]))(2),
    [6, 7],
  ],
  ["a relay reaches past its ends", () => [-1, 4].flatMap(handedOn), [-2, 6]],
  ["a bridge meets both velocities", () => [1.0000001, 1.9999999].flatMap(handedOn.vel), [2, -1]],
  ["an action", () => [0.45, 1, 1.38, 2].flatMap(action({ ...strike, hit: 1 })), [-0.08, 1, 1.12, 1]],
  ["a falling action overshoots no further", () => [lowest(action({ ...strike, hit: -1 }))], [-1.12]],
  ["a given 0 is a value", () => action({ ...strike, hit: 1, back: 0 })(0.45), [0]],
  [
    "a polyline",
    () => [-1, 0.5, 0.75].flatMap((u) => [...corner.at(u).p, corner.at(u).ang]),
    [0, 0, 0, 10, 0, 0, 10, 5, Math.PI / 2],
  ],
  ["a cubic rate", () => [integrate((t) => t ** 3, 0, 2, 2), integrate(() => 9, 2, 1)], [4, 0]],
  ["a stall", () => checks.stalls(stillFrom1To2, { t0: 0, t1: 3 }).flat(), [1, 2]],
  [
    "a stall a frame before its pause",
    () => checks.stalls(stillFrom1To2, { t0: 0, t1: 3, pauses: [[25 / 24, 2]] }).flat(),
    [],
  ],
  ["the coin's flips end at one half", () => coin.track(8), [1740, 520]],
])("%s", (_, value, expected) =>
  expect(value()).toEqual(expected.map((number) => expect.closeTo(number, 3))),
);

test("check passes the examples, and fails a scene that jumps and remembers", async () => {
  const { root, at, write } = testFolder();
  cpSync(KIT, root, { recursive: true });
  const check = () => runProcess(process.execPath, [at("check.mjs")]);
  const { code, stdout } = await check();
  // Five checks for each of the two scenes and one for the control.
  expect([code, stdout.match(/^PASS /gm)?.length]).toEqual([0, 11]);
  expect(stdout).toContain("[2.35-3.1: min 23 / ends 23]");
  expect(stdout).toContain("[min 0.0 / ends 172] [min 0.0 / ends 220] [min 0.0 / ends 157]");

  // The state differs at each call, and the track jumps by 9 at 1.8 s. That time is a declared
  // contact, so this also shows that a contact does not excuse a jump in position.
  const faults = "let calls = 0; coin.state = () => calls++; coin.track = (t) => [t < 1.8 ? 0 : 9];";
  write("examples.mjs", readFileSync(at("examples.mjs"), "utf8") + faults);
  expect(await check()).toMatchObject({
    code: 1,
    stdout: expect.stringMatching(/FAIL carried.*FAIL shuffled.*\n2 check\(s\) failed/s),
  });
});

test("the preview plays on its frame grid, draws a time the same again, and names an unknown scene", async () => {
  const { page, errors } = await testPage();
  const open = (query: string) => page.goto(`${pathToFileURL(`${KIT}/preview.html`)}?${query}`);
  await open("scene=brake&t=2.5");
  // Drawing another time in between would show anything that one drawing leaves behind for the
  // next.
  const pictures = (await page.evaluate("[c.toDataURL(), renderAt(6), renderAt(2.5)]")) as string[];
  expect(pictures.map((picture) => picture === pictures[0])).toEqual([true, false, true]);
  await open("fps=4");
  // Replaces the drawing by a record of times in quarter seconds, which are whole numbers only on
  // the grid of 4 fps. The closing 0 makes the evaluation return a plain number instead of the
  // function.
  await page.evaluate("window.drawn = new Set(); MotionExamples.coin.draw = (_, t) => drawn.add(t * 4); 0");
  await page.waitForFunction("drawn.size > 2");
  expect(await page.evaluate("[...drawn].every(Number.isInteger)")).toBe(true);
  // The examples export this name, but it is a function without `draw`, so the page has to treat
  // it as no scene.
  await open("scene=naiveBrakeCamera");
  expect([await page.evaluate("document.body.textContent"), errors]).toEqual([
    expect.stringContaining("naiveBrakeCamera"),
    [],
  ]);
});
