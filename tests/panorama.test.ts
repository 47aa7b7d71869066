/*
 * Drives the panorama node of a running program and judges it by two things: the camera stored on
 * the node and the colour in the middle of the canvas it draws. One program and one page are
 * started up front, along with a picture that is half red and half blue, so that a colour tells
 * which way the viewer looks. The tests then turn the view, capture a grid of views, let it
 * rotate, and take WebGL away. Those that tamper with WebGL work on a page of their own, which
 * they close, so the shared page keeps its real getContext.
 */
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { mediaFile, openProject } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
/** Red on the left, blue on the right: all around the viewer, red is to the left. */
let src: string;

/**
 * The callback runs in the browser and sees nothing of this module, so the address of the picture
 * travels as an argument. It is read at call time, after beforeAll has set it. Fields given by a
 * test are spread last and can replace the address, position or status. Without fit() the node
 * could lie outside the view, where the mouse does not reach it.
 */
const addPanorama = (shown: Page, fields: object = {}) =>
  shown.evaluate(
    (given) => {
      const canvas = window.canvasDemo!;
      const { id } = canvas.addNode("panorama", { status: "ready", x: 0, y: 0, ...given })!;
      canvas.fit();
      return id;
    },
    { src, ...fields },
  );
const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
const node = async (id: string) => (await nodes()).find((one) => one.id === id)!;
/**
 * Clicks through the DOM, which leaves the mouse pointer where it was.
 */
const press = (id: string, action: string) =>
  page.evaluate(
    (selector) => document.querySelector<HTMLElement>(selector)!.click(),
    `[data-panorama-id="${id}"][data-panorama-action="${action}"]`,
  );

/** The colour of the middle of what the panorama shows. */
const seen = (id: string, shown = page) =>
  shown.evaluate((selector) => {
    const surface = document.querySelector<HTMLCanvasElement>(selector)!;
    const { data } = surface.getContext("2d")!.getImageData(surface.width / 2 - 2, surface.height / 2, 1, 1);
    // A canvas that has not been drawn yet gives zeros, which count as "nothing" and not as blue.
    // Waiting for a colour therefore also waits for the first drawing. The 2D context shows that
    // this canvas is not the WebGL one: a canvas that holds one kind of context gives null for the
    // other.
    return data[0] > data[2] ? "red" : data[2] > 0 ? "blue" : "nothing";
  }, `[data-panorama-node="${id}"]`);

beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  // 500 columns of red and 500 of blue make 1000 × 500, the two-to-one shape of a picture that
  // spans the full circle.
  const halves = await sharp({ create: { width: 500, height: 500, channels: 3, background: "red" } })
    .extend({ right: 500, background: "blue" })
    .png()
    .toBuffer();
  // Arguments to the page have to be serialisable, so the bytes go over as base64 text.
  src = await page.evaluate(async (data) => {
    const saved = await window.kelvoDesktop!.media.save({ data, prefix: "halves", ext: ".png" });
    return saved.ok ? saved.data.mediaUrl : "";
  }, halves.toString("base64"));
});
// The question mark matters when the start itself has failed and there is no program to end.
afterAll(() => program?.dispose());

test("a panorama turns under the pointer and is left as it was looked at", async () => {
  await openProject(page, "环视");
  const id = await addPanorama(page);
  const showsRed = () => vi.waitFor(async () => expect(await seen(id)).toBe("red"));
  await showsRed();
  const box = (await (await page.$(`[data-panorama-node="${id}"]`))!.boundingBox())!;
  const middle = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  const { x, y } = await node(id);

  await page.mouse.move(middle.x, middle.y);
  await page.mouse.down();
  await page.mouse.move(middle.x + 100, middle.y + 400, { steps: 4 });
  await page.mouse.up();
  // The camera is split off so that the rest can show that the node itself has not moved: the drag
  // turned the view and did not carry the node along.
  const { panoramaCamera, ...turned } = await node(id);
  // 100 pixels to the right give a yaw of -0.6. At that rate 400 pixels down would make 2.4, so a
  // pitch of exactly 1.2 shows that it stops at a limit.
  expect(panoramaCamera).toEqual({ yaw: expect.closeTo(-0.6), pitch: 1.2, fov: 90 });
  expect(turned).toMatchObject({ x, y });
  await press(id, "reset");
  // The drag ended 100 pixels right of the middle and 400 below it, and the reset did not move the
  // pointer. The wheel acts on what lies under the pointer, so it has to be brought back first.
  await page.mouse.move(middle.x, middle.y);
  await page.mouse.wheel({ deltaY: 200 });
  // The reset has put the angle back to 90, and the wheel's 200 adds 4.
  await vi.waitFor(async () => expect((await node(id)).panoramaCamera?.fov).toBe(94));

  await press(id, "fullscreen");
  await page.waitForSelector(".full-window canvas");
  await page.mouse.down();
  await page.mouse.move(middle.x - 200, middle.y, { steps: 4 });
  await page.mouse.up();
  await page.keyboard.press("Escape");
  // The drag in the full window began from the reset view, so 200 pixels to the left leave a yaw
  // of 1 and a pitch of 0. The angle of 94 was set on the canvas before and has to survive going
  // in and out.
  expect((await node(id)).panoramaCamera).toEqual({ yaw: expect.closeTo(1), pitch: 0, fov: 94 });
  expect(await page.$(".full-window")).toBeNull();
  await showsRed();
});

test("a grid of views lands beside its panorama, also when another project is open by then", async () => {
  await openProject(page, "宫格");
  const id = await addPanorama(page);
  // One that is not loaded soon is not captured.
  await vi.waitFor(async () => expect(await seen(id)).toBe("red"));
  await page.locator('[data-toolbar-action="capture4"]').click();
  // The capture is not waited for. Leaving at once and coming back shows that its result goes to
  // the project it was started in.
  await openProject(page, "别处");
  await openProject(page, "宫格");
  await vi.waitFor(async () => expect(await nodes()).toHaveLength(2));
  const grid = (await nodes()).find((one) => one.id !== id)!;
  expect(grid).toMatchObject({ title: "全景图 4 视角宫格", derivedFrom: id, x: 460 });

  const file = mediaFile(program, grid.src);
  // The width is two views of 640 with a gap of 6 between them: 640 + 6 + 640 = 1286. The right
  // column therefore starts at 646.
  const { width, height } = await sharp(file).metadata();
  expect(width).toBe(1286);
  const colour = async (left: number, top: number) => {
    // Samples 200 pixels right and 100 down from a view's corner, well clear of the gap.
    const area = { left: left + 200, top: top + 100, width: 1, height: 1 };
    const [red, , blue] = await sharp(file).extract(area).raw().toBuffer();
    return red > blue ? "red" : "blue";
  };
  // Clockwise is to the right; the cameras turn to the left.
  expect([await colour(646, 0), await colour(646, (height! + 6) / 2)]).toEqual(["red", "blue"]);
});

test("a turning panorama rests while nobody can see it", async () => {
  await openProject(page, "旋转");
  const id = await addPanorama(page);
  await press(id, "autorotate");
  // A panorama that nobody has turned may have no camera stored, which counts as a yaw of 0.
  const yaw = async () => (await node(id)).panoramaCamera?.yaw ?? 0;
  const before = await yaw();
  await vi.waitFor(async () => expect(await yaw()).toBeGreaterThan(before));

  await page.mouse.move(600, 100);
  // Scrolls the canvas far enough for the node to leave the view.
  await page.mouse.wheel({ deltaY: 5000 });
  let away = 0;
  await vi.waitFor(async () => {
    away = await yaw();
    await new Promise((resolve) => setTimeout(resolve, 200));
    // Two readings 200 ms apart have to agree. If the panorama was still turning, the whole step
    // is tried again, so "away" ends up holding the yaw at which it came to rest.
    expect(await yaw()).toBe(away);
  });
  await page.evaluate(() => window.canvasDemo!.fit());
  await vi.waitFor(async () => expect(await yaw()).toBeGreaterThan(away));
});

test("a panorama goes on turning when the browser has taken its WebGL context away", async () => {
  const shown = await program.page();
  // Wraps getContext before the project opens, so that the WebGL context the program makes can be
  // reached later. It is kept on window because the program does not hand it out.
  await shown.evaluate(() => {
    const get = HTMLCanvasElement.prototype.getContext;
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, ...given: any[]) {
      const context = Reflect.apply(get, this, given);
      if (given[0] === "webgl") Object.assign(window, { lastContext: context });
      return context;
    } as typeof get;
  });
  await openProject(shown, "掉线");
  const id = await addPanorama(shown, { panoramaCamera: { yaw: 1.5, pitch: 0, fov: 60 } });
  await vi.waitFor(async () => expect(await seen(id, shown)).toBe("red"));
  // All of this happens in one go. The browser reports a lost context in a later task, so the
  // reset and the sixteen key presses arrive before the page can have heard of the loss.
  await shown.evaluate((id) => {
    const context = (window as any).lastContext as WebGLRenderingContext;
    context.getExtension("WEBGL_lose_context")!.loseContext();
    const selector = `[data-panorama-id="${id}"][data-panorama-action="reset"]`;
    document.querySelector<HTMLElement>(selector)!.click();
    const surface = document.querySelector<HTMLElement>(`[data-panorama-node="${id}"]`)!;
    for (let press = 0; press < 16; press += 1)
      surface.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowRight", bubbles: true }));
  }, id);
  // The last picture drawn before the loss was red, so blue can only come from a drawing made
  // afterwards.
  await vi.waitFor(async () => expect(await seen(id, shown)).toBe("blue"));
  await shown.close();
});

test("without WebGL the picture is seen flat, with what to do about it", async () => {
  const bare = await program.page();
  await bare.evaluate(() => {
    const get = HTMLCanvasElement.prototype.getContext;
    HTMLCanvasElement.prototype.getContext = function (
      this: HTMLCanvasElement,
      kind: string,
      ...rest: any[]
    ) {
      // Refuses WebGL alone. Other kinds of context still work, as in a browser without graphics
      // acceleration.
      return kind === "webgl" ? null : Reflect.apply(get, this, [kind, ...rest]);
    } as typeof get;
  });
  await openProject(bare, "平面");
  await addPanorama(bare);
  const note = await bare.waitForSelector(".panorama-flat p");
  expect(await note!.evaluate((element) => element.textContent)).toContain("图形加速");
  await bare.close();
});
