import { readFile, stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import { trimmedText } from "../../common/values";
import { outboundHarm } from "../workspace/outbound-paths";
import { contains } from "../workspace/paths";
import { createImageCompression, type ImageBudget, toDataUrl, upright } from "./image-compression";
import { localPathFromValue } from "./local-paths";

export interface ReferencesOptions {
  appDir: string;
  mediaDir: () => string;
  userData: string;
  ffmpegPath: () => string;
  /** The local file of a character-gallery address. */
  galleryFile(address: string): Promise<string>;
}

export interface ImageReferenceOptions extends Partial<ImageBudget> {
  /** Shrinks local images and image data that are larger than the budget. */
  compressLarge?: boolean;
}

/** A video keeps its name and length: the price and the file type depend on them. */
export interface ReferenceVideo {
  name: string;
  durationSec: number;
  mime: string;
  src: string;
}

export type References = ReturnType<typeof createReferences>;

const VIDEO_MAX_BYTES = 64 * 1024 * 1024;

const MIME_BY_EXT: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".bmp": "image/bmp",
  ".svg": "image/svg+xml",
};
const VIDEO_MIME_BY_EXT: Record<string, string> = {
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".mov": "video/quicktime",
  ".webm": "video/webm",
  ".mkv": "video/x-matroska",
  ".avi": "video/x-msvideo",
};
export const AUDIO_MIME_BY_EXT: Record<string, string> = {
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".m4a": "audio/mp4",
  ".aac": "audio/aac",
  ".ogg": "audio/ogg",
  ".flac": "audio/flac",
};

/** Of a picture that no model opens by its name. */
const UNKNOWN = "application/octet-stream";

const typeOf = (table: Record<string, string>, file: string, otherwise: string) =>
  table[extname(file).toLowerCase()] ?? otherwise;

const isWeb = (value: string) => /^https?:\/\//i.test(value);
const isData = (value: string) => /^data:/i.test(value);
const isGallery = (value: string) => /^kelvo-gallery:\/\//i.test(value);
const isDataOf = (kind: string, value: string) =>
  new RegExp(`^data:${kind}/[a-z0-9.+-]+;base64,`, "i").test(value);
const isVectorOrAnimated = (type: string) => /svg|gif/i.test(type);

const unreadable = (file: string) => new Error(`无法读取引用素材：${basename(file)}`);
const readLocalFile = (file: string) => readFile(file).catch(() => Promise.reject(unreadable(file)));
const fileSizeOf = (file: string) =>
  stat(file).then(
    ({ size }) => size,
    () => undefined,
  );

/**
 * Turns references of any form into what a request can carry: web addresses and data addresses, in order and
 * without duplicates. What names no medium of the kind is left out; a file that cannot be read fails the whole list.
 */
export function createReferences(options: ReferencesOptions) {
  const { appDir, mediaDir, userData, ffmpegPath, galleryFile } = options;
  const { compress, compressFile } = createImageCompression(ffmpegPath);
  /** A project of unknown origin can name any file of the disk. */
  function localPath(value: string): string | undefined {
    const file = localPathFromValue(value, { appDir, mediaDir: mediaDir() });
    const places = { mediaDir: mediaDir(), userDataDir: userData };
    // The packaged program lies in the data folder itself.
    if (file && !contains(appDir, file) && outboundHarm(file, places)) {
      throw new Error(`这个文件不能作为引用素材发送：${basename(file)}`);
    }
    return file;
  }

  /**
   * Resolves one value after another; `resolve` gets the local file, and answers undefined for what is to be left out.
   * A file counts once, but two files of the same content are two: prompts name references by their places.
   */
  async function resolveEach(
    values: unknown,
    resolve: (value: string, file: string | undefined) => Promise<string | undefined>,
  ) {
    const found = new Map<string, string>();
    for (const value of Array.isArray(values) ? values.map(trimmedText) : []) {
      const file = isWeb(value) || isData(value) || isGallery(value) ? undefined : localPath(value);
      const source = file ?? value;
      if (value === "" || found.has(source)) continue;
      const result = await resolve(value, file);
      if (result) found.set(source, result);
    }
    return [...found.values()];
  }

  async function imageFile(file: string, budget: ImageBudget, compressLarge: boolean) {
    const type = typeOf(MIME_BY_EXT, file, UNKNOWN);
    const size = await fileSizeOf(file);
    const read = () => readLocalFile(file);
    if (compressLarge && type === UNKNOWN) {
      const sent = await compressFile(file, type, budget, read).catch(() => Promise.reject(unreadable(file)));
      if (sent.startsWith(`data:${UNKNOWN}`)) throw unreadable(file);
      return sent;
    }
    if (!compressLarge || isVectorOrAnimated(type) || size === undefined || size <= budget.maxBytes) {
      const bytes = await read();
      return toDataUrl(compressLarge ? await upright(bytes, type) : bytes, type);
    }
    return compressFile(file, type, budget, read);
  }

  function resolveReferenceImages(values: unknown, options: ImageReferenceOptions = {}): Promise<string[]> {
    const budget = {
      maxBytes: Number(options.maxBytes) || 500 * 1024,
      maxSide: Number(options.maxSide) || 1440,
    };
    const compressLarge = options.compressLarge === true;

    return resolveEach(values, async (value, file) => {
      if (isGallery(value)) return imageFile(await galleryFile(value), budget, true);
      if (isWeb(value)) return value;
      if (isDataOf("image", value)) {
        const [head, payload] = value.split(",", 2) as [string, string];
        const type = head.slice("data:".length, head.indexOf(";")).toLowerCase();
        if (!compressLarge || isVectorOrAnimated(type)) return value;
        const bytes = Buffer.from(payload, "base64");
        return bytes.length > budget.maxBytes ? compress(bytes, type, budget) : value;
      }
      return file && imageFile(file, budget, compressLarge);
    });
  }

  function resolveReferenceAudios(values: unknown): Promise<string[]> {
    return resolveEach(values, async (value, file) => {
      if (isWeb(value) || isDataOf("audio", value)) return value;
      return file && toDataUrl(await readLocalFile(file), typeOf(AUDIO_MIME_BY_EXT, file, "audio/mpeg"));
    });
  }

  async function videoFile(file: string, mime: string) {
    const size = (await fileSizeOf(file)) ?? 0;
    if (size > VIDEO_MAX_BYTES) {
      const megabytes = (size / 1048576).toFixed(1);
      throw new Error(
        `参考视频不能超过 64 MB：${basename(file)} 现在是 ${megabytes} MB，先用视频工具压一遍再提交`,
      );
    }
    const type = /^video\//i.test(mime) ? mime : typeOf(VIDEO_MIME_BY_EXT, file, "video/mp4");
    return { mime: type, src: toDataUrl(await readLocalFile(file), type) };
  }

  async function resolveReferenceVideos(values: unknown): Promise<ReferenceVideo[]> {
    const videos = new Map<string, ReferenceVideo>();
    for (const item of Array.isArray(values) ? values : []) {
      const record = typeof item === "object" && item !== null ? item : { src: item };
      const value = trimmedText(record.src);
      if (value === "" || videos.has(value)) continue;
      const mime = trimmedText(record.mime);
      let resolved = { mime, src: value };
      if (!isWeb(value) && !isDataOf("video", value)) {
        const file = isData(value) ? undefined : localPath(value);
        if (!file) continue;
        resolved = await videoFile(file, mime);
      }
      const { src } = resolved;
      const about = { name: trimmedText(record.name), durationSec: Number(record.durationSec) || 0 };
      if (!videos.has(src)) videos.set(src, { ...about, mime: resolved.mime, src });
    }
    return [...videos.values()];
  }

  return { resolveReferenceImages, resolveReferenceAudios, resolveReferenceVideos };
}
