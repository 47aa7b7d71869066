import type { CanvasNode } from "../canvas/core/types";

const gallery = () => window.kelvoCharactersPage;

export const canImportPortrait = () => !!gallery();

/** A picture becomes a portrait in the character gallery. */
export function importPortrait({ src = "", title, mediaWidth, mediaHeight, width, height }: CanvasNode) {
  const size = { width: mediaWidth ?? width, height: mediaHeight ?? height };
  gallery()?.importPortraitFromCanvas({ src, title: title || "", ...size });
}
