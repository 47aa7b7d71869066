/**
 * Messages between a page and the main process: JSON text, or, when bytes travel along, one binary frame of
 * the text's length, the text, and the bytes one after the other.
 */
export type Frame = string | Uint8Array<ArrayBuffer>;

// biome-ignore lint/suspicious/noExplicitAny: the host only carries it; both ends take its type from their channel table
export type Carried = any;

const MARK = "\u0000bytes";

export const isBytes = (value: unknown): value is ArrayBuffer | ArrayBufferView =>
  value instanceof ArrayBuffer || ArrayBuffer.isView(value);

function lift(value: Carried, found: Uint8Array[]): Carried {
  if (value === null || typeof value !== "object") return value;
  if (isBytes(value)) {
    found.push(
      value instanceof ArrayBuffer
        ? new Uint8Array(value)
        : new Uint8Array(value.buffer, value.byteOffset, value.byteLength),
    );
    return { [MARK]: found.length - 1 };
  }
  if (Array.isArray(value)) {
    for (let index = 0; index < value.length; index += 1) {
      const lifted = lift(value[index], found);
      if (lifted !== value[index]) {
        const copy = value.slice(0, index);
        copy.push(lifted);
        for (const rest of value.slice(index + 1)) copy.push(lift(rest, found));
        return copy;
      }
    }
    return value;
  }
  if (typeof value.toJSON === "function") return value;
  let copy: Record<string, unknown> | null = null;
  for (const key of Object.keys(value)) {
    const lifted = lift(value[key], found);
    if (lifted === value[key]) continue;
    copy = copy ?? { ...value };
    (copy as Record<string, unknown>)[key] = lifted;
  }
  return copy ?? value;
}

function lower(value: Carried, found: Uint8Array[]): Carried {
  if (value === null || typeof value !== "object") return value;
  if (typeof value[MARK] === "number") return found[value[MARK]];
  for (const key of Object.keys(value)) value[key] = lower(value[key], found);
  return value;
}

/** `edit` may change the message's JSON text. */
export function encode(message: unknown, edit = (json: string) => json): Frame {
  const found: Uint8Array[] = [];
  const json = edit(JSON.stringify(lift(message, found)));
  if (found.length === 0) return json;
  const text = new TextEncoder().encode(JSON.stringify([json, found.map((bytes) => bytes.byteLength)]));
  const total = found.reduce((sum, bytes) => sum + bytes.byteLength, 4 + text.byteLength);
  const frame = new Uint8Array(total);
  new DataView(frame.buffer).setUint32(0, text.byteLength);
  frame.set(text, 4);
  let at = 4 + text.byteLength;
  for (const bytes of found) {
    frame.set(bytes, at);
    at += bytes.byteLength;
  }
  return frame;
}

export function decode(frame: string | ArrayBuffer | Uint8Array): Carried {
  if (typeof frame === "string") return JSON.parse(frame);
  const bytes = frame instanceof ArrayBuffer ? new Uint8Array(frame) : frame;
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0);
  const [json, sizes] = JSON.parse(new TextDecoder().decode(bytes.subarray(4, 4 + length)));
  let at = 4 + length;
  const found = (sizes as number[]).map((size) => {
    const one = bytes.slice(at, at + size);
    at += size;
    return one;
  });
  return lower(JSON.parse(json), found);
}
