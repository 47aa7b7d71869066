/*
 * Checks the example film's cast and props by the marks they leave on a recording stage, and two
 * films for finite points along their length. Marks are picked by colour or by painting order, so
 * recolouring or reordering a drawing can fail a test although the motion is unchanged. The cast
 * test replaces drawing functions and therefore opens a fresh stage.
 */
import { expect, test } from "vitest";
import { boxOf, EXAMPLE, openStage } from "./stage.fixture";

const [config, ...scenes] = EXAMPLE;
const example = openStage(config, scenes);

test.each([
  ["the demo", openStage(undefined, ["template/src/scenes/demo.js"])],
  ["the example", example],
])("%s has only finite points at every tenth of a second", (_, { marksOf, value }) => {
  const times = Array.from({ length: value("DUR") * 10 }, (_, i) => i / 10);
  // Collecting the failing times makes a failure name the moments.
  const broken = times.filter((t) =>
    marksOf(`drawWorld(${t})`, t).some(({ at }) => !at.flat().every(Number.isFinite)),
  );
  expect(broken).toEqual([]);
});

test("the cast keeps its colours whatever it is given, and her tie lies under a caller's drawing", () => {
  const washes = example
    .marksOf(
      'her(0, 0, 20, { col: "#000001", tint: "blue", tie: true, draw: () => PEN.box(0, 0, 1, 1, { wash: "own" }) }, LOOK.sepia)',
    )
    .map(({ wash }) => wash);
  expect(washes).toContain(example.value("mixCol(HER.col, SEP, 0.38)"));
  expect(washes).not.toContain("#000001");
  expect(washes.slice(-2)).toEqual(["#34488A", "own"]);
});

test("the train's door slides open to a strip, and its rod comes round with the wheels", () => {
  const doorColour = example.value("mixCol(LOOK.dusk.train, LOOK.dusk.trainDk, 0.3)");
  const door = (open: number) =>
    boxOf(
      example.marksOf(`train(0, LOOK.dusk, 0, { door: ${open} })`).find(({ wash }) => wash === doorColour)!,
    ).w;
  // Values outside 0 to 1 are clamped: closed is 170 wide, fully open leaves 13.6, and halfway is
  // their mean, 91.8.
  expect([-1, 0.5, 2].map((open) => door(open).toFixed(1))).toEqual(["170.0", "91.8", "13.6"]);
  const rod = (dist: string) => boxOf(example.marksOf(`train(0, LOOK.dusk, ${dist})`).at(-1)!).x;
  // TAU * 72 is one full turn of a wheel of radius 72, so the rod is back where it began.
  expect(rod("TAU * 72")).toBeCloseTo(rod("0"));
  expect(rod("TAU * 36")).toBeCloseTo(rod("0") - 80);
});

test("puffs leave on the beat while they may, and live out their life", () => {
  const puffs = (t: number) =>
    example.marksOf(
      `steam(${t}, () => [0, 0], LOOK.dusk, { each: 1, life: 2, on: (te) => te > 0.5 && te < 2 })`,
    ).length;
  // Two puffs still live at 2.5 s although the window shut at 2; one is gone by 3 and the other by
  // 3.6.
  expect([0.7, 0.8, 2.5, 3, 3.6].map(puffs)).toEqual([0, 1, 2, 1, 0]);
});

test("the koi keeps its back up", () => {
  const mirrored = (angle: string) => example.marksOf(`koi(0, 0, 100, ${angle}, 0)`)[0].mirrored;
  expect(["0", "3", "TAU / 4", "TAU * 0.75"].map(mirrored)).toEqual([false, true, false, false]);
});

// The names come in painting order: between 17.7 and 18.7 s the koi passes from behind to in
// front.
test.each([
  [5.36, "her me"],
  [5.38, "her me"],
  [6.5, "her me"],
  [6.7, "me"],
  [13.8, "her me"],
  [13.9, "me"],
  [16, "me"],
  [17.6, "her me"],
  [17.7, "koi me"],
  [18.7, "me koi"],
  [20, "koi me"],
  [27.67, "starHer me"],
  [27.68, "me starHer"],
  [28.8, "starHer"],
])("at %d s the example shows %s", (t, cast) => {
  const { run } = openStage(config, scenes);
  run(
    'var seen = []; for (const name of ["me", "her", "koi", "starHer"]) globalThis[name] = () => seen.push(name);',
  );
  expect(run(`setClock(${t}); drawWorld(${t}); seen.join(" ")`)).toBe(cast);
});
