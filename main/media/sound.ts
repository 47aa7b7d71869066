/*
 * Joins the picture of one film with the sound of another through the shared ffmpeg tools and
 * saves the result in the media folder. The request is checked first, then both addresses are
 * opened as files and mux measures, converts and measures again. Errors without a code get one on
 * the way out, so that callers can tell the cases apart.
 */
import { stat } from "node:fs/promises";
import type { MuxedVideo, MuxRequest } from "../../common/records/media";
import { failureOf } from "../../common/values";
import { mediaName } from "../base/media-names";
import type { MediaFolder } from "../gateway/types";
import { MediaError, noFfmpeg } from "./errors";
import { type Ffmpeg, from, type Work } from "./ffmpeg";
import type { Materials } from "./material";

export interface SoundOptions {
  folder: Pick<MediaFolder, "addFile">;
  materials: Materials;
  ffmpeg: Ffmpeg;
}

/** Cuts shorter than this are the grain of the formats, not the user's loss. */
const NOTICEABLE_SECONDS = 0.3;
const AAC = ["-c:a", "aac", "-b:a", "192k"];

/** The sound of one film under the picture of another. */
export function createSoundTools({ folder, materials, ffmpeg }: SoundOptions) {
  // The caller's work goes along to the conversion alone; the measuring before and after runs
  // without it.
  async function mux(film: string, reference: string, seconds: number, work?: Work): Promise<MuxedVideo> {
    const [picture, sound] = [await ffmpeg.inspect(film), await ffmpeg.inspect(reference)];
    if (!sound.hasSound) throw new MediaError("参考视频没有音轨，没东西可贴", "NO_AUDIO");
    const lengths = [picture.seconds, sound.seconds].filter((length) => length > 0);
    // The shortest stream ends where its last picture begins, which in a film of variable rate may be long before.
    const end = picture.isSteady || lengths.length < 2 ? ["-shortest"] : [];
    // With 10 and 8.5 seconds the limit is 8.5. A film of variable rate relies on this limit alone
    // when both lengths are known; if one is missing, -shortest is there as well.
    if (lengths.length > 0) end.push("-t", String(Math.min(...lengths)));
    const saved = await folder.addFile(mediaName("refaudio", ".mp4"), async (filePath) => {
      const take = ["-map", "0:v:0", "-map", "1:a:0", "-c:v", "copy", ...AAC, ...end];
      await ffmpeg.convert(
        [...from(film), ...from(reference), ...take, "-movflags", "+faststart", filePath],
        work,
      );
      if ((await stat(filePath)).size === 0) throw new MediaError("贴完原声的成片是空的", "MUX_EMPTY");
    });
    const after = await ffmpeg.inspect(saved.filePath);
    // Unknown lengths are 0, so the length from the request steps in. If that is 0 too, nothing
    // counts as trimmed.
    const trimmed = (picture.seconds || seconds) - after.seconds > NOTICEABLE_SECONDS;
    return { ...saved, seconds: after.seconds, trimmed };
  }

  async function muxReferenceAudio({ video, source, seconds }: MuxRequest, work?: Work): Promise<MuxedVideo> {
    if (!ffmpeg.available()) throw noFfmpeg("内置 ffmpeg 不可用，贴不了原声");
    if (!video || !source) throw new MediaError("缺少成片或参考视频", "BAD_REQUEST");
    try {
      const muxed = await materials.withMaterial(video, (film) =>
        materials.withMaterial(source, (reference) => mux(film, reference, Number(seconds) || 0, work)),
      );
      // Thrown inside the try, but it bears a code and so passes the catch unchanged.
      if (!muxed) throw new MediaError("媒体文件已被移动或删除", "NOT_FOUND");
      return muxed;
    } catch (error) {
      const { code, message } = failureOf(error);
      // Errors such as NO_AUDIO already say what happened and keep their own words. The rest
      // become MUX_FAILED with their message as the hint.
      if (code) throw error;
      throw new MediaError("把参考原声贴回成片时出错", "MUX_FAILED", message);
    }
  }

  return { muxReferenceAudio };
}
