/*
 * Turns an editor timeline into an MP4 in the media folder. The request is normalized, each
 * distinct source is opened once, and the filter graph and caption pictures are written to a
 * temporary work folder. One ffmpeg command then runs inside that folder, which is why the graph,
 * captions and linked sources can go by short relative names. Temporary files are listed as they
 * appear and removed at the end, whether the export succeeded or not.
 */
import { existsSync } from "node:fs";
import { link as hardLink, realpath, stat, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ExportedCut, ExportProgress } from "../../common/channels/quickcut";
import { type Clip, FPS, outputSizeOf } from "../../common/quickcut/clips";
import { fieldsOf, reasonOf } from "../../common/values";
import type { Host } from "../../host";
import { mediaName } from "../base/media-names";
import { removeWork, temporaryFolder } from "../base/work-files";
import type { MediaFolder } from "../gateway/types";
import { MediaError, noFfmpeg } from "../media/errors";
import { type Ffmpeg, from } from "../media/ffmpeg";
import type { Materials } from "../media/material";
import { textPicture } from "../media/text-picture";
import { pickEncoder } from "./encoders";
import {
  BACKGROUND,
  buildFilter,
  type Cut,
  type Look,
  leadOf,
  lengthOf,
  normalizeTimeline,
  time,
} from "./filter";

export interface ExporterOptions {
  folder: Pick<MediaFolder, "addFile">;
  materials: Pick<Materials, "materialToLocalFile">;
  ffmpeg: Ffmpeg;
  pictures: Host["pictures"];
  log(line: string): void;
  debug?: boolean;
}

/** With more, decoders of several threads hold so many frames that some pieces of a 4K film fill the memory. */
const FEW_CLIPS = 8;
/** Codecs without transparency. Of others it shows only in the frames. */
const OPAQUE = /^(?:h264|av1|mjpeg)$/;

interface Source extends Look {
  /** The arguments that read it. */
  input: string[];
  width: number;
  height: number;
}

interface Work {
  signal?: AbortSignal;
  onProgress?(progress: ExportProgress): void;
}

export function requireFfmpeg(ffmpeg: Ffmpeg) {
  if (!ffmpeg.available()) throw noFfmpeg();
}

/** One run of ffmpeg lays the pictures, draws the captions, mixes the sound and encodes. */
export function createTimelineExporter({ folder, materials, ffmpeg, pictures, log, debug }: ExporterOptions) {
  // The promise itself is kept, so overlapping exports share one probe of the encoders and later
  // ones reuse its answer.
  let chosen: ReturnType<typeof pickEncoder> | undefined;

  /** `scrap` gathers what is to be removed afterwards. */
  async function open({ src, name, kind }: Clip, scrap: string[], short: string): Promise<Source> {
    const material = await materials.materialToLocalFile(src).catch((error) => {
      throw new MediaError(`素材「${name}」读不了：${reasonOf(error)}`, "BAD_MEDIA");
    });
    if (!material || !existsSync(material.filePath))
      throw new MediaError(`素材「${name}」已被移动或删除`, "NOT_FOUND");
    const file = material.filePath;
    // Listed before the checks below, so a temporary copy is removed even if they throw.
    if (material.temp) scrap.push(file);
    const still = kind === "image" ? await pictures.measure(file) : null;
    const film = await ffmpeg.inspect(file).catch(() => undefined);
    const found = still ?? film;
    // A sound needs an audio track; a film or picture needs a width.
    if (!found || !(kind === "audio" ? film?.hasSound : found.width)) {
      throw new MediaError(`素材「${name}」不是能播放的文件`, "BAD_MEDIA");
    }
    // Each clip names its file anew, and Windows takes no command of more than 32,767 signs.
    const link = () => realpath(file).then((whole) => hardLink(whole, short));
    // Not every picture that pages show can be read by ffmpeg.
    const redraw = async () => writeFile(short, await pictures.convert(file, { format: "png" }));
    // Linking can fail, for instance across volumes. The full path then serves instead, as it does
    // when redrawing fails.
    const path = await (still && !film?.width ? redraw() : link()).then(
      () => basename(short),
      () => file,
    );
    // A film is opened with the format found by inspection, as its short name has no extension to
    // go by.
    return {
      input: film && !still ? ["-f", film.format, "-i", path] : from(path),
      width: found.width,
      height: found.height,
      hasSound: !!film?.hasSound && kind !== "image",
      isOpaque: OPAQUE.test(film?.codec ?? ""),
      colours: film && !still ? film.colours.filter : "null",
    };
  }

  async function render(
    cut: Cut,
    cwd: string,
    scrap: string[],
    { signal, onProgress }: Work,
  ): Promise<ExportedCut> {
    // The order is a contract with buildFilter, which takes input 0 as the background and clip
    // number n, counted from zero, as input n + 1. The arguments below must list the inputs in
    // this same order.
    const clips = [...cut.video, ...cut.audio];
    const sources = new Map<string, Source>();
    const keyOf = ({ kind, src }: Clip) => `${kind} ${src}`;
    const sourceOf = (clip: Clip) => sources.get(keyOf(clip))!;
    for (const clip of clips) {
      // The number of sources so far serves as the file name: "0", then "1". It grows with each
      // source stored, so names don't collide.
      const short = join(cwd, `${sources.size}`);
      if (!sources.has(keyOf(clip))) sources.set(keyOf(clip), await open(clip, scrap, short));
    }
    const first = cut.video[0] && sourceOf(cut.video[0]);
    const size = outputSizeOf(cut.ratio, first && { w: first.width, h: first.height });
    const { graph, captions, picture, sound } = buildFilter(cut, size, sourceOf);
    // The graph loads these pictures by name, so they must exist before ffmpeg starts.
    await Promise.all(
      captions.map(async ({ file, words }) => writeFile(join(cwd, file), await textPicture(words))),
    );
    // Kept in a file, the graph adds nothing to the length of the command, however many clips it
    // has.
    await writeFile(join(cwd, "filter.txt"), graph);

    chosen ??= pickEncoder(ffmpeg).then((one) => {
      log(`[quickcut] 编码器：${one.name}`);
      return one;
    });
    const encoder = await chosen;
    const total = cut.duration;
    const threads = clips.length > FEW_CLIPS ? ["-threads", "1"] : [];
    // Options placed before an input apply to that input. A sound that starts at second 2 of its
    // file and lasts 3 is read with -ss 1.750 and -t 3.250; the graph later trims the quarter
    // second of lead. Stills get no times, as their one frame is held by the graph.
    const args = [
      ...["-f", "lavfi", "-i", `color=c=${BACKGROUND}:s=${size.w}x${size.h}:r=${FPS}:d=${total}`],
      ...clips.flatMap((clip) => [
        ...(clip.kind === "image"
          ? []
          : [...threads, "-ss", time(clip.in - leadOf(clip)), "-t", time(lengthOf(clip) + leadOf(clip))]),
        ...sourceOf(clip).input,
      ]),
      ...["-/filter_complex", "filter.txt", "-map", picture],
      ...(sound ? ["-map", sound, "-c:a", "aac", "-b:a", "192k"] : ["-an"]),
      ...["-t", time(total), ...encoder.args, "-movflags", "+faststart"],
    ];
    if (debug) log(`[quickcut] args ${JSON.stringify(args)}\n[quickcut] filter\n${graph}`);

    // Progress stops at 99.5 until the finished file has been checked; 100 is reported after it is
    // stored.
    const tell = (share: number) =>
      onProgress?.({ percent: Math.min(99.5, share * 100), seconds: share * total, total });
    const saved = await folder.addFile(mediaName("quickcut", ".mp4"), async (file) => {
      const run = (all: string[]) =>
        ffmpeg.convert([...all, file], { cwd, signal, seconds: total, onProgress: tell });
      // The first catch repeats the run under the older option name and passes other errors on.
      // The second handles what is left of either run, the repeated one included.
      await run(args)
        .catch((error) => {
          // Before version 7 it had another name, which the newest no longer know.
          if (!reasonOf(error).includes("Unrecognized option '/filter_complex'")) throw error;
          return run(args.with(args.indexOf("-/filter_complex"), "-filter_complex_script"));
        })
        .catch((error) => {
          // A cancelled export keeps its own error, so it isn't logged or reported as a failed
          // one.
          if (signal?.aborted) throw error;
          log(`[quickcut] 导出失败 ${reasonOf(error)}`);
          // The last two lines of the error become the message, cut to 240 characters; the log
          // above has the whole.
          const detail = reasonOf(error).split("\n").slice(-2).join(" ");
          const reason = /No space left/.test(detail) ? "磁盘空间不足，腾出空间后再导出" : detail;
          throw new MediaError(`导出失败（${encoder.name}）：${reason.slice(0, 240)}`, "EXPORT_FAILED");
        });
      // A run can end without an error and still leave nothing. Throwing inside the callback makes
      // addFile's work fail, not just the report.
      if (!existsSync(file) || (await stat(file)).size === 0)
        throw new MediaError("导出结果为空文件", "EXPORT_EMPTY");
    });
    onProgress?.({ percent: 100, seconds: total, total });
    return { ...saved, seconds: total, width: size.w, height: size.h, encoder: encoder.name };
  }

  async function exportTimeline(request: unknown, work: Work = {}): Promise<ExportedCut> {
    // Accepts the timeline itself or an object that holds it under "timeline".
    const cut = normalizeTimeline(fieldsOf(request).timeline ?? request);
    // The end is tested, not the duration, which is at least 1 even for an empty timeline.
    if (cut.end === 0) throw new MediaError("时间线还是空的", "EMPTY_TIMELINE");
    requireFfmpeg(ffmpeg);
    const cwd = await temporaryFolder("quickcut");
    const scrap = [cwd];
    try {
      // The await matters: without it the finally block would remove the work folder while ffmpeg
      // still needs it.
      return await render(cut, cwd, scrap, work);
    } finally {
      await Promise.all(scrap.map(removeWork));
    }
  }

  return { exportTimeline };
}
