/*
 * Nine pictures are fetched as local files, scaled and cropped to equal cells, and stacked by a
 * single ffmpeg filter graph into one PNG. The input order of the files, the labels `c0` to `c8`
 * and the layout positions all follow the index in `urls`, so they have to change together.
 */
import { removeWork } from "../base/work-files";
import { from, type Work } from "../media/ffmpeg";
import type { Material, Materials } from "../media/material";
import { type Bench, need } from "./bench";

const CELLS = 9;
const COLUMNS = 3;

/**
 * A missing value or one that is no number gives `usual`; others are rounded and held to the
 * range. For the cell width, 2000 becomes 1080 and "abc" becomes 720.
 */
const within = (value: unknown, low: number, high: number, usual: number) => {
  const number = Math.round(Number(value ?? usual));
  return Number.isNaN(number) ? usual : Math.min(high, Math.max(low, number));
};

/** Nine pictures in one, row by row, each filling its upright cell. */
export function createGrid(
  { ffmpeg, save }: Bench,
  { materialToLocalFile }: Pick<Materials, "materialToLocalFile">,
) {
  return async function stitchImageGrid(
    request: { urls: string[]; cellWidth?: number; gap?: number },
    work: Work = {},
  ) {
    const { urls } = request;
    const count = `拼合九宫格需要正好 9 张图片，当前收到 ${urls.length} 张`;
    need(urls.length === CELLS, count, "BAD_GRID_INPUT");
    const cell = within(request.cellWidth, 360, 1080, 720);
    const height = Math.round((cell * 16) / 9);
    const gap = within(request.gap, 0, 24, 8);
    const pictures: Material[] = [];
    // Pictures are listed as they arrive, so the copies already made are removed even when a later
    // one cannot be read.
    try {
      for (const [index, url] of urls.entries()) {
        const picture = await materialToLocalFile(url);
        need(picture, `读不到第 ${index + 1} 张图片`, "NOT_FOUND");
        pictures.push(picture);
      }
      const cells = urls.map(
        (_, index) =>
          `[${index}:v]scale=${cell}:${height}:force_original_aspect_ratio=increase,crop=${cell}:${height},setsar=1[c${index}]`,
      );
      // Each place is x_y in pixels. With cells of 720x1280 and a gap of 8, index 5 is column 2,
      // row 1, and lies at 1456_1288.
      const places = urls.map((_, index) => {
        const [column, row] = [index % COLUMNS, Math.floor(index / COLUMNS)];
        return `${column * (cell + gap)}_${row * (height + gap)}`;
      });
      const labels = urls.map((_, index) => `[c${index}]`).join("");
      const joined = `${labels}xstack=inputs=${CELLS}:layout=${places.join("|")}:fill=white[out]`;
      const inputs = pictures.flatMap(({ filePath }) => from(filePath));
      const graph = [...cells, joined].join(";");
      const one = ["-map", "[out]", "-frames:v", "1", "-update", "1"];
      const saved = await save("grid", ".png", (file) =>
        ffmpeg.convert([...inputs, "-filter_complex", graph, ...one, file], { ...work, quick: true }),
      );
      // There are gaps only between cells, none at the edge: three cells of 720 with two gaps of 8
      // make 2176.
      const all = (side: number) => COLUMNS * side + (COLUMNS - 1) * gap;
      return { ...saved, width: all(cell), height: all(height) };
    } finally {
      // Only temporary copies may go; the other paths are the material's own files.
      const copies = pictures.filter(({ temp }) => temp);
      await Promise.all(copies.map(({ filePath }) => removeWork(filePath)));
    }
  };
}
