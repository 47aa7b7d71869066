// Films of one colour, by which a cut can be read back frame for frame.
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";

const run = (program: string, ...args: string[]) => execFileSync(program, ["-v", "error", ...args]);

export function colourFilm(
  file: string,
  colour: string,
  seconds: number,
  { size = "64x36", rate = 10, sound = false } = {},
) {
  const inputs = [
    `color=${colour}:s=${size}:r=${rate}:d=${seconds}`,
    ...(sound ? [`sine=d=${seconds}`] : []),
  ];
  run("ffmpeg", ...inputs.flatMap((input) => ["-f", "lavfi", "-i", input]), "-pix_fmt", "yuv420p", file);
}

/** As a phone writes a film that it held upright: a turn in the track's header. */
export function turnFilm(film: string, turned: string) {
  const bytes = readFileSync(film);
  const matrix = [0, 1, 0, -1, 0, 0];
  const at = bytes.indexOf("tkhd") + 44;
  for (const [index, part] of matrix.entries()) bytes.writeInt32BE(part * 0x10000, at + 4 * index);
  writeFileSync(turned, bytes);
}

/** The colour of each frame's middle, as runs: "red 30, dark 15". */
export function coloursOf(film: string): string {
  const filter = "crop=8:8,format=rgb24,scale=1:1";
  const pixels = run("ffmpeg", "-i", film, "-vf", filter, "-pix_fmt", "rgb24", "-f", "rawvideo", "-");
  const runs: [string, number][] = [];
  for (let at = 0; at < pixels.length; at += 3) {
    const colour = ["red", "green", "blue"].find((_, channel) => pixels[at + channel] > 128) ?? "dark";
    if (runs.at(-1)?.[0] === colour) runs.at(-1)![1] += 1;
    else runs.push([colour, 1]);
  }
  return runs.map((one) => one.join(" ")).join(", ");
}

export function streamsOf(film: string) {
  const { streams, format } = JSON.parse(
    String(run("ffprobe", "-show_streams", "-show_format", "-of", "json", film)),
  ) as { streams: { codec_type: string; width: number; height: number }[]; format: { duration: string } };
  const picture = streams.find(({ codec_type }) => codec_type === "video");
  return {
    size: `${picture?.width}x${picture?.height}`,
    sounds: streams.filter(({ codec_type }) => codec_type === "audio").length,
    seconds: Number(format.duration),
  };
}
