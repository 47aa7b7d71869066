/*
 * Checks the turning-dial example first as plain arithmetic and then as a live page. The coupling
 * and readout functions are compared with fixed numbers; the pages are built, opened through the
 * fixture and driven by pointer, keys, page globals and time that advances in explicit steps.
 * Results are read back from the controller's values, the readout text, stage attributes and
 * pixels. A page can be opened once its build has succeeded, so the page block and the stress test
 * each begin with one.
 */
import { beforeAll, describe, expect, test } from "vitest";
import { breakAt, follow, tapAt } from "../examples/turning-dial/coupling";
import { readoutOf } from "../examples/turning-dial/reading";
import { FACE_Z, P, POD_AT, SIZE } from "../examples/turning-dial/sizes";
import { follow as wave } from "../examples/turning-dial/stress-coupling";
import { iso, type Point3 } from "../kit/iso-kit";
import { examples } from "./examples.fixture";

const { build, open } = examples();
const HOME = "examples/turning-dial";
/**
 * Five minutes in milliseconds, for the steps that run a build or open a page with WebGL.
 */
const LONG = 300_000;

type Figure = Awaited<ReturnType<typeof open>>;
const valuesOf = (figure: Figure) => figure.ask("__isoTurn.controller.values");
/**
 * Projects a scene point and divides by the drawing's size, giving fractions of the picture
 * instead of pixels.
 */
const shareOf = (point: Point3) => {
  const [x, y] = iso(point, P);
  return [x / SIZE.width, y / SIZE.height] as const;
};

// Two digits of closeness allow an error below 0.005. The wheel turns back by a quarter of the
// dial, so 40° gives -10. In flight the pod's second coordinate grows by 16 per unit of time:
// 0.39944 gives 6.391 and 0.79887 gives 12.782. At rest it has gone 1.5 further, to 14.282, at the
// same height.
test.each<[string, unknown[], number[]]>([
  ["wheel and pawl at 40°", [follow({ dial: 40 }).wheel, follow({ dial: 40 }).pawl], [-10, 2.571]],
  [
    "joints at full lift",
    ["mcp", "pip", "dip"].map((joint) => follow({ lift: 1 })[`f2.${joint}`]),
    [-22, -14, -9],
  ],
  ["a tap", [0, 0.4, 0.85, 1.3, 2.2, 3.3, 5.3, -2.7].map(tapAt), [0, 0, 0.5, 1, 1, 0, 1, 1]],
  ["the pod about to land", breakAt(0.79887)!.t, [0, 12.782, -11.3]],
  ["the pod upside down", breakAt(0.39944)!.t, [0, 6.391, 4.168]],
  ["the pod at rest", [...breakAt(9)!.t, breakAt(9)!.R[3]], [0, 14.282, -11.3, 0.643]],
  [
    "the wave's start",
    ["f0", "f1", "thumb"].map((tag) => wave({ lift: 1 })[`${tag}.j2`]),
    [0, 3.917, -2.213],
  ],
  ["the stress hand at rest", ["wrist", "thumb", "f3.j0"].map((name) => wave({ time: 2 })[name]), [0, 0, -5]],
])("the coupling: %s", (_, found, expected) => {
  expect(found).toEqual(expected.map((value) => expect.closeTo(value, 2)));
});

// One division is 3.6° and the numbers rise as the turn falls, so -3.6 reads 1 and 756, which is
// two turns and 36°, reads 90. The angle is wrapped after rounding: -0.04 must show 0.0° and not
// 360.0°.
test.each([
  [-3.6, "dial 1 · 356.4°"],
  [1.44, "dial 0 · 1.4°"],
  [-0.04, "dial 0 · 0.0°"],
  [756, "dial 90 · 36.0°"],
])("at %s° the readout is %s", (turn, text) => expect(readoutOf(turn, 0, false)).toBe(text));

describe("the dial's page", () => {
  const PAGE = `${HOME}/turning-dial.html`;
  beforeAll(async () => expect((await build("turning-dial/build")).code).toBe(0), LONG);

  test("follows a drag past a whole turn, and the keys", async () => {
    const figure = await open(PAGE);
    const { mouse, keyboard } = figure.page;
    const pointAt = (degrees: number) => {
      const angle = (degrees * Math.PI) / 180;
      return figure.hover(...shareOf([44 * Math.cos(angle), 44 * Math.sin(angle), 17.2]));
    };
    // The first move of 1° is less than half a division, and the dial has to read zero after it.
    await pointAt(0);
    await mouse.down();
    await pointAt(1);
    await figure.step(1);
    expect(await figure.readout()).toBe("dial 0 · 0.0°");
    // Each move is well under half a turn, so its direction is unambiguous and the angle can add
    // up past -360.
    for (const degrees of [-99, -198, -297, -396]) await pointAt(degrees);
    expect(await figure.attribute(".td-stage", "data-drag")).toBe("");
    await mouse.up();
    // The button is up by now, so this move must leave the dial at -396 and the wheel at 99, a
    // quarter of it the other way.
    await pointAt(90);
    await figure.step(2);
    expect(await valuesOf(figure)).toMatchObject({
      dial: expect.closeTo(-396, 0),
      wheel: expect.closeTo(99, 0),
    });
    expect(await figure.attribute(".td-stage", "data-drag")).toBeNull();

    // The drag ended at -396°, which is number 10 on the face. The three plain keys add one in sum
    // and the shifted one adds ten, giving 21, or 284.4°.
    await figure.press("ArrowRight", "ArrowUp", "ArrowLeft");
    await keyboard.down("Shift");
    await figure.press("ArrowRight");
    await keyboard.up("Shift");
    await figure.step(2);
    expect(await figure.readout()).toBe("dial 21 · 284.4°");
    expect(await figure.attribute(".td-stage", "aria-valuetext")).toBe("dial at 21");
    // Home goes to the zero of a nearby turn, here -360 from -435.6, and does not unwind the dial
    // to 0.
    await figure.press("Home");
    await figure.step(2);
    expect([(await valuesOf(figure)).dial, await figure.awake()]).toEqual([-360, false]);
  });

  test("the pod flies off and back, also past a resize, and turns round in the air", async () => {
    const figure = await open(PAGE);
    const height = async () => (await figure.ask('__isoTurn.controller.pose("pod").t'))[2];
    await figure.press("b");
    await figure.step(0.3);
    expect(await height()).toBeGreaterThan(POD_AT[2] + 2);
    // Resizing in mid-flight must not restart or lose the motion; the pod still lands within the
    // remaining time.
    await figure.page.setViewport({ width: 500, height: 1300 });
    await figure.delivered();
    await figure.step(2.2);
    expect(await height()).toBeCloseTo(FACE_Z);
    expect(await figure.readout()).toMatch(/^dial 8\d · .*° · pod off$/);
    expect(await figure.attribute(".td-stage", "aria-valuetext")).toMatch(/, the pod has broken off$/);

    await figure.press("B");
    await figure.step(2.3);
    expect(await height()).toBeCloseTo(POD_AT[2]);
    // Reverses the flight after half a second. The way back then takes about as long as the way
    // out, so 0.6 is enough.
    await figure.press("b");
    await figure.step(0.5);
    await figure.press("b");
    await figure.step(0.6);
    expect(await height()).toBeCloseTo(POD_AT[2]);
    expect(await figure.readout()).not.toContain("pod off");
  });

  test("a checking tool holds the tour until the reader's next input", async () => {
    const figure = await open(PAGE);
    await figure.step(2);
    // Full lift is -22 for this joint, so a value below -20 shows that the tour is moving the
    // hand.
    expect((await valuesOf(figure))["f2.mcp"]).toBeLessThan(-20);
    await figure.press("Home");
    await figure.ask("__isoTurn.set(-36)");
    await figure.step(5);
    expect([await figure.readout(), await figure.awake()]).toEqual(["dial 10 · 324.0°", false]);
    // The key alone would take the dial from -36 to -32.4. Passing -25 therefore proves that the
    // tour runs again.
    await figure.press("ArrowLeft");
    await figure.step(4.6);
    expect((await valuesOf(figure)).dial).toBeGreaterThan(-25);
  });

  test("the LED lights the face, and sparks fly unless motion is reduced", { timeout: LONG }, async () => {
    const figure = await open(PAGE, { webgl: true, calm: true });
    // Hides the drawing so that the shot holds what lies outside the SVG, then counts pixels whose
    // red exceeds green by more than 30. The data has three channels a pixel. The style stays on
    // the page, so the sample of the lit face has to be taken before the first call.
    const sparks = async () => {
      await figure.page.addStyleTag({ content: ".td-stage svg { visibility: hidden }" });
      const { data } = await figure.shot();
      return data.filter((red, at) => at % 3 === 0 && red > data[at + 1] + 30).length;
    };
    expect(await figure.attribute(".td-stage", "data-gl")).toBe("");
    await figure.press("b");
    await figure.step(1 / 30);
    expect(await figure.readout()).toBe("dial 0 · 0.0° · pod off");
    const [red, green] = (await figure.shot()).at(...shareOf([41, 3, FACE_Z]));
    expect(green - red).toBeGreaterThan(40);
    expect(await sparks()).toBe(0);

    // Puts the pod back while motion is still reduced, so that the next break starts from its
    // mount with sparks allowed.
    await figure.press("b");
    await figure.step(1 / 30);
    await figure.setCalm(false);
    await figure.press("b");
    await figure.step(0.3);
    expect(await sparks()).toBeGreaterThan(20);
  });
});

test("the stress scene tours until a tool takes it, and rests under reduced motion", {
  timeout: LONG,
}, async () => {
  expect((await build("turning-dial/stress")).code).toBe(0);
  const PAGE = `${HOME}/turning-stress.html`;
  const figure = await open(PAGE);
  await figure.step(0.5);
  expect(await valuesOf(figure)).toMatchObject({ table: expect.closeTo(6.8, 0), lift: 1 });
  // A value set from outside takes the scene over: five seconds later the table is still at
  // exactly 90 and the figure is asleep.
  await figure.ask("__isoTurn.set(90)");
  await figure.step(5);
  expect([(await valuesOf(figure)).table, await figure.awake()]).toEqual([90, false]);

  const calm = await open(PAGE, { calm: true });
  await calm.step(0.5);
  expect(await valuesOf(calm)).toMatchObject({ table: 0, "f1.j1": -5 });
});
