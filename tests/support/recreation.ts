import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { ADVERT_LINES } from "../../practice/drawing/advert";
import { soundtrack } from "../../practice/sound/soundtrack";
import { toWav } from "../../practice/sound/wav";
import { signIn } from "./account";
import { mediaFile, openProject, toast } from "./hands";
import { type Program, startProgram } from "./rig";

/* A film to re-create, and the hands that do it. */

export const SOURCE = "kelvo-media://media/source.mp4";
export const COLOURS = ["red", "lime", "blue"];
const RATE = 16_000;

export const ffmpeg = (...args: string[]) => execFileSync("ffmpeg", ["-v", "error", "-y", ...args]);

/** 24 s, upright, three plain colours of 8 s, and in each a line that the gateway knows. */
function makeSource(program: Program) {
  mkdirSync(join(program.userData, "media"), { recursive: true });
  const sound = new Float32Array(24 * RATE);
  for (const [at, text] of ADVERT_LINES.entries()) {
    sound.set(soundtrack({ text, speed: 1 }, 8, "source", RATE).subarray(0, 8 * RATE), at * 8 * RATE);
  }
  writeFileSync(mediaFile(program, "source.wav"), toWav(sound, RATE));
  const scenes = COLOURS.flatMap((colour) => [
    "-f",
    "lavfi",
    "-i",
    `color=${colour}:size=180x320:rate=10:duration=8`,
  ]);
  const joined = [
    "-i",
    mediaFile(program, "source.wav"),
    "-filter_complex",
    "concat=n=3",
    "-pix_fmt",
    "yuv420p",
  ];
  ffmpeg(...scenes, ...joined, "-preset", "ultrafast", mediaFile(program, SOURCE));
  for (const colour of ["yellow", "cyan"]) {
    ffmpeg(
      "-f",
      "lavfi",
      "-i",
      `color=${colour}:size=120x160`,
      "-frames:v",
      "1",
      mediaFile(program, `${colour}.png`),
    );
  }
}

/** A signed-in program with the source in its media folder. */
export async function startRecreating(): Promise<{ program: Program; page: Page }> {
  const program = await startProgram({ KELVO_FACE_TIMEOUT_MS: "1" });
  const page = await program.page();
  await page.setViewport({ width: 1600, height: 1200 });
  await signIn(program, page);
  makeSource(program);
  // The gateway hears only what it has said itself.
  await page.evaluate(async (lines) => {
    for (const prompt of lines) await window.kelvoDesktop!.mirabo.audio({ prompt });
  }, ADVERT_LINES);
  return { program, page };
}

export function handsOn(page: Page) {
  const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
  const says = (selector: string, text: string) =>
    page.waitForFunction(
      (selector, text) =>
        [...document.querySelectorAll(selector)].some((one) => one.textContent?.includes(text)),
      {},
      selector,
      text,
    );
  async function press(selector: string) {
    await page.waitForSelector(`${selector}:not(:disabled)`);
    await page.evaluate(() => window.canvasDemo!.fit());
    await page.locator(selector).click();
  }
  return {
    nodes,
    says,
    press,
    toast: (text: string) => toast(page, text),
    bench: () => page.evaluate(() => window.canvasDemo!.plevik.state()!),
    /** The dialog's main button, once it reads so. */
    async agree(label: string) {
      await says(".modal .primary:not(:disabled)", label);
      await page.locator(".modal .primary").click();
    },
    /** A project with nothing but a film. */
    async openSource(project: string, src = SOURCE) {
      await openProject(page, project);
      const film = { title: "原片", src, videoTier: "480p", videoRatio: "16:9" };
      await page.evaluate((film) => void window.canvasDemo!.addNode("video", film), film);
      // Its tools move once more when its size is known.
      if (src === SOURCE) await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0].mediaWidth);
    },
    /** A tool of that film, and the button of its panel. */
    async useTool(tool: string, place: "bar" | "more" = "more") {
      await page.evaluate(() => window.canvasDemo!.select([window.canvasDemo!.getState().nodes[0].id]));
      if (place === "more") await press("[data-toolbar-more]");
      await page.locator(`[data-image-tool="${tool}"]`).click();
      await page.locator("[data-tool-send]").click();
    },
    /** Puts a plain picture on a card, through the card's own chooser. */
    async fill(cardId: string, colour: string) {
      const picture = { title: colour, src: `kelvo-media://media/${colour}.png`, x: 0, y: 600, within: true };
      const id = await page.evaluate((picture) => window.canvasDemo!.addNode("image", picture)!.id, picture);
      await press(`[data-node-id="${cardId}"] [data-subject-action="add-file"]`);
      await page.locator(`.modal [data-asset-id="${id}"]`).click();
      await page.locator(".modal .primary").click();
    },
  };
}

/** Which plain colour a picture or a film shows at a place, given in shares of its sides. */
export function colourAt(file: string, { time = 0, x = 0.5, y = 0.45 } = {}): string {
  const spot = `crop=4:4:iw*${x}:ih*${y},scale=1:1`;
  const seek = time ? ["-ss", String(time)] : [];
  const pixel = ffmpeg(
    ...seek,
    "-i",
    file,
    "-frames:v",
    "1",
    "-vf",
    spot,
    "-f",
    "rawvideo",
    "-pix_fmt",
    "rgb24",
    "-",
  );
  const names = ["black", "blue", "lime", "cyan", "red", "magenta", "yellow", "white"];
  return names[[...pixel].reduce((code, value) => code * 2 + Number(value > 128), 0)];
}

/** The practice gateway shows a picture's references as small copies along its top. */
export const referenceColours = (file: string, count: number) =>
  Array.from({ length: count }, (_, at) => colourAt(file, { x: 0.1 + at * 0.186, y: 0.06 }));

export function factsOf(file: string) {
  const asked = [
    "-v",
    "error",
    "-show_entries",
    "format=duration:stream=codec_type,width,height",
    "-of",
    "json",
    file,
  ];
  const { streams, format } = JSON.parse(execFileSync("ffprobe", asked, { encoding: "utf8" }));
  const { width, height } = streams.find((one: { codec_type: string }) => one.codec_type === "video");
  return { width, height, seconds: Number(format.duration), hasSound: streams.length > 1 };
}
