import { realpathSync, statSync } from "node:fs";
import { extname, join, sep } from "node:path";
import { Refusal } from "./records";

const EXTENSIONS = new Set(
  ".png .jpeg .jpg .webp .gif .bmp .avif .mp4 .mov .m4v .webm .mp3 .wav .m4a .aac .flac .ogg".split(" "),
);
const isMedia = (name: string) => EXTENSIONS.has(extname(name).toLowerCase());

function nameOf(address: unknown): string {
  const url = typeof address === "string" && URL.canParse(address) ? new URL(address) : undefined;
  const extras = url && [url.port, url.search, url.hash, url.username, url.password].some(Boolean);
  if (url?.protocol !== "kelvo-media:" || url.host !== "media" || extras) {
    throw new Refusal("请先把素材导入 Kelvo 本地媒体库");
  }
  try {
    return decodeURIComponent(url.pathname.replace(/^\//, ""));
  } catch {
    throw new Refusal("素材名称无效");
  }
}

/**
 * The file behind a media address. Outside agents choose what is uploaded and exported, so the address must name a
 * medium in the library itself: no other file, not even through a link.
 */
export function localMediaPath(address: unknown, mediaDir: string): string {
  const name = nameOf(address);
  if (!name || /[\\/:\u0000-\u001f]/.test(name) || !isMedia(name)) throw new Refusal("素材类型或名称无效");
  let file: string;
  let isInside: boolean;
  try {
    const folder = realpathSync(mediaDir);
    file = realpathSync(join(folder, name));
    isInside = file.startsWith(`${folder}${sep}`) && isMedia(file) && statSync(file).isFile();
  } catch {
    throw new Refusal("Kelvo 媒体库中的素材文件不可用");
  }
  if (!isInside) throw new Refusal("只允许使用 Kelvo 媒体库中的本地文件");
  return file;
}
