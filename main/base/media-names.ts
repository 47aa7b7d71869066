import { randomBytes } from "node:crypto";

/** "2026-01-02T03:04:05Z" is "20260102030405". */
const stamp = () => new Date().toISOString().replace(/\D/g, "").slice(0, 14);

function extensionOf(extension: string): string {
  const lower = extension.toLowerCase();
  if (lower === ".m4v" || !/^\.[a-z0-9]{2,5}$/.test(lower)) return ".mp4";
  return lower;
}

/** A name that no file of the media folder bears yet, and that every system can store. */
export function mediaName(prefix: string, extension: string): string {
  const clean = prefix
    .replace(/[^\w.\u4e00-\u9fff-]+/g, "-")
    .replace(/-+/g, "-")
    .replace(/^[.-]+|[.-]+$/g, "")
    .slice(0, 48);
  return `${clean || "media"}-${stamp()}-${randomBytes(3).toString("hex")}${extensionOf(extension)}`;
}

/** A file name as the user gave it, without what no system can store. */
export const fileNameFrom = (name: string) =>
  name
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, "-")
    .trim()
    .slice(0, 120);
