/*
 * Turns version texts and the feed's answer into checked values, and picks the name for the stored
 * file. latestOf makes a LatestUpdate from an answer whose fields may have any type: pickFile
 * finds the entry for this system, kindOf decides how it is installed, and texts or sizes of the
 * wrong type become empty or 0. Nothing here reads the disk or the network.
 */
import { win32 } from "node:path";
import type { LatestUpdate, UpdateKind } from "../../../common/channels/shell";
import { type Fields, fieldsOf, isRecord } from "../../../common/values";

type Version = [number, number, number];

const asText = (value: unknown) => (typeof value === "string" ? value : "");

/** Three numbers, or null; what stands behind "-" or "+" does not count. */
export function parseVersion(text: unknown): Version | null {
  // "v1.2-beta.3" becomes 1, 2, 0. Each piece must begin with a digit, so "1.x" and empty text
  // give null; a fourth number is dropped.
  const pieces = String(text ?? "")
    .trim()
    .replace(/^v/i, "")
    .split(/[-+]/, 1)[0]
    .split(".")
    .map((piece) => Number.parseInt(/^\d+/.exec(piece)?.[0] ?? "", 10));
  if (pieces.some(Number.isNaN)) return null;
  const [major, minor = 0, patch = 0] = pieces;
  return [major, minor, patch];
}

/** 0 also when one of them is no version. */
export function compareVersion(a: unknown, b: unknown): 1 | 0 | -1 {
  const [left, right] = [parseVersion(a), parseVersion(b)];
  if (!left || !right) return 0;
  // The first difference decides, compared as numbers: 1.10.0 against 1.9.3 differs at index 1,
  // and 10 > 9 gives 1.
  const at = left.findIndex((number, index) => number !== right[index]);
  if (at < 0) return 0;
  return left[at] > right[at] ? 1 : -1;
}

export const platformKey = (platform: string = process.platform, arch: string = process.arch) =>
  `${platform}-${arch}`;

function pickFile(feed: Fields, platform: string, arch: string): Fields | null {
  // The entry for platform and architecture wins over the one for the platform alone. One without
  // a url is passed over, and the feed's own top-level url comes last.
  const files = isRecord(feed.files) ? feed.files : {};
  const entry = [files[platformKey(platform, arch)], files[platform]].find((one) =>
    asText(fieldsOf(one).url),
  );
  if (entry) return fieldsOf(entry);
  return asText(feed.url) ? { url: feed.url, sha256: feed.sha256, size: feed.size } : null;
}

function kindOf(entry: Fields): UpdateKind {
  const kind = asText(entry.kind).toLowerCase();
  if (kind === "asar" || kind === "installer") return kind;
  return /\.asar(?:\?|$)/i.test(asText(entry.url)) ? "asar" : "installer";
}

/** What the feed offers this system; null when it has no file for it. */
export function latestOf(feed: Fields, version: string, platform: string, arch: string): LatestUpdate | null {
  const entry = pickFile(feed, platform, arch);
  if (!entry) return null;
  // A missing or unreadable size becomes 0, which switches off the applier's comparison with an
  // expected size.
  const size = Number(entry.size);
  return {
    version,
    kind: kindOf(entry),
    notes: asText(feed.notes).slice(0, 4000),
    publishedAt: asText(feed.publishedAt),
    mandatory: feed.mandatory === true,
    url: asText(entry.url),
    name: asText(entry.name),
    sha256: asText(entry.sha256).trim().toLowerCase(),
    size: Number.isFinite(size) && size > 0 ? Math.floor(size) : 0,
  };
}

function lastSegment(address: string): string {
  try {
    return decodeURIComponent(new URL(address).pathname.split("/").at(-1) ?? "");
  } catch {
    return "";
  }
}

/** The name under which a download is stored: always one inside its folder, and never that of an archive. */
export function downloadName({ name, url, version }: LatestUpdate, arch: string): string {
  // The feed's name is tried before the address. The Windows basename cuts at both kinds of slash,
  // so "..\..\setup.exe" leaves "setup.exe" on every system.
  const found = [name, lastSegment(url)]
    .map((candidate) => win32.basename(candidate).replace(/[\\/:*?"<>|]/g, "_"))
    .find((candidate) => /\.(?:exe|msi|zip|asar)$/i.test(candidate));
  if (!found) return `Kelvo-Design-Setup-${version.replace(/[^\w.+-]/g, "_")}-${arch}.exe`;
  return /\.asar$/i.test(found) ? `${found}.download` : found;
}
