import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { basename, isAbsolute, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { trimmedText } from "../../common/values";

const INLINE_TYPES: Record<string, string> = { jpeg: ".jpg", webp: ".webp", gif: ".gif" };

const existing = (path: string) => (path && existsSync(path) ? resolve(path) : "");

/** Writes a file for sending into the media folder, where it stays. */
export function writeOutgoing(
  mediaDir: string,
  prefix: string,
  ending: string,
  content: string | Buffer,
): string {
  mkdirSync(mediaDir, { recursive: true });
  for (let time = Date.now(); ; time += 1) {
    const path = join(mediaDir, `${prefix}-${time.toString(36)}${ending}`);
    if (existsSync(path)) continue;
    writeFileSync(path, content);
    return path;
  }
}

/** Only the last part of an address counts, so none leads out of the media folder. */
function storedFile(src: string, mediaDir: string): string {
  try {
    const name = /^kelvo-media:\/\//i.test(src) && basename(decodeURIComponent(new URL(src).pathname));
    return name && name !== ".." ? existing(join(mediaDir, name)) : "";
  } catch {
    return "";
  }
}

/** The file on this computer that a node shows; empty when there is none. */
export function resolveNodeLocalFile(node: { path?: string; src?: string }, mediaDir: string): string {
  const src = trimmedText(node.src);
  // In older projects a card that was drawn anew still has the path of its first picture.
  const own = storedFile(src, mediaDir) || existing(trimmedText(node.path));
  if (own) return own;
  const [, type, data] = /^data:image\/([a-z0-9.+-]+);base64,([a-z0-9+/=]+)$/i.exec(src) ?? [];
  if (type) {
    return writeOutgoing(
      mediaDir,
      "wx-node",
      INLINE_TYPES[type.toLowerCase()] ?? ".png",
      Buffer.from(data, "base64"),
    );
  }
  try {
    if (/^file:\/\//i.test(src)) return existing(fileURLToPath(src));
  } catch {
    return "";
  }
  return isAbsolute(src) ? existing(src) : "";
}
