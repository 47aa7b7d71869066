/*
 * Tests the arcade cabinet in two ways: the functions that turn pixels and board profiles into
 * path strings are called directly, and the built page is driven in a browser with mouse and keys.
 * The page tests need the build that beforeAll makes. They move the figure on by given seconds and
 * then compare its readout and the elements that should be there, so the times within a test add
 * up and its steps can't be reordered.
 */
import { beforeAll, describe, expect, test } from "vitest";
import { prismPaths } from "../examples/arcade-cabinet/drawing/prism-paths";
import { P } from "../examples/arcade-cabinet/layout";
import { SCREEN } from "../examples/arcade-cabinet/screen";
import { iso, type Plane } from "../kit/iso-kit";
import { frameOf } from "../kit/lathe";
import { pathPolys } from "../kit/orbit/path-reader";
import { examples } from "./examples.fixture";

const { build, open } = examples();
const PAGE = "examples/arcade-cabinet/arcade-cabinet.html";
const playing = (credits: number, held = "") => `credit ${credits} · 15.734 kHz${held}`;

// The dash at 32 follows two silent glyphs of 8 pixels at scale 2. The centred values fit a screen
// 224 wide with glyphs 5 wide: (224 - 5) / 2 = 109.5, and (224 - (7 × 8 - 3) × 2) / 2 = 59.
test.each([
  ["a run of pixels is one bar", SCREEN.bitmap(["0110"], 0, 0), "M1 0h2v1h-2z"],
  ["two runs, off the grid", SCREEN.bitmap(["1011"], -5.5, 3), "M-5.5 3h1v1h-1zM-3.5 3h2v1h-2z"],
  ["an unknown glyph only advances", SCREEN.text("bB-", 0, 0, 2), "M32 6h10v2h-10z"],
  ["centring leaves out the last gap", [SCREEN.centred("A"), SCREEN.centred("ISOLINE", 2)], [109.5, 59]],
])("raster: %s", (_, found, expected) => expect(found).toEqual(expected));

test("a concave board keeps its notch, whichever way its profile runs", () => {
  const notched: Plane[] = [
    [0, 0],
    [40, 0],
    [40, 10],
    [10, 10],
    [10, 50],
    [40, 50],
    [40, 60],
    [0, 60],
  ];
  const F = frameOf([0, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]);
  for (const profile of [notched, [...notched].reverse()]) {
    const rings = pathPolys(prismPaths(F, profile, 0, 4, P).fill);
    // Follows the nonzero fill rule: edges to the right of the point count 1 or -1 by direction.
    // Rings that overlap in opposite directions would cancel to 0 and so show up as a hole.
    const painted = (y: number, z: number) => {
      const [px, py] = iso([2, y, z], P);
      const turns = rings.flatMap((ring) =>
        ring.map(([x1, y1], i) => {
          const [x0, y0] = ring.at(i - 1)!;
          // An edge holds just one of its ends, so a shared corner isn't counted twice, and a
          // level edge is skipped before it could divide by zero.
          return y0 > py !== y1 > py && px < x0 + ((py - y0) * (x1 - x0)) / (y1 - y0)
            ? Math.sign(y1 - y0)
            : 0;
        }),
      );
      return turns.reduce((sum, turn) => sum + turn) !== 0;
    };
    // (30, 30) lies in the notch, which spans 10 to 40 and 10 to 50; the others lie on the spine
    // and on the two arms.
    expect([painted(5, 30), painted(25, 10), painted(25, 60), painted(30, 30)]).toEqual([
      true,
      true,
      true,
      false,
    ]);
  }
});

describe("the page", () => {
  beforeAll(async () => {
    const { code, stdout } = await build("arcade-cabinet/build", "--audit");
    // The whole output is the message of the assertion, so a failed build shows its log.
    expect([code, stdout.trim().split("\n").at(-1)], stdout).toEqual([0, "audit passed"]);
  });

  async function cabinet(calm = false) {
    const figure = await open(PAGE, { calm });
    const count = (selector: string): Promise<number> =>
      figure.ask(`document.querySelectorAll('${selector}').length`);
    return {
      ...figure,
      count,
      // Looks at the display attribute alone, so what a style hides still counts.
      shown: (selector: string) => count(`${selector}:not([display="none"])`),
      text: (selector: string) => figure.page.$eval(selector, (one) => one.textContent),
      coinsIn: (part: string) => count(`[data-part="${part}"] .iso-solid`),
    };
  }

  test("a coin goes through the mech, ticks the meter and wakes the cabinet", async () => {
    const figure = await cabinet();
    expect(await figure.text('[data-part="meter"]')).toBe("004127");
    await figure.page.mouse.click(...(await figure.pointIn('[data-part="tray"]')));
    let now = 0;
    for (const [at, readout, seen] of [
      [0.5, "coin · 24.26 mm quarter", '[data-part="coin-fly"] > .iso-solid'],
      [1.1, "coin · into the slot", '[data-part="coin-fly"] > [clip-path]'],
      [1.5, "mech · checking the coin", '[data-part="coin-fly"]:empty'],
      [1.8, "coin · rolling down the chute", '[data-part="coin-chute"] .iso-solid'],
      [1.9, "coin switch · meter 004128", '[data-part="wire"] [data-tone="lit"]'],
      [2.1, "coin switch · meter 004128", '[data-route="wire.coin"][data-hot]'],
      [2.3, "coin switch · meter 004128", '[data-part="coin-fall"] .iso-solid'],
      [2.6, "warming · heater 0.3 s", '[data-route="cable.power"][data-hot]'],
      [3.1, "warming · heater 0.8 s", '[data-route="cable.video"][data-hot]'],
      [3.6, "self-test", ".ac-marquee[data-on]"],
      [4.3, "self-test · RAM OK", '[data-step="2"][display="none"]'],
      [5.5, "self-test · RAM OK · ROM OK", '[data-mode="test"]:not([display="none"])'],
      [6.2, playing(1), '[data-button="p1"][data-blink]'],
    ] as const) {
      // at is the time since the click, while step takes the time since the last row: 1.1 - 0.5 =
      // 0.6.
      await figure.step(at - now, 60);
      now = at;
      // The time stands on both sides so that a mismatch shows which row it belongs to.
      expect([at, await figure.readout(), (await figure.count(seen)) > 0]).toEqual([at, readout, true]);
    }
    expect(await figure.text('[data-part="meter"]')).toBe("004128");
    expect(await figure.text("[data-status]")).toBe("Attract mode, 1 credit.");
    expect(await figure.attribute('[data-part="credit"]', "d")).toBe(SCREEN.text("CREDIT 1", 120, 274));
    // One coin of the tray's seven now lies in the pile, and no route is still hot.
    expect([
      await figure.shown("[data-stack]"),
      await figure.coinsIn("pile"),
      await figure.count("[data-hot]"),
    ]).toEqual([6, 1, 0]);

    await figure.press("Escape");
    await figure.step(0.4);
    expect(await figure.readout()).toBe("off · picture folds to a line");
    expect(Number(await figure.attribute('[data-part="dot"]', "opacity"))).toBeGreaterThan(0.5);
    await figure.step(1);
    expect([
      await figure.readout(),
      await figure.count("[data-on], [data-blink]"),
      await figure.awake(),
    ]).toEqual(["off · insert another coin", 0, false]);
  });

  test("stick and button play the game, and the next switch-on begins a new one", async () => {
    const figure = await cabinet();
    const { keyboard } = figure.page;
    const score = () => figure.attribute('[data-part="score"]', "d");
    // The path of the untouched score, kept to show below that hits change it and a new game
    // restores it.
    const none = await score();
    await figure.press("c");
    await figure.step(6.2);
    await keyboard.down("ArrowLeft");
    await figure.step(1);
    expect([await figure.readout(), await figure.count(".ac-switch[data-on]")]).toEqual([
      playing(1, " · stick ←"),
      1,
    ]);
    expect(await figure.attribute('[data-part="ship"]', "transform")).toBe("translate(14 250)");
    await keyboard.up("ArrowLeft");
    await keyboard.down("ArrowRight");
    await figure.step(0.2);
    // Losing focus has to release the stick, as no keyup for ArrowRight is sent.
    await figure.ask("document.activeElement.blur()");
    await figure.step(0.5);
    expect([await figure.readout(), await figure.count(".ac-switch[data-on]")]).toEqual([playing(1), 0]);

    await figure.press();
    for (let repeat = 0; repeat < 12; repeat++) {
      // down without up holds the button, for 12 × 0.4 = 4.8 s in all.
      await keyboard.down("Space");
      await figure.step(0.4);
    }
    expect([await figure.readout(), await figure.count("[data-down]")]).toEqual([playing(1, " · fire"), 1]);
    const dead = 18 - (await figure.shown("[data-alien]"));
    expect([dead > 0, (await score()) === none]).toEqual([true, false]);

    await keyboard.up("Space");
    await figure.press("Escape", "5");
    await figure.step(6.2);
    expect([await figure.readout(), await figure.shown("[data-alien]"), await score()]).toEqual([
      playing(1),
      18,
      none,
    ]);
  });

  test("the tour loops, and goes on with the game when the cabinet was left on", async () => {
    const figure = await cabinet();
    await figure.step(18);
    expect(await figure.readout()).toBe(playing(2));
    await figure.step(10);
    expect([await figure.readout(), await figure.shown("[data-stack]")]).toEqual(["off · insert coin", 7]);
    await figure.press("c");
    // No key is pressed after the coin, so it is the tour that moves the stick.
    await figure.step(12.7);
    expect(await figure.readout()).toBe(playing(1, " · stick →"));
  });

  test("under reduced motion coins land at once, the tray refills, and the game stands still", async () => {
    const figure = await cabinet(true);
    await figure.press();
    // A key that is held down drops one coin.
    await figure.page.keyboard.down("c");
    // The first press finds c already down and is a repeat; the nine after it drop coins, which
    // makes 10. Seven empty the tray, and three from the refilled one leave 4.
    await figure.press(...Array(10).fill("c"));
    await figure.step(1 / 30);
    expect([await figure.coinsIn("pile"), await figure.shown("[data-stack]")]).toEqual([10, 4]);
    await figure.step(15);
    expect([await figure.readout(), await figure.awake()]).toEqual([playing(10), false]);
    // The readout goes up to 10 while the picture stays at 9.
    expect(await figure.attribute('[data-part="credit"]', "d")).toBe(SCREEN.text("CREDIT 9", 120, 274));

    // Whoever plays sees the shot arrive; then it stands still again.
    const shots: number[] = [];
    await figure.press("Space");
    // The shot is looked for 0.3, 1.5 and 3.5 s after the key.
    for (const seconds of [0.3, 1.2, 2]) {
      await figure.step(seconds);
      shots.push(await figure.shown('[data-part="shot"]'));
    }
    expect([shots, await figure.awake()]).toEqual([[1, 0, 0], false]);
  });
});
