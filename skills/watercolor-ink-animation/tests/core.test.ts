/*
 * Checks the drawing kit by running snippets on a stage and comparing values, recorded marks or
 * canvas calls. The snippets are strings because they are evaluated inside the stage, where the
 * kit's functions are in scope. Tests that register shots or lyrics open a stage of their own,
 * since those lists keep what is added.
 */
import { expect, test } from "vitest";
import { EXAMPLE, KIT, openStage, shipped } from "./stage.fixture";

const stage = openStage();

// The code is also the test's title. Input outside the range counts too: kf holds its first and
// last keys, and the easings stop at 0 and 1. In the toScreen row x is 960 + 2 * 100 = 1160.
test.each([
  ["[-1, 0.5, 1, 9].map((t) => kf(t, [[0, 2], [1, 4], [2, 0]]))", [2, 3, 4, 0]],
  ["[kf(0.25, [[0, [0, 8]], [1, [4, 0]]], (k) => k), kf(0, [[3, 7]]), kf(5, [[3, 7]])]", [[1, 6], 7, 7]],
  [
    "[ease, easeIn, easeOut, backOut].map((e) => [e(-3), e(4)].map((k) => k.toFixed(2)).join())",
    Array(4).fill("0.00,1.00"),
  ],
  [
    "[0.88, 0.9999, 1, 1.5, 3].map((t) => Object.values(jump(t, 1, 2)))",
    [
      [0, 0],
      [0, 0.18],
      [0, -0.16],
      [-3, 0],
      [0, 0],
    ],
  ],
  ["[bpOf(1.25), beatN(-0.1), pulse(1), pulse2(1.25), pulse(1.25) < 0.1]", [2.5, -1, 1, 1, true]],
  [
    "[0, 5].map((t) => Object.values(stroll(t, 1, 2, 100, 470, 20)))",
    [
      [100, 0, 0],
      [470, 3, 0],
    ],
  ],
  ["rectPts(0, 0, 4, 2).join(' ')", "0,0 2,0 4,0 4,1 4,2 2,2 0,2 0,1"],
  ["[rrPts(0, 0, 10, 8, 2)].map((pts) => [pts.length, pts[0], pts.at(-1)])", [[24, [8, 0], [2, 0]]]],
  [
    "[through(pairs([0, 0, 6, 6, 12, 0]))].map((pts) => [pts.length, pts[3], pts[6], pts[12]])",
    [[13, [2.625, 3.375], [6, 6], [12, 0]]],
  ],
  [
    "ribbon(pairs([0, 0, 10, 0]), 2, 6)",
    [
      [0, 1],
      [10, 3],
      [10, -3],
      [0, -1],
    ],
  ],
  ["ribbon(pairs([1, 1, 1, 1, 1, 1]), 2).flat().every(Number.isFinite)", true],
  [
    "[ellPts(0, 0, 4, 1, 4, 0, TAU / 4)[0], starPts(0, 0, 4, 0.5, 5, TAU / 4)[0]]",
    [
      [0, 4],
      [4, 0],
    ],
  ],
  ["toScreen(100, 50, { x: 0, y: 0, zoom: 2 })", [1160, 640]],
])("%s", (code, answer) => expect(stage.value(code)).toEqual(answer));

test("the wobble follows its key and the boil step alone, and a large wash keeps its shape", () => {
  // The code in before uses up random values ahead of boilSeed, to show that the seed starts the
  // sequence afresh.
  const wobble = (t: number, before = "") =>
    stage.run(`setClock(${t}); ${before}; boilSeed("a"); [jit(1), steadyChance()()]`);
  expect(wobble(1, "jit(1); steadyChance()")).toEqual(wobble(1.08));
  // A new boil step begins between 1.08 and 1.09 s. It changes jit, while steadyChance stays with
  // the key.
  expect(wobble(1.09)[0]).not.toBe(wobble(1)[0]);
  expect(wobble(1.09)[1]).toBe(wobble(1)[1]);
});

test("a frame goes to the loop, else to the last shot that has begun, else to the placeholder", () => {
  const { run, marksOf } = openStage();
  expect(marksOf("drawWorld(1)").length).toBeGreaterThan(10);
  run(`var seen; const shot = (name) => (...times) => { seen = [name, ...times.map((x) => x.toFixed(2))].join(" ") };
       shots([[4.4, shot("B")], [1, shot("A")]]); shots([[9, shot("C")], [9, shot("D")]]);`);
  // Before the first start the first shot still plays, with a negative local time. C and D both
  // start at 9, and the one registered later wins; its length runs to the film's end at 11.
  expect([0, 4.39, 4.4, 9].map((t) => run(`drawWorld(${t}); seen`))).toEqual([
    "A 0.00 -1.00 3.40",
    "A 4.39 3.39 3.40",
    "B 4.40 0.00 4.60",
    "D 9.00 0.00 2.00",
  ]);
  expect(run('LOOP = shot("loop"); drawWorld(5); seen')).toBe("loop 5.00");
});

/**
 * The first character takes two UTF-16 units, which exposes a count by units instead of
 * characters. The last pun names a character that its line lacks, so none is expected there.
 */
const LINES = `LY.push([1, 6, "𠮷一二三四五六七八九"], [5, 8, "后一句", { sing: 2, hold: 1.4, pun: { from: "句", to: "程", at: 7 } }],
  [8, 12, "末句", { pun: { from: "无", to: "有", at: 0 } }])`;

test.each([
  [1, []],
  [2.5, ["𠮷一二 at 1024 ×1 sung 0.50"]],
  [5.5, ["𠮷一二 at 1024 ×1 sung 1.00"]],
  [5.97, []],
  [6.5, ["后一句 at 1024 ×1 sung 0.75"]],
  [7.97, ["后一句 at 1024 ×1 sung 1.00", "pun 程"]],
  [8.3, ["后一句 at 916 ×0.7 sung 1.00", "pun 程", "末句 at 1024 ×1 sung 0.50"]],
  [9.4, ["末句 at 1024 ×1 sung 1.00"]],
])("karaoke at %d s", (t, shown) => {
  const { run, callsOf } = openStage();
  run(LINES);
  const calls = callsOf(`overlayHook(SURFACE, ${t})`, t);
  // Reads the picture back from the order of calls: the text comes two calls after a rect whose
  // width is 64 px per sung character plus 2. Half of ten characters gives 322.
  const read = calls.flatMap(([name, ...args], i) => {
    if (name === "strokeText") return `pun ${args[0]}`;
    if (name !== "rect") return [];
    const [, text, , , { y, size }] = calls[i + 2];
    const sung = (args[2] - 2) / (64 * [...text].length);
    return `${[...text].slice(0, 3).join("")} at ${Math.round(y)} ×${size} sung ${sung.toFixed(2)}`;
  });
  expect(read).toEqual(shown);
});

test("no two scripts declare one function: the later would silently replace the earlier", () => {
  const names = [...KIT, ...EXAMPLE].flatMap((file) => shipped(file).match(/^function \w+/gm) ?? []);
  expect(names.filter((name, i) => names.indexOf(name) !== i)).toEqual([]);
  // Without this, a pattern that matched nothing would pass the check above.
  expect(names).toContain("function paint");
});

test("the reference's shot draws, and every call that it names exists", () => {
  const [, sample, rest] = shipped("template/CALLS.md").match(/```js\n(.*?)```(.*)/s)!;
  const { run, marksOf } = openStage();
  run(sample);
  expect(marksOf("drawWorld(2)", 2).length).toBeGreaterThan(15);
  const named = [...rest.matchAll(/`([\w.]+)\(/g)].map(([, name]) => name);
  // These three are options that a caller supplies, so no global function is expected.
  expect(named.filter((name) => run(`typeof ${name}`) !== "function")).toEqual(["draw", "armL", "armR"]);
});
