// Keyframes and contact sheets.
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { resolve } from "node:path";
import { runProcess } from "../../_shared/process";
import { mediaInput } from "../../_shared/programs";
import { plainPath } from "./files";

/** Past the last picture ffmpeg ends well and writes nothing, so only the file tells. */
async function writesPicture(args: string[], file: string): Promise<boolean> {
  rmSync(file, { force: true });
  const { code } = await runProcess("ffmpeg", [
    "-v",
    "error",
    "-y",
    ...args,
    "-q:v",
    "3",
    "-update",
    "1",
    plainPath(file),
  ]);
  return code === 0 && existsSync(file);
}

interface Keyframe {
  video: string;
  start: number;
  end: number;
  at: number;
  width: number;
  file: string;
}

/** Shots begin and end at rounded times. */
const ROUNDING = 0.006;

/**
 * ffmpeg gives the first picture after a moment. Where none of the shot's own follows, the one before stands in: screen
 * recordings hold a picture for seconds, and the sound may outlast them all.
 */
export async function extractKeyframe({ video, start, end, at, width, file }: Keyframe): Promise<boolean> {
  const between = (from: number, to: number) => [
    ...["-ss", Math.max(0, from).toFixed(3), ...mediaInput(plainPath(video))],
    // "-t" would count from the first picture.
    ...["-vf", `trim=end=${Math.max(0, to - Math.max(0, from)).toFixed(3)},scale=${width}:-2`],
  ];
  return (
    (await writesPicture([...between(at, end - ROUNDING), "-frames:v", "1"], file)) ||
    (await writesPicture(between(start - ROUNDING, at + ROUNDING), file))
  );
}

interface Sheet {
  pictures: string[];
  cols: number;
  rows: number;
  list: string;
  file: string;
}

export const pictureList = (pictures: string[]) =>
  pictures
    .map((picture) => resolve(picture))
    .map((path) => {
      const entry = `file '${path.replaceAll("'", "'\\''")}'`;
      // A "%" in a folder's name is no pattern. Older programs know no options here.
      return path.includes("%") ? `${entry}\noption pattern_type none` : entry;
    })
    .join("\n");

export async function tileSheet({ pictures, cols, rows, list, file }: Sheet): Promise<boolean> {
  writeFileSync(list, pictureList(pictures));
  try {
    const tiles = `scale=320:-2,tile=${cols}x${rows}:padding=4:margin=4:color=white`;
    return await writesPicture(
      ["-f", "concat", "-safe", "0", "-i", plainPath(list), "-vf", tiles, "-frames:v", "1"],
      file,
    );
  } finally {
    rmSync(list, { force: true });
  }
}
