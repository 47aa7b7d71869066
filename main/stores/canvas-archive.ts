/*
 * Archives a canvas's chosen items into a bound folder on disk. The request is checked first:
 * known folder, existing directory, at least one item, target inside the root. Each item is then
 * turned into content or into a reason for skipping it, and content is written under a numbered
 * name that never overwrites a file. A manifest is added once something was written. One delivery
 * record gathers files and skipped items along the way and becomes the reply.
 */
import { constants } from "node:fs";
import { copyFile, mkdir, open, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type {
  ArchiveRequest,
  DeliveredFile,
  Delivery,
  DeliveryItem,
  FolderReply,
} from "../../common/records/folders";
import { isRecord, reasonOf } from "../../common/values";
import type { WorkspaceManager } from "../workspace/guard";
import { relativeTo } from "../workspace/paths";
import { type FolderList, isDirectory } from "./folder-list";
import { sanitizeFileSegment, sanitizeOutputSubdir } from "./folder-records";
import { type MediaSource, resolveMediaBuffer } from "./media-source";

interface CanvasArchiveOptions {
  folders: FolderList;
  workspace: WorkspaceManager;
  mediaDir: string;
}

/**
 * A string is text to be written as it stands; a MediaSource offers either a file to copy or a
 * buffer to write.
 */
type Content = MediaSource | string;

/**
 * Taken off media titles before the real ending is added, so "clip.mp4" does not become
 * "clip.mp4.mp4".
 */
const MEDIA_ENDING = /\.(?:png|jpe?g|webp|gif|bmp|mp4|mov|webm|mp3|wav|m4a)$/i;
/**
 * Serves twice: its keys are the media kinds accepted, its values the endings used when the
 * source's own is unspecific.
 */
const MEDIA_DEFAULT: Record<string, string> = { image: ".png", video: ".mp4", audio: ".mp3" };

/**
 * Only null and undefined become empty; 0 and false stay as "0" and "false".
 */
const textOf = (value: unknown) => (value === undefined || value === null ? "" : String(value));
/** A table as spreadsheet programs open it: with a byte-order mark, every cell quoted. */
export function formatTableAsCsv({ columns, rows }: { columns?: unknown; rows?: unknown }): string {
  // A quote inside a cell is doubled, as CSV requires: 5" pipe is written as "5"" pipe".
  const line = (cells: unknown[]) => cells.map((cell) => `"${textOf(cell).replaceAll('"', '""')}"`).join(",");
  const header = Array.isArray(columns) && columns.length > 0 ? [columns] : [];
  // Rows that are not arrays are dropped. Columns ["a"] with rows [[1], [null]] give the three
  // lines "a", "1" and "", joined by CRLF with none at the end.
  const body = Array.isArray(rows) ? rows.filter(Array.isArray) : [];
  return `\ufeff${[...header, ...body].map(line).join("\r\n")}`;
}

/**
 * Steps of 1024: 1536 bytes read "1.5 KB" and 1572864 read "1.50 MB".
 */
const formatBytes = (bytes: number) =>
  bytes < 1024
    ? `${bytes} B`
    : bytes < 1_048_576
      ? `${(bytes / 1024).toFixed(1)} KB`
      : `${(bytes / 1_048_576).toFixed(2)} MB`;

/**
 * Creates the file or fails with EEXIST when the name is taken. Both branches must keep that
 * behaviour, because writeUnique relies on it to move to the next name.
 */
async function writeNew(path: string, content: Content) {
  if (typeof content !== "string" && "file" in content) {
    await copyFile(content.file, path, constants.COPYFILE_EXCL);
    return;
  }
  // Opened outside the try: if the name is taken, the error leaves before the removal below could
  // touch somebody else's file.
  const file = await open(path, "wx");
  try {
    await file.writeFile(typeof content === "string" ? content : content.buffer);
  } catch (error) {
    // Reached only for the file created here, so a write that breaks off leaves no partial file
    // under that name.
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/** Writes under the first free name; a file that is there is never replaced, even when it appears just now. */
async function writeUnique(dir: string, stem: string, ext: string, content: Content): Promise<string> {
  const name = sanitizeFileSegment(stem, "item");
  // Tries "01_cat.png", then "01_cat (2).png", and so on. Archiving the same canvas again
  // therefore puts new files beside the earlier ones. Trying to create, rather than looking first,
  // leaves no gap in which another program could take the name.
  for (let copy = 1; ; copy += 1) {
    const path = join(dir, `${name}${copy === 1 ? "" : ` (${copy})`}${ext}`);
    try {
      await writeNew(path, content);
      return path;
    } catch (error) {
      // Only a taken name leads to another try; a full disk or a missing permission would fail for
      // every name and loop without end.
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}

const manifest = (canvasName: string, place: string, { files, skipped }: Delivery) =>
  [
    `# ${canvasName} · 交付归档清单`,
    "",
    `- 所属文件夹：${place}`,
    `- 归档时间：${new Date().toLocaleString("zh-CN", { hourCycle: "h23" })}`,
    `- 归档文件数：${files.length}`,
    "",
    "| 序号 | 文件名 | 类型 | 大小 |",
    "| --- | --- | --- | --- |",
    ...files.map(
      ({ name, kind, bytes }, index) => `| ${index + 1} | \`${name}\` | ${kind} | ${formatBytes(bytes)} |`,
    ),
    ...(skipped.length > 0 ? ["", "## 已跳过项"] : []),
    ...skipped.map(({ title, reason }) => `- ${title}：${reason}`),
    "",
  ].join("\n");

/** Writes the chosen results of a canvas into a numbered delivery inside a bound folder. */
export function createCanvasArchive({ folders, workspace, mediaDir }: CanvasArchiveOptions) {
  /** What an item becomes on disk, or why it is left out. */
  async function contentOf(
    item: DeliveryItem,
    kind: string,
    title: string,
  ): Promise<{ ext: string; content: Content } | string> {
    if (kind === "table") {
      // Empty means that neither columns nor rows is a list with entries; a header alone is still
      // archived.
      const isEmpty = ![item.columns, item.rows].some((list) => Array.isArray(list) && list.length > 0);
      return isEmpty ? "空表格" : { ext: ".csv", content: formatTableAsCsv(item) };
    }
    if (kind === "text") {
      // A text of nothing but spaces counts as missing, and content is used in its place.
      const body = textOf(item.text).trim() || textOf(item.content).trim();
      if (!body) return "空文稿";
      const heading = `# ${title}`;
      // Keeps the title from appearing twice. For the title "Scene 1", the body "Rain" gets "#
      // Scene 1" above it, while a body already starting with that line is kept as it is.
      const isHeaded = body.split("\n")[0].trim() === heading;
      return { ext: ".md", content: isHeaded ? `${body}\n` : `${heading}\n\n${body}\n` };
    }
    // Own keys only, so an inherited name such as "constructor" is refused. Past this point the
    // kind has an entry in MEDIA_DEFAULT.
    if (!Object.hasOwn(MEDIA_DEFAULT, kind)) return `不支持的节点类型 ${kind || "unknown"}`;
    try {
      const source = await resolveMediaBuffer(item, { mediaDir, roots: folders.roots() });
      if (!source) return "媒体尚未生成或文件不可读";
      return { ext: source.ext === ".bin" ? MEDIA_DEFAULT[kind] : source.ext, content: source };
    } catch (error) {
      // A media file that cannot be read becomes a skipped item, and the rest of the delivery goes
      // on.
      return reasonOf(error) || "读取失败";
    }
  }

  async function deliver(request: ArchiveRequest, rootPath: string, place: string, dir: string) {
    const delivery: Delivery = { dir, relDir: relativeTo(rootPath, dir), files: [], skipped: [] };
    const { files, skipped } = delivery;
    const write = async (stem: string, ext: string, kind: string, content: Content) => {
      const absPath = await writeUnique(dir, stem, ext, content);
      // Text is measured in UTF-8 bytes, not characters, to match its size on disk: "é" counts as
      // 2.
      const bytes = typeof content === "string" ? Buffer.byteLength(content) : content.size;
      const file: DeliveredFile = {
        name: basename(absPath),
        relPath: relativeTo(rootPath, absPath),
        absPath,
        kind,
        bytes,
      };
      files.push(file);
    };

    // Entries that are not records are dropped before the loop and do not appear among the skipped
    // items.
    for (const item of request.items.filter(isRecord) as DeliveryItem[]) {
      const kind = textOf(item.kind || item.type).toLowerCase();
      const title = textOf(item.title).trim() || textOf(item.name).trim() || kind || "item";
      const made = await contentOf(item, kind, title);
      if (typeof made === "string") {
        skipped.push({ title, reason: made });
        continue;
      }
      const isMedia = kind in MEDIA_DEFAULT;
      const clean = sanitizeFileSegment(title, kind);
      // A title that consisted of nothing but a media ending would leave an empty name, so the
      // kind stands in.
      const stem = isMedia ? clean.replace(MEDIA_ENDING, "") || kind : clean;
      // Counts files written, not items seen, so skipping leaves no gap: if the second of three
      // items is skipped, the others become 01 and 02.
      const number = String(files.length + 1).padStart(2, "0");
      await write(`${number}_${stem}`, made.ext, kind, made.content);
    }
    // The text is composed before the manifest is written, so it neither lists nor counts itself.
    // The write then adds it to files, where it is the last entry of the reply.
    if (files.length > 0) {
      const text = manifest(textOf(request.canvasName) || "未命名画布", place, delivery);
      await write("README_交付清单", ".md", "manifest", text);
    }
    return delivery;
  }

  return async function archiveCanvas(request: ArchiveRequest): Promise<FolderReply<Delivery>> {
    const folder = folders.find(request.folderId);
    if (!folder) return { ok: false, error: "找不到目标文件夹" };
    const { name, rootPath, defaultOutputSubdir } = folder;
    // Checked before anything is created, because the recursive mkdir below would otherwise make a
    // missing root anew.
    if (!isDirectory(rootPath)) return { ok: false, error: `本地目录不存在：${rootPath}` };
    if (!Array.isArray(request.items) || request.items.length === 0) {
      return { ok: false, error: "没有可归档的交付项" };
    }
    const subdir = sanitizeOutputSubdir(request.subdir, defaultOutputSubdir);
    const dir = join(rootPath, subdir, sanitizeFileSegment(request.canvasName, "未命名画布"));
    workspace.register(rootPath);
    // Must come before mkdir, so that a target outside the root leaves no folder behind.
    if (!workspace.isInside(rootPath, dir)) return { ok: false, error: "归档路径越界，已阻止写入" };
    try {
      await mkdir(dir, { recursive: true });
      const delivery = await deliver(request, rootPath, `${name} (\`${rootPath}\`)`, dir);
      // One written file is enough for success, with the skipped items reported beside it. With
      // none, the first skipped item's reason explains the failure.
      if (delivery.files.length > 0) return { ok: true, data: delivery };
      const [first] = delivery.skipped;
      return { ok: false, error: `没有成功归档的交付物${first ? `（${first.reason}）` : ""}` };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  };
}
