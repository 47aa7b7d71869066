import { readFile, rm, writeFile } from "node:fs/promises";
import type { SavedMediaFile } from "../../common/gateway";
import type { MediaFolder } from "../gateway/types";
import { MediaError } from "./errors";
import { type Ffmpeg, from } from "./ffmpeg";
import { type Materials, temporaryFile } from "./material";
import { fileNameFrom, mediaName } from "./names";

export interface LivePhotoRequest {
  /** Addresses of the picture and of the film that begins with it. */
  still: string;
  video: string;
  /** How much of the film the photo plays. */
  seconds?: number;
  name: string;
}

export type PackedPhoto = SavedMediaFile & { target: "google" };

export interface LivePhotoOptions {
  folder: Pick<MediaFolder, "addFile">;
  materials: Pick<Materials, "withMaterial">;
  ffmpeg: Pick<Ffmpeg, "convert">;
}

const PHOTOS = "http://ns.google.com/photos/1.0";

/** By this a gallery knows that a film of so many bytes hangs behind the picture. */
const motionMark = (bytes: number) =>
  `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about="" xmlns:Camera="${PHOTOS}/camera/" xmlns:Container="${PHOTOS}/container/" xmlns:Item="${PHOTOS}/container/item/" Camera:MotionPhoto="1" Camera:MotionPhotoVersion="1" Camera:MotionPhotoPresentationTimestampUs="0"><Container:Directory><rdf:Seq><rdf:li rdf:parseType="Resource"><Container:Item Item:Mime="image/jpeg" Item:Semantic="Primary"/></rdf:li><rdf:li rdf:parseType="Resource"><Container:Item Item:Mime="video/mp4" Item:Semantic="MotionPhoto" Item:Length="${bytes}"/></rdf:li></rdf:Seq></Container:Directory></rdf:Description></rdf:RDF></x:xmpmeta>`;

/** Makes one JPEG of a picture and a film, which phones show as a photo that moves. */
export const createLivePhotoPacker =
  ({ folder, materials, ffmpeg }: LivePhotoOptions) =>
  async ({ still, video, seconds = 3, name }: LivePhotoRequest): Promise<{ outputs: PackedPhoto[] }> => {
    const clip = await materials.withMaterial(video, async (file) => {
      const short = temporaryFile("kelvo-live", ".mp4");
      const length = String(Math.min(5, Math.max(1, seconds)));
      const film = ["-map", "0:V:0", "-t", length, "-c:v", "libx264", "-pix_fmt", "yuv420p"];
      try {
        await ffmpeg.convert([...from(file), ...film, "-movflags", "+faststart", short]);
        return await readFile(short);
      } finally {
        await rm(short, { force: true });
      }
    });
    if (!clip) throw new MediaError("没有读到微动视频", "EMPTY_DATA");
    const picture = await materials.withMaterial(still, async (file) => {
      const { default: sharp } = await import("sharp");
      const upright = sharp(file).autoOrient().flatten({ background: "#ffffff" });
      return upright.withXmp(motionMark(clip.length)).jpeg({ quality: 92 }).toBuffer();
    });
    if (!picture) throw new MediaError("没有读到静帧原图", "EMPTY_DATA");
    const fileName = mediaName(`${fileNameFrom(name)}-motion`, ".jpg");
    const saved = await folder.addFile(fileName, (file) => writeFile(file, Buffer.concat([picture, clip])));
    return { outputs: [{ ...saved, target: "google" }] };
  };
