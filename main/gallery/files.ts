/*
 * Turns a gallery address into the path of a local file and serves that file as a response. The
 * address decides the way: web pictures are downloaded once into a cache folder, custom ones come
 * from the user's own images, and asset ones from the stock folder. Callers who want the same
 * remote picture at once share one download through a map. The serving side uses the same lookup,
 * so both obey the same limits.
 */
import { createHash, randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import { Readable } from "node:stream";
import { reasonOf } from "../../common/values";
import type { SchemeHandler } from "../../host";
import { moveDownload } from "../base/json-files";
import { removeWork } from "../base/work-files";
import { type Fetch, fetchFile } from "../media/fetch-file";

export interface GalleryFilesOptions {
  userData: string;
  /** The folder of what comes with the program. */
  stockDir: string;
  /** From these alone pictures are fetched. */
  hosts: readonly string[];
  fetch: Fetch;
}

export const CUSTOM_FOLDER = "gallery-custom";
const REMOTE_MAX = 40 * 1024 ** 2;
const REMOTE_MS = 45_000;

/**
 * Used twice: for the content type of an answer, and for which endings a cached remote file may
 * keep.
 */
const TYPES: Record<string, string> = {
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".png": "image/png",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".json": "application/json",
};

/**
 * A missing file, a folder and an empty file all give 0, so callers treat them alike as not there.
 */
const sizeOf = (file: string) =>
  stat(file).then(
    (stats) => (stats.isFile() ? stats.size : 0),
    () => 0,
  );

/** The pictures behind gallery addresses. Whatever a canvas or a model names, only pictures are found. */
export function createGalleryFiles({ userData, stockDir, hosts, fetch }: GalleryFilesOptions) {
  // Downloads under way, by the file they will become.
  const fetching = new Map<string, Promise<string>>();

  async function customFile(path: string): Promise<string> {
    // One plain name with one ending: without slashes or further dots it cannot lead out of the
    // images folder.
    const [, name] = /^images\/([\w-]+\.\w+)$/.exec(path) ?? [];
    if (!name) throw new Error("非法的自定义图库路径");
    const file = join(userData, CUSTOM_FOLDER, "images", name);
    if ((await sizeOf(file)) === 0) throw new Error("自定义图库文件不存在");
    return file;
  }

  async function download(address: string, folder: string, file: string): Promise<string> {
    await mkdir(folder, { recursive: true });
    // Written under a random name first, because remoteFile takes any file with content under the
    // final name as complete.
    const partial = await fetchFile(address, {
      // Another host may stand behind a redirect.
      fetch: (target, init) => fetch(target, { ...init, redirect: "error" }),
      timeout: REMOTE_MS,
      maxBytes: REMOTE_MAX,
      fileFor: () => join(folder, `${randomUUID()}.part`),
    });
    try {
      if ((await sizeOf(partial)) === 0) throw new Error(`远程图片为空: ${address}`);
      await moveDownload(partial, file);
    } finally {
      // Runs after success and failure alike.
      await removeWork(partial);
    }
    return file;
  }

  async function remoteFile(address: string): Promise<string> {
    const url = URL.canParse(address) ? new URL(address) : undefined;
    // Addresses with http also come this far and are refused here.
    if (url?.protocol !== "https:") throw new Error("无效的远程图库地址");
    if (!hosts.includes(url.hostname)) throw new Error(`不允许访问该图库域名: ${url.hostname}`);
    const folder = join(userData, "gallery-cache/_remote");
    const extension = extname(url.pathname).toLowerCase();
    // The parsed address with its query is hashed, so ?v=1 and ?v=2 are two files, while a direct
    // and a wrapped form of one address share a file.
    const name = createHash("sha256").update(url.href).digest("hex");
    // An ending outside TYPES becomes .jpg, which also sets the content type later: /a.png stays
    // .png, /a.php turns into .jpg.
    const file = join(folder, name + (TYPES[extension] ? extension : ".jpg"));
    if ((await sizeOf(file)) > 0) return file;
    // No await stands between looking up and setting, so two callers cannot both start. A failed
    // download leaves the map too, and the next call tries again.
    const running =
      fetching.get(file) ?? download(url.href, folder, file).finally(() => fetching.delete(file));
    fetching.set(file, running);
    return running;
  }

  /** The local file of a gallery address. */
  async function ensureCachedFile(given: string): Promise<string> {
    const address = given.trim();
    if (!address) throw new Error("缺少图库参考图地址");
    if (/^https?:/i.test(address)) return remoteFile(address);
    const [, host = "", rest = address] = /^kelvo-gallery:\/\/([^/?#]*)(.*)$/is.exec(address) ?? [];
    if (host.toLowerCase() === "remote") {
      return remoteFile(new URLSearchParams(rest.slice(rest.indexOf("?") + 1)).get("url") ?? "");
    }
    // Query and fragment go before decoding, so an encoded question mark stays part of the path.
    let path = rest.replace(/[?#].*$/s, "");
    try {
      path = decodeURIComponent(path).replace(/^\/+/, "");
    } catch {
      // Then it names no file either.
    }
    if (host.toLowerCase() === "custom") return customFile(path);
    // Tested on the decoded path, so an encoded ../ does not fit either.
    const isStock = host.toLowerCase() === "asset" && /^(?:\w+\/[\w-]+\.webp|data\/[\w-]+\.json)$/.test(path);
    if (isStock && (await sizeOf(join(stockDir, path))) > 0) return join(stockDir, path);
    throw new Error(`图库资源拉取失败: ${path}`);
  }

  const serve: SchemeHandler = async (request) => {
    const open = { "access-control-allow-origin": "*" };
    try {
      const file = await ensureCachedFile(request.url);
      const headers = {
        ...open,
        "content-type": TYPES[extname(file)] ?? "application/octet-stream",
        "content-length": String(await sizeOf(file)),
        "cache-control": "private, max-age=31536000, immutable",
      };
      // HEAD gets the same headers without the file being opened.
      const body = request.method === "HEAD" ? null : Readable.toWeb(createReadStream(file));
      return new Response(body as ReadableStream | null, { headers });
    } catch (error) {
      const message = reasonOf(error);
      // Every failure becomes a 404 with its reason as the body, and carries the open header so
      // that a page of another origin can read it.
      return new Response(message, { status: 404, headers: open });
    }
  };

  return { stockDir, ensureCachedFile, serve };
}
