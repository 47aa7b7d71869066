// What the two composers share: their inputs, their encoding, and the run of ffmpeg.
import { appendFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { CommandError } from "../../_shared/front";
import { runProcess } from "../../_shared/process";
import { mediaInput } from "../../_shared/programs";
import { isSameFile, plainPath } from "../study/files";
import type { LayoutPlan } from "./layout";

export interface Composition {
  video: string;
  still: string;
  listDim: string;
  listLit: string;
  out: string;
  layout: LayoutPlan;
}

/** The frame rate comes before the scaling, or the film's last frame is lost. */
export const videoChain = ({ fps, video }: LayoutPlan) =>
  `[0:v]fps=${fps},scale=${video.width}:${video.height}:flags=lanczos,setsar=1[v]`;
export const baseChain = ({ fps, panel }: LayoutPlan) =>
  `[1:v]scale=${panel.width}:${panel.height},setsar=1,fps=${fps}`;
/** The stills never end; the picture ends with the film. */
export const stackChain = ({ stack }: LayoutPlan, layers: number) =>
  `[v][p${layers}]${stack}=inputs=2:shortest=1[out]`;

/** Only the first can be relied on: phones add a second one that ffmpeg may not know. */
export const SOUND = "0:a:0";

/** `audio`: the stream to take along, if any. Short sound is padded, long sound is cut. */
export function ffmpegArgs(
  { video, still, listDim, listLit, out, layout }: Composition,
  graph: string[],
  audio?: string,
) {
  const looped = (image: string) => [
    "-f",
    "image2",
    "-pattern_type",
    "none",
    "-loop",
    "1",
    "-framerate",
    String(layout.fps),
    "-i",
    plainPath(image),
  ];
  const sound = audio
    ? ["-map", audio, ..."-af apad -c:a aac -b:a 160k -shortest -fflags +shortest".split(" ")]
    : [];
  return [
    ...["-v", "error", "-y", ...mediaInput(plainPath(video))],
    ...[still, listDim, listLit].flatMap(looped),
    ...["-filter_complex", graph.join(";"), "-map", "[out]", ...sound],
    ...["-c:v", "libx264", "-preset", "medium", "-crf", String(layout.crf ?? 20)],
    ...["-pix_fmt", "yuv420p", "-movflags", "+faststart", plainPath(out)],
  ];
}

export function refuseOwnSource({ video, out }: Pick<Composition, "video" | "out">): void {
  if (isSameFile(video, out)) throw new Error(`${out} 就是原片，换一个输出文件`);
}

/** As this ffmpeg takes them, with the graph in a file: that of a long film is longer than an argument may be. */
async function fitted(ffmpeg: string, args: string[], graphFile: string): Promise<string[]> {
  const [, version] = (await runProcess(ffmpeg, ["-version"])).stdout.match(/libavformat\s+(\d+)/) ?? [];
  const major = Number(version);
  const graph = args.indexOf("-filter_complex");
  writeFileSync(graphFile, args[graph + 1]);
  const option = major >= 61 ? "-/filter_complex" : "-filter_complex_script";
  const fitting = args.toSpliced(graph, 2, option, graphFile);
  if (major < 62) return fitting;
  // ffmpeg 8 has dropped "-fflags +shortest", and no longer needs it.
  const flag = fitting.indexOf("-fflags");
  if (flag >= 0) fitting.splice(flag, 2);
  // There the padding runs ahead of the picture, but not in its graph, where older versions would never end.
  const sound = fitting.indexOf(SOUND);
  if (sound >= 0) {
    appendFileSync(graphFile, `;[${SOUND}]apad[sound]`);
    fitting.splice(sound, 3, "[sound]");
  }
  return fitting;
}

/** Runs arguments that end in their output. A failure leaves an earlier film of that name as it was. */
export async function encode(args: string[], ffmpeg = "ffmpeg"): Promise<void> {
  const out = args.at(-1)!;
  const draft = plainPath(join(dirname(out), `.${process.pid}.${basename(out)}`));
  const graphFile = `${draft}.graph`;
  try {
    const fitting = await fitted(ffmpeg, args.with(-1, draft), graphFile);
    const { code, error } = await runProcess(ffmpeg, fitting, { inherit: true });
    if (code !== 0) throw new CommandError(`${ffmpeg}: ${error?.message ?? `exit code ${code}`}`, code ?? 1);
    renameSync(draft, out);
  } finally {
    rmSync(draft, { force: true });
    rmSync(graphFile, { force: true });
  }
}
