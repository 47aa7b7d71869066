/*
 * Turns a finished storyboard picture into single frames and takes care of them afterwards:
 * storing, enlarging and placing on the canvas. Frames already stored are used first, and
 * sliceGridImage cuts the whole picture only where a complete set is lacking. Files are written
 * through keep, which answers with the new address; copy fetches a picture before that and turns a
 * failure into undefined, so that callers can go on without the local file.
 */
import { reasonOf } from "../../../common/values";
import { encodePng, extensionOf, fetchPicture, loadPicture } from "../../sdk/pictures";
import type { ToolSdk } from "../../sdk/tool-sdk";
import { type Entry, type HdSub, storedCells, wholeOf } from "./entries";
import { cellRectangles, type GridSetting } from "./grid";
import { TEXTS } from "./texts";

/**
 * Gives the frames row by row, so frame i lies in row floor(i / cols). One frame that fails
 * rejects the whole cut.
 */
export async function sliceGridImage(
  address: string,
  grid: Omit<GridSetting, "cell_ratio">,
): Promise<Blob[]> {
  const image = await loadPicture(address);
  const cells: Blob[] = [];
  for (const { x, y, width, height } of cellRectangles(image.naturalWidth, image.naturalHeight, grid)) {
    const surface = Object.assign(document.createElement("canvas"), { width, height });
    const context = surface.getContext("2d");
    if (!context) throw new Error("canvas 2d context unavailable");
    // The picture is shifted until the frame meets the surface's corner, and the surface clips the
    // rest. For the last of 3 × 3 frames in 1536 × 1024 it is drawn at -1030, -688 on a surface of
    // 506 × 335.
    context.drawImage(image, -x, -y);
    const cell = await encodePng(surface);
    // The count of finished cells is the index of the failing one: 4 in three columns is reported
    // as 1,1.
    if (!cell)
      throw new Error(
        `toBlob returned null for cell ${Math.floor(cells.length / grid.cols)},${cells.length % grid.cols}`,
      );
    cells.push(cell);
  }
  return cells;
}

/** What is done with a finished storyboard: it is kept, enlarged, and put on the canvas. */
export function createFrames(sdk: ToolSdk) {
  const { canvas, warn } = sdk;
  // The path depends on the entry's id and the name alone, so the same frame goes to the same path
  // each time.
  const keep = async ({ id }: Entry, name: string, source: Blob) =>
    (await sdk.files.writeToPluginDir({ path: `grids/${id}/${name}.png`, source })).url;
  const copy = async (entry: Entry, name: string, url: string) =>
    (await fetchPicture(url)
      .then((source) => keep(entry, name, source))
      .catch(warn(`persist ${name} failed`))) ?? undefined;

  async function insert(url: string, name: string) {
    const source = await fetchPicture(url);
    await canvas.insertImageNode({ source, name: `${name}.${extensionOf(source)}` });
  }

  async function enlarge(entry: Entry, cell: number) {
    const stored = storedCells(entry)?.[cell];
    // For want of stored frames the whole picture is cut, even though one frame is needed.
    const source = stored ?? (await sliceGridImage(wholeOf(entry), entry.gridSetting))[cell];
    const card = { prompt: `R-Avurirurad HD #${cell + 1}`, model: "Super Resolution" };
    // A missing placeholder does not stop the enlargement, which then goes on with an empty id.
    const placeholderId = (await canvas.addPlaceholder(card).catch(warn("addPlaceholder failed"))) || "";
    const wish = {
      resolution: "2K",
      filename: `${entry.id}-hd-r${cell}`,
      aspectRatio: entry.gridSetting.cell_ratio,
    };
    try {
      // The await is needed here: a bare returned promise would reject outside this try, and the
      // placeholder would not be marked as failed.
      return await canvas.superResolution({ ...wish, source, placeholderId });
    } catch (error) {
      // For a request that never became a run; the host has seen to the others.
      await canvas.failPlaceholder(placeholderId, reasonOf(error)).catch(warn("failPlaceholder failed"));
      // Passed on so that upscale can tell the user; a failing failPlaceholder is caught before
      // and cannot hide this error.
      throw error;
    }
  }

  return {
    /** Never fails: what could not be kept is cut again when it is shown. */
    async persistGridImages(entry: Entry): Promise<Partial<Entry>> {
      const localImageUrl = await copy(entry, "full", wholeOf(entry));
      // Cuts from the entry as it was passed in, so it does not depend on the copy above having
      // worked. If one frame cannot be written, the whole list is given up.
      const subImageUrls = await sliceGridImage(wholeOf(entry), entry.gridSetting)
        .then((cells) => Promise.all(cells.map((cell, index) => keep(entry, `sub_${index}`, cell))))
        .catch(warn("slice & persist sub-images failed"));
      return { localImageUrl, subImageUrls: subImageUrls ?? undefined };
    },

    async upscale(entry: Entry, cell: number): Promise<HdSub> {
      try {
        const { url } = await enlarge(entry, cell);
        // When the local copy fails, the address from the enlargement is kept, and the result
        // still counts as a success.
        return { status: "success", url: (await copy(entry, `hd_${cell}`, url)) ?? url };
      } catch (error) {
        sdk.ui.notify(`${TEXTS[sdk.locale].hdFailed}：${reasonOf(error)}`, "error");
        return { status: "failed" };
      }
    },

    /** The whole picture, all its frames, or one enlarged frame. Answers what to tell the user. */
    async exportToCanvas(entry: Entry, what: "full" | "separate" | number): Promise<string> {
      const name = `storyboard-${entry.id}`;
      if (what === "full") return insert(entry.imageUrl ?? "", name).then(() => "已插入整图到画布");
      if (what !== "separate") {
        return insert(entry.hdSubs?.[what]?.url ?? "", `${name}-hd-${what}`).then(() => "已插入高清图到画布");
      }
      // Stored frames go in one request, which the canvas carries out when the panel is gone, too.
      const sources = storedCells(entry) ?? (await sliceGridImage(wholeOf(entry), entry.gridSetting));
      const { cols: columns } = entry.gridSetting;
      const wish = { sources, label: name, columns, ownCards: true };
      // Fewer frames than asked for are reported with their real number; only none at all is an
      // error.
      const { count } = await canvas.insertImagesAsGroup(wish);
      if (count === 0) throw new Error("没有子图成功写入");
      return `已插入 ${count} 张子图到画布`;
    },
  };
}
