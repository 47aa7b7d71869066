/*
 * Uses the image tools on one picture that is half red and half blue, through the real mouse and
 * keyboard, and checks the files and the charges that result. The page and the program come signed
 * in from a support module and are shared by the tests. They run in order on the project that
 * beforeAll fills: the first test leaves its results on the canvas, the second reloads the page,
 * and the third works with what is open then.
 */
import sharp from "sharp";
import { beforeAll, expect, test } from "vitest";
import { mediaFile, openProject } from "./support/hands";
import { page, program } from "./support/signed-in";

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
const file = (src = "") => mediaFile(program, src);
async function middleOf(selector: string) {
  // What still moves is somewhere else when it is pressed.
  await page.locator(selector).hover();
  return page.$eval(selector, (element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { x: left + width / 2, y: top + height / 2 };
  });
}

/**
 * The steps produce moves between the two points, so the page sees a drag and not a single jump.
 */
async function drag(from: { x: number; y: number }, to: { x: number; y: number }) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y, { steps: 6 });
  await page.mouse.up();
}

beforeAll(async () => {
  // Red on the left, blue on the right.
  const halves = await sharp({ create: { width: 800, height: 1000, channels: 3, background: "red" } })
    .extend({ right: 800, background: "blue" })
    .png()
    .toBuffer();
  await openProject(page, "改图");
  await page.evaluate(async (data) => {
    const saved = await window.kelvoDesktop!.media.save({ data, prefix: "halves", ext: ".png" });
    const src = saved.ok ? saved.data.mediaUrl : "";
    window.canvasDemo!.addNode("image", { title: "两半", src, status: "ready" });
  }, halves.toString("base64"));
  // The width becomes known only once the picture has been loaded, and the tools are not tried
  // before that.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
});

test("a picture is cropped with the mouse, then enlarged at the price that was shown", async () => {
  await page.locator('[data-image-tool="crop"]').click();
  const corner = await middleOf('[data-crop-handle="nw"]');
  const stage = await page.$eval("[data-crop-stage]", (element) => element.clientWidth);
  // Past the middle: nothing red is left.
  await drag(corner, { x: corner.x + stage * 0.5, y: corner.y });
  // The corner is moved level, so the width shrinks while the height remains 840 of the picture's
  // 1000 rows. Sending waits until the panel shows that size.
  await page.waitForFunction(() =>
    /输出 \d+ × 840/.test(document.querySelector("#imageToolPanel")!.textContent!),
  );
  await page.locator("[data-tool-send]").click();
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[1]?.mediaWidth);

  const [source, part] = await nodes();
  expect(part).toMatchObject({ title: "两半 裁剪", derivedFrom: source.id, mediaHeight: 840 });
  const { channels } = await sharp(file(part.src)).stats();
  // The highest red is 0 and the lowest blue is 255, so not one pixel of the left half has come
  // along.
  expect([channels[0].max, channels[2].min]).toEqual([0, 255]);

  // The result is at hand at once.
  const before = (await program.practice.paid()).image ?? 0;
  await page.locator('[data-image-tool="super-resolution"]').click();
  await page.waitForFunction(() =>
    document.querySelector("#imageToolPanel")!.textContent!.includes("约 1 点"),
  );
  // Holds image requests back for up to ten minutes, which keeps the node in "generating" until
  // the practice gateway is cleared below.
  await program.practice.fail({ path: "/v1/images", delay: 600_000 });
  // Two quick clicks have to start one run. The two nodes and two charges counted at the end would
  // be three if the second click had counted.
  await page.locator("[data-tool-send]").click({ count: 2 });
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[2]?.status === "generating");
  // The source is free for another run while the first is under way.
  await page.locator(`[data-node-id="${part.id}"] .node-media img`).click();
  await page.locator('[data-image-tool="super-resolution"]').click();
  await page.locator("[data-tool-send]").click();
  // A fourth node appears while the third is still being made, so the runs do not wait for each
  // other.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[3]);
  await program.practice.clear();
  await expect
    .poll(async () => (await nodes()).slice(2).map(({ status }) => status))
    .toEqual(["ready", "ready"]);
  const fine = (await nodes())[2];
  expect(fine).toMatchObject({ title: "两半 裁剪 · 高清", credits: 1, derivedFrom: part.id });
  // The largest whole number in the metadata is the longer side, whichever side that is.
  expect(Math.max(...Object.values(await sharp(file(fine.src)).metadata()).filter(Number.isInteger))).toBe(
    2048,
  );
  // One for each run, on top of what had been paid before this test enlarged anything.
  expect((await program.practice.paid()).image).toBe(before + 2);
});

test("tools are dragged to where they are wanted, and are there after a reload", async () => {
  const bar = () =>
    page.$$eval('[data-zone="bar"] [data-image-tool]', (all) =>
      all.map((one) => (one as HTMLElement).dataset.imageTool),
    );
  const usual = await bar();
  // Dropping a tool on the "more" button takes it out of the bar. The crop tool was the first, so
  // what is left is the usual row from its second place on.
  await drag(await middleOf('[data-image-tool="crop"]'), await middleOf("[data-toolbar-more]"));
  expect(await bar()).toEqual(usual.slice(1));
  // What was dragged was not pressed.
  expect(await page.$eval("#imageToolPanel", (panel) => (panel as HTMLElement).hidden)).toBe(true);
  const second = await middleOf(`[data-image-tool="${usual[1]}"]`);
  // Six pixels are too few to count as a drag, so a hand that shakes a little still presses the
  // tool and its panel opens.
  await drag(second, { x: second.x + 6, y: second.y });
  await page.waitForSelector(`#imageToolPanel[data-tool="${usual[1]}"]:not([hidden])`);
  await page.reload();
  await page.evaluate(() => window.replica!.openWorkspace("改图"));
  // The selection does not outlive the reload, so the picture is pressed to bring its toolbar
  // back.
  await page.locator(".canvas-node .node-media img").click();
  await page.waitForSelector("#imageNodeToolbar:not([hidden])");
  expect(await bar()).toEqual(usual.slice(1));

  // Puts the keyboard on the toolbar. Alt with the arrow then moves the first tool one place to
  // the right, so it changes places with its neighbour.
  await page.keyboard.press("t");
  await page.keyboard.down("Alt");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.up("Alt");
  expect((await bar()).slice(0, 2)).toEqual([usual[2], usual[1]]);
  // Enter opens the tool that was just moved, so the focus has gone along with it.
  await page.keyboard.press("Enter");
  await page.waitForSelector(`#imageToolPanel[data-tool="${usual[1]}"]:not([hidden])`);
  await page.keyboard.press("Escape");
});

test("a picture that is pressed twice is dragged like any other; its tool shows it large", async () => {
  const { x, y } = await middleOf(".canvas-node .node-media img");
  const [before] = await nodes();
  await page.mouse.click(x, y);
  // Starts where the click has just landed, so the browser sees two presses on one spot. They must
  // move the picture and not open it large.
  await drag({ x, y }, { x: x + 80, y });
  expect((await nodes())[0].x).not.toBe(before.x);
  expect(await page.$(".full-window")).toBeNull();
  await page.locator('[data-toolbar-action="preview"]').click();
  await page.waitForSelector(".full-window img");
  await page.keyboard.press("Escape");
  await page.waitForFunction(() => !document.querySelector(".full-window"));
});
