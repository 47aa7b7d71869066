/*
 * Keeps media files in one folder and answers page requests for them. addFile has a new file
 * written under a part name and gives it its real name when it is complete; saveMedia and
 * requireRoom build on it, and saveOnce calls its saver only when no file of the same key is
 * found. serve reads from the same folder, whole or by byte range. Creating the folder object also
 * sweeps away the part files of earlier starts.
 */
import { createHash, randomBytes } from "node:crypto";
import { createReadStream } from "node:fs";
import { link, mkdir, readdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { Readable } from "node:stream";
import { failureOf } from "../../common/values";
import { removeWork } from "../base/work-files";
import { MiraboError } from "./errors";
import type { SavedMediaFile } from "./types";

const TYPES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".avif": "image/avif",
  ".bmp": "image/bmp",
  ".svg": "image/svg+xml",
  ".heic": "image/heic",
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".mov": "video/quicktime",
  ".webm": "video/webm",
  ".mkv": "video/x-matroska",
  ".mp3": "audio/mpeg",
  ".m4a": "audio/mp4",
  ".aac": "audio/aac",
  ".wav": "audio/wav",
  ".ogg": "audio/ogg",
  ".flac": "audio/flac",
  ".pcm": "audio/L16",
};

/** A drawing may hold a script, which would run with our rights when somebody opens it in a tab. */
const DRAWING_POLICY =
  "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:";

export const mediaAddress = (name: string) => `kelvo-media://media/${encodeURIComponent(name)}`;

/** The asked-for part of a file: first and last byte, "none" without a range, "outside" when there is no such part. */
function rangeOf(header: string | null, total: number): { start: number; end: number } | "none" | "outside" {
  // For ten bytes "bytes=-3" is the last three, 7 to 9, and "bytes=8-999999" is cut to 8 to 9.
  // Anything that does not match, such as several ranges, counts as no range.
  const match = /^bytes=(\d*)-(\d*)$/i.exec((header ?? "").trim());
  if (!match) return "none";
  const [, first, last] = match;
  const suffix = first === "" && last !== "";
  const start = suffix ? Math.max(0, total - Number(last)) : Number(first);
  const end = suffix || last === "" ? total - 1 : Number(last);
  if (start > end || start >= total || !Number.isFinite(end)) return "outside";
  return { start, end: Math.min(end, total - 1) };
}

const UNFINISHED = ".part-";
/** What a large picture takes. */
const ROOM_BYTES = 4 * 1024 ** 2;

/** What an earlier start was writing when it ended. */
async function removeUnfinished(folder: string, own: string) {
  for (const name of await readdir(folder)) {
    if (name.startsWith(UNFINISHED) && !name.startsWith(own)) await rm(join(folder, name));
  }
}

/** The one flat folder of all media files, and the scheme through which pages see it. */
export function createMediaFolder(folder: string) {
  // The random mark tells this start's parts from older ones, so the sweep, which runs beside the
  // first writes, leaves them alone.
  const unfinished = `${UNFINISHED}${randomBytes(3).toString("hex")}-`;
  void removeUnfinished(folder, unfinished).catch(() => undefined);

  /** Makes one new file, which `write` fills; fails when there is one of that name already. */
  async function addFile(
    name: string,
    write: (filePath: string) => Promise<unknown>,
  ): Promise<SavedMediaFile> {
    const [part, filePath] = [join(folder, unfinished + name), join(folder, name)];
    try {
      await mkdir(folder, { recursive: true });
      await write(part);
      // link fails on a taken name, where rename would replace the file; so EEXIST has to be
      // thrown before rename is tried.
      await link(part, filePath).catch((error) => {
        if (error.code === "EEXIST") throw error;
        // Not every file system has links.
        return rename(part, filePath);
      });
      return { name, filePath, mediaUrl: mediaAddress(name), bytes: (await stat(filePath)).size };
    } catch (error) {
      const { code, syscall, message } = failureOf(error);
      // File system errors carry a syscall. Others, such as a failure that write raised itself,
      // pass on unchanged for the caller to read.
      if (!syscall) throw error;
      throw new MiraboError(`无法写入媒体文件夹（${code ?? message}）`, {
        code: "MEDIA_WRITE_FAILED",
        hint: "检查磁盘空间和文件夹权限后重试",
      });
    } finally {
      // After link the data has two names, and this drops the first; after rename or a failed
      // write there may be nothing left, which force accepts.
      await rm(part, { force: true }).catch(() => undefined);
    }
  }

  const saveMedia = (bytes: Uint8Array, prefix: string, extension: string) =>
    addFile(`${prefix}-${Date.now()}-${randomBytes(5).toString("hex")}${extension}`, (filePath) =>
      writeFile(filePath, bytes, { flag: "wx" }),
    );

  /** Orders that come together share a look. */
  let looking: Promise<void> | undefined;
  async function lookForRoom() {
    // The name starts with the mark too, so if the process ends before the removal, a later start
    // sweeps the file away.
    const name = unfinished + randomBytes(5).toString("hex");
    const { filePath } = await addFile(name, (part) => writeFile(part, Buffer.alloc(ROOM_BYTES)));
    await removeWork(filePath);
  }

  async function saveOnce(
    key: string | Uint8Array,
    prefix: string,
    save: (prefix: string) => Promise<SavedMediaFile>,
  ): Promise<SavedMediaFile> {
    // The same key and prefix give the same mark, so a repeated call finds the earlier file. save
    // must put the mark and a hyphen first in the name, as saveMedia does with its prefix.
    const marked = `${prefix}-${createHash("sha256").update(key).digest("hex").slice(0, 20)}`;
    const names = await readdir(folder).catch(() => []);
    const name = names.find((one) => one.startsWith(`${marked}-`));
    if (!name) return save(marked);
    const filePath = join(folder, name);
    return { name, filePath, mediaUrl: mediaAddress(name), bytes: (await stat(filePath)).size };
  }

  async function serve(request: Request): Promise<Response> {
    // Decoding comes before basename, so an encoded slash counts as a separator and is cut off
    // with what precedes it.
    const name = basename(decodeURIComponent(new URL(request.url).pathname));
    const file = join(folder, name);
    const stats = await stat(file).catch(() => undefined);
    if (!stats?.isFile()) return new Response("Not found", { status: 404 });

    const total = stats.size;
    const headers: Record<string, string> = {
      "Access-Control-Allow-Origin": "*",
      "Content-Type": TYPES[extname(name).toLowerCase()] ?? "application/octet-stream",
      // Without it a media element neither seeks nor starts before it has the whole file.
      "Accept-Ranges": "bytes",
      "Cache-Control": "no-store",
    };
    if (headers["Content-Type"] === TYPES[".svg"]) headers["Content-Security-Policy"] = DRAWING_POLICY;
    const range = rangeOf(request.headers.get("range"), total);
    if (range === "outside") {
      return new Response(null, {
        status: 416,
        headers: { ...headers, "Content-Range": `bytes */${total}` },
      });
    }
    // Both ends are inclusive, hence the + 1 below. An empty file gives end -1 and length 0, and
    // is answered without opening a stream.
    const part = range === "none" ? { start: 0, end: total - 1 } : range;
    const length = part.end - part.start + 1;
    headers["Content-Length"] = String(length);
    if (range !== "none") headers["Content-Range"] = `bytes ${part.start}-${part.end}/${total}`;
    const body =
      request.method === "HEAD" || length === 0 ? null : Readable.toWeb(createReadStream(file, part));
    return new Response(body as ReadableStream | null, { status: range === "none" ? 200 : 206, headers });
  }

  return {
    mediaDir: () => folder,
    addFile,
    saveMedia,
    saveOnce,
    // Clearing the promise once it settles lets the next order look anew; a failure reaches those
    // who shared it but is not kept.
    requireRoom: () =>
      (looking ??= lookForRoom().finally(() => {
        looking = undefined;
      })),
    serveMedia: (request: Request) =>
      serve(request).catch(() => new Response("Bad request", { status: 400 })),
  };
}
