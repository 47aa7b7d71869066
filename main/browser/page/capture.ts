/*
 * Takes a picture of what a tab's page shows and returns it as a data URL, on request also as a
 * new file in the media folder. The debugger delivers the picture, which is then measured against
 * the page's inner size and converted if the two differ. The file and the data URL hold the same
 * bytes.
 */
import { randomBytes } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ViewportShot } from "../../../common/records/browser";
import { asText, clamp } from "../../../common/values";
import { CommandTimeout, type Pictures, type Size } from "../../../host";
import { mediaAddress } from "../../gateway/media-folder";
import type { BrowserCore } from "../core";
import { NO_PAGE } from "../tabs";

export interface CaptureRequest {
  tabId?: string;
  format?: string;
  quality?: number;
  saveToMedia?: boolean;
  title?: string;
}

/** A name without its extension that no file of the media folder bears yet. */
export const freshName = (prefix: string) =>
  `${prefix}-${Date.now().toString(36)}-${randomBytes(3).toString("hex")}`;

export const createCapture = ({ tabs, places }: BrowserCore, pictures: Pictures) =>
  /** What a tab shows, at the size in which the page counts: a place in the picture is a place for a click. */
  async function captureViewport(request: CaptureRequest = {}): Promise<ViewportShot> {
    const tab = tabs.find(request.tabId);
    if (!tab) throw new Error(NO_PAGE);
    const page = await tabs.pageOf(tab);
    // Every format but "png" ends up as JPEG, also a missing one.
    const format = asText(request.format).toLowerCase() === "png" ? "png" : "jpeg";
    // A missing, zero or unreadable quality becomes 85; 10 is raised to 40 and 100 lowered to 98.
    // PNG gets none.
    const quality = format === "png" ? undefined : Math.round(clamp(Number(request.quality) || 85, 40, 98));
    const { data } = await page
      .send<{ data: string }>("Page.captureScreenshot", { format, quality, fromSurface: true }, 6000)
      .catch((error) => {
        throw error instanceof CommandTimeout ? new Error("网页截图超时（窗口可能处于隐藏状态）") : error;
      });
    let picture: Buffer = Buffer.from(data, "base64");
    // Bytes that cannot be measured count as an empty picture, so nothing unusable gets as far as
    // the conversion.
    const taken = await pictures.measure(picture);
    if (!taken) throw new Error("网页截图为空，请确认页面已加载");
    const { width, height } = await page.evaluate<Size>("({ width: innerWidth, height: innerHeight })");
    // On a screen with two device pixels per CSS pixel, a page of 800×600 may give a picture of
    // 1600×1200. It is scaled to 800×600, so a place found at 400,300 can be clicked at 400,300.
    if (taken.width !== width || taken.height !== height) {
      picture = await pictures.convert(picture, { width, height, fit: "fill", format, quality });
    }
    // Stays ahead of building the shot, which reads the tab's address and title.
    await page.refresh();
    const shot: ViewportShot = {
      ok: true,
      tabId: tab.id,
      url: tab.url,
      width,
      height,
      title: request.title || tab.title || tab.url,
      dataUrl: `data:image/${format};base64,${picture.toString("base64")}`,
    };
    if (!request.saveToMedia) return shot;
    const fileName = freshName("browser-shot") + (format === "png" ? ".png" : ".jpg");
    const filePath = join(places.mediaDir, fileName);
    await mkdir(places.mediaDir, { recursive: true });
    // With "wx" the write fails if the name is taken, rather than replacing somebody's file.
    await writeFile(filePath, picture, { flag: "wx" });
    return { ...shot, fileName, filePath, bytes: picture.length, mediaUrl: mediaAddress(fileName) };
  };

export type Capture = ReturnType<typeof createCapture>;
