/*
 * Turns a still and a film into files that phones show as a moving photo. The returned function
 * finds both sources through withMaterial, cuts and re-encodes the film to the shape of the still
 * in a temporary file, and hands that to pack. From it pack writes one JPEG with the film
 * appended, or a JPEG and a MOV that share an identifier, or both. The temporary film lives until
 * pack has finished, and the finally block then removes it.
 */
import { randomUUID } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import type { LivePhoto, LivePhotoRequest } from "../../common/records/media";
import type { Pictures } from "../../host";
import { fileNameFrom, mediaName } from "../base/media-names";
import { removeWork, temporaryFile } from "../base/work-files";
import type { MediaFolder } from "../gateway/types";
import { MediaError, noFfmpeg } from "./errors";
import { type Ffmpeg, from } from "./ffmpeg";
import { filterFor } from "./film-colours";
import type { Materials } from "./material";
import { motionMark, withPairMark } from "./photo-marks";

export interface LivePhotoOptions {
  folder: Pick<MediaFolder, "addFile">;
  materials: Pick<Materials, "withMaterial">;
  ffmpeg: Pick<Ffmpeg, "convert" | "inspect" | "available">;
  pictures: Pick<Pictures, "measure">;
}

/** Phones play no larger film as a photo. */
const LONGEST_SIDE = 1920;

/** The film has the shape of the picture, in even numbers. */
function filmSize({ width, height }: LivePhoto["size"]): LivePhoto["size"] {
  // The cap of 1 keeps small pictures from being enlarged. A picture of 4000 x 3000 has a share of
  // 0.48 and gives 1920 x 1440.
  const share = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  // H.264 in yuv420p needs even sides. The floor of 2 is for very narrow pictures, whose short
  // side could otherwise round to 0.
  const even = (side: number) => Math.max(2, Math.round((side * share) / 2) * 2);
  return { width: even(width), height: even(height) };
}

/** Makes photos that move, as phones know them, of a picture and the film that begins with it. */
export function createLivePhotoPacker({ folder, materials, ffmpeg, pictures }: LivePhotoOptions) {
  // Both the re-encoding and the later copy into MOV go through here, so either failure reaches
  // the caller as BAD_VIDEO.
  const convert = (args: string[]) =>
    ffmpeg.convert(args).catch((error) => {
      throw new MediaError("微动视频读不了，打包不成实况照片", "BAD_VIDEO", error?.message);
    });

  async function pack(still: string, film: string, { target, name }: LivePhotoRequest) {
    const { default: sharp } = await import("../../host/sharp");
    // The pixels are turned upright because sharp drops the EXIF orientation on output by default.
    // JPEG has no transparency, so clear parts become white. Each use below clones this pipeline.
    const cover = sharp(still).autoOrient().flatten({ background: "#ffffff" }).jpeg({ quality: 92 });
    const stem = fileNameFrom(name);
    // With "wx" the write fails if the file already exists, so nothing is overwritten.
    const add = (fileName: string, bytes: Uint8Array) =>
      folder.addFile(fileName, (file) => writeFile(file, bytes, { flag: "wx" }));
    const outputs: LivePhoto["outputs"] = [];

    // A request without a target comes through here and not through the branch below, so it yields
    // the joined file alone.
    if (target !== "apple") {
      const clip = await readFile(film);
      // The mark carries the film's byte length, so the film is read first. It must stay the last
      // thing in the file, since readers count that length back from the end.
      const picture = await cover.clone().withXmp(motionMark(clip.length)).toBuffer();
      const saved = await add(mediaName(`${stem}-motion`, ".jpg"), Buffer.concat([picture, clip]));
      outputs.push({ ...saved, target: "google" });
    }
    if (target === "apple" || target === "both") {
      const pair = randomUUID().toUpperCase();
      // By name, too, the two are known to belong together.
      const pictureName = mediaName(stem, ".jpg");
      const picture = await add(pictureName, withPairMark(await cover.clone().toBuffer(), pair));
      // Without use_metadata_tags the MOV writer drops keys it does not know, and the identifier
      // would be lost.
      const mark = ["-movflags", "+faststart+use_metadata_tags"];
      const identifier = ["-metadata", `com.apple.quicktime.content.identifier=${pair}`];
      // The streams are copied, since the film was already encoded to size; only the container and
      // its metadata change.
      const clip = await folder.addFile(pictureName.replace(/jpg$/, "mov"), (file) =>
        convert([...from(film), "-c", "copy", ...mark, ...identifier, file]),
      );
      outputs.push({ ...picture, target: "apple" }, { ...clip, target: "apple", paired: true });
    }
    return outputs;
  }

  return async function encodeLivePhoto(request: LivePhotoRequest): Promise<LivePhoto> {
    if (!ffmpeg.available()) throw noFfmpeg("内置 ffmpeg 不可用，打包不了实况照片");
    // Missing, unreadable or zero seconds become 3, and the rest is held between 1 and 5: 0.2
    // gives 1 and 9 gives 5.
    const seconds = Math.min(5, Math.max(1, Number(request.seconds) || 3));
    const made = await materials.withMaterial(request.still, async (still) => {
      const measured = await pictures.measure(still);
      if (!measured) throw new MediaError("静帧原图读不了，打包不成实况照片", "BAD_JPEG");
      const size = filmSize(measured);
      const box = `${size.width}:${size.height}`;
      // The film is scaled until it covers the box and then cropped around its middle. For a box
      // of 302 x 402, a film of 320 x 180 grows to about 715 x 402 and loses its sides.
      const shape = `scale=${box}:force_original_aspect_ratio=increase,crop=${box},setsar=1`;
      const film = temporaryFile("live", ".mp4");
      try {
        const packed = await materials.withMaterial(request.video, async (video) => {
          // A failed inspection does not end the work; the filter is then chosen without facts,
          // and the conversion decides whether the film can be read.
          const clip = await ffmpeg.inspect(video).catch(() => undefined);
          const settings = ["-vf", `${filterFor(clip)},${shape}`, "-c:v", "libx264", "-pix_fmt", "yuv420p"];
          // Capital V passes over cover art and thumbnails that are stored as video streams. No
          // sound is mapped, so the result is silent.
          const part = [...from(video), "-map", "0:V:0", "-t", String(seconds)];
          await convert([...part, ...settings, "-movflags", "+faststart", film]);
          return pack(still, film, request);
        });
        // pack returns an array whenever it succeeds, so null here means that the video address
        // led to no file.
        if (!packed) throw new MediaError("没有读到微动视频", "EMPTY_DATA");
        return { seconds, size, outputs: packed };
      } finally {
        await removeWork(film);
      }
    });
    // Likewise null stands for a missing still; errors thrown inside the work pass through with
    // their own codes.
    if (!made) throw new MediaError("没有读到静帧原图", "EMPTY_DATA");
    return made;
  };
}
