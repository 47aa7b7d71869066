/*
 * Hands a canvas picture to the gallery object on window, looked up anew at each call; without
 * that object an import does nothing.
 */
import type { CanvasNode } from "./core/types";

interface CharacterGallery {
  importPortraitFromCanvas?(picture: { src: string; title: string; width: number; height: number }): void;
}
const gallery = (): CharacterGallery | undefined => (window as any).kelvoCharactersPage;

export const canImportPortrait = () => !!gallery()?.importPortraitFromCanvas;

/** A picture becomes a portrait in the character gallery. */
export function importPortrait({ src = "", title, mediaWidth, mediaHeight, width, height }: CanvasNode) {
  // A media size of 0 is kept; only null or undefined falls back.
  const size = { width: mediaWidth ?? width, height: mediaHeight ?? height };
  gallery()?.importPortraitFromCanvas?.({ src, title: title || "", ...size });
}
