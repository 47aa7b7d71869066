/*
 * Turns what a caller names as files to upload into absolute paths with name and size, or throws a
 * message for the user. An entry may be a plain path, a file address or an address in the media
 * library; `pathOf` reduces all three to a path, which is then judged by `outboundHarm` and only
 * after that looked up on disk. Lists from an agent and files picked by a person take the same
 * way, with different limits.
 */
import { statSync } from "node:fs";
import { basename, extname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { trimmedText } from "../../../common/values";
import { type OutboundPlaces, outboundHarm } from "../../workspace/outbound-paths";
import { withoutControls } from "../addresses";

const MAX_UPLOAD_FILES = 20;
const MAX_UPLOAD_FILE_BYTES = 500 * 1024 ** 2;

/**
 * Lower case and with the dot, as they are compared with a lowered `extname`. No extension stands
 * under two kinds, so the order of the kinds decides nothing.
 */
export const KIND_EXTENSIONS = {
  video: [".mp4", ".mov", ".webm", ".m4v", ".avi", ".mkv"],
  image: [".png", ".jpg", ".jpeg", ".webp", ".gif", ".bmp", ".svg"],
  audio: [".mp3", ".wav", ".m4a", ".aac", ".ogg", ".flac"],
};
export type UploadKind = keyof typeof KIND_EXTENSIONS;
const KINDS = Object.keys(KIND_EXTENSIONS) as UploadKind[];

export interface ResolvedUploadFile {
  filePath: string;
  fileName: string;
  bytes: number;
}

/**
 * The library is flat: an address has to come down to one bare file name, which is joined to
 * `mediaDir`.
 */
function mediaFile(entry: string, mediaDir = ""): string {
  if (!mediaDir) throw new Error("媒体库目录未配置，无法解析 kelvo-media:// 素材");
  const illegal = new Error(`非法的媒体库地址：${entry}`);
  let host: string;
  let name: string;
  // A broken escape makes `decodeURIComponent` throw and a malformed address makes `URL` throw;
  // both end as the same `illegal` error.
  try {
    // Parsing would take such a step away unseen.
    if (/(?:^|[\\/])\.\.(?:[\\/]|$)/.test(decodeURIComponent(entry))) throw illegal;
    const address = new URL(entry);
    host = address.host.toLowerCase();
    name = decodeURIComponent(address.pathname).replace(/^\/+/, "");
  } catch {
    throw illegal;
  }
  // With three slashes the host is empty and "media" is the first step of the path: "media/a.png"
  // becomes "a.png". Any other host is refused.
  if (!host && /^media\//i.test(name)) name = name.slice("media/".length);
  else if (host !== "media") throw illegal;
  // Checked after decoding, so that "sub%2Fa.png" is seen as "sub/a.png" and refused.
  if (!name || /\.\.|[\\/]/.test(name)) throw new Error(`非法的媒体库文件名：${entry}`);
  return join(mediaDir, name);
}

function pathOf(entry: string, mediaDir?: string): string {
  if (/^kelvo-media:\/\//i.test(entry)) return mediaFile(entry, mediaDir);
  if (/^file:\/\//i.test(entry)) {
    try {
      return fileURLToPath(entry);
    } catch {
      throw new Error(`非法的 file:// 路径：${entry}`);
    }
  }
  // A scheme needs at least two letters here, so a drive letter such as "C:" still counts as a
  // path.
  if (!/^[a-z][a-z\d+.-]{1,15}:\/\//i.test(entry)) return entry;
  throw new Error(`暂不支持直接上传远程协议地址（请先下载或导入画布后再上传）：${entry}`);
}

export interface UploadLimits {
  /** A person has chosen the file, and no agent. */
  isPicked?: boolean;
  /**
   * Infinity lifts the limit; an empty file is refused all the same.
   */
  maxBytes?: number;
}

/** The file that an entry means, if it may leave this computer. */
export function resolveUploadFilePath(
  given: unknown,
  places: OutboundPlaces,
  { isPicked, maxBytes = MAX_UPLOAD_FILE_BYTES }: UploadLimits = {},
): ResolvedUploadFile {
  const entry = withoutControls(given);
  if (!entry) throw new Error("上传文件路径不能为空");
  // Relative paths start from the working directory of the process. The result is also the key by
  // which duplicates are found.
  const filePath = resolve(pathOf(entry, places.mediaDir));
  const fileName = basename(filePath);
  const harm = outboundHarm(filePath, places, isPicked);
  if (harm === "stores") throw new Error("出于安全限制，不允许上传软件内部配置或 Cookie 数据文件");
  if (harm === "name") throw new Error(`出于安全限制，禁止上传敏感配置文件（${fileName}）`);
  if (harm === "folder") throw new Error("出于安全限制，禁止上传敏感凭证目录内的文件");

  let stats: ReturnType<typeof statSync>;
  try {
    // Follows links, so type and size are those of the target.
    stats = statSync(filePath);
  } catch {
    throw new Error(`找不到要上传的文件：${entry}`);
  }
  if (!stats.isFile()) throw new Error(`上传目标不是有效文件（不支持目录）：${entry}`);
  const bytes = Number(stats.size);
  if (bytes === 0) throw new Error(`上传文件为空（0 字节）：${fileName}`);
  if (bytes > maxBytes) {
    throw new Error(`文件「${fileName}」体积（${Math.round(bytes / 1024 ** 2)}MB）超过 500MB 上限`);
  }
  return { filePath, fileName, bytes };
}

/** Each file once, in the order given; one that is refused refuses all. */
export function resolveUploadFiles(
  given: unknown,
  places: OutboundPlaces,
  limits?: UploadLimits,
): ResolvedUploadFile[] {
  // Takes a single entry as well as a list. The count below is taken before duplicates are
  // removed, so 21 times the same file is too many.
  const entries = given ? [given].flat() : [];
  if (entries.length === 0) throw new Error("请传入要上传的文件路径或 kelvo-media:// 地址");
  if (entries.length > MAX_UPLOAD_FILES) throw new Error(`单次最多上传 ${MAX_UPLOAD_FILES} 个文件`);
  const files = entries.map((entry) => resolveUploadFilePath(entry, places, limits));
  // A Map keeps the place of a key's first entry: a, b, a gives a, b.
  return [...new Map(files.map((file) => [file.filePath, file])).values()];
}

/** The paths of files that a person gives to a page itself. How large a film may be then is for the site to say. */
export const pickedPaths = (paths: string[], places: OutboundPlaces) =>
  paths.map((path) => resolveUploadFilePath(path, places, { isPicked: true, maxBytes: Infinity }).filePath);

/** Undefined when the files are not all of one kind. */
export function inferUploadAcceptKind(paths: string[], explicit?: string): UploadKind | undefined {
  const isOf = (kind: UploadKind) => (path: string) =>
    KIND_EXTENSIONS[kind].includes(extname(path).toLowerCase());
  // A kind that is named wins over the extensions. Otherwise "a.mp4" with "b.MOV" is video, and
  // "a.mp4" with "b.png" is undefined. The length is checked because `every` holds for an empty
  // list, which would make it video.
  return (
    KINDS.find((kind) => kind === trimmedText(explicit).toLowerCase()) ??
    KINDS.find((kind) => paths.length > 0 && paths.every(isOf(kind)))
  );
}
