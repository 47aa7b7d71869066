/*
 * Tries the tools for a finished film on the canvas: a frame, another ratio, other colours and the
 * sound alone, then the progress and the stop of long work. The films are made by ffmpeg before
 * the tests, and each test opens a project of its own with one of them as its first node. `use`
 * relies on that, since it selects the first node, presses the tool and waits for one more node.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { mediaFile, openProject } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;

const folder = () => join(program.userData, "media");
/**
 * Takes a bare name such as sea.mp4 as well as the media address of a node.
 */
const file = (src = "") => mediaFile(program, src);
/**
 * Splits the output at white space, so each stream that ffprobe lists is one entry, and 480,854
 * stays in one piece.
 */
const run = (name: string, ...args: string[]) => {
  const { status, stdout, stderr } = spawnSync(name, ["-v", "error", ...args], { encoding: "utf8" });
  if (status !== 0) throw new Error(stderr);
  return stdout.trim().split(/\s+/);
};
/** Grey on the left, red on the right. */
function film(name: string, seconds: number, size = "320x180") {
  // Two inputs of one colour each, which hstack sets side by side: a size of 320x180 gives a film
  // of 640x180.
  const sides = ["0x606060", "red"].flatMap((colour) => [
    ...["-f", "lavfi", "-i", `color=${colour}:size=${size}:rate=24:duration=${seconds}`],
  ]);
  const sound = ["-f", "lavfi", "-i", `sine=duration=${seconds}`, "-filter_complex", "hstack"];
  run("ffmpeg", ...sides, ...sound, "-preset", "ultrafast", "-pix_fmt", "yuv420p", join(folder(), name));
}

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
async function open(project: string, src: string) {
  await openProject(page, project);
  // The `void` keeps the new node from being sent back out of the page.
  await page.evaluate(
    (src) => void window.canvasDemo!.addNode("video", { title: "海边", src, status: "ready" }),
    src,
  );
}

beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  mkdirSync(folder(), { recursive: true });
  film("sea.mp4", 3);
  film("part.mp4", 2, "960x1080");
  // The 2 seconds play 301 times, about ten minutes at 1920x1080, copied without encoding. Work on
  // it lasts long enough to be watched and stopped.
  run("ffmpeg", "-stream_loop", "300", "-i", file("part.mp4"), "-c", "copy", file("long.mp4"));
});
afterAll(() => program?.dispose());

/** Presses a tool of the first film, and the button of its panel; answers the node that it makes. */
async function use(tool: string, ...presses: string[]) {
  // Counted before the first press, so a node that is made quickly is still seen as new.
  const before = await nodes();
  await page.evaluate((id) => {
    window.canvasDemo!.fit();
    window.canvasDemo!.select([id]);
  }, before[0].id);
  for (const selector of [`[data-image-tool="${tool}"]`, ...presses]) await page.locator(selector).click();
  // Runs inside the page and sees nothing from here, so the count is passed to it.
  const isMade = (count: number) => window.canvasDemo!.getState().nodes.length > count;
  await page.waitForFunction(isMade, {}, before.length);
  return (await nodes()).at(-1)!;
}

test("a finished film gives a picture, an upright film, one in other colours and its sound", async () => {
  await open("片子", "kelvo-media://media/sea.mp4");
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
  const original = readFileSync(file("sea.mp4"));

  await page.evaluate(async () => {
    // Setting the time only starts the seek; the frame may be taken when the event says that the
    // picture is there.
    const film = document.querySelector<HTMLVideoElement>(".canvas-node video")!;
    film.currentTime = 1.5;
    await new Promise((resolve) => film.addEventListener("seeked", resolve, { once: true }));
  });
  const frame = await use("frame");
  expect(frame).toMatchObject({ type: "image", title: "海边 · 1.5s" });
  // Both halves are in it: 320 and 320 give 640.
  expect(await sharp(file(frame.src)).metadata()).toMatchObject({ width: 640, height: 180 });

  const upright = await use(
    "ratio",
    '[data-ratio-anchor="right"]',
    '[data-ratio-short="480"]',
    "[data-tool-send]",
  );
  const size = ["-select_streams", "v", "-show_entries", "stream=width,height", "-of", "csv=p=0"];
  // A short side of 480 at 9:16 would be 853.3 high; the result has the even height 854.
  expect(run("ffprobe", ...size, file(upright.src))).toEqual(["480,854"]);

  await page.evaluate((id) => window.canvasDemo!.select([id]), (await nodes())[0].id);
  await page.locator('[data-image-tool="color"]').click();
  // Setting the value alone tells nobody, so the input event is sent by hand.
  await page.$eval('[data-range="saturation"]', (slider) => {
    (slider as HTMLInputElement).value = "-50";
    slider.dispatchEvent(new Event("input", { bubbles: true }));
  });
  // The panel is closed without sending. `use` opens it again and just sends, so the paler film
  // below shows that the setting was kept.
  await page.locator("[data-tool-close]").click();
  const pale = await use("color", "[data-tool-send]");
  const shot = join(folder(), "pale.png");
  // Cuts a small square out of the right half, which begins at 320 and is red in the source.
  run("ffmpeg", "-i", file(pale.src), "-frames:v", "1", "-vf", "crop=20:20:600:80", shot);
  const { channels } = await sharp(shot).stats();
  // Pure red is near 255 in the first channel and near 0 in the second. Less saturation brings
  // them closer, so one must fall and the other rise.
  expect(channels[0].mean).toBeLessThan(190);
  expect(channels[1].mean).toBeGreaterThan(25);

  const sound = await use("audio");
  const kind = ["-show_entries", "stream=codec_type", "-of", "csv=p=0"];
  expect(run("ffprobe", ...kind, file(sound.src))).toEqual(["audio"]);
  // The source and the four nodes made from it.
  expect(await nodes()).toHaveLength(5);
  expect(readFileSync(file("sea.mp4"))).toEqual(original);
});

test("long work tells how far it is, goes on behind another project, and leaves no half file when stopped", async () => {
  await open("长片", "kelvo-media://media/long.mp4");
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
  const files = readdirSync(folder());
  // Counts only the files that came after the work began, whatever their names are.
  const fresh = () => readdirSync(folder()).filter((name) => !files.includes(name)).length;
  await page.locator('[data-image-tool="color"]').click();
  await page.locator("[data-tool-send]").click();
  const told = () => /调色中… \d+%/.test(document.querySelector(".node-work")?.textContent ?? "");
  await page.waitForFunction(told);
  // The file being written is already in the media folder, so the check after the stop has
  // something to miss.
  expect(fresh()).toBe(1);
  await openProject(page, "别处");
  expect(await page.$(".node-work")).toBeNull();
  await page.evaluate(() => window.replica!.openWorkspace("长片"));
  // The percentage shows again on coming back, so the work was not ended by leaving the project.
  await page.waitForFunction(told);
  await page.evaluate((id) => window.canvasDemo!.select([id]), (await nodes())[0].id);
  await page.locator("[data-toolbar-stop]").click();
  await page.waitForFunction(() => !document.querySelector(".node-work"));
  // The file may go a little later than the sign on the node, so the folder is polled.
  await expect.poll(fresh).toBe(0);
  expect(await nodes()).toHaveLength(1);
});
