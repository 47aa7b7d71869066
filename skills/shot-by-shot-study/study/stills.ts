// Keyframes and contact sheets.
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { resolve } from "node:path";
import { runProcess } from "../../_shared/process";
import { mediaInput } from "../../_shared/programs";
import { plainPath } from "./files";
import { round2 } from "./numbers";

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
  at: number;
  width: number;
  file: string;
}

/** Where the sound outlasts the picture, the shot's last picture stands in. */
export async function extractKeyframe({ video, start, at, width, file }: Keyframe): Promise<boolean> {
  const from = (time: number) => ["-ss", String(round2(time)), ...mediaInput(plainPath(video))];
  const scale = ["-vf", `scale=${width}:-2`];
  return (
    (await writesPicture([...from(at), "-frames:v", "1", ...scale], file)) ||
    (await writesPicture([...from(start), "-t", String(round2(at - start)), ...scale], file))
  );
}

interface Sheet {
  pictures: string[];
  cols: number;
  rows: number;
  list: string;
  file: string;
}

export async function tileSheet({ pictures, cols, rows, list, file }: Sheet): Promise<boolean> {
  // A "%" in a folder's name is no pattern.
  const entry = (picture: string) =>
    `file '${resolve(picture).replaceAll("'", "'\\''")}'\noption pattern_type none`;
  writeFileSync(list, pictures.map(entry).join("\n"));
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
