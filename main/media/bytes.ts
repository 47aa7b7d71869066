import { open } from "node:fs/promises";
import { MediaError } from "./errors";

const invalid = () => new MediaError("媒体数据无效", "BAD_DATA");

function fromBase64(text: string): Buffer {
  // The decoder skips whatever it does not know, and would store rubbish as a picture.
  if (!/^[\w+/=\s-]*$/.test(text)) throw invalid();
  return Buffer.from(text, "base64");
}

/** What a page sends: bytes, a data address, or base64 alone. */
export function bytesOf(data: unknown): Buffer {
  if (data instanceof ArrayBuffer) return Buffer.from(data);
  if (ArrayBuffer.isView(data)) return Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  if (typeof data !== "string") return Buffer.alloc(0);
  const head = /^data:([^,]*),/i.exec(data.slice(0, 500));
  if (!head) return fromBase64(data);
  const body = data.slice(head[0].length);
  if (/;base64$/i.test(head[1])) return fromBase64(body);
  try {
    return Buffer.from(decodeURIComponent(body));
  } catch {
    throw invalid();
  }
}

/** As much of a file as tells its format. */
export async function headOf(path: string): Promise<Buffer> {
  const file = await open(path, "r");
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(12), 0, 12, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
