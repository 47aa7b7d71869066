const startsWith = (bytes: Uint8Array, mark: number[]) => mark.every((byte, at) => bytes[at] === byte);

/** The text of a plain file: by its byte-order mark, else UTF-8, else the encoding of older Chinese files. */
export function decodeText(bytes: Uint8Array): string {
  if (startsWith(bytes, [0xff, 0xfe])) return new TextDecoder("utf-16le").decode(bytes);
  if (startsWith(bytes, [0xfe, 0xff])) return new TextDecoder("utf-16be").decode(bytes);
  const text = new TextDecoder().decode(bytes);
  if (startsWith(bytes, [0xef, 0xbb, 0xbf])) return text;
  let broken = 0;
  for (let at = text.indexOf("\uFFFD"); at >= 0; at = text.indexOf("\uFFFD", at + 1)) broken += 1;
  if (broken <= Math.max(4, text.length * 0.002)) return text;
  try {
    return new TextDecoder("gb18030").decode(bytes);
  } catch {
    return text;
  }
}
