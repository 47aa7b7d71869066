/*
 * Draws all frames of a film into one JPEG grid, with shot numbers and a green box around each
 * face, and returns it as a data URL with its columns and rows. The first frame sets the cell size
 * for all of them. The boxes and labels are one SVG laid over the pictures.
 */
import sharp from "sharp";

/** In shares of the frame. */
export interface Face {
  x: number;
  y: number;
  width: number;
  height: number;
}

const CELL = 512;
const GREEN = "#19e05a";

/**
 * The ground is sized from the number of characters, at 13 pixels each plus 12: "SHOT #1" gets
 * 103.
 */
const label = (text: string, x: number, y: number, ground: string, ink: string) =>
  `<rect x="${x}" y="${y}" width="${text.length * 13 + 12}" height="26" fill="${ground}"/><text x="${x + 5}" y="${y + 20}" font-family="sans-serif" font-size="19" font-weight="bold" fill="${ink}">${text}</text>`;

/** Cells of one size that cover the sheet, so that a place on it can be taken back to its frame. */
export async function drawSheet(paths: string[], faces: Face[][]) {
  // Width and height after orientation, since the cells are drawn rotated. A first frame of 1080
  // by 1920 gives cells of 288 by 512.
  const first = (await sharp(paths[0]).metadata()).autoOrient;
  const scale = CELL / Math.max(first.width, first.height);
  const [width, height] = [first.width, first.height].map((side) => Math.max(1, Math.round(side * scale)));
  // Up to three frames share one row; beyond that the grid is near square, so 12 frames make 4
  // columns and 3 rows.
  const cols = paths.length <= 3 ? paths.length : Math.ceil(Math.sqrt(paths.length));
  const rows = Math.ceil(paths.length / cols);
  const places = paths.map((_, index) => ({
    left: (index % cols) * width,
    top: Math.floor(index / cols) * height,
  }));
  // Frames of another shape are stretched to fill the cell, which keeps a face's shares valid
  // without any offset for borders.
  const cells = paths.map(async (path, index) => ({
    input: await sharp(path).rotate().resize(width, height, { fit: "fill" }).png().toBuffer(),
    ...places[index],
  }));
  const marks = places.flatMap(({ left, top }, index) => [
    ...faces[index].map((face, place) => {
      const [x, y] = [left + face.x * width, top + face.y * height];
      const box = `<rect x="${x}" y="${y}" width="${face.width * width}" height="${face.height * height}" fill="none" stroke="${GREEN}" stroke-width="3"/>`;
      // The label sits above its box, but never higher than the cell, where it would run into the
      // shot above.
      return box + label(`P${place + 1}`, x, Math.max(top, y - 26), GREEN, "#000");
    }),
    `<rect x="${left}" y="${top}" width="${width}" height="${height}" fill="none" stroke="#000" stroke-width="2"/>`,
    label(`SHOT #${index + 1}`, left, top, "#000", "#ffe14d"),
  ]);
  const size = { width: cols * width, height: rows * height };
  const over = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}">${marks.join("")}</svg>`;
  const sheet = await sharp({ create: { ...size, channels: 3, background: "#222" } })
    .composite([...(await Promise.all(cells)), { input: Buffer.from(over), left: 0, top: 0 }])
    .jpeg({ quality: 85 })
    .toBuffer();
  return { contactSheetDataUrl: `data:image/jpeg;base64,${sheet.toString("base64")}`, cols, rows };
}
