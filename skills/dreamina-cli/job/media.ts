/*
 * Recognises finished media by content as well as by name, and computes file digests. The
 * operation decides whether a video or an image is expected, and the leading bytes must then match
 * a format of that kind.
 */
import { createHash } from "node:crypto";
import { closeSync, createReadStream, openSync, readSync } from "node:fs";
import { extname } from "node:path";
import { isFile } from "../../_shared/files";

/** The first sixteen bytes, each read as one letter. */
const MEDIA = [
  { kind: "video", extensions: [".mp4", ".mov"], head: /^.{4}ftyp/s },
  { kind: "video", extensions: [".webm"], head: /^\x1a\x45\xdf\xa3/ },
  { kind: "image", extensions: [".png"], head: /^\x89PNG\r\n\x1a\n/ },
  { kind: "image", extensions: [".jpg", ".jpeg"], head: /^\xff\xd8\xff/ },
  { kind: "image", extensions: [".webp"], head: /^RIFF.{4}WEBP/s },
];

/**
 * `image2video` gives video, while `image_upscale` gives image.
 */
export const kindOf = (operation: string) => (operation.endsWith("video") ? "video" : "image");
export const extensionOf = (file: string) => extname(file).toLowerCase();

/** The extensions that fit a file's content, when it is what the operation makes. */
export function fittingExtensions(file: string, operation: string): string[] {
  if (!isFile(file)) return [];
  const bytes = Buffer.alloc(16);
  const handle = openSync(file, "r");
  try {
    // A file shorter than sixteen bytes fits no format.
    if (readSync(handle, bytes) < bytes.length) return [];
  } finally {
    closeSync(handle);
  }
  return (
    MEDIA.find(({ kind, head }) => kind === kindOf(operation) && head.test(bytes.toString("latin1")))
      ?.extensions ?? []
  );
}

/**
 * Formats in one entry share their extensions, so `ftyp` content passes as `.mp4` or `.mov` but
 * not as `.webm`.
 */
export const isResultOf = (file: string, operation: string) =>
  fittingExtensions(file, operation).includes(extensionOf(file));

export async function fileDigest(file: string): Promise<string> {
  const hash = createHash("sha256");
  // Reading in chunks keeps a large video from being held in memory whole.
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest("hex");
}
