/*
 * Lays the first sound track of one film under the picture of another and saves the result as a
 * new file in the media folder. The returned function checks the request and has both addresses
 * opened as local files. Mux then measures both, runs ffmpeg while addFile is writing, and
 * measures the outcome to tell whether the picture lost its end.
 */
import { stat } from "node:fs/promises";
import type { MuxedVideo, MuxRequest } from "../../common/records/media";
import type { MediaFolder } from "../gateway/types";
import { runProgram } from "../shell/run-program";
import { MediaError } from "./errors";
import type { Materials } from "./material";
import { mediaName } from "./names";

export interface ReferenceSoundOptions {
  folder: Pick<MediaFolder, "addFile">;
  materials: Materials;
  ffmpegPath: () => string;
  ffprobePath: () => string;
}

const MUX_MS = 10 * 60_000;
const PROBE_MS = 20_000;
/** Cuts shorter than this are the grain of the formats, not the user's loss. */
const NOTICEABLE_SECONDS = 0.3;

const failed = (hint: string) =>
  new MediaError("把参考原声贴回成片时出错", "MUX_FAILED", hint.trim().slice(-200));

/** Puts the sound of one film under the picture of another. */
export function createReferenceSound(options: ReferenceSoundOptions) {
  const { folder, materials, ffmpegPath, ffprobePath } = options;

  // A missing or unreadable duration becomes 0, which mux takes to mean unknown. A file without
  // streams counts as one without sound.
  async function inspect(file: string): Promise<{ seconds: number; hasSound: boolean }> {
    const ask = ["-v", "error", "-show_entries", "format=duration:stream=codec_type", "-of", "json", file];
    const { code, stdout, stderr } = await runProgram(ffprobePath(), ask, { timeout: PROBE_MS });
    if (code !== 0) throw failed(stderr);
    const { format, streams = [] } = JSON.parse(stdout);
    return {
      seconds: Number(format?.duration) || 0,
      hasSound: streams.some((stream: any) => stream.codec_type === "audio"),
    };
  }

  async function mux(film: string, reference: string, seconds: number): Promise<MuxedVideo> {
    const [picture, sound] = [await inspect(film), await inspect(reference)];
    if (!sound.hasSound) throw new MediaError("参考视频没有音轨，没东西可贴", "NO_AUDIO");
    // Unknown lengths drop out, as a limit of 0 would leave nothing. With 10 and 8.5 seconds the
    // result ends at 8.5; with 0 and 8.5 also.
    const lengths = [picture.seconds, sound.seconds].filter((length) => length > 0);
    // A copied picture does not end exactly with the sound by itself.
    const end = lengths.length > 0 ? ["-t", String(Math.min(...lengths))] : [];
    const saved = await folder.addFile(mediaName("refaudio", ".mp4"), async (filePath) => {
      // The picture is copied and so keeps its quality, while the sound is encoded anew as AAC.
      // With -n ffmpeg refuses a path that already exists.
      const args = [
        ...["-v", "error", "-n", "-i", film, "-i", reference, "-map", "0:v:0", "-map", "1:a:0"],
        ...["-c:v", "copy", "-c:a", "aac", "-b:a", "192k", "-shortest", ...end],
        ...["-movflags", "+faststart", filePath],
      ];
      const { code, stderr } = await runProgram(ffmpegPath(), args, { timeout: MUX_MS, keep: 4000 });
      if (code !== 0) throw failed(stderr);
      if ((await stat(filePath)).size === 0) throw new MediaError("贴完原声的成片是空的", "MUX_EMPTY");
    });
    const after = await inspect(saved.filePath);
    // A picture of 10 seconds over 8.5 of sound loses 1.5 and counts as trimmed; a loss of 0.2
    // does not. The length from the request stands in when the film's own is unknown.
    const trimmed = (picture.seconds || seconds) - after.seconds > NOTICEABLE_SECONDS;
    return { ...saved, seconds: after.seconds, trimmed };
  }

  return async function muxReferenceAudio({ video, source, seconds }: MuxRequest): Promise<MuxedVideo> {
    if (!ffmpegPath()) throw new MediaError("内置 ffmpeg 不可用，贴不了原声", "NO_FFMPEG");
    if (!video || !source) throw new MediaError("缺少成片或参考视频", "BAD_REQUEST");
    // Mux runs inside both callbacks, so both files are at hand for as long as ffmpeg reads them.
    // An empty answer from either call ends up as NOT_FOUND.
    const muxed = await materials.withMaterial(video, (film) =>
      materials.withMaterial(source, (reference) => mux(film, reference, Number(seconds) || 0)),
    );
    if (!muxed) throw new MediaError("媒体文件已被移动或删除", "NOT_FOUND");
    return muxed;
  };
}
