const PNG = "\x89PNG\r\n\x1a\n";
/** A stream whose length was not known yet when its head was written. */
const UNKNOWN_LENGTH = 0x7fff0000;
/** Markers of a JPEG that stand alone, without a length behind them. */
const isBare = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);

/** Walks a row of parts; answers whether one of the wanted is there and none reaches beyond the end. */
function hasPart(
  bytes: Buffer,
  start: number,
  partAt: (at: number) => { name: string; length: number },
  wanted: string[],
): boolean {
  let isThere = false;
  let at = start;
  while (at + 8 <= bytes.length) {
    const { name, length } = partAt(at);
    isThere ||= wanted.includes(name);
    // It reaches to the end, wherever that is.
    if (length === 0) return isThere;
    if (length < 8) return true;
    at += length;
    if (name === "IEND") break;
  }
  return isThere && at <= bytes.length;
}

/** The end mark stands behind the picture's data; a preview in the head has one of its own. */
function hasEndOfJpeg(bytes: Buffer): boolean {
  let at = 2;
  while (at + 4 <= bytes.length && bytes[at] === 0xff) {
    const marker = bytes[at + 1];
    if (marker === 0xda) return bytes.indexOf("\xff\xd9", at, "latin1") > 0;
    // Any number of filling bytes may stand before a marker.
    if (marker === 0xff) at += 1;
    else at += isBare(marker) ? 2 : 2 + bytes.readUInt16BE(at + 2);
  }
  return false;
}

function boxAt(bytes: Buffer, at: number) {
  const short = bytes.readUInt32BE(at);
  const isLong = short === 1 && at + 16 <= bytes.length;
  const length = isLong ? Number(bytes.readBigUInt64BE(at + 8)) : short;
  return { name: bytes.toString("latin1", at + 4, at + 8), length };
}

/**
 * Whether an answer would have failed, had it broken off. To `fetch`, the end of a connection that was to close anyway
 * is the end of an answer that came in parts.
 */
export const tellsLength = ({ headers }: Response) =>
  headers.has("content-length") ||
  (headers.has("transfer-encoding") && !/close/i.test(headers.get("connection") ?? ""));

/**
 * Whether a picture, film or sound is there to its end. For what came without a length, and may have broken off
 * unnoticed; undefined for a kind of file that does not tell its end.
 */
export function isWholeFile(bytes: Buffer): boolean | undefined {
  const starts = (text: string, at = 0) => bytes.toString("latin1", at, at + text.length) === text;
  if (starts(PNG)) {
    const chunkAt = (at: number) => ({
      name: bytes.toString("latin1", at + 4, at + 8),
      length: bytes.readUInt32BE(at) + 12,
    });
    return hasPart(bytes, PNG.length, chunkAt, ["IEND"]);
  }
  if (starts("\xff\xd8\xff")) return hasEndOfJpeg(bytes);
  // A film has its table in the one, a picture of this kind in the other.
  if (starts("ftyp", 4)) return hasPart(bytes, 0, (at) => boxAt(bytes, at), ["moov", "meta"]);
  if (starts("RIFF") && bytes.length >= 8) {
    const length = bytes.readUInt32LE(4);
    return length >= UNKNOWN_LENGTH || length + 8 <= bytes.length;
  }
  return undefined;
}
