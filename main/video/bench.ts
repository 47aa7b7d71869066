import { existsSync } from "node:fs";
import { basename } from "node:path";
import type { SavedMediaFile } from "../../common/gateway";
import { failureOf, tenths } from "../../common/values";
import { mediaName } from "../base/media-names";
import type { MediaFolder } from "../gateway/types";
import { MediaError, noFfmpeg } from "../media/errors";
import type { Ffmpeg, Film } from "../media/ffmpeg";
import type { Materials } from "../media/material";

export interface BenchOptions {
  folder: Pick<MediaFolder, "addFile">;
  materials: Pick<Materials, "localMediaPath" | "materialToLocalFile">;
  ffmpeg: Ffmpeg;
}

export type Source = Film & { file: string };
export type MadeFile = SavedMediaFile & { durationSec: number };
export type MadeFilm = MadeFile & { width: number; height: number };

export const H264 = ["-c:v", "libx264", "-preset", "veryfast", "-crf", "20", "-pix_fmt", "yuv420p"];
export const AAC = ["-c:a", "aac", "-b:a", "192k"];
/** A page can play it before it has all of it. */
export const FAST_START = ["-movflags", "+faststart"];
/** The encoder takes no odd sides, and players no full range. */
export const EVEN = "scale=out_range=tv,crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0";
/** The picture and the first sound; no covers, subtitles or data, which not every file can hold. */
export const FILM_STREAMS = ["-map", "0:V:0", "-map", "0:a:0?"];

export const soundOf = ({ soundCodec }: Film) => (/^(?:aac|mp3)$/.test(soundCodec) ? ["-c:a", "copy"] : AAC);

export function need(
  condition: unknown,
  ...failure: ConstructorParameters<typeof MediaError>
): asserts condition {
  if (!condition) throw new MediaError(...failure);
}

type Write = (file: string) => Promise<unknown>;

export type Bench = ReturnType<typeof createBench>;

/** Takes films out of the media folder and puts new ones there; the old ones are never touched. */
export function createBench({ folder, materials, ffmpeg }: BenchOptions) {
  async function open(url: string): Promise<Source> {
    need(typeof url === "string" && url.trim(), "没有可处理的视频", "EMPTY_MEDIA");
    const file = materials.localMediaPath(url);
    need(file, "这个素材还在内存里，先落盘再处理", "NOT_LOCAL", "把视频下载到本地或重新生成一次");
    need(existsSync(file), "媒体文件已被移动或删除", "NOT_FOUND", basename(file));
    if (!ffmpeg.available()) throw noFfmpeg();
    const film = await ffmpeg.inspect(file).catch((error) => {
      // Stopped, or out of time: that says nothing about the file.
      if (error instanceof MediaError) throw error;
      throw new MediaError("这个文件不是能播放的视频或音频", "BAD_MEDIA", error.message);
    });
    return { file, ...film };
  }

  async function openFilm(url: string): Promise<Source> {
    const source = await open(url);
    need(source.width, "这个素材没有画面", "NO_SIZE", "换一个能正常播放的视频再试");
    return source;
  }

  const failed = (error: unknown): never => {
    const { code, message } = failureOf(error);
    if (code) throw error;
    throw new MediaError("视频处理失败", "FFMPEG_FAILED", message);
  };

  /** A file that could not be finished is gone again. */
  const save = (prefix: string, extension: string, write: Write) =>
    folder.addFile(mediaName(prefix, extension), write).catch(failed);

  async function saveTimed(
    prefix: string,
    extension: string,
    write: Write,
    rounded = tenths,
  ): Promise<MadeFilm> {
    const saved = await save(prefix, extension, write);
    const { seconds, width, height } = await ffmpeg.inspect(saved.filePath);
    return { ...saved, durationSec: rounded(seconds), width, height };
  }

  return { ffmpeg, failed, open, openFilm, save, saveTimed };
}
