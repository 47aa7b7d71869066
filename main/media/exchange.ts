import { constants } from "node:fs";
import { copyFile, mkdir, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, extname, isAbsolute, join } from "node:path";
import {
  type ExportedFile,
  type ExportLiveRequest,
  type ExportRequest,
  MEDIA_EXTENSIONS,
  type MediaFileKind,
  mediaKindOf,
  type PickedFiles,
} from "../../common/records/media";
import { failureOf } from "../../common/values";
import type { Dialogs, UserFolder } from "../../host";
import { MIME_TO_EXT, sniffMediaExtension } from "../base/file-kinds";
import { isHeld, moveInto } from "../base/json-files";
import { fileNameFrom } from "../base/media-names";
import { mediaFile } from "../gateway/local-paths";
import { bytesOf, headOf } from "./bytes";
import { MediaError } from "./errors";

export interface ExchangeOptions {
  mediaDir: () => string;
  dialogs: Pick<Dialogs, "pickFiles" | "pickFolder" | "saveFile">;
  userFolder: UserFolder;
}

/** Bytes in memory, or still in the file that holds them. */
type Source = { bytes: Buffer } | { file: string };

const KIND_NAMES: Record<MediaFileKind, string> = { video: "视频", image: "图片", audio: "音频" };
const KINDS = Object.keys(KIND_NAMES) as MediaFileKind[];

const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

/** Whatever stood there stays until the new file is whole. */
async function place(source: Source, filePath: string): Promise<ExportedFile> {
  const unfinished = `${filePath}.${process.pid}.part`;
  try {
    if ("bytes" in source) await writeFile(unfinished, source.bytes);
    else await copyFile(source.file, unfinished);
    moveInto(unfinished, filePath);
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => undefined);
    if (failureOf(error).syscall === "rename" && isHeld(error))
      throw new MediaError(
        `${basename(filePath)} 正在其他程序中打开，没有覆盖。请关闭它再导出，或换个名称`,
        "IN_USE",
      );
    throw error;
  }
  return { filePath, name: basename(filePath), bytes: (await stat(filePath)).size };
}

const numbered = (path: string, number: number) => {
  const extension = extname(path);
  return number < 2 ? path : `${path.slice(0, path.length - extension.length)} (${number})${extension}`;
};

/** Without the ending of a medium a file does not open. */
const isNamed = (path: string, extension: string) =>
  Boolean(mediaKindOf(path)) || extname(path).toLowerCase() === extension;

/** Files between the media folder and wherever the user keeps theirs. */
export function createExchange({ mediaDir, dialogs, userFolder }: ExchangeOptions) {
  const startIn = async (folder: string | undefined) =>
    folder && isAbsolute(folder) ? folder : userFolder("Downloads");

  async function sourceOf(address: string): Promise<Source> {
    if (/^data:/i.test(address)) {
      const bytes = bytesOf(address);
      if (bytes.length === 0) throw new MediaError("媒体数据无效", "BAD_DATA");
      return { bytes };
    }
    // Names and paths are plain, only addresses are encoded. Nothing outside the media folder is ever given out.
    const file = /^kelvo-media:/i.test(address)
      ? mediaFile(address, mediaDir())
      : join(mediaDir(), basename(address));
    if (!(await exists(file))) throw new MediaError("媒体文件不存在", "NOT_FOUND", basename(file));
    return { file };
  }

  async function pickFiles({
    title,
    kinds,
  }: {
    title?: string;
    kinds?: MediaFileKind[];
  } = {}): Promise<PickedFiles> {
    const asked = KINDS.filter((kind) => !kinds?.length || kinds.includes(kind));
    const filters = asked.map((kind) => ({
      name: KIND_NAMES[kind],
      extensions: [...MEDIA_EXTENSIONS[kind]],
    }));
    // Choosers begin with the first one, which must not hide a picture because films are taken too.
    if (filters.length > 1) {
      const name = filters.map((filter) => filter.name).join("、");
      filters.unshift({ name, extensions: filters.flatMap((filter) => filter.extensions) });
    }
    const paths = await dialogs.pickFiles({
      title: title || "选择要导入的素材",
      buttonLabel: "导入",
      multiple: true,
      filters: [...filters, { name: "所有文件", extensions: ["*"] }],
    });
    const files: PickedFiles["files"] = [];
    for (const path of paths) {
      const stats = await stat(path).catch(() => undefined);
      if (!stats?.isFile()) continue;
      files.push({ path, name: basename(path), bytes: stats.size, kind: mediaKindOf(path) ?? "other" });
    }
    return { canceled: paths.length === 0, files };
  }

  /** What is given out, and the name under which it can be opened elsewhere. */
  async function outgoing(request: ExportRequest) {
    const address = String(request.url || request.name || "").trim();
    if (!address) throw new MediaError("没有可导出的媒体", "EMPTY_MEDIA");
    const source = await sourceOf(address);
    const sourceName = "file" in source ? basename(source.file) : "";
    const declared = String(request.mime ?? "")
      .split(";")[0]
      .toLowerCase();
    const sourceExtension = extname(sourceName).toLowerCase();
    const sniffed = sniffMediaExtension("bytes" in source ? source.bytes : await headOf(source.file));
    // These two begin alike.
    const found = sniffed === ".webm" && sourceExtension === ".mkv" ? sourceExtension : sniffed;
    const extension = MIME_TO_EXT[declared] ?? found ?? sourceExtension;

    const wanted = fileNameFrom(request.fileName || sourceName) || "media";
    const stem = mediaKindOf(wanted) ? wanted.slice(0, -extname(wanted).length) : wanted;
    return { source, extension, name: `${stem || "media"}${extension}` };
  }

  /** To a file or into a folder that the caller knows. Nobody was asked, so whatever stands there stays. */
  async function exportTo(path: string, request: ExportRequest): Promise<ExportedFile> {
    const { source, extension, name } = await outgoing(request);
    const isFolder = await stat(path).then(
      (stats) => stats.isDirectory(),
      () => /[\\/]$/.test(path),
    );
    const filePath = isFolder ? join(path, name) : isNamed(path, extension) ? path : path + extension;
    await mkdir(dirname(filePath), { recursive: true });
    try {
      if ("bytes" in source) await writeFile(filePath, source.bytes, { flag: "wx" });
      else await copyFile(source.file, filePath, constants.COPYFILE_EXCL);
    } catch (error) {
      const hint = "换一个 target_path 再导出";
      if (failureOf(error).code === "EEXIST")
        throw new MediaError(`${filePath} 已经存在，没有覆盖`, "EXISTS", hint);
      await rm(filePath, { force: true }).catch(() => undefined);
      throw error;
    }
    return { filePath, name: basename(filePath), bytes: (await stat(filePath)).size };
  }

  /** Null when the user chose no place. */
  async function exportMedia(request: ExportRequest): Promise<ExportedFile | null> {
    const { source, extension, name } = await outgoing(request);
    const chosen = await dialogs.saveFile({
      title: "导出媒体",
      buttonLabel: "保存",
      defaultPath: join(await startIn(request.defaultDir), name),
    });
    if (!chosen) return null;
    if (isNamed(chosen, extension)) return place(source, chosen);
    // The user agreed to replace the file of the name that they typed, not of the one that it becomes.
    let number = 1;
    while (await exists(numbered(chosen + extension, number))) number += 1;
    return place(source, numbered(chosen + extension, number));
  }

  /** Null when the user chose no folder. */
  async function exportLive({
    items,
    defaultDir,
  }: ExportLiveRequest): Promise<{ dir: string; files: ExportedFile[] } | null> {
    const given = (items ?? []).flatMap(({ path, url, name }) => {
      const address = url || path;
      return address ? [{ address, name: fileNameFrom(name || basename(address)) }] : [];
    });
    if (given.length === 0) throw new MediaError("没有可导出的实况文件", "EMPTY_DATA");
    const sources: { source: Source; name: string }[] = [];
    for (const { address, name } of given) sources.push({ source: await sourceOf(address), name });

    const dir = await dialogs.pickFolder({
      title: "导出实况照片",
      buttonLabel: "导出到这",
      create: true,
      defaultPath: await startIn(defaultDir),
    });
    if (!dir) return null;
    // The picture and the clip of a pair are found by their common name, so all move on together.
    const free = async (number: number) => {
      for (const { name } of sources) if (await exists(join(dir, numbered(name, number)))) return false;
      return true;
    };
    let number = 1;
    while (!(await free(number))) number += 1;
    const files: ExportedFile[] = [];
    for (const { source, name } of sources)
      files.push(await place(source, join(dir, numbered(name, number))));
    return { dir, files };
  }

  return { pickFiles, exportMedia, exportTo, exportLive };
}
