/*
 * Opens the built studio page in a real browser and judges it by the pixels it paints. `open`
 * loads a page, waits until it is ready and plants helper functions there; what it returns
 * evaluates code among the page's own globals. Changes such as a new LOOP or an added lyric
 * therefore last from one call to the next, until the test undoes them or opens another page.
 */
import { pathToFileURL } from "node:url";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { builtFile } from "../../_shared/folder.fixture";
import { testPage } from "../../_shared/media.fixture";
import { testProject } from "./project.fixture";
import { EXAMPLE, shipped } from "./stage.fixture";

const LONG = 480_000;

async function open(
  page: Page,
  query: string,
  file = builtFile("watercolor-ink-animation/template/studio.html"),
) {
  // A timeout of 0 means no limit here; the test's own LONG is what ends a page that never gets
  // ready.
  await page.goto(`${pathToFileURL(file)}?${query}`, { timeout: 0 });
  await page.waitForFunction("ready", { polling: 50, timeout: 0 });
  // Passed as a string, so the functions become globals that later calls can use. `printAt` folds
  // a frame into one 32-bit number, cheap to compare across pages. `uncoveredBy` lays green under
  // the drawing and returns the share of pixels, 0 to 1, whose green is still more than 30 above
  // red; it resets LOOP to null afterwards.
  await page.evaluate(`
    function bytesAt(t) {
      return drawFrame(t).getContext("2d").getImageData(0, 0, W, H).data;
    }
    function printAt(t) {
      return new Uint32Array(bytesAt(t).buffer).reduce((sum, pixel) => Math.imul(sum, 31) + pixel | 0, 0);
    }
    /** How many pixels of a ground of signal green show through what is painted over it. */
    function uncoveredBy(draw) {
      LOOP = () => { paint(rectPts(0, 0, W, H), washOnly("#0f0")); boilSeed("wipe"); draw(); };
      const bytes = bytesAt(1);
      LOOP = null;
      let count = 0;
      for (let at = 0; at < bytes.length; at += 4) count += bytes[at + 1] > bytes[at] + 30;
      return count / (W * H);
    }`);
  return (code: string) => page.evaluate(code) as Promise<any>;
}

test(
  "one time gives the same bytes first, last, after a shot that threw, and in another page",
  async () => {
    const { page, errors } = await testPage();
    const run = await open(page, "render");
    const lyric = 'LY.push([0, 11, "星星回家了"])';
    await run(lyric);
    const first = await run("printAt(7.3)");
    const others = await run(
      '[2.2, 4.3, 7.4].map(printAt).concat(["emotions", "views"].map((name) => selectLoop(name) && printAt(7.3)))',
    );
    // One first print, three other times and two loops: six different values, so a page stuck on
    // one picture would fail.
    expect(new Set([first, ...others]).size).toBe(6);
    // Throws inside a clip, with the camera moved. The print after it matches the first only if
    // neither is carried into the next frame.
    await run(
      'LOOP = () => { camBegin(0, 0, 3); letter("x", 900, 500, 300); clipTo(rectPts(0, 0, 9, 9), () => missing()); }',
    );
    await expect(run("renderAt(1)")).rejects.toThrow("missing is not defined");
    expect(await run("LOOP = null; printAt(7.3)")).toBe(first);

    const again = await open(await page.browser().newPage(), "render");
    // Without the lyric the print differs, which proves that the text reaches the picture; with
    // it, a page with another drawing history gives the same bytes.
    expect(await again("printAt(7.3)")).not.toBe(first);
    expect(await again(`${lyric}; printAt(7.3)`)).toBe(first);
    expect(await run("[...document.fonts].map((face) => face.status)")).toEqual(Array(3).fill("loaded"));
    expect(errors).toEqual([]);
  },
  LONG,
);

test(
  "each shot of the example draws, and wipes and irises cover what they should",
  async () => {
    const { at, write, edit } = await testProject();
    const [config, ...scenes] = EXAMPLE.map(shipped);
    write("src/config.js", config);
    // The scenes are joined into one script because the page has a single tag to point at it, the
    // one that named demo.js.
    write("src/scenes/lw.js", scenes.join("\n"));
    edit("studio.html", "demo.js", "lw.js");
    const { page, errors } = await testPage();
    const run = await open(page, "render", at("studio.html"));
    // Seven different prints, each taken 2.4 s into its shot; a shot that drew nothing new would
    // make the set smaller.
    expect(new Set(await run("SHOTS.map(([start]) => printAt(start + 2.4))")).size).toBe(7);

    // Expected share of green left: 0 is fully covered, 1 untouched. Brush wipes must cover all
    // just before the middle as well as on it. The iris of radius 400 leaves 502,655 of 2,073,600
    // pixels, about 0.242. The outline is 5920 long and 3.6 wide, so it hides about 0.01.
    const uncovered = {
      "brushWipe(0.5)": 0,
      "brushWipe(0.499)": 0,
      "brushWipe(1)": 1,
      "smokeWipe(0.5)": 0,
      "curtains(1, 0)": 0,
      "curtains(0, 0)": 1,
      "iris(300, 300, 0)": 0,
      "iris(300, 300, 4000)": 1,
      "iris(960, 540, 400)": expect.closeTo((Math.PI * 400 ** 2) / (1920 * 1080)),
      "paint(rectPts(0, 0, W, H), { ink: null })": 1,
      "paint(rectPts(10, 10, 1900, 1060), { sw: 1 })": expect.closeTo(1 - (5920 * 3.6) / (1920 * 1080), 2),
    };
    for (const [draw, share] of Object.entries(uncovered))
      expect(await run(`uncoveredBy(() => ${draw})`), draw).toEqual(share);
    expect(errors).toEqual([]);
  },
  LONG,
);

test(
  "a sheet's crop follows a world point through each frame's own camera, or none",
  async () => {
    const { page } = await testPage();
    const run = await open(page, "render");
    // Times 0, 1, 0 in two columns of 100 fill three of four square cells, so the last sample is
    // false. Only time 0 has a camera, and it comes again after time 1, so a camera kept from the
    // frame before would miss the box. SPOT is a global because the crop names it in a string.
    const cells = await run(`(async () => {
    globalThis.SPOT = 500;
    LOOP = (t) => {
      if (t < 1) camBegin(100, 900, 0.5);
      PEN.box(SPOT - 90, 410, 180, 180, washOnly("#f00"));
    };
    const image = Object.assign(new Image(), { src: renderSheet([0, 1, 0], 2, 100, null, ["SPOT", 500, 60, 60]).url });
    await image.decode();
    const sheet = makeLayer(image.width, image.height);
    sheet.drawImage(image, 0, 0);
    return [image.width, image.height, ...pairs([50, 60, 150, 60, 50, 160, 150, 160]).map(([x, y]) => {
      const [red, green] = sheet.getImageData(x, y, 1, 1).data;
      return red - green > 150;
    })];
  })()`);
    expect(cells).toEqual([200, 200, true, true, true, false]);
    expect(await page.$eval("#scrub", (slider) => slider.checkVisibility())).toBe(false);
  },
  LONG,
);

test(
  "opened from disk, the studio shows the named loop and time, and a quick drag draws only its end",
  async () => {
    const { page, errors } = await testPage();
    const run = await open(page, "loop=views&t=1.5");
    const label = () => run("tt.textContent");
    await expect.poll(label).toMatch(/^1.50s {2}· {2}\d+ ms\/frame$/);
    expect(await run("[scrub.max, scrub.value, scrub.checkVisibility()]")).toEqual(["4", "1.5", true]);
    // The three events fire in one go, before the page can draw, so only the last time may reach
    // LOOP. `var` makes `drawn` a global that the later call can read.
    await run(`var drawn = []; LOOP = (t) => drawn.push(t);
    for (const t of [2, 2.5, 3]) { scrub.value = t; scrub.dispatchEvent(new Event("input")); }`);
    await expect.poll(label).toMatch(/^3.00s/);
    expect(await run("drawn")).toEqual([3]);
    // An unknown loop falls back to the whole film, 11 s long.
    expect(await (await open(page, "loop=unknown"))("scrub.max")).toBe("11");
    expect(errors).toEqual([]);
  },
  LONG,
);
