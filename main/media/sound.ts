import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import type { SavedMediaFile } from "../../common/gateway";
import type { MuxedVideo, MuxRequest } from "../../common/records/media";
import type { MediaFolder } from "../gateway/types";
import { MediaError } from "./errors";
import type { Ffmpeg } from "./ffmpeg";
import type { Materials } from "./material";
import { mediaName } from "./names";

export interface SoundOptions {
  folder: Pick<MediaFolder, "addFile">;
  materials: Materials;
  ffmpeg: Ffmpeg;
}

/** Cuts shorter than this are the grain of the formats, not the user's loss. */
const NOTICEABLE_SECONDS = 0.3;
const AAC = ["-c:a", "aac", "-b:a", "192k"];

/** The sound of films: taken out of one, or put under the picture of another. */
export function createSoundTools({ folder, materials, ffmpeg }: SoundOptions) {
  async function mux(film: string, reference: string, seconds: number): Promise<MuxedVideo> {
    const [picture, sound] = [await ffmpeg.inspect(film), await ffmpeg.inspect(reference)];
    if (!sound.hasSound) throw new MediaError("参考视频没有音轨，没东西可贴", "NO_AUDIO");
    const lengths = [picture.seconds, sound.seconds].filter((length) => length > 0);
    // A copied picture does not end exactly with the sound by itself.
    const end = lengths.length > 0 ? ["-t", String(Math.min(...lengths))] : [];
    const saved = await folder.addFile(mediaName("refaudio", ".mp4"), async (filePath) => {
      const take = ["-map", "0:v:0", "-map", "1:a:0", "-c:v", "copy", ...AAC, "-shortest", ...end];
      await ffmpeg.convert("-i", film, "-i", reference, ...take, "-movflags", "+faststart", filePath);
      if ((await stat(filePath)).size === 0) throw new MediaError("贴完原声的成片是空的", "MUX_EMPTY");
    });
    const after = await ffmpeg.inspect(saved.filePath);
    const trimmed = (picture.seconds || seconds) - after.seconds > NOTICEABLE_SECONDS;
    return { ...saved, seconds: after.seconds, trimmed };
  }

  async function muxReferenceAudio({ video, source, seconds }: MuxRequest): Promise<MuxedVideo> {
    if (!ffmpeg.available()) throw new MediaError("内置 ffmpeg 不可用，贴不了原声", "NO_FFMPEG");
    if (!video || !source) throw new MediaError("缺少成片或参考视频", "BAD_REQUEST");
    try {
      const muxed = await materials.withMaterial(video, (film) =>
        materials.withMaterial(source, (reference) => mux(film, reference, Number(seconds) || 0)),
      );
      if (!muxed) throw new MediaError("媒体文件已被移动或删除", "NOT_FOUND");
      return muxed;
    } catch (error: any) {
      if (error.code) throw error;
      throw new MediaError("把参考原声贴回成片时出错", "MUX_FAILED", error.message);
    }
  }

  /** A film's sound track as a file of its own. */
  async function extractAudio({ url }: { url: string }): Promise<SavedMediaFile & { durationSec: number }> {
    if (!url) throw new MediaError("没有可处理的视频", "EMPTY_MEDIA");
    const file = materials.localMediaPath(url);
    if (!file) {
      throw new MediaError("这个素材还在内存里，先落盘再处理", "NOT_LOCAL", "把视频下载到本地或重新生成一次");
    }
    if (!existsSync(file)) throw new MediaError("媒体文件已被移动或删除", "NOT_FOUND", basename(file));
    if (!ffmpeg.available()) throw new MediaError("内置 ffmpeg 不可用", "NO_FFMPEG");
    try {
      if (!(await ffmpeg.inspect(file)).hasSound) {
        const hint = "换一条有声音的视频；纯画面对不上音轨，也分离不出东西来";
        throw new MediaError("这个视频没有音轨", "NO_AUDIO", hint);
      }
      const saved = await folder.addFile(mediaName("audio", ".m4a"), (filePath) =>
        ffmpeg.convert("-i", file, "-vn", "-map", "0:a:0", ...AAC, filePath),
      );
      const { seconds } = await ffmpeg.inspect(saved.filePath);
      return { ...saved, durationSec: Math.round(seconds * 10) / 10 };
    } catch (error: any) {
      if (error.code) throw error;
      throw new MediaError(error.message || "视频处理失败", "TOOL_FAILED");
    }
  }

  return { muxReferenceAudio, extractAudio };
}
