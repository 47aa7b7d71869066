// Small copies of the media folder's pictures, and of its films' first frames. They are only ever shown: no document,
// reference or tool holds such an address.

export const PREVIEW_WIDTHS = [128, 256, 512, 1024] as const;
export type PreviewWidth = (typeof PREVIEW_WIDTHS)[number];

/** An origin of their own, so that they never wait behind a film for a connection. */
export const PREVIEW_HOST = "preview";

const nameOf = (address: string) => /^kelvo-media:\/\/[^/]*\/([^?#]+)/i.exec(address)?.[1];

/** Nothing for what does not lie in the media folder. */
export function previewAddress(address: string, width: PreviewWidth): string | undefined {
  const name = nameOf(address);
  return name && `kelvo-media://${PREVIEW_HOST}/${name}?width=${width}`;
}

/** The smallest preview that is sharp on so many device pixels; beyond the largest only the original is. */
export const widthFor = (pixels: number) => PREVIEW_WIDTHS.find((width) => width >= pixels);

/**
 * Many in one answer: a page that is full of pictures would else ask hundreds of times. With `ready`, only those that
 * were made earlier.
 */
export function previewsAddress(addresses: string[], width: PreviewWidth, ready = false): string {
  const names = addresses.map((address) => ["name", nameOf(address) ?? ""]);
  const query = new URLSearchParams([["width", String(width)], ...(ready ? [["ready", ""]] : []), ...names]);
  return `kelvo-media://${PREVIEW_HOST}/?${query}`;
}

const HEAD = 8;

/** One of many, with its place in the list that was asked for. One that could not be made is empty. */
export function packPreview(place: number, bytes: Uint8Array): Uint8Array {
  const packed = new Uint8Array(HEAD + bytes.length);
  const head = new DataView(packed.buffer);
  head.setUint32(0, place);
  head.setUint32(4, bytes.length);
  packed.set(bytes, HEAD);
  return packed;
}

/** Hands on each as it arrives. */
export async function unpackPreviews(
  body: ReadableStream<Uint8Array>,
  each: (place: number, bytes: Uint8Array) => void,
) {
  const reader = body.getReader();
  let rest = new Uint8Array();
  for (let part = await reader.read(); part.value; part = await reader.read()) {
    const known = new Uint8Array(rest.length + part.value.length);
    known.set(rest);
    known.set(part.value, rest.length);
    let at = 0;
    while (known.length - at >= HEAD) {
      const head = new DataView(known.buffer, at, HEAD);
      const end = at + HEAD + head.getUint32(4);
      if (end > known.length) break;
      each(head.getUint32(0), known.slice(at + HEAD, end));
      at = end;
    }
    rest = known.slice(at);
  }
}
