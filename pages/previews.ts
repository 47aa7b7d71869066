import { servedAddress } from "../common/addresses";
import { type PreviewWidth, previewAddress, widthFor } from "../common/previews";
import { escapeHtml } from "./markup";

/** As an element can load it; what has no previews is its own. */
export const servedPreview = (address: string, width: PreviewWidth | undefined) =>
  servedAddress((width && previewAddress(address, width)) || address, location.port);

/** The copy that is sharp where a list shows a medium at most `width` CSS pixels wide. */
export const thumbWidth = (width: number) => widthFor(width * devicePixelRatio) ?? 1024;

/** A picture, or a film's first frame, in a list where it is at most `width` CSS pixels wide. */
export function thumbMarkup(address: string, width: number, { isFilm = false, alt = "" } = {}): string {
  const preview = thumbWidth(width);
  const src = escapeHtml(servedPreview(address, preview));
  return isFilm && !previewAddress(address, preview)
    ? `<video class="thumb" src="${src}" muted playsinline preload="metadata" draggable="false"></video>`
    : `<img class="thumb" src="${src}" alt="${escapeHtml(alt)}" draggable="false" loading="lazy" decoding="async" />`;
}
