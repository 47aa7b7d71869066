/*
 * Tells what kind of file something is, in two ways that do not depend on each other: by the
 * extension in its name, or by its first bytes. The second gives an extension, which the first can
 * sort in turn.
 */
import { extname } from "node:path";
import type { FileKind } from "../../common/records/folders";

/**
 * Extensions are in lower case, with their dot and exactly one space between them, as the split
 * below expects.
 */
const KINDS: [FileKind, string][] = [
  ["image", ".png .jpg .jpeg .webp .gif .bmp .avif .svg"],
  ["video", ".mp4 .mov .webm .mkv .m4v .avi"],
  ["audio", ".mp3 .wav .m4a .ogg .aac .flac"],
  ["doc", ".pdf .doc .docx .xls .xlsx .ppt .pptx .rtf .epub .odt .ods .odp"],
  [
    "text",
    ".md .markdown .txt .csv .tsv .json .jsonl .yaml .yml .xml .html .htm .css .js .ts .jsx .tsx .py .srt .vtt .log",
  ],
];
const KIND_OF = new Map(KINDS.flatMap(([kind, list]) => list.split(" ").map((ext) => [ext, kind] as const)));

/**
 * The case of the extension does not matter: "A.JPG" is an image. A name without an extension is
 * "other".
 */
export const classifyFileKind = (path: string): FileKind =>
  KIND_OF.get(extname(path).toLowerCase()) ?? "other";

export const MIME_TO_EXT: Readonly<Record<string, string>> = {
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/jpg": ".jpg",
  "image/webp": ".webp",
  "image/gif": ".gif",
  "image/bmp": ".bmp",
  "image/svg+xml": ".svg",
  "video/mp4": ".mp4",
  "video/webm": ".webm",
  "video/quicktime": ".mov",
  "video/x-matroska": ".mkv",
  "audio/wav": ".wav",
  "audio/x-wav": ".wav",
  "audio/mpeg": ".mp3",
  "audio/mp3": ".mp3",
  "audio/mp4": ".m4a",
  "audio/ogg": ".ogg",
  "audio/aac": ".aac",
};

/** What a file's first bytes say it is; nothing for fewer than twelve. */
export function sniffMediaExtension(bytes: Uint8Array): string | undefined {
  // The checks for RIFF and ftyp read up to the twelfth byte.
  if (bytes.length < 12) return undefined;
  const head = Buffer.from(bytes.subarray(0, 12));
  const starts = (hex: string) => head.toString("hex").startsWith(hex);
  const text = (from: number, to: number) => head.toString("latin1", from, to);
  if (starts("89504e47")) return ".png";
  if (starts("ffd8ff")) return ".jpg";
  if (text(0, 4) === "GIF8") return ".gif";
  if (text(0, 2) === "BM") return ".bmp";
  if (starts("1a45dfa3")) return ".webm";
  // RIFF is only a container; the four letters at byte 8 say what it holds. The space in "AVI " is
  // part of the name.
  const riff = text(0, 4) === "RIFF" && { WEBP: ".webp", WAVE: ".wav", "AVI ": ".avi" }[text(8, 12)];
  if (riff) return riff;
  if (text(0, 3) === "ID3") return ".mp3";
  if (text(0, 4) === "OggS") return ".ogg";
  if (text(4, 8) === "ftyp") {
    // Brands are padded with spaces to four letters, so "qt  " and "M4A " are trimmed and lowered
    // first. Any brand not singled out here counts as .mp4.
    const brand = text(8, 12).trim().toLowerCase();
    if (brand.startsWith("avi")) return ".avif";
    return brand.startsWith("qt") ? ".mov" : brand.startsWith("m4a") ? ".m4a" : ".mp4";
  }
  // The loosest check, so it comes last: an MP3 without an ID3 tag starts with eleven set bits, as
  // in ff fb.
  return head[0] === 0xff && head[1] >= 0xe0 ? ".mp3" : undefined;
}
