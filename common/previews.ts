// Small copies of the media folder's pictures, and of its films' first frames. They are only ever shown: no document,
// reference or tool holds such an address.

export const PREVIEW_WIDTHS = [128, 256, 512, 1024] as const;
export type PreviewWidth = (typeof PREVIEW_WIDTHS)[number];

/** An origin of their own, so that they never wait behind a film for a connection. */
export const PREVIEW_HOST = "preview";

/** Nothing for what does not lie in the media folder. */
export function previewAddress(address: string, width: PreviewWidth): string | undefined {
  const [, name] = /^kelvo-media:\/\/[^/]*\/([^?#]+)/i.exec(address) ?? [];
  return name && `kelvo-media://${PREVIEW_HOST}/${name}?width=${width}`;
}

/** The smallest preview that is sharp on so many device pixels; beyond the largest only the original is. */
export const widthFor = (pixels: number) => PREVIEW_WIDTHS.find((width) => width >= pixels);
