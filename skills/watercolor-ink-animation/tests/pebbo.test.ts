/*
 * Tests the mascot by drawing it on a recording stage and comparing marks: two sets of options
 * mean the same when their marks are identical as text. This works because the wobble is seeded,
 * so equal calls give equal points. Names of eyes, hats, emotions and dances are read from the
 * written reference, which ties that document to the code. Single parts are picked out by wash
 * colour.
 */
import { expect, test } from "vitest";
import { boxOf, type Mark, openStage, shipped } from "./stage.fixture";

const stage = openStage();
/**
 * Options pass through JSON, which drops functions, so tests that need armL or armR write the call
 * out as code.
 */
const drawn = (options: object, t = 1, u = 20) =>
  stage.marksOf(`pebbo(0, 0, ${u}, ${JSON.stringify(options)})`, t);
const look = (marks: Mark[]) => JSON.stringify(marks);
const [INK, CLAY, CREAM] = stage.value("[PAL.ink, PAL.clay, PAL.cream]");
const slits = (marks: Mark[]) => marks.filter(({ wash }) => wash === INK);
/**
 * Takes the space-separated names from the line that starts with this title; a missing line
 * throws.
 */
const listed = (title: string) =>
  shipped("template/CALLS.md")
    .match(new RegExp(`^- ${title}: (.*)`, "m"))![1]
    .split(" ");

test.each([
  ["Eyes", "eyes", ["normal", "look"]],
  ["Mouths", "mouth", []],
  ["Hats", "hat", []],
  ["Emotes", "emote", []],
])(
  "each of the listed %s has a drawing of its own, and an unknown one is the plain mascot",
  (title, field, plain) => {
    const names = listed(title);
    const looks = names.map((name) => look(drawn({ [field]: name })));
    expect(names.filter((_, i) => looks[i] === look(drawn({ [field]: "unknown" })))).toEqual(plain);
    // Plain names share one drawing, so normal and look together lower the eye count by one.
    // Without plain names all drawings must differ.
    expect(new Set(looks).size).toBe(names.length - Math.max(0, plain.length - 1));
    // JSON writes NaN and Infinity as null, so a null at either end of a point betrays a broken
    // coordinate.
    expect(looks.join()).not.toMatch(/\[null|null\]/);
  },
);

test("the listed emotions and dances are those that exist", () => {
  expect(listed("Emotions")).toEqual(stage.value("Object.keys(EMO)"));
  // An unknown style gives the result that a listed dance must differ from.
  const rest = stage.value('move("unknown", 1.6)');
  for (const style of listed("Dances")) expect(stage.value(`move("${style}", 1.6)`), style).not.toEqual(rest);
});

// Pins which option yields to which. Null counts as not given; a lid of 0.5 hides mouth, cheeks
// and bowtie, while 0.005 is too small to count; in side view the second of a pair of eyes is the
// one seen.
test.each([
  [{ view: "unknown" }, {}],
  [{ aL: null, dy: null, view: null, walk: null, tint: null, eyes: null, swMul: null, boilKey: null }, {}],
  [{ view: "side", lid: 1, hat: "mask" }, { view: "side" }],
  [{ view: "back", eyes: "x", mouth: "grin", blush: 1 }, { view: "back" }],
  [
    { view: "side", eyes: ["narrow", "wide"] },
    { view: "side", eyes: "wide" },
  ],
  [{ lid: 0.005, mouth: "o" }, { mouth: "o" }],
  [{ lid: 0.5, mouth: "o", blush: 1, hat: "bowtie" }, { lid: 0.5 }],
  [{ squint: 0.9, eyes: "shades" }, { squint: 0.9 }],
  [{ smear: 0.6, eyes: "shades" }, { smear: 0.6 }],
  [{ eyes: ["normal", "shades"] }, {}],
  [{ blush: true }, { blush: 1 }],
  [{ emote: "!", emoteK: 0 }, {}],
  [{ tint: "blue", tintK: 0 }, {}],
])("%j looks like %j", (options, same) => expect(look(drawn(options))).toBe(look(drawn(same))));

test("eyes blink by their seed, squint, and lose their catchlights when small", () => {
  expect([slits(drawn({}, 3.7)), slits(drawn({ seed: 1 }, 3.7))].map((open) => open.length)).toEqual([0, 2]);
  // A precision of -0.5 allows a difference of about 1.6.
  expect(boxOf(slits(drawn({ squint: 0.5 }))[0]).h).toBeCloseTo(20, -0.5);
  expect([9, 10].map((u) => drawn({}, 1, u).filter(({ wash }) => wash === CREAM).length)).toEqual([0, 2]);
});

test("the shadow stays on the ground, and a flip mirrors all but the emote", () => {
  const [shadow, ...body] = drawn({ dy: -10 });
  expect(boxOf(shadow)).toMatchObject({ w: expect.closeTo(112), y: expect.closeTo(-7, 0) });
  expect(Math.max(...body.map((mark) => boxOf(mark).y))).toBeLessThan(-200);

  const flipped = drawn({ flip: true, emote: "?" }).slice(1);
  // splice takes the emote's two marks out of flipped, so the next check covers the rest of the
  // body.
  const question = flipped.splice(-2);
  expect(flipped.filter((mark) => !mark.mirrored)).toEqual([]);
  expect(question.map((mark) => [mark.mirrored, boxOf(mark).x < -100])).toEqual(Array(2).fill([false, true]));
});

test.each(["front", "q", "side", "qback", "back"])(
  "in the %s view aL raises one hand, and a case hangs straight from it",
  (view) => {
    const held = (aL: number) =>
      stage
        .marksOf(
          `pebbo(0, 0, 20, { view: "${view}", aL: ${aL}, armL() { rotate(${aL - (view === "side" ? 0.7 : 0)}); paint([[0, 0], [0, 9]], { wash: "case" }) } })`,
        )
        .find(({ wash }) => wash === "case")!;
    expect(boxOf(held(1.2)).y).toBeLessThan(boxOf(held(-1)).y - 40);
    expect(boxOf(held(1.2)).w).toBeCloseTo(0);
  },
);

test("a body boils the same whatever its arms hold, and with a key whoever else is drawn", () => {
  const body = (code: string) =>
    stage.marksOf(code).findLast(({ wash, ink }) => wash === CLAY && ink === null)!.pts;
  const alone = body("pebbo(0, 0, 20)");
  // The jit call in the hand uses up random values, and the body must come out unchanged all the
  // same.
  expect(body("pebbo(0, 0, 20, { armR: () => jit(1), noLegs: true })")).toEqual(alone);
  expect(body("pebbo(0, 0, 20); pebbo(0, 0, 20)")).not.toEqual(alone);
  expect(body("pebbo(0, 0, 20); pebbo(0, 0, 20, { boilKey: 0 })")).toEqual(
    body("pebbo(0, 0, 20, { boilKey: 0 })"),
  );
});

test.each([
  [0.02, 0],
  [1, 11],
])("a lid of %d shows %d teeth", (lid, teeth) => {
  // Teeth are recognised as cream marks with three points.
  expect(drawn({ lid }).filter(({ wash, pts }) => wash === CREAM && pts.length === 3)).toHaveLength(teeth);
});

const KEYS = '[[0, "relieved"], [1, "nervous"], [2, "surprised"]]';
test.each([
  [
    "[0.0625, -0.0625, 0.75, -0.25, 0.5, 1].map((a) => Object.values(spinView(a)).join())",
    ["q,false", "front,false", "side,true", "side,true", "back,false", "front,false"],
  ],
  [
    "[2, 3.15, 4].map((t) => Object.values(turn(t, 3, 3.3, 0, 0.5)).join().slice(0, 15))",
    ["front,false,0,0", "side,false,0.55", "back,false,0,0"],
  ],
  ['tintCols({ col: "#000000", tint: "#00FF00", tintK: 0.5 }).col', "#004600"],
  [`[0.5, 0.95, 1, 1.14].map((t) => emotions(t, ${KEYS}).squint)`, [0, 0.5, 1, 0]],
  [`[-1, 0.19, 1.01, 2.19, 3.6, 3.8].map((t) => emotions(t, ${KEYS}).emoteK)`, [0, 0.5, 1, 0.5, 0.5, 0]],
  ['emotions(5, [[0, "surprised", { emote: "?" }]]).emoteK', 1],
  [`emotions(2.25, ${KEYS}).aL > feel("surprised", 2.25).aL`, true],
  [
    `[2, 2.3].map((t) => emotions(t, ${KEYS}).col)`,
    stage.value('[tintCols(feel("nervous", 2)).col, PAL.clay.toLowerCase()]'),
  ],
  [
    `[0, 1, 2].map((take) => emotions(2.55, ${KEYS}, { take }).sq - feel("surprised", 2.55).sq)`,
    stage.value("[0, 1.3, 2.6].map((size) => take(2.55, 2, size).sq)"),
  ],
  ['emotions(0.1, [[0, "ko"]]).sq - feel("ko", 0.1).sq', 0],
  [
    '[{ ...feel("love", 1), ...feel("unknown", 1) }].map(({ tint, emote, blush, eyes }) => [tint, emote, blush, eyes])',
    [[null, null, 0, "normal"]],
  ],
  ['[1.25, 1.75, -0.25].map((t) => move("spin", t).view)', ["front", "back", "back"]],
  ['[move("mix", 0.1, 1), move("mix", -0.1)]', stage.value('[move("roof", 0.1), move("wave", -0.1)]')],
])("%s", (code, answer) => expect(stage.value(code)).toEqual(answer));
