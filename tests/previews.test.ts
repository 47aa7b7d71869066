import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { colourFilm } from "./support/colour-films";
import { decide, hears, mediaFile, openProject, say } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
const asked: string[] = [];

beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  page.on("request", (request) => request.url().includes("kelvo-media") && asked.push(request.url()));
  // The files are placed before anything has been saved through the program, so the folder may not
  // exist yet.
  mkdirSync(join(program.userData, "media"), { recursive: true });
  const picture = sharp({ create: { width: 1200, height: 800, channels: 3, background: "teal" } });
  for (const name of ["near.png", "far.png"]) await picture.toFile(mediaFile(program, name));
  // A minute long at one frame a second: cheap to make, and still playing when the zoom changes.
  for (const name of ["near.mp4", "far.mp4"]) colourFilm(mediaFile(program, name), "red", 60, { rate: 1 });
});
afterAll(() => program?.dispose());

/**
 * Sets the field and sends the change event itself, since assigning a value from a script raises
 * none.
 */
const zoomTo = (percent: number) =>
  page.$eval(
    "#zoomInput",
    (input, value) => Object.assign(input, { value }).dispatchEvent(new Event("change", { bubbles: true })),
    String(percent),
  );
/**
 * The natural width is that of the file and not of the box, so it tells which size was loaded.
 */
const shownWidth = () => page.$eval("[data-node-id='near.png'] img", (picture) => picture.naturalWidth);
const FILM = "[data-node-id='near.mp4'] video";
const film = () =>
  page.$eval(FILM, (one) => ({
    player: one.hasAttribute("src"),
    poster: !!one.poster,
    playing: !one.paused,
  }));

test("nodes show what is sharp where they stand, and what leaves them is the original", async () => {
  await signIn(program, page, "13800000031");
  const node = (name: string, x: number, y: number) => ({
    id: name,
    title: name,
    type: name.endsWith("png") ? "image" : "video",
    x,
    y,
    width: 450,
    height: 323,
    src: `kelvo-media://media/${name}`,
    status: "ready",
    mediaWidth: 1200,
    mediaHeight: 800,
  });
  // The far nodes lie 90,000 to either side, so no zoom in this test brings them near the view.
  const nodes = [
    node("near.png", 0, 0),
    node("far.png", 90_000, 0),
    node("far.mp4", -90_000, 0),
    node("near.mp4", 0, 340),
  ];
  const doc = { nodes, edges: [] };
  await page.evaluate(
    (doc) => window.kelvoDesktop!.projects.save({ projectName: "远近", doc } as never),
    doc,
  );
  await openProject(page, "远近");
  // It opens fitted, as far as that goes, with the near ones in its middle.
  await expect.poll(shownWidth).toBe(128);
  await zoomTo(100);
  // The node is 450 wide, so at 100% the picture of 512 covers it.
  await expect.poll(shownWidth).toBe(512);

  await zoomTo(25);
  // A quarter of 450 is about 113, and 128 is enough.
  await expect.poll(shownWidth).toBe(128);
  await expect.poll(film).toEqual({ player: false, poster: true, playing: false });

  await zoomTo(235);
  // 450 × 2.35 is about 1058, more than 512, so the original of 1200 is shown.
  await expect.poll(shownWidth).toBe(1200);
  await expect.poll(film).toMatchObject({ player: true });
  await page.$eval(FILM, (one) => one.play());
  await zoomTo(25);
  await expect.poll(shownWidth).toBe(128);
  // The same zoom left only a poster before. A film that is playing keeps its player.
  expect(await film()).toMatchObject({ player: true, playing: true });

  // The gateway's cut-out is as large as the picture that it was sent.
  await page.evaluate(() => window.canvasDemo!.select(["near.png"]));
  await say(page, "把这张图的背景去掉");
  await decide(page);
  await hears(page, "做好了");
  const { nodes: now } = await page.evaluate(() => window.canvasDemo!.getState());
  // The canvas shows the picture at 128 at this moment. A result of 1200 × 800 means that the
  // original was sent.
  expect(await sharp(mediaFile(program, now.at(-1)!.src)).metadata()).toMatchObject({
    width: 1200,
    height: 800,
  });
  // Looks through the whole state, so an address of a preview would be found in any field.
  expect(JSON.stringify(now)).not.toContain("preview");
  expect(asked.filter((address) => /\/far\.(png|mp4)/.test(address))).toEqual([]);
});

test("a large project is a drawing with its pictures from far away, and its films play when the view is near", async () => {
  const nodes = Array.from({ length: 200 }, (_, at) => {
    const name = at % 2 ? "near.mp4" : "near.png";
    return {
      id: `many-${at}`,
      title: name,
      type: at % 2 ? "video" : "image",
      width: 450,
      height: 323,
      x: (at % 20) * 500,
      y: Math.floor(at / 20) * 400,
      mediaWidth: 1200,
      mediaHeight: 800,
      src: `kelvo-media://media/${name}`,
      status: "ready",
    };
  });
  const doc = { nodes, edges: [] };
  await page.evaluate(
    (doc) => window.kelvoDesktop!.projects.save({ projectName: "许多", doc } as never),
    doc,
  );
  await openProject(page, "许多");
  /** In the middle of the drawing of a node. */
  const colour = (id: string) =>
    page.evaluate((id) => {
      const { nodes, zoom, panX, panY } = window.canvasDemo!.getState();
      const { x, y, width, height } = nodes.find((node) => node.id === id)!;
      const drawing = document.querySelector<HTMLCanvasElement>("#canvasFar")!;
      const view = document.querySelector("#canvasViewport")!.getBoundingClientRect();
      // The drawing may be larger than the viewport and is centred on it, so half the difference
      // is added. With a view of 1200 and a drawing of 2000 at one pixel per point, a position of
      // 100 becomes 500. Multiplying by the pixel ratio then gives the canvas's own pixels.
      const at = (middle: number, size: number, whole: number) =>
        middle + (whole / devicePixelRatio - size) / 2;
      const left = at((x + width / 2) * zoom + panX, view.width, drawing.width) * devicePixelRatio;
      const top = at((y + height / 2) * zoom + panY, view.height, drawing.height) * devicePixelRatio;
      const [red, green, blue] = drawing.getContext("2d")!.getImageData(left, top, 1, 1).data;
      // Wide limits, because scaling and film compression shift the colours a little.
      return red > 200 && green < 60 ? "red" : red < 40 && green > 100 && blue > 100 ? "teal" : "other";
    }, id);
  await expect.poll(() => Promise.all(["many-104", "many-105"].map(colour))).toEqual(["teal", "red"]);

  await page.evaluate(() => window.canvasDemo!.select(["many-105"]));
  await zoomTo(100);
  await expect
    .poll(() =>
      page.$$eval(".canvas-node:not(.is-away) video[src]", (films) =>
        films.some((film) => (film as HTMLVideoElement).readyState > 0),
      ),
    )
    .toBe(true);
});

test("a large library draws what is scrolled to, and only while it is shown", async () => {
  const cards = () => page.$$eval(".project-card", (all) => all.length);
  await page.evaluate(() => {
    const { state, render } = window.replica!;
    // Copies of the first project, which has to exist. With the 99 there are at least 100 to draw.
    for (let at = 0; at < 99; at += 1)
      state.projects.push({ ...state.projects[0], id: `p${at}`, name: `项目 ${at}` });
    render();
  });
  // The library is not on show yet, so the render has not drawn the new cards.
  expect(await cards()).toBeLessThan(3);
  await page.click("[data-route='projects']");
  expect(await cards()).toBe(40);
  await expect
    .poll(async () => {
      // Done anew on each try: as more cards are added, the last one is further down.
      await page.$eval(".project-card:last-of-type", (card) => card.scrollIntoView());
      return cards();
    })
    .toBeGreaterThanOrEqual(100);
});
