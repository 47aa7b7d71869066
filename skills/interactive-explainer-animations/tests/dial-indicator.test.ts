// The simplest figure also stands for what all of them share: the loop, and a build's refusals.
import { renameSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { examples } from "./examples.fixture";
import { BUILT } from "./folder.fixture";

const { folder, build, open } = examples();
const PAGE = "examples/dial-indicator/dial-indicator.html";
/**
 * The height is written with a fixed ".0", so this serves whole numbers only.
 */
const reads = (block: number, height: number) => `block ${block} · reads ${height}.0 px`;

beforeAll(async () => expect((await build("dial-indicator/build")).code).toBe(0));

test("keys and pointer slide the blocks under the plunger", async () => {
  const figure = await open(PAGE);
  const needle = () => figure.attribute('[data-part="needle"]', "d");
  const atFirst = await needle();
  // The figure starts at block 1, so two of these presses are enough to reach block 3, and the
  // third must not go beyond it.
  await figure.press("ArrowLeft", "ArrowDown", "ArrowLeft");
  await figure.step(3);
  expect(await figure.readout()).toBe(reads(3, 10));
  expect(await figure.attribute(".iso-stage", "aria-valuenow")).toBe("10");
  expect(await needle()).not.toBe(atFirst);

  // The label and the reading change at different places: at 49 the plunger is over block 3 but
  // still reads 14.0, and 1.2 further on it is between blocks with the same reading.
  for (const [carriage, text] of [
    [49, "block 3 · reads 14.0 px"],
    [50.2, "between blocks · reads 14.0 px"],
    [98, reads(1, 18)],
  ] as const) {
    // Turns a carriage position into a share of the stage's width, with 88 units to the full width
    // and 36.2 at a quarter: 49 gives about 0.395.
    await figure.hover(0.25 + (carriage - 36.2) / 88, 0.5);
    await figure.step(3);
    expect(await figure.readout()).toBe(text);
  }
  // Back on block 1, the needle must have exactly the path it started with.
  expect(await needle()).toBe(atFirst);
});

test("a finger slides the blocks too, by a drag or a tap", async () => {
  const figure = await open(PAGE, { calm: true });
  const at = (fx: number) => figure.pointIn(".iso-stage", fx, 0.5);
  const reading = async () => {
    // The touch has to reach the page before the clock moves, or the steps would pass without it.
    await figure.delivered();
    await figure.step(2);
    return figure.readout();
  };
  const { touchscreen } = figure.page;
  // The first place is where the finger lands, and the rest are the way it drags, from right to
  // left.
  const [start, ...way] = await Promise.all([0.9, 0.8, 0.6, 0.4, 0.2].map(at));
  await touchscreen.touchStart(...start);
  for (const place of way) await touchscreen.touchMove(...place);
  await touchscreen.touchEnd();
  expect(await reading()).toBe(reads(3, 10));
  await touchscreen.tap(...(await at(0.9)));
  expect(await reading()).toBe(reads(1, 18));
});

test("input takes the tour over, the loop sleeps, and the tour returns after the last input", async () => {
  const figure = await open(PAGE);
  await figure.step(4.2);
  expect(await figure.readout()).toBe(reads(2, 14));
  await figure.press("End");
  await figure.step(3);
  // This second End changes no block but starts the wait anew. 6.5 seconds after the first End the
  // tour is still away, because only 3.5 have passed since this one.
  await figure.press("End");
  await figure.step(3.5);
  expect([await figure.readout(), await figure.awake()]).toEqual([reads(3, 10), false]);
  // A key that the figure does not use must not count as input. The tour is back 5.6 seconds after
  // the last End, only 2.1 after this key.
  await figure.press("a");
  await figure.step(2.1);
  expect([await figure.readout(), await figure.awake()]).toEqual([reads(1, 18), true]);
});

test("out of view the loop sleeps", async () => {
  const figure = await open(PAGE);
  // Makes the page tall enough to scroll the stage out of view.
  await figure.ask('document.body.style.height = "9000px"');
  for (const [top, awake] of [
    [4000, false],
    [0, true],
  ] as const) {
    await figure.ask(`scrollTo(0, ${top})`);
    await figure.delivered();
    await figure.step(0.1);
    expect(await figure.awake()).toBe(awake);
  }
});

test("under reduced motion there is no tour, and the carriage jumps", async () => {
  const figure = await open(PAGE, { calm: true });
  await figure.step(4);
  expect([await figure.readout(), await figure.awake()]).toEqual([reads(1, 18), false]);
  await figure.press("End");
  // One frame is enough for the carriage to arrive. Only the block is checked here, not the
  // reading.
  await figure.step(1 / 30);
  expect(await figure.readout()).toMatch(/^block 3/);
  await figure.step(8);
  expect([await figure.readout(), await figure.awake()]).toEqual([reads(3, 10), false]);
});

test("an example that is copied alone builds, and an unknown one copies nothing", async () => {
  const copy = (name: string) => folder.node([join(BUILT, "scripts/copy-kit.mjs"), "own", "--example", name]);
  // A name that leads out of the examples is refused, and the message lists a valid one.
  expect(await copy("../kit")).toMatchObject({ code: 1, stderr: expect.stringContaining("dial-indicator") });
  expect(folder.has("own")).toBe(false);
  await copy("dial-indicator");
  expect((await folder.node(["own/examples/dial-indicator/build.mjs"])).code).toBe(0);
  // The copied example must build the very same page as the original folder.
  expect(folder.read(`own/${PAGE}`)).toBe(folder.read(PAGE));
});

test("a stage without width ignores the pointer", async () => {
  const figure = await open(PAGE, { calm: true });
  // With no width, the pointer's share of the stage would be 0 divided by 0.
  await figure.ask(`{
    const stage = document.querySelector(".iso-stage");
    stage.style.width = "0";
    stage.dispatchEvent(new PointerEvent("pointermove", { clientX: 0 }));
  }`);
  await figure.step(1);
  expect(await figure.readout()).toBe(reads(1, 18));
});

test.each([
  ["kit/iso-kit.mjs", null],
  ["examples/dial-indicator/live.mjs", null],
  ["examples/dial-indicator/live.mjs", "// no place for the data"],
])("a missing or useless %s stops the build, and the earlier page stays", async (file, text) => {
  const earlier = folder.read(PAGE);
  renameSync(folder.path(file), folder.path("aside"));
  // Registered before anything can fail, so the later tests get their file back. The rename also
  // replaces the useless file written below.
  onTestFinished(() => renameSync(folder.path("aside"), folder.path(file)));
  if (text) folder.write(file, text);
  const { code, stderr } = await build("dial-indicator/build");
  // Compared to a boolean first, so that a failure does not print the whole page.
  expect([code, folder.read(PAGE) === earlier]).toEqual([1, true]);
  expect(stderr).toContain(file.split("/").at(-1));
});
