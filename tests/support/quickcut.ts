/*
 * Reaches the quick-cut editor's frame from the page around it, whether already opening or opened
 * here first.
 */
import type { Frame, Page } from "puppeteer-core";

/** The quick-cut editor's page, once it has its cut. */
export async function editorOf(page: Page): Promise<Frame> {
  const editor = await page.waitForFrame((frame) => frame.url().includes("/quickcut/"));
  await editor.waitForSelector("#editor:not([inert])");
  return editor;
}

export async function openEditor(page: Page): Promise<Frame> {
  // Clicked inside the document, so no scrolling or hit test is involved.
  await page.$eval("[data-node-type='editor']", (entry) => (entry as HTMLElement).click());
  return editorOf(page);
}
