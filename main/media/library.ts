/*
 * Copies files and raw data into the media folder, or reads text out of documents, and reports the
 * outcome for each path. Saving and both imports end in one helper, which has the folder name and
 * register the file and then remembers its address. That shared map is what lets a file be taken
 * back later, and it lives as long as the library object. TIFF pictures are turned into PNG on the
 * way in where they can be read. One bad file does not stop the others; an import fails as a whole
 * when nothing usable is left.
 */
import { constants } from "node:fs";
import { copyFile, link, rm, stat, writeFile } from "node:fs/promises";
import { basename, extname } from "node:path";
import type { SavedMediaFile } from "../../common/gateway";
import {
  type DocumentText,
  type ImportedFile,
  type ImportedItem,
  isTiff,
  type MediaFileKind,
  mediaKindOf,
  type SaveMediaRequest,
} from "../../common/records/media";
import { failureOf } from "../../common/values";
import { sniffMediaExtension } from "../base/file-kinds";
import { mediaName } from "../base/media-names";
import type { MediaFolder } from "../gateway/types";
import { bytesOf, headOf } from "./bytes";
import { MediaError } from "./errors";

export type ExtractDocumentText = (path: string) => Promise<DocumentText>;

export interface LibraryOptions {
  folder: Pick<MediaFolder, "addFile">;
  extractDocumentText: ExtractDocumentText;
  /** Copies that belong to nobody else need no second one. */
  isSentCopy?(path: string): boolean;
  /** The largest file that is copied into the media folder. */
  importMaxBytes?: number;
}

const IMPORT_MAX = 1024 ** 3;

/** Names and paths come from pages, but also from documents that others have written. */
const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((one): one is string => typeof one === "string" && one !== "") : [];

/**
 * Undefined stands for a path that cannot be read as well as for a folder or other thing that is
 * no regular file. An empty file gives 0, so callers must compare with undefined and not test for
 * truth.
 */
const sizeOfFile = async (path: string) => {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isFile() ? stats.size : undefined;
};

/** Pictures are often named after another format, which does no harm; a drawing must be named as one. */
async function isPicture(path: string): Promise<boolean> {
  // The opening bytes decide, not the name. SVG is text without a signature, so there a "<" near
  // the start has to do.
  const head = await headOf(path);
  if (extname(path).toLowerCase() === ".svg") return head.includes("<");
  // The number at byte 4 of a WebP counts what follows the first 8 bytes. A whole file of 1008
  // bytes says 1000 and passes; cut to 900 bytes it fails, as 1000 is more than 900.
  const extension = sniffMediaExtension(head) ?? "";
  // A WebP that breaks off keeps its size, but shows nothing.
  if (extension === ".webp") return head.readUInt32LE(4) <= ((await sizeOfFile(path)) ?? 0);
  return mediaKindOf(extension) === "image";
}

/** Nothing for one that cannot be read: it comes in as it is. */
async function asPng(tiff: string | Uint8Array): Promise<Buffer | undefined> {
  // Loaded when a TIFF first needs it, so that nothing else waits for the image library.
  const { default: sharp } = await import("../../host/sharp");
  return sharp(tiff)
    .autoOrient()
    .png()
    .toBuffer()
    .catch(() => undefined);
}

/** Puts files and data into the media folder. */
export function createLibrary({
  folder,
  extractDocumentText,
  isSentCopy = () => false,
  importMaxBytes = IMPORT_MAX,
}: LibraryOptions) {
  const tooLarge = "文件超过 1 GB";
  /** What came in here since the start, by address: nothing else can be taken back. */
  const added = new Map<string, string>();

  // The address is remembered after the write has succeeded, so a failed file never becomes one
  // that can be discarded.
  async function add(name: string, write: (filePath: string) => Promise<unknown>): Promise<SavedMediaFile> {
    const saved = await folder.addFile(name, write);
    added.set(saved.mediaUrl, saved.filePath);
    return saved;
  }

  // An unknown address is passed over without an error, and so is a second call for the same one.
  // The address is forgotten before the file is removed, so two calls at once do not both try.
  async function discard({ mediaUrl }: { mediaUrl: string }) {
    const filePath = added.get(mediaUrl);
    if (!filePath) return;
    added.delete(mediaUrl);
    await rm(filePath, { force: true });
  }

  async function save({ data, prefix, ext }: SaveMediaRequest): Promise<SavedMediaFile> {
    const bytes = bytesOf(data);
    if (bytes.length === 0) throw new MediaError("没有收到可保存的数据", "EMPTY_DATA");
    // When the conversion gives nothing, the name keeps the given extension and the bytes are
    // written unchanged; name and content must change together.
    const png = isTiff(ext ?? "") ? await asPng(bytes) : undefined;
    const name = mediaName(prefix || "media", png ? ".png" : ext || ".bin");
    // "wx" makes the write fail if the name is already taken, instead of replacing a file.
    return add(name, (filePath) => writeFile(filePath, png ?? bytes, { flag: "wx" }));
  }

  /** The bytes never pass through memory; a file system that can shares them instead of copying. */
  const takeCopy = async (path: string) => {
    const extension = extname(path);
    // The conversion does read the whole picture into memory; the path below is for everything
    // else and for a TIFF that could not be read.
    const png = isTiff(path) ? await asPng(path) : undefined;
    if (png)
      return add(mediaName(basename(path, extension), ".png"), (filePath) =>
        writeFile(filePath, png, { flag: "wx" }),
      );
    const name = mediaName(basename(path, extension), extension);
    return add(name, (filePath) => {
      const copy = () => copyFile(path, filePath, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      // A hard link takes no space, but both names then share one content. Where linking fails, as
      // it does across file systems, a copy is made instead.
      return isSentCopy(path) ? link(path, filePath).catch(copy) : copy();
    });
  };

  async function importDocument(path: string, name: string): Promise<ImportedItem> {
    try {
      const { text, kind: docKind, bytes } = await extractDocumentText(path);
      // Text of nothing but white space counts as no text, though what is returned is not trimmed.
      if (text.trim()) return { ok: true, name, kind: "document", docKind, bytes, text };
      return { ok: false, name, kind: "document", error: "这个文件里没有可用的文字" };
    } catch (error) {
      const { message, hint } = failureOf(error);
      const reason = [message || "文档解析失败", hint].filter(Boolean).join("。");
      return { ok: false, name, kind: "document", error: reason };
    }
  }

  async function importMedia(
    path: string,
    name: string,
    kind: MediaFileKind,
    size: number,
  ): Promise<ImportedItem> {
    // Checked before anything is read or copied; a file of exactly the limit still passes.
    if (size > importMaxBytes) return { ok: false, name, kind, error: tooLarge };
    try {
      // TIFF skips the check because it is converted later, and one that cannot be converted comes
      // in as it is.
      if (kind === "image" && !isTiff(path) && !(await isPicture(path))) {
        return { ok: false, name, kind, error: "图片已损坏，或者不是图片" };
      }
      const { name: fileName, bytes, mediaUrl } = await takeCopy(path);
      return { ok: true, name, kind, fileName, bytes, mediaUrl };
    } catch (error) {
      return { ok: false, name, kind, error: failureOf(error).message || "复制失败" };
    }
  }

  async function importFiles({ paths }: { paths: string[] }): Promise<{ items: ImportedItem[] }> {
    const items: ImportedItem[] = [];
    for (const path of textsOf(paths)) {
      const name = basename(path);
      // The name alone decides the way: a media kind is copied, while any other name is read as a
      // document.
      const kind = isTiff(name) ? "image" : mediaKindOf(name);
      const size = await sizeOfFile(path);
      if (size === undefined) items.push({ ok: false, name, error: "文件不存在或已被移动" });
      else if (kind) items.push(await importMedia(path, name, kind, size));
      else items.push(await importDocument(path, name));
    }
    if (items.length === 0) throw new MediaError("没有收到要导入的文件", "EMPTY_INPUT");
    const [first] = items;
    // One success is enough to return the list, failures included. If all failed, the first file's
    // reason becomes the error.
    if (!items.some((item) => item.ok)) {
      throw new MediaError((!first.ok && first.error) || "这些文件都读不了", "IMPORT_FAILED");
    }
    return { items };
  }

  // Copies files of any kind without reading documents or checking pictures. A path that is gone
  // is left out of the answer, while one that is too large or fails to copy is listed with its
  // error.
  async function importPaths({ paths }: { paths: string[] }): Promise<{ files: ImportedFile[] }> {
    const given = textsOf(paths);
    if (given.length === 0) throw new MediaError("没有收到要导入的文件", "EMPTY_INPUT");
    const files: ImportedFile[] = [];
    for (const path of given) {
      const size = await sizeOfFile(path);
      if (size === undefined) continue;
      const name = basename(path);
      if (size > importMaxBytes) {
        files.push({ ok: false, path, name, error: tooLarge });
        continue;
      }
      try {
        const { name: fileName, bytes, mediaUrl } = await takeCopy(path);
        files.push({
          ok: true,
          path,
          name,
          fileName,
          bytes,
          kind: mediaKindOf(name) ?? "other",
          mediaUrl,
        });
      } catch (error) {
        files.push({ ok: false, path, name, error: failureOf(error).message || "复制失败" });
      }
    }
    // Reached when every path was gone. If all copies failed, the list of failures is returned
    // instead.
    if (files.length === 0) throw new MediaError("这些文件都读不了", "IMPORT_FAILED");
    return { files };
  }

  return { save, importFiles, importPaths, discard };
}
