import { execFileSync } from "node:child_process";
import { rmSync } from "node:fs";
import sharp from "sharp";

/** Blurred noise around a grey level, always the same. */
async function texture(file: string, level: number, width: number, height: number) {
  const raw = { width: width / 16, height: height / 16, channels: 1 } as const;
  let state = level;
  const noise = Buffer.alloc(raw.width * raw.height).map(() => {
    state = (state * 48271) % 2147483647;
    return level - 60 + (state % 120);
  });
  await sharp(noise, { raw }).resize(width, height).png().toFile(file);
}

/** Four shots of three seconds: a still, a pan of 120 px/s, a zoom, and a square that crosses a still picture. */
export async function movingFilm(file: string) {
  const pictures = [70, 180, 75, 170, 61].map((level, index) => ({ level, file: `${file}.${index}.png` }));
  for (const { level, file } of pictures) await texture(file, level, 1024, 368);
  const inset = (side: string) => `${side}*0.002*in`;
  const [x, y] = [inset("W"), inset("H")];
  const corners = `${x}:${y}:W-${x}:${y}:${x}:H-${y}:W-${x}:H-${y}`;
  const graph = [
    "[0]crop=640:360[still]",
    "[1]crop=640:360:120*t:0[pan]",
    `[2]crop=640:360,perspective=${corners}:eval=frame[zoom]`,
    "[3]crop=640:360[wall];[4]crop=110:110[square];[wall][square]overlay=60+130*t:125[cross]",
    // Every other picture is shown twice, as in a film that was brought to another rate.
    "[still][pan][zoom][cross]concat=4,fps=30,format=yuv420p",
  ];
  const inputs = pictures.flatMap(({ file }) => ["-loop", "1", "-framerate", "20", "-t", "3", "-i", file]);
  const how = ["-filter_complex", graph.join(";"), "-preset", "ultrafast", "-crf", "18"];
  execFileSync("ffmpeg", ["-v", "error", ...inputs, ...how, file]);
  for (const picture of pictures) rmSync(picture.file);
}
