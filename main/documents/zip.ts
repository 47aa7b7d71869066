import { inflateRawSync } from "node:zlib";
import { DocError } from "./errors";

export interface ZipEntryInfo {
  name: string;
  method: number;
  compressedSize: number;
  size: number;
  /** Of its local header, from the start of the file. */
  localOffset: number;
}

const END = 0x06054b50;
const CENTRAL = 0x02014b50;
const LOCAL = 0x04034b50;

function endRecord(bytes: Buffer): number {
  const last = bytes.length - 22;
  // The record is followed by a comment of at most 65535 bytes.
  for (let at = last; at >= Math.max(0, last - 0xffff); at -= 1) {
    if (bytes.readUInt32LE(at) === END) return at;
  }
  throw new DocError("这个文件不是标准的 Office 文档（zip 结构损坏）", "BAD_ZIP");
}

/** The entries of an archive; a directory that was cut short lists those before the cut. */
export function listZip(bytes: Buffer): ZipEntryInfo[] {
  const end = endRecord(bytes);
  const count = bytes.readUInt16LE(end + 10);
  const entries: ZipEntryInfo[] = [];
  let at = bytes.readUInt32LE(end + 16);
  while (entries.length < count && at + 46 <= bytes.length && bytes.readUInt32LE(at) === CENTRAL) {
    const nameEnd = at + 46 + bytes.readUInt16LE(at + 28);
    entries.push({
      name: bytes.toString("utf8", at + 46, nameEnd),
      method: bytes.readUInt16LE(at + 10),
      compressedSize: bytes.readUInt32LE(at + 20),
      size: bytes.readUInt32LE(at + 24),
      localOffset: bytes.readUInt32LE(at + 42),
    });
    at = nameEnd + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32);
  }
  return entries;
}

/** The entry unpacked; null when it is missing, damaged or larger than `maxBytes`. */
export function readZipEntry(
  bytes: Buffer,
  entry: ZipEntryInfo | null | undefined,
  maxBytes?: number,
): Buffer | null {
  if (!entry || entry.localOffset + 30 > bytes.length) return null;
  if (maxBytes !== undefined && entry.size > maxBytes) return null;
  const header = entry.localOffset;
  if (bytes.readUInt32LE(header) !== LOCAL) return null;
  const start = header + 30 + bytes.readUInt16LE(header + 26) + bytes.readUInt16LE(header + 28);
  if (start + entry.compressedSize > bytes.length) return null;
  const data = bytes.subarray(start, start + entry.compressedSize);
  if (entry.method === 0) return maxBytes !== undefined && data.length > maxBytes ? null : data;
  if (entry.method !== 8) return null;
  try {
    return inflateRawSync(data, maxBytes === undefined ? {} : { maxOutputLength: Math.max(1, maxBytes) });
  } catch {
    return null;
  }
}
