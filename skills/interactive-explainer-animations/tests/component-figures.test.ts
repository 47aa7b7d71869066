// The two React figures, from their built files, in a host page.
import { describe, expect, test } from "vitest";
import { alongGlass } from "../examples/test-rig/view";
import { examples, type OpenOptions, OUTSIDE_THE_VIEW } from "./examples.fixture";
import { writeHost } from "./host.fixture";

const { folder, open } = examples();
const STAGE = "[role=slider]";
const merged = (merge: number, joined: number) => `merge ${merge} px · ${joined} of 6 joined`;
const AT_REST = "120.0 × 32.0 · lean 0.0 px";
const PULLED = "135.5 × 33.8 · lean 10.6 px";

async function host(name: string, component: string, options?: OpenOptions) {
  const figure = await open(await writeHost(folder, name, component), options);
  /** React renders between tasks, and its effects set further timers, so time passes in small pieces. */
  async function step(seconds: number) {
    // This runs in the page. A posted message arrives as a new task, so each tenth of a second is
    // followed by four tasks in which React can render and start its effects. Seconds are rounded
    // to tenths, and step(0) moves no time but still awaits testClock.delivered().
    await figure.ask(`(async () => {
      const task = () => new Promise((done) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = done;
        port2.postMessage(0);
      });
      await testClock.delivered();
      for (let tenth = 0; tenth < ${Math.round(seconds * 10)}; tenth++) {
        testClock.step(0.1, 30);
        for (let turn = 0; turn < 4; turn++) await task();
      }
      await testClock.delivered();
    })()`);
    return figure.readout();
  }
  const count = (selector: string) => figure.page.$$eval(selector, (all) => all.length);
  return { ...figure, step, count };
}

test.each([
  [
    "spot-plate",
    "SpotPlateFigure",
    merged(20, 3),
    "At 20 px the 4, 10 and 16 px pairs have joined, so three blades are out.",
  ],
  ["test-rig", "TestRigFigure", AT_REST, "Pulled 80 px it leans 10.6 px."],
])(
  "%s is clean, and leaves nothing running when it is removed",
  async (name, component, readout, caption) => {
    // The directive counts only at the head of the file, before any other statement, hence the
    // anchor.
    expect(folder.read(`examples/${name}/live.mjs`)).toMatch(/^"use client";/);
    await writeHost(folder, name, component, { theme: "light", entry: "figure.tsx" });

    const figure = await host(name, component, { width: 360 });
    expect(await figure.readout()).toBe(readout);
    expect(await figure.ask('document.querySelector(".iso-caption").textContent')).toContain(caption);
    expect(await figure.ask("document.documentElement.scrollWidth")).toBeLessThanOrEqual(360);
    expect(await figure.ask(OUTSIDE_THE_VIEW)).toEqual([]);
    const lines = await folder.node(["scripts/lines.mjs", `${name}-dark.html`, "--wait", "0"]);
    // The output is passed as the message, so that a failure shows what the script printed.
    expect(lines.code, lines.stdout + lines.stderr).toBe(0);

    // After 2.5 seconds the figure is awake by itself, and the key gives it input as well, so it
    // is unmounted in the midst of its work. Eight more seconds must not wake it again.
    await figure.step(2.5);
    expect(await figure.awake()).toBe(true);
    await figure.press("ArrowLeft");
    await figure.ask("root.unmount()");
    expect(await figure.awake()).toBe(false);
    await figure.ask("testClock.step(8, 2)");
    expect(await figure.awake()).toBe(false);
  },
);

describe("spot plate", () => {
  const spotPlate = (options?: OpenOptions) => host("spot-plate", "SpotPlateFigure", options);

  test("keys and mouse join the pairs and open the fan", async () => {
    const figure = await spotPlate();
    // Six pairs make 12 glasses, and a joined pair is drawn as one: 3 joined leave 9, all 6 leave
    // 6, and none leaves 12. One blade is out for each joined pair.
    const drawn = () =>
      Promise.all([".ml-glass", ".ml-glass[data-joined]", ".ml-blade[data-out]"].map(figure.count));
    const lead = () => figure.attribute("[data-lead] .iso-top", "d");
    const atRest = await lead();
    expect(await drawn()).toEqual([9, 3, 3]);
    await figure.press("End");
    expect([await figure.step(2), await drawn()]).toEqual([merged(48, 6), [6, 6, 6]]);
    expect(await lead()).not.toBe(atRest);
    expect(await figure.attribute(STAGE, "aria-valuetext")).toContain("every gap from 4 to 44 px");

    // The three keys together take the merge from 48 down to 37, which is less than the widest
    // gap, 44, so one pair parts.
    await figure.page.keyboard.down("Shift");
    await figure.press("PageDown", "ArrowLeft");
    await figure.page.keyboard.up("Shift");
    await figure.press("ArrowUp");
    expect(await figure.step(8), "no tour while it has the keys").toBe(merged(37, 5));

    await figure.hover(0.1, 0.5);
    expect([await figure.step(2), await drawn()]).toEqual([merged(0, 0), [12, 0, 0]]);
    // A share of -0.3 lies above the stage, so the pointer has left it. The plate goes back to 20
    // px, but the stage still has the focus from the keys, and so no tour starts in these 8
    // seconds.
    await figure.hover(0.5, -0.3);
    expect([await figure.step(8), await lead(), await figure.awake()]).toEqual([
      merged(20, 3),
      atRest,
      false,
    ]);
  });

  test("a click keeps the tour away until the figure has lost the focus", async () => {
    const figure = await spotPlate();
    await figure.hover(0.67, 0.5);
    await figure.page.mouse.down();
    await figure.page.mouse.up();
    expect(await figure.step(1)).toBe(merged(36, 5));
    await figure.hover(0.5, -0.3);
    expect([await figure.step(8), await figure.awake()]).toEqual([merged(20, 3), false]);
    // The focus was what held the tour back. Once it is gone, 9 seconds are enough for the readout
    // to leave 20 px.
    await figure.ask("document.activeElement.blur()");
    expect(await figure.step(9)).not.toBe(merged(20, 3));
  });

  test("the first tap counts, and the tour comes back after it", async () => {
    const figure = await spotPlate();
    await figure.page.touchscreen.tap(...(await figure.pointIn(STAGE, 0.67, 0.5)));
    // The tap reaches the page in real time, not by the test clock, so the focus is awaited before
    // the clock is moved.
    await expect.poll(() => figure.ask("document.activeElement.role")).toBe("slider");
    expect(await figure.step(5.7)).toBe(merged(36, 5));
    expect(await figure.step(4)).toBe(merged(48, 6));
    expect(await figure.step(3.6)).toMatch(/^merge [01] px/);
  });

  test("out of view it halts", async () => {
    const figure = await spotPlate();
    await figure.step(2.5);
    await figure.ask('document.body.style.height = "9000px"; scrollTo(0, 5000)');
    const halted = await figure.step(0.1);
    expect([await figure.step(6), await figure.awake()]).toEqual([halted, false]);
    // A halt at some value other than the resting 20 px shows that the tour was under way when the
    // figure left the view.
    expect(halted).not.toBe(merged(20, 3));
  });

  test("under reduced motion there is no tour, and a key jumps", async () => {
    const figure = await spotPlate({ calm: true });
    expect(await figure.step(3)).toBe(merged(20, 3));
    await figure.press("PageUp");
    // One PageUp adds 8, and with step(0) no time passes: the new value must stand at once, with
    // no animation left running.
    expect([await figure.step(0), await figure.awake()]).toEqual([merged(28, 4), false]);
  });
});

describe("test rig", () => {
  const testRig = (options?: OpenOptions) => host("test-rig", "TestRigFigure", options);
  // Turns a position along the glass into the share of the stage's width that hover takes:
  // alongGlass(0) gives 0 and alongGlass(600) gives 1.
  const shareOf = (x: number) => (x - alongGlass(0)) / (alongGlass(600) - alongGlass(0));

  test("dragged 80 px the glass leans 10.6 px, and let go it returns", async () => {
    const figure = await testRig();
    const carriage = () => figure.attribute('[data-part="carriage"]', "transform");
    await figure.hover(shareOf(70), 0.5);
    await figure.page.mouse.down();
    expect(await figure.step(1), "beside the glass").toBe(AT_REST);
    await figure.page.mouse.up();

    // Pressed at 30 and moved to -50, the pointer pulls 80 px. Held without a pull, the glass
    // swells by 1.08: 120 × 32 becomes 129.6 × 34.56, which reads as 34.6.
    await figure.hover(shareOf(30), 0.5);
    await figure.page.mouse.down();
    expect(await figure.step(1)).toBe("129.6 × 34.6 · lean 0.0 px");
    await figure.hover(shareOf(-50), -0.3);
    expect(await figure.step(5), "the tour waits while the glass is held").toBe(PULLED);
    expect([await carriage(), await figure.count(".ms-pull")]).toEqual(["translate(-11.89 -3.86)", 1]);
    expect(await figure.attribute(STAGE, "aria-valuetext")).toBe(PULLED);

    await figure.page.mouse.up();
    expect([await figure.step(3.4), await carriage(), await figure.awake()]).toEqual([
      AT_REST,
      "translate(0 0)",
      false,
    ]);
    expect(await figure.step(3), "the tour is back, and pulls").toBe(PULLED);
    await figure.hover(0.9, 0.5);
    expect(await figure.step(2), "input ends the tour's hold").toBe(AT_REST);
  });

  test("keys take hold, pull as far as the limit, and let go", async () => {
    const figure = await testRig();
    // Thirteen presses are more than the way has room for, and the value ends at 110.
    await figure.press(...Array(13).fill("ArrowRight"));
    expect(await figure.step(1)).toBe("135.9 × 33.8 · lean 11.4 px");
    expect(await figure.attribute(STAGE, "aria-valuenow")).toBe("110");
    for (const key of ["Escape", "Enter", "Tab"] as const) {
      await figure.press(key);
      expect(await figure.step(1.5), key).toBe(AT_REST);
      // Takes hold again, so that the next key has something to let go of.
      await figure.press("Space");
      expect(await figure.step(1)).toBe("129.6 × 34.6 · lean 0.0 px");
    }
  });

  test("under reduced motion there is no tour, and the glass swells without leaning", async () => {
    const figure = await testRig({ calm: true });
    expect([await figure.step(2.5), await figure.awake()]).toEqual([AT_REST, false]);
    await figure.press("ArrowLeft", "ArrowLeft");
    expect(await figure.step(1)).toBe("129.6 × 34.6 · lean 0.0 px");
  });
});
