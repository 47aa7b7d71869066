import type { SavedMediaFile } from "../gateway";

/** What a file is to the canvas, told by its extension. */
export type ImportKind = "image" | "video" | "audio" | "document";

const EXTENSIONS: Record<Exclude<ImportKind, "document">, string[]> = {
  video: ["mp4", "mov", "m4v", "webm", "mkv", "avi", "flv"],
  image: ["png", "jpg", "jpeg", "webp", "gif", "bmp", "avif", "svg"],
  audio: ["mp3", "wav", "m4a", "aac", "ogg", "flac"],
};
export const MEDIA_EXTENSIONS: Readonly<Record<MediaFileKind, readonly string[]>> = EXTENSIONS;
export type MediaFileKind = keyof typeof EXTENSIONS;

const KIND_OF = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, list]) => list.map((one) => [one, kind as MediaFileKind])),
);

/** Nothing for a file that is no picture, film or sound. */
export const mediaKindOf = (name: string): MediaFileKind | undefined =>
  KIND_OF.get(name.slice(name.lastIndexOf(".") + 1).toLowerCase());

/** What scanners write. No page can show it, so it comes in as a PNG. */
export const isTiff = (name: string) => /\.tiff?$/i.test(name);

/** The photos of some phones. Neither the page nor a model can open them, whatever type a system gives them. */
export const isHeic = ({ name, type }: { name: string; type?: string }) =>
  /\.hei[cf]$/i.test(name) || /^image\/hei[cf]/i.test(type ?? "");
export const HEIC_REFUSED = "HEIC 照片打不开，请先另存为 JPG 再添加";

export interface SaveMediaRequest {
  /** Bytes, a data address or base64. */
  data: Uint8Array | ArrayBuffer | string;
  prefix?: string;
  ext?: string;
}

/** One file that came in, or why it did not. */
export type ImportedItem =
  | { ok: true; name: string; kind: MediaFileKind; fileName: string; bytes: number; mediaUrl: string }
  | { ok: true; name: string; kind: "document"; docKind: string; bytes: number; text: string }
  | { ok: false; name: string; kind?: ImportKind; error: string };

export type ImportedFile =
  | {
      ok: true;
      path: string;
      name: string;
      fileName: string;
      bytes: number;
      kind: MediaFileKind | "other";
      mediaUrl: string;
    }
  | { ok: false; path: string; name: string; error: string };

export interface PickedFiles {
  canceled: boolean;
  files: { path: string; name: string; bytes: number; kind: MediaFileKind | "other" }[];
}

export interface ExportRequest {
  /** A data address, a media address or the name of a file in the media folder. */
  url?: string;
  name?: string;
  fileName?: string;
  mime?: string;
  defaultDir?: string;
}

export interface ExportedFile {
  filePath: string;
  name: string;
  bytes: number;
}

export type LivePhotoTarget = "google" | "apple";

export interface LivePhotoRequest {
  /** Addresses of the picture and of the film that begins with it. */
  still: string;
  video: string;
  /** One JPEG with the film behind it, a JPEG and a MOV that belong together, or all three. */
  target?: LivePhotoTarget | "both";
  /** How much of the film the photo plays. */
  seconds?: number;
  name: string;
}

export interface LivePhoto {
  seconds: number;
  /** Of the film. */
  size: { width: number; height: number };
  /** `paired`: useless without the picture before it. */
  outputs: (SavedMediaFile & { target: LivePhotoTarget; paired?: true })[];
}

export interface ExportLiveRequest {
  items: { path?: string; url?: string; name: string }[];
  defaultDir?: string;
}

export interface MuxRequest {
  video: string;
  source: string;
  seconds?: number;
}
export type MuxedVideo = SavedMediaFile & { seconds: number; trimmed: boolean };

export type LinkRoute = "gateway" | "page" | "yt-dlp" | "direct";

/** A share link and what stands behind it; nothing is downloaded yet. */
export interface ResolvedLink {
  ok: true;
  platform: string;
  via: LinkRoute;
  title: string;
  author: string;
  durationSec: number | null;
  directUrl: string;
  referer: string;
  coverUrl?: string;
  /** A note of pictures, whose addresses are `images`. */
  isImage?: boolean;
  images?: string[];
}

export interface DownloadedLink {
  mediaUrl: string;
  name: string;
  bytes: number;
  title: string;
  author: string;
  durationSec: number | null;
  platform: string;
  sourceUrl: string;
  kind?: "image";
  images?: { mediaUrl: string; name: string; bytes: number }[];
}

export interface YtdlpState {
  installed: boolean;
  path: string;
  installing: boolean;
  downloaded: boolean;
  bytes: number;
}

/** The settings of the link service, without its key. */
export interface LinkServiceStatus {
  /** Links can be resolved by a service. */
  hasKey: boolean;
  /** The service is the gateway's own. */
  gateway: boolean;
  gatewayUrl: string;
  keyHint: string;
  keySource: "stored" | "env" | "none";
  baseUrl: string;
  mainland: boolean;
  /** The two lines that a user can choose between. */
  lines: { standard: string; mainland: string };
}

export interface LinkServiceCheck {
  ok: true;
  via: "gateway";
  email: string;
  quota: unknown;
  balance: number | null;
  plan: string;
}

export interface ClipboardData {
  text: string;
  html: string;
  image: { base64: string; mime: "image/png" } | null;
  files: { path: string; name: string; bytes: number; kind: ImportKind }[];
}

export type ClipboardWrite = string | { text?: string; html?: string; image?: string };
export type ClipboardWritten =
  | { kind: "image"; width: number; height: number }
  | { kind: "html"; length: number; htmlLength: number }
  | { kind: "text"; length: number };

export interface DocumentText {
  text: string;
  kind: "text" | "pdf" | "docx" | "pptx" | "xlsx";
  extension: string;
  bytes: number;
}
