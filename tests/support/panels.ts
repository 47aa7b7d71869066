import type { Frame, Page } from "puppeteer-core";
import sharp from "sharp";
import { openProject } from "./hands";

/** Shows a project whose only node is a selected picture; answers its id. */
export async function projectWithPicture(page: Page, name: string): Promise<string> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="400"><path d="M0 0h600v400H0z" fill="#e9a"/><circle cx="300" cy="200" r="120" fill="#247"/></svg>`;
  const data = (await sharp(Buffer.from(drawing)).png().toBuffer()).toString("base64");
  await openProject(page, name);
  const id = await page.evaluate(async (data) => {
    const saved = await window.kelvoDesktop!.media.save({ data, prefix: "source", ext: ".png" });
    const src = saved.ok ? saved.data.mediaUrl : "";
    return window.canvasDemo!.addNode("image", { title: "源图", src, status: "ready" })!.id;
  }, data);
  // Its tools move once more when its size is known.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
  return id;
}

/** The frame of the panel that a page holds. */
export async function frameIn(page: Page): Promise<Frame> {
  const element = await page.waitForSelector(".plugin-frame");
  const frame = (await element!.contentFrame())!;
  await frame.waitForSelector("[data-run-action]");
  return frame;
}

/** Opens a panel on the selected picture, as a person does. */
export async function openPanel(page: Page, pluginId: string): Promise<Frame> {
  await page.locator("[data-toolbar-more]").click();
  await page.locator(`[data-image-tool="plugin-${pluginId}"]`).click();
  return frameIn(page);
}

export const pressIn = (frame: Frame, text: string) => frame.locator(`button::-p-text(${text})`).click();
export const generate = (frame: Frame) => frame.locator("[data-run-action]:enabled").click();

/** Where the handle of the light straight above the picture stands in the window, and the sphere's centre. */
export async function topLightOf(frame: Frame) {
  const { x, y, width, height } = (await (await frame.waitForSelector(
    '.sphere[data-photo^="kelvo"]',
  ))!.boundingBox())!;
  const centre = { x: x + width / 2, y: y + height / 2 };
  const radius = Math.min(width, height) / 2 / 3.5 / Math.tan(Math.PI / 9);
  return { centre, radius, handle: { x: centre.x, y: centre.y - radius } };
}
