/*
 * Plays the built desk computer page as a user would, with real key presses and mouse clicks,
 * while a test clock moves the animation on. The page is built once, and each test opens its own
 * copy through computer(), which adds clicks, key states and screen text to the shared figure
 * helpers. Input only takes visible effect when the clock is stepped, so the steps between an
 * action and its check matter. Typing, power, the self-running tour and reduced motion are covered
 * in turn.
 */
import { beforeAll, expect, test } from "vitest";
import { KEYS } from "../examples/desk-computer/keys";
import { examples } from "./examples.fixture";

const { build, open } = examples();

beforeAll(async () => expect((await build("desk-computer/build")).code).toBe(0));

async function computer(calm = false) {
  const figure = await open("examples/desk-computer/desk-computer.html", { calm });
  const click = async (selector: string) =>
    figure.page.mouse.click(...(await figure.pointIn(selector, 0.5, 0.3)));
  return {
    ...figure,
    click,
    // The page numbers its keys by their place in KEYS. A name that is not in the list gives -1
    // and a selector that finds nothing.
    clickKey: (name: string) => click(`[data-key="${KEYS.indexOf(name)}"]`),
    screen: () => figure.page.$eval('[data-part="text"]', (one) => one.textContent),
    scale: async () =>
      (await figure.attribute('[data-part="crt"]', "transform"))?.match(/scale\((.*?)\)/)?.[1],
    /** The keys that are down a moment later; then all come up again. */
    async down() {
      // The caps are read while they are still down, then 0.6 seconds let them rise, so that the
      // next call starts clean. The names come in document order, not in the order of pressing.
      await figure.step(2 / 30);
      const numbers = await figure.page.$$eval("[data-down]", (caps) =>
        caps.map((cap) => cap.getAttribute("data-key")),
      );
      await figure.step(0.6);
      return numbers.map((number) => KEYS[Number(number)]);
    },
  };
}

test("typed keys go down, and their characters land on the screen as text", async () => {
  const figure = await computer();
  // Each row builds on the text left by the one before. A shift key moves without changing the
  // readout, and ArrowUp has no cap to move.
  for (const [key, down, screen, readout] of [
    ["A", ["a", "Shift"], "> A", "on · 1 chars · key A"],
    ["?", ["Shift", "/"], "> A?", "on · 2 chars · key ?"],
    ["$", ["4", "Shift"], "> A?$", "on · 3 chars · key $"],
    ["ShiftRight", ["ShiftRight"], "> A?$", "on · 3 chars · key $"],
    ["ArrowUp", [], "> A?$", "on · 3 chars · key $"],
    ["Backspace", ["Backspace"], "> A?", "on · 2 chars · key backspace"],
    ["Enter", ["Enter"], "> ", "on · 0 chars · key return"],
  ] as const) {
    await figure.press(key);
    expect([await figure.down(), await figure.screen(), await figure.readout()]).toEqual([
      down,
      screen,
      readout,
    ]);
  }

  // Trailing spaces are hard to tell on the screen, so the cursor's place shows that they count.
  const cursor = async () => Number(await figure.attribute('[data-part="cursor"]', "x"));
  const before = await cursor();
  await figure.press("Space", "Space");
  expect((await cursor()) - before).toBeGreaterThan(5);
  // The line holds 20 characters: the two spaces and the first 18 typed here. Later keys are still
  // read, hence key p from the end of "markup". The tags and the entity must appear letter for
  // letter.
  await figure.page.keyboard.type("<b>&amp;</b> is not markup");
  expect([await figure.screen(), await figure.readout()]).toEqual([
    ">   <b>&amp;</b> is no",
    "on · 20 chars · key p",
  ]);
});

test("a click on the case collapses the picture, and only keys that write nothing still move", async () => {
  const figure = await computer();
  // However fast the tour types, its first phrase now stands and no key is down.
  await figure.step(4.8);
  await figure.clickKey("g");
  expect([await figure.down(), await figure.screen()]).toEqual([["g"], "> g"]);
  await figure.click('[data-part="computer"]');
  await figure.step(0.2);
  // Caught halfway: the height is already down to 0.012 while the width is not yet zero, so the
  // picture is a thin line.
  expect([await figure.readout(), await figure.scale()]).toEqual([
    "off",
    expect.stringMatching(/^0\.\d*[1-9]\d* 0\.012$/),
  ]);
  await figure.clickKey("h");
  await figure.clickKey("Tab");
  expect([await figure.down(), await figure.screen(), await figure.scale()]).toEqual([
    ["Tab"],
    "> g",
    "0.000 0.000",
  ]);
  // With the 0.67 seconds inside down(), about 8.7 seconds have passed since the last key and the
  // loop sleeps. One second later the tour has switched the computer on again with an empty line.
  await figure.step(8);
  expect([await figure.readout(), await figure.awake()]).toEqual(["off", false]);
  await figure.step(1);
  expect([await figure.screen(), await figure.scale()]).toEqual(["> ", "1.000 1.000"]);
});

test("the tour types its phrases and switches off; Escape then switches on, not off again", async () => {
  const figure = await computer();
  // Steps up to 40 seconds in the page and counts the frames for which each text stands.
  // Half-typed texts pass quickly; only a finished phrase stays for more than 60 frames, or two
  // seconds. The map keeps the order of first appearance.
  const held = await figure.ask(`{
    const frames = new Map();
    for (let i = 0; i < 1200 && document.querySelector("[data-readout]").textContent !== "off"; i++) {
      testClock.step(1 / 30, 30);
      const text = document.querySelector('[data-part="text"]').textContent.slice(2);
      frames.set(text, (frames.get(text) ?? 0) + 1);
    }
    [...frames].filter(([text, count]) => text && count > 60).map(([text]) => text);
  }`);
  expect([held, await figure.readout()]).toEqual([
    ["hello, world", "what is a crt?", "draw it isometric"],
    "off",
  ]);
  await figure.press();
  // Held down, it comes again and again.
  await figure.page.keyboard.down("Escape");
  // Escape is still down from the line above, so this press arrives as a repeat. Taken for a new
  // one, it would switch the computer off again.
  await figure.press("Escape");
  expect(await figure.page.$eval("[data-status]", (one) => one.textContent)).toBe("Computer on.");
});

test("under reduced motion the power changes at once, and no tour comes", async () => {
  const figure = await computer(true);
  await figure.press("Escape");
  await figure.step(1 / 30);
  expect([await figure.scale(), await figure.attribute('[data-part="dot"]', "opacity")]).toEqual([
    "0.000 0.000",
    "0.00",
  ]);
  // Longer than the wait after which the tour returns in the test with motion.
  await figure.step(12);
  expect([await figure.readout(), await figure.awake()]).toEqual(["off", false]);
});
