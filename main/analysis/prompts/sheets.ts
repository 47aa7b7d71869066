import type { ContactSheet } from "../../../common/records/reverse-prompt";
import { clamp, hundredths } from "../../../common/values";
import type { MediaFolder } from "../../gateway/types";
import { type Ffmpeg, from } from "../../media/ffmpeg";
import { fontOption, pickFont } from "../../media/font";
import { stamp } from "../results";

export const MAX_LOOK_SECONDS = 60;
export const SEGMENT_MAX_SECONDS = 15;
const COLUMNS = 4;

export type SheetWindow = Omit<ContactSheet, "mediaUrl">;

/** Up to four equal stretches of the first minute. */
export function planContactSheetWindows(duration: number): SheetWindow[] {
  const look = clamp(duration || 1, 1, MAX_LOOK_SECONDS);
  const count = Math.ceil(look / SEGMENT_MAX_SECONDS);
  return Array.from({ length: count }, (_, at) => {
    const [startSec, endSec] = [at, at + 1].map((part) => hundredths((part * look) / count));
    return { index: at + 1, startSec, endSec, cols: COLUMNS, rows: endSec - startSec <= 6 ? 2 : 3 };
  });
}

/** A model takes only pictures, so it sees a film as sheets of them, each with its time in the film. */
export async function renderContactSheet(
  { ffmpeg, media }: { ffmpeg: Ffmpeg; media: Pick<MediaFolder, "addFile"> },
  film: { file: string; width: number; height: number },
  window: SheetWindow,
  signal?: AbortSignal,
): Promise<ContactSheet> {
  const { index, startSec, endSec, cols, rows } = window;
  const span = Math.max(1, endSec - startSec);
  // There many an ffmpeg cannot choose one itself.
  const font = process.platform === "win32" ? pickFont() : undefined;
  const clock = `drawtext=${font ? `${fontOption(font)}:` : ""}text='%{pts\\:hms\\:${startSec}}':x=8:y=8:fontsize=20:fontcolor=white:box=1:boxcolor=black@0.72:boxborderw=4`;
  const draw = (...marks: string[]) =>
    media.addFile(`vrev-sheet-${stamp()}-${index}.jpg`, (file) => {
      const filter = [
        // Rounded up, a tile shows the picture at its time and not the last one before the next tile.
        `fps=${clamp((cols * rows) / span, 0.15, 3.5).toFixed(3)}:round=up:eof_action=pass`,
        `scale=${film.height > film.width ? 320 : 420}:-2:flags=lanczos,setsar=1`,
        ...marks,
        `tile=${cols}x${rows}:padding=6:margin=6:color=black`,
      ];
      const part = ["-ss", startSec.toFixed(2), "-t", span.toFixed(2), ...from(film.file), "-map", "0:V:0"];
      const picture = ["-vf", filter.join(), "-frames:v", "1", "-update", "1", "-q:v", "4"];
      return ffmpeg.convert([...part, ...picture, file], { signal, seconds: span });
    });
  // Not every ffmpeg can write.
  const { mediaUrl } = await draw(clock)
    .catch(() => draw())
    .catch((error) => {
      throw error.code === "ENOENT" ? new Error("联系表生成失败") : error;
    });
  return { ...window, mediaUrl };
}
