import { randomBytes } from "node:crypto";
import { createWriteStream, existsSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { isAbsolute, join, resolve } from "node:path";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { fileURLToPath } from "node:url";
import { mediaFile } from "../gateway/local-paths";
import { networkReason } from "../gateway/network";

export interface MaterialOptions {
  mediaDir: () => string;
  /** The local file of a character-gallery address. */
  galleryFile(address: string): Promise<string>;
  fetch?(address: string, init: RequestInit): Promise<Response>;
  /** Relative paths are looked up here first. */
  appDir?: string;
}

export interface Material {
  filePath: string;
  /** A copy made for the caller, who deletes it. */
  temp: boolean;
}

const DOWNLOAD_MS = 45_000;
const DOWNLOAD_MAX = 100 * 1024 * 1024;

export const temporaryFile = (prefix: string, extension: string) =>
  join(tmpdir(), `${prefix}-${Date.now()}-${randomBytes(4).toString("hex")}${extension}`);

const pictureExtension = (type: string) =>
  [".png", ".webp", ".gif"].find((extension) => type.includes(extension.slice(1))) ?? ".jpg";

/** Fails as soon as more has come than anybody may send. */
function sizeLimit() {
  let bytes = 0;
  return new Transform({
    transform(chunk: Buffer, _, done) {
      bytes += chunk.length;
      if (bytes > DOWNLOAD_MAX) done(new Error("素材超过 100 MB"));
      else done(null, chunk);
    },
  });
}

export type Materials = ReturnType<typeof createMaterials>;

/** Finds the local file behind any address by which people and models name a medium. */
export function createMaterials(options: MaterialOptions) {
  const { mediaDir, galleryFile, fetch: request = fetch, appDir = process.cwd() } = options;

  /** Null when the value names no file; a media address names one that may be gone. */
  function localMediaPath(value: string): string | null {
    try {
      if (value.startsWith("kelvo-media://")) return mediaFile(value, mediaDir());
      if (value.startsWith("file://")) return fileURLToPath(value);
    } catch {
      return null;
    }
    if (isAbsolute(value)) return existsSync(value) ? value : null;
    if (!value.includes("/") && !/^\.{1,2}\\/.test(value)) return null;
    const candidates = [resolve(appDir, value), resolve(mediaDir(), value.replace(/^\.?[\\/]/, ""))];
    return candidates.find((file) => existsSync(file)) ?? null;
  }

  async function download(address: string): Promise<Material> {
    const signal = AbortSignal.timeout(DOWNLOAD_MS);
    const failed = (error: unknown) => (signal.aborted ? new Error("素材下载超时") : error);
    const response = await request(address, { signal }).catch((error) => {
      throw failed(new Error(`下载失败${networkReason(error)}`));
    });
    if (!response.ok || !response.body) {
      response.body?.cancel().catch(() => undefined);
      const { status } = response;
      throw Object.assign(new Error(`下载失败 HTTP ${status}`), { status });
    }
    const [type] = (response.headers.get("content-type") ?? "").toLowerCase().split(";");
    const filePath = temporaryFile("kelvo-see", type.includes("video") ? ".mp4" : pictureExtension(type));
    try {
      const body = Readable.fromWeb(response.body as import("node:stream/web").ReadableStream);
      await pipeline(body, sizeLimit(), createWriteStream(filePath, { flags: "wx" }), { signal });
    } catch (error) {
      await rm(filePath, { force: true });
      throw failed(error);
    }
    return { filePath, temp: true };
  }

  async function materialToLocalFile(value: string): Promise<Material | null> {
    if (/^kelvo-gallery:\/\//i.test(value)) return { filePath: await galleryFile(value), temp: false };
    if (/^https?:\/\//i.test(value)) return download(value);
    const data = /^data:([^;,]*)[^,]*;base64,/i.exec(value);
    if (data) {
      const type = data[1].toLowerCase();
      const extension = /mp4|quicktime|webm/.test(type) ? ".mp4" : pictureExtension(type);
      const filePath = temporaryFile("kelvo-see", extension);
      await writeFile(filePath, Buffer.from(value.slice(data[0].length), "base64"), { flag: "wx" });
      return { filePath, temp: true };
    }
    const filePath = localMediaPath(value);
    return filePath ? { filePath, temp: false } : null;
  }

  /** Works on the file behind an address; null when there is none. Copies are gone afterwards, whatever happened. */
  async function withMaterial<Result>(value: string, work: (filePath: string) => Promise<Result>) {
    const material = await materialToLocalFile(value);
    if (!material || !existsSync(material.filePath)) return null;
    try {
      return await work(material.filePath);
    } finally {
      if (material.temp) await rm(material.filePath, { force: true }).catch(() => undefined);
    }
  }

  return { localMediaPath, materialToLocalFile, withMaterial };
}
