import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { isAbsolute, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { removeWork, temporaryFile } from "../base/work-files";
import { mediaFile } from "../gateway/local-paths";
import { type Fetch, fetchFile } from "./fetch-file";

export interface MaterialOptions {
  mediaDir: () => string;
  /** The local file of a character-gallery address. */
  galleryFile(address: string): Promise<string>;
  fetch?: Fetch;
  /** Relative paths are looked up here first. */
  appDir?: string;
  /** How much of the web is fetched, and how long that may take. */
  downloadMax?: number;
  downloadMs?: number;
}

export interface Material {
  filePath: string;
  /** A copy made for the caller, who deletes it. */
  temp: boolean;
}

const pictureExtension = (type: string) =>
  [".png", ".webp", ".gif"].find((extension) => type.includes(extension.slice(1))) ?? ".jpg";

export type Materials = ReturnType<typeof createMaterials>;

/** Finds the local file behind any address by which people and models name a medium. */
export function createMaterials(options: MaterialOptions) {
  const { mediaDir, galleryFile, fetch: request = fetch, appDir = process.cwd() } = options;
  const { downloadMax = 100 * 1024 ** 2, downloadMs = 45_000 } = options;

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
    const filePath = await fetchFile(address, {
      fetch: request,
      timeout: downloadMs,
      maxBytes: downloadMax,
      fileFor: (type) => temporaryFile("see", type.includes("video") ? ".mp4" : pictureExtension(type)),
    });
    return { filePath, temp: true };
  }

  async function materialToLocalFile(value: string): Promise<Material | null> {
    if (/^kelvo-gallery:\/\//i.test(value)) return { filePath: await galleryFile(value), temp: false };
    if (/^https?:\/\//i.test(value)) return download(value);
    const data = /^data:([^;,]*)[^,]*;base64,/i.exec(value);
    if (data) {
      const type = data[1].toLowerCase();
      const extension = /mp4|quicktime|webm/.test(type) ? ".mp4" : pictureExtension(type);
      const filePath = temporaryFile("see", extension);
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
      if (material.temp) await removeWork(material.filePath);
    }
  }

  return { localMediaPath, materialToLocalFile, withMaterial };
}
