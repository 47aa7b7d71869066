/*
 * Drives the rocket engine example through its states and checks what it says, how its pieces are
 * stacked and what it paints. One audited build serves all tests: the first reads its printed
 * report and the HTML, the others open the page. Most sequences are compared as lists of distinct
 * readouts, gathered while the page's test clock is stepped at 30 frames a second. Pressures and
 * thrusts are replaced by n there, since otherwise each changing number would count as a new
 * readout.
 */
import { beforeAll, expect, test } from "vitest";
import { examples } from "./examples.fixture";

const { folder, build, open } = examples();
const PAGE = "examples/rocket-engine/rocket-engine.html";
const [COLD, APART, FULL] = ["1,630 kg · cold", "apart · 11 assemblies", "Pc 300 bar · 230 tf"];
/**
 * In milliseconds: 15 minutes, for the audited build and for the tests that step through many
 * frames.
 */
const SLOW = 900_000;

let built: Awaited<ReturnType<typeof build>>;
beforeAll(async () => {
  built = await build("rocket-engine/build", "--audit");
}, SLOW);

type Figure = Awaited<ReturnType<typeof open>>;
const textOf = (figure: Figure, selector: string) => figure.page.$eval(selector, (one) => one.textContent);
const movedItems = (figure: Figure) => figure.ask('document.querySelectorAll(".it[transform]").length');

/** The readouts of so many seconds, each once, with the pressures left out. */
const readouts = (figure: Figure, seconds: number): Promise<string[]> =>
  figure.ask(`Array.from({ length: ${seconds * 30} }, () => {
    testClock.step(1 / 30, 30);
    return document.querySelector("[data-readout]").textContent.replace(/\\d+ (bar|tf)/g, "n $1");
  }).filter((text, i, all) => text !== all[i - 1])`);

test("the audit passes over all states, and every item is written in the order of its key", () => {
  expect(built.stdout).toMatch(/1119 depth states.*\naudit passed\n$/);
  const items = [
    ...folder
      .read(PAGE)
      .matchAll(/<g class="it" data-piece="(\w+)"(?: data-ride="(\w+)")? data-k="([^"]+)"/g),
  ];
  expect(built.stdout).toContain(` KB ${items.length} items\n`);
  const keys = items.map((item) => Number(item[3]));
  // SVG paints in document order, so ascending keys put the nearer items over the farther ones.
  expect(keys).toEqual([...keys].sort((a, b) => a - b));
  const riders = items.filter((item) => item[2]).map(([, piece, ride]) => `${piece} on ${ride}`);
  expect([...new Set(riders)]).toEqual(["plumbing on chamber"]);
});

test("the engine comes apart, arms, reaches full thrust and goes cold", { timeout: SLOW }, async () => {
  const figure = await open(PAGE);
  await figure.press("Space");
  expect(await readouts(figure, 2)).toEqual(["taking apart", APART]);
  // End picks the last of the eleven pieces, and ArrowRight must stay there. ArrowLeft then gives
  // the tenth, plumbing; had the list wrapped round, it would give another piece.
  await figure.press("End", "ArrowRight", "ArrowLeft");
  await figure.step(0.1);
  expect(await figure.readout()).toBe(
    "plumbing · 7 sense lines into a block · 9 feed, purge and igniter lines",
  );
  // An item's depth is its key plus its offset projected on the direction toward the viewer. The
  // three factors are that unit vector, so an item moved by 1 along the first axis comes 0.70212
  // nearer.
  expect(await figure.attribute(".rp-stage", "aria-valuenow")).toBe("10");
  // The items were sorted again while they moved.
  const depths: number[] =
    await figure.ask(`[...document.querySelectorAll(".it")].map(({ dataset: { k, m } }) =>
    m.split(",").reduce((depth, by, axis) => depth + by * [0.70212, 0.54856, 0.45399][axis], Number(k)))`);
  // The 0.01 leaves room for rounding. The first item has no neighbour before it and compares with
  // NaN, which is false, so it passes.
  expect(depths.filter((depth, i) => depth < depths[i - 1] - 0.01)).toEqual([]);

  // ArrowRight during the arming must not break the sequence off.
  await figure.press("i", "ArrowRight");
  expect(await readouts(figure, 6)).toEqual([
    "closing up · arming",
    "chill-down · venting",
    "spin-up · preburners lit · n bar",
    "Pc n bar · n tf",
  ]);
  // At full thrust the engine is whole again, so no item may keep a transform.
  expect([await figure.readout(), await movedItems(figure)]).toEqual([FULL, 0]);
  expect([await textOf(figure, "[data-fire]"), await textOf(figure, "[data-live]")]).toEqual([
    "Shut down",
    "main stage",
  ]);
  expect(await figure.attribute(".rp-stage", "data-gl")).toBeNull();

  // It shuts down by itself, and the tour has waited for that.
  expect((await readouts(figure, 8)).slice(1)).toEqual(["shutdown · n bar", "shutdown · purging", COLD]);
  expect([await textOf(figure, "[data-fire]"), await textOf(figure, "[data-live]")]).toEqual([
    "Ignite",
    "cold",
  ]);
});

test("the tour names the parts in the list's order, fires, and starts over", { timeout: SLOW }, async () => {
  const figure = await open(PAGE);
  // Equal neighbours are dropped before the text is cut at the first dot, so two states that share
  // a beginning both stay. That is why shutdown stands twice in the expected list.
  const seen = (await readouts(figure, 30)).map((text) => text.split(" · ")[0]);
  expect(seen.join(", ")).toMatch(
    /^1,630 kg, taking apart, gimbal, oxygen turbopump, oxygen-rich preburner, oxygen duct, engine controller, main chamber, hot-gas manifold, methane turbopump, downcomer, plumbing, nozzle, closing up, 1,630 kg, chill-down, spin-up, Pc n bar, shutdown, shutdown, 1,630 kg, taking apart/,
  );
});

test("pointer, finger and part buttons pick a piece", async () => {
  const figure = await open(PAGE, { calm: true });
  const settled = async () => {
    await figure.step(0.4);
    return figure.readout();
  };
  const bell = [0.5, 0.56] as const;
  await figure.hover(0.1, 0.1);
  expect(await settled()).toBe(APART);
  // The pieces have moved apart by now, so the nozzle is looked for 0.08 of the height lower than
  // in the closed engine.
  await figure.hover(bell[0], bell[1] + 0.08);
  expect(await settled()).toMatch(/^nozzle/);
  await figure.hover(0.5, 0.5, '[data-part="controller"]');
  expect(await settled()).toBe("engine controller · 7 cables");
  await figure.page.mouse.move(0, 0);
  expect(await settled()).toBe(COLD);

  // A tap beside the engine closes it, whereas a mouse resting at the same place held it apart.
  for (const [at, text] of [
    [bell, /^nozzle/],
    [[0.1, 0.1], COLD],
  ] as const) {
    await figure.page.touchscreen.tap(...(await figure.pointIn(".rp-stage", at[0], at[1])));
    // The tap must have reached the page before the clock is stepped, or the readout would still
    // show the state before it.
    await figure.delivered();
    expect(await settled()).toMatch(text);
  }
});

test("there is flame below the burning nozzle, and none when it is cold", { timeout: SLOW }, async () => {
  const figure = await open(PAGE, { calm: true, webgl: true, width: 600 });
  expect(await figure.attribute(".rp-stage", "data-gl")).toBe("");
  const brightness = async () => {
    // The darkest channel has to exceed 120, so a strongly coloured pixel does not pass as flame;
    // it must be pale.
    const { at } = await figure.shot();
    // Under the nozzle, and beside the engine.
    return [at(0.5, 0.68), at(0.3, 0.2)].map((colour) => Math.min(...colour) > 120);
  };
  await figure.page.click("[data-fire]");
  await figure.step(0.1);
  expect([await figure.readout(), await brightness()]).toEqual([FULL, [true, false]]);
  await figure.press("Escape");
  // Going cold takes time even in calm mode, unlike ignition, which was complete after 0.1 s.
  // Afterwards no more frames may be wanted.
  await figure.step(1.2);
  expect([await figure.readout(), await brightness(), await figure.awake()]).toEqual([
    COLD,
    [false, false],
    false,
  ]);
});
