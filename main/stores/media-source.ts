/*
 * Turns an address from a canvas record into media with a size and an extension. Data addresses
 * and web downloads end up in memory, while local files stay on disk and are returned by path.
 * Local paths must lie in the media folder or one of the given roots. An address that leads
 * nowhere gives null, whereas a failed download throws; trying a record's addresses in turn holds
 * such an error back until none of them works.
 */
import { open } from "node:fs/promises";
import { basename, extname, isAbsolute, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { failureOf } from "../../common/values";
import { MIME_TO_EXT, sniffMediaExtension } from "../base/file-kinds";
import { contains } from "../workspace/paths";

/**
 * In milliseconds; the signal covers reading the body as well as waiting for the response.
 */
const FETCH_LIMIT = 30_000;

/** The bytes behind an address: in memory, or still in the file that holds them. */
export type MediaSource = { ext: string; size: number } & ({ buffer: Buffer } | { file: string });

export interface MediaPlaces {
  mediaDir: string;
  /** The folders outside the media folder from which files may be taken. */
  roots: string[];
}

/**
 * The declared type comes first here, then the signature, then the caller's extension. Parameters
 * are cut off: "image/png; charset=x" is looked up as "image/png".
 */
const fromBuffer = (buffer: Buffer, declared: string, otherwise = ""): MediaSource => {
  const type = declared.split(";")[0].trim().toLowerCase();
  const ext = MIME_TO_EXT[type] ?? sniffMediaExtension(buffer) ?? (otherwise || ".bin");
  return { buffer, size: buffer.length, ext };
};

/** The file's signature wins over its name, which anybody may have chosen. */
async function fromFile(path: string): Promise<MediaSource | null> {
  const file = await open(path, "r").catch(() => null);
  if (!file) return null;
  try {
    const stats = await file.stat();
    // Opening a folder can succeed on some systems, so the kind is checked on the open handle.
    if (!stats.isFile()) return null;
    // A file of 5 bytes gets a head of 5, so no padding zeros reach the signature check.
    const head = Buffer.alloc(Math.min(12, stats.size));
    await file.read(head, 0, head.length, 0);
    const ext = sniffMediaExtension(head) ?? (extname(path).toLowerCase() || ".bin");
    return { file: path, size: stats.size, ext };
  } finally {
    await file.close();
  }
}

async function fromWeb(address: string): Promise<MediaSource | null> {
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(FETCH_LIMIT) });
    if (!response.ok) return null;
    const declared = response.headers.get("content-type") ?? "";
    const buffer = Buffer.from(await response.arrayBuffer());
    return fromBuffer(buffer, declared, extname(new URL(address).pathname).toLowerCase());
  } catch (error) {
    // fetch reports network trouble with a general message and puts the real reason, such as
    // ECONNREFUSED, in the cause.
    const { cause, message } = failureOf(error);
    throw new Error(`素材下载失败：${failureOf(cause).code ?? failureOf(cause).message ?? message}`);
  }
}

/** Finds what a canvas knows by this address; nothing for what is missing or lies outside the places. */
export async function resolveMediaSource(
  given: string,
  { mediaDir, roots }: MediaPlaces,
): Promise<MediaSource | null> {
  const address = given.trim();
  if (!address) return null;
  const data = /^data:([^;,]*)(?:;[^;,]*)*;base64,/i.exec(address);
  if (data) return fromBuffer(Buffer.from(address.slice(data[0].length), "base64"), data[1]);
  if (/^https?:\/\//i.test(address)) return fromWeb(address);

  const inMedia = async (name: string) => {
    // join resolves any ".." first, so contains judges the path that would really be opened.
    const path = join(mediaDir, name);
    return mediaDir && name && contains(mediaDir, path) ? fromFile(path) : null;
  };
  const baseInMedia = (path: string) => {
    const base = basename(path);
    // These two would name a folder, not a file in it.
    return base === "." || base === ".." ? null : inMedia(base);
  };
  if (/^kelvo-media:/i.test(address)) {
    const { host, pathname } = new URL(address);
    const name = decodeURIComponent(`${host}${pathname}`).replace(/^\/+/, "");
    return (await inMedia(name)) ?? baseInMedia(name);
  }

  const path = /^file:\/\//i.test(address) ? fileURLToPath(address) : address;
  // Of a relative path just the last part counts: "out/a.png" is looked for as "a.png" in the
  // media folder.
  if (!isAbsolute(path)) return baseInMedia(path);
  // Empty folder settings are skipped, so they allow nothing.
  const isAllowed = [mediaDir, ...roots].some((folder) => folder && contains(folder, path));
  return isAllowed ? fromFile(resolve(path)) : null;
}

/** The first address of a record that leads to something; a failure counts only when none does. */
export async function resolveMediaBuffer(
  item: { src?: unknown; resolvedMediaUrl?: unknown; url?: unknown; path?: unknown },
  places: MediaPlaces,
): Promise<MediaSource | null> {
  let failure: unknown;
  for (const address of [item.src, item.resolvedMediaUrl, item.url, item.path]) {
    if (typeof address !== "string" || !address.trim()) continue;
    try {
      const source = await resolveMediaSource(address, places);
      // An empty file or body counts as not found, and the next address gets its turn.
      if (source && source.size > 0) return source;
    } catch (error) {
      // The first error is kept: if src fails and url works, nobody hears of it; if nothing works,
      // the error of src is thrown.
      failure ??= error;
    }
  }
  if (failure) throw failure;
  return null;
}
