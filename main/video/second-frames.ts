/*
 * A film becomes a contact sheet: `sheetPlan` chooses the time step, the grid and the cell size
 * and writes them as one ffmpeg filter, and `extractSecondFrames` runs it. The sheet is then made
 * lighter if its file is too large, and measured last, since that step may change its size.
 */
import { copyFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { hundredths } from "../../common/values";
import { removeWork, temporaryFolder } from "../base/work-files";
import { from, type Work } from "../media/ffmpeg";
import { FOR_JPEG } from "../media/film-colours";
import { type Bench, need, type Source } from "./bench";

const MOST_FRAMES = 300;
const LONGEST_CELL = 720;
const LONGEST_SHEET = 3600;
const MOST_BYTES = 5 * 1024 ** 2;
const LIKED_SHAPE = 1.6;
/**
 * The longer side is brought down to 2400 at most and the other follows as an even number:
 * 3600x1800 becomes 2400x1200.
 */
const SHRUNK = "scale='if(gt(iw,ih),min(2400,iw),-2)':'if(gt(iw,ih),-2,min(2400,ih))':flags=lanczos";

/** A wide grid with few empty cells. */
export function sheetGrid(count: number): { cols: number; rows: number } {
  if (count <= 5) return { cols: count, rows: 1 };
  const root = Math.sqrt(count);
  const most = Math.min(count, Math.max(5, Math.ceil(2 * root)));
  let best = { cols: count, rows: 1, score: Number.POSITIVE_INFINITY };
  // Ten frames try 7 down to 4 columns. Five columns leave no cell empty and score about 0.45,
  // while four leave two empty and score about 0.78, so the grid is 5x2.
  for (let cols = most; cols >= Math.max(2, Math.ceil(root)); cols -= 1) {
    const rows = Math.ceil(count / cols);
    const empty = (cols * rows - count) / count;
    const score = 3 * empty + Math.abs(Math.log(cols / rows / LIKED_SHAPE));
    // The small margin keeps rounding noise from deciding a tie, which stays with the wider grid
    // tried first.
    if (score < best.score - 1e-9) best = { cols, rows, score };
  }
  return { cols: best.cols, rows: best.rows };
}

export function sheetPlan(
  { seconds, width, height }: Pick<Source, "seconds" | "width" | "height">,
  asked = 1,
) {
  const count = (step: number) => Math.max(1, Math.round(seconds / step));
  // Zero or no number means one second, and nothing goes below half a second.
  const wanted = Math.max(0.5, Number(asked) || 1);
  const stepAdjusted = count(wanted) > MOST_FRAMES;
  // A film of 900 seconds at one second would need 900 frames, so the step becomes 3 and gives
  // 300. Rounding up keeps the count within the limit.
  const intervalSec = stepAdjusted ? Math.ceil(seconds / MOST_FRAMES) : wanted;
  const frames = Math.min(MOST_FRAMES, count(intervalSec));
  const { cols, rows } = sheetGrid(frames);
  const gap = frames > 64 ? 4 : 6;
  const room = (cells: number) => LONGEST_SHEET - gap * (cells + 1);
  // Ten frames of 1920x1080 on 5x2 are limited by the sheet's width: 3564 / 9600 gives 0.371,
  // cells of 712x400 and a sheet of 3596x818. The 1 keeps small films from being enlarged.
  const scale = Math.min(
    1,
    LONGEST_CELL / Math.max(width, height),
    room(cols) / (cols * width),
    room(rows) / (rows * height),
  );
  const side = (whole: number) => Math.max(32, Math.floor((whole * scale) / 2) * 2);
  const cell = { width: side(width), height: side(height) };
  const filter = [
    `fps=${intervalSec === 1 ? "1" : `1/${intervalSec}`}:round=down:eof_action=pass`,
    `scale=${cell.width}:${cell.height}:force_original_aspect_ratio=decrease:flags=lanczos:${FOR_JPEG}`,
    `pad=${cell.width}:${cell.height}:(ow-iw)/2:(oh-ih)/2:color=white`,
    "setsar=1",
    `tile=${cols}x${rows}:nb_frames=${frames}:padding=${gap}:margin=${gap}:color=white`,
  ].join(",");
  // `tile` puts the gap around the sheet as well as between cells, hence one gap more than there
  // are cells.
  const all = (cells: number, one: number) => cells * one + (cells + 1) * gap;
  const size = { width: all(cols, cell.width), height: all(rows, cell.height) };
  return { frames, cols, rows, intervalSec, stepAdjusted, ...size, filter };
}

/** One picture for each second of a film, on one sheet. */
export function createSecondFrames({ ffmpeg, openFilm, save }: Bench) {
  const one = ["-update", "1", "-frames:v", "1"];

  /** Models and chats take no larger pictures. */
  async function lighten(file: string, work: Work) {
    const folder = await temporaryFolder("sheet");
    try {
      for (const [name, look] of [
        ["firm.jpg", []],
        ["small.jpg", ["-vf", SHRUNK]],
      ] as const) {
        // The size is read again on each pass, so shrinking happens only if stronger compression
        // was not enough. The second pass starts from the file that the first may have replaced.
        if ((await stat(file)).size <= MOST_BYTES) return;
        const lighter = join(folder, name);
        const how = [...from(file), ...look, "-q:v", "6", ...one, lighter];
        await ffmpeg.convert(how, { signal: work.signal, quick: true });
        if ((await stat(lighter)).size < (await stat(file)).size) await copyFile(lighter, file);
      }
    } finally {
      await removeWork(folder);
    }
  }

  return async function extractSecondFrames(
    { url, intervalSec }: { url: string; intervalSec?: number },
    work: Work = {},
  ) {
    const source = await openFilm(url);
    const hint = "确认视频文件完整且可正常播放后再试";
    need(source.seconds > 0, "读不到这个视频的时长或分辨率", "NO_MEDIA_INFO", hint);
    const { filter, ...plan } = sheetPlan(source, intervalSec);
    const saved = await save("secframes", ".jpg", async (file) => {
      // Colours are converted before frames are picked and scaled. The capital V passes over cover
      // pictures, which ffmpeg also counts as video streams.
      const how = [
        ...from(source.file),
        "-map",
        "0:V:0",
        "-vf",
        `${source.colours.filter},${filter}`,
        "-q:v",
        "3",
        ...one,
        file,
      ];
      await ffmpeg.convert(how, { seconds: source.seconds, ...work });
      await lighten(file, work);
    });
    // The measured size replaces the planned one in the result, because `lighten` may have shrunk
    // the sheet.
    const { width, height } = await ffmpeg.inspect(saved.filePath);
    return { ...saved, ...plan, width, height, sourceDurationSec: hundredths(source.seconds) };
  };
}
