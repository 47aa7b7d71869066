// Tiles pictures into a contact sheet. The browser is the one thing at hand that reads and writes PNG.

const GAP = 4;
const LABEL = 20;

const tiles: { image: ImageBitmap; label: string }[] = [];

export async function add(png: string, label: string): Promise<void> {
  // atob gives one character for each byte, and its code is that byte.
  const bytes = Uint8Array.from(atob(png), (character) => character.charCodeAt(0));
  tiles.push({ image: await createImageBitmap(new Blob([bytes])), label });
}

/**
 * Cells are as large as the widest and the tallest picture, so mixed sizes still line up in a
 * grid. The default is close to a square: 5 tiles give 3 columns and 2 rows.
 */
export function tiled(columns = Math.ceil(Math.sqrt(tiles.length))): string {
  const across = Math.max(...tiles.map(({ image }) => image.width)) + GAP;
  const down = Math.max(...tiles.map(({ image }) => image.height)) + GAP + LABEL;
  const canvas = document.createElement("canvas");
  canvas.width = across * Math.min(columns, tiles.length) + GAP;
  canvas.height = down * Math.ceil(tiles.length / columns) + GAP;
  const pen = canvas.getContext("2d", { willReadFrequently: true })!;
  pen.fillStyle = "#333";
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.fillStyle = "#fff";
  pen.font = "13px monospace";
  tiles.forEach(({ image, label }, i) => {
    const [x, y] = [GAP + (i % columns) * across, GAP + Math.floor(i / columns) * down];
    pen.fillText(label, x + 2, y + LABEL - 6);
    pen.drawImage(image, x, y + LABEL);
  });
  // A canvas beyond the browser's size limit yields just "data:,", so the part after the comma is
  // empty and the error below reports the size.
  const png = canvas.toDataURL().split(",")[1];
  if (!png)
    throw new Error(
      `a sheet of ${canvas.width}x${canvas.height} px is too large; take fewer or smaller pictures`,
    );
  return png;
}
