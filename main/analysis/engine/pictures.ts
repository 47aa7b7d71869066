/*
 * Lays stills out as tiles on JPEG sheets, with captions and motion arrows drawn over them as SVG.
 * createPictures counts the stills and reads the size of the first one once, and its drawing
 * functions share both, so the stills must be complete before it is called and stay until the last
 * sheet is written. Each sheet begins as a list of tiles, a time and its marks, which draw places
 * in a grid and saves under a fixed name.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import sharp from "../../../host/sharp";
import { formatShortClock } from "../words";
import type { Point } from "./flow";
import type { Shot } from "./shots";
import { STILLS_PER_SECOND } from "./watch";

/**
 * The legend in report.ts names these colours in words, so both have to change together.
 */
const CAMERA_COLOUR = "#00e0ff";
/**
 * One for each track by its index; tracksOf returns three at most.
 */
const TRACK_COLOURS = ["#ff5a1f", "#b14cff", "#2fd566"];
const GAP = 6;
const SHEET_TILES = 6;
/** A model is shown no more. */
const BOARD_SHOTS = 24;

/**
 * Marks use pixels of the tile itself, from its top left corner; draw moves them to their place on
 * the sheet.
 */
interface Tile {
  time: number;
  /** Drawn over the picture. */
  marks: string;
}

/** Latin letters only, which every system can draw. */
const caption = (text: string) =>
  `<rect width="${text.length * 8.5 + 12}" height="22" fill="#000" opacity=".75"/><text x="6" y="16" font-family="sans-serif" font-size="13" font-weight="bold" fill="#fff">${text}</text>`;

/**
 * Takes points in tile pixels. Joining them gives "x,y" pairs, as a polyline wants them.
 */
function arrow(points: Point[], colour: string, thickness: number): string {
  const [x, y] = points[points.length - 1];
  // The head is aimed from four points back, not from the last pair, so a small jitter at the end
  // does not turn it: of 9 points, from the fifth to the ninth. A shorter line is aimed from its
  // first point.
  const [fromX, fromY] = points[Math.max(0, points.length - 5)];
  const angle = (Math.atan2(y - fromY, x - fromX) * 180) / Math.PI;
  return `<polyline points="${points.join(" ")}" fill="none" stroke="${colour}" stroke-width="${thickness}" stroke-linejoin="round"/><path d="M2.500 0-1.500-2.200V2.200z" fill="${colour}" transform="translate(${x} ${y}) rotate(${angle}) scale(${thickness})"/>`;
}

/** Along the edges, so that they leave the picture free. */
function cameraArrows(
  { primitive, panDirDeg, zoomPerS }: Shot["camera"],
  width: number,
  height: number,
): Point[][] {
  // Half an arrow, since it reaches this far to both sides of its place. On a tile of 640 by 360
  // that is 50.4 pixels, and the inset of 66.4 leaves 16 pixels to the edge.
  const length = Math.min(width, height) * 0.14;
  const around = ([x, y]: Point, angle: number): Point[] =>
    [-1, 1].map((end) => [x + end * length * Math.cos(angle), y + end * length * Math.sin(angle)]);
  const inset = length + 16;
  if (/^(?:pan|tilt|smooth)/.test(primitive)) {
    // Pans lie along the bottom edge, tilts and smooth moves at the right one. With y running
    // down, 0 degrees points right and 90 points down.
    const place: Point = primitive.startsWith("pan") ? [width / 2, height - 22] : [width - inset, height / 2];
    return [around(place, (panDirDeg * Math.PI) / 180)];
  }
  if (primitive.startsWith("roll")) {
    const way = primitive === "roll_cw" ? 0 : Math.PI;
    // The two arrows run against each other: for roll_cw the upper one points right and the lower
    // one left, which reads as clockwise.
    return [around([width / 2, 40], way), around([width / 2, height - 22], way + Math.PI)];
  }
  if (!primitive.startsWith("zoom")) return [];
  const corners = [inset, width - inset].flatMap((x) => [inset, height - inset].map((y): Point => [x, y]));
  // A positive zoom points all four arrows at the middle; otherwise half a turn is added and they
  // point outwards.
  return corners.map(([x, y]) =>
    around([x, y], Math.atan2(height / 2 - y, width / 2 - x) + (zoomPerS > 0 ? 0 : Math.PI)),
  );
}

/** Sheets out of the stills that were kept while the film was watched; each answers its name in the folder. */
export async function createPictures(stills: string, folder: string) {
  // Every entry of the folder counts, so nothing but the stills numbered from 0 may lie in it.
  const count = (await readdir(stills)).length;
  // A time at the very end can round to one past the last still, hence the upper bound.
  const stillAt = (time: number) =>
    join(stills, `${Math.min(count - 1, Math.round(time * STILLS_PER_SECOND))}.jpg`);
  const { width, height } = await sharp(stillAt(0)).metadata();

  async function draw(name: string, tiles: Tile[], most: number): Promise<string> {
    const columns = Math.min(most, tiles.length);
    // With fewer tiles than fit across, the sheet gets narrower: two tiles of 320 by 180 make 658
    // by 192.
    const size = {
      width: columns * (width + GAP) + GAP,
      height: Math.ceil(tiles.length / columns) * (height + GAP) + GAP,
    };
    const places = tiles.map((_, index) => ({
      left: GAP + (index % columns) * (width + GAP),
      top: GAP + Math.floor(index / columns) * (height + GAP),
    }));
    // A nested svg has its own origin and clips what runs over its edge, so an arrow cannot reach
    // into the next tile.
    const marks = places.map(
      ({ left, top }, index) =>
        `<svg x="${left}" y="${top}" width="${width}" height="${height}">${tiles[index].marks}</svg>`,
    );
    const over = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}">${marks.join("")}</svg>`;
    // The marks come last in the list because later layers cover earlier ones.
    await sharp({ create: { ...size, channels: 3, background: "#111" } })
      .composite([
        ...tiles.map(({ time }, index) => ({ input: stillAt(time), ...places[index] })),
        { input: Buffer.from(over), left: 0, top: 0 },
      ])
      .jpeg({ quality: 82 })
      .toFile(join(folder, name));
    return name;
  }

  /** Times of stills that lie inside the shot, evenly spread. */
  function timesIn({ start, end }: Shot, wanted: number): number[] {
    // The hundredth of a second keeps stills at the rounded cut out of the shot. At 4 stills a
    // second, a shot from 1 to 3 has the 7 stills 5 to 11, and six wanted ones are 5, 6, 7, 9, 10
    // and 11. A shot too short to hold one still gets one.
    const first = Math.ceil((start + 0.01) * STILLS_PER_SECOND);
    const inside = Math.max(1, Math.ceil((end - 0.01) * STILLS_PER_SECOND) - first);
    const taken = Math.min(wanted, inside);
    return Array.from(
      { length: taken },
      (_, at) => (first + Math.floor(((at + 0.5) * inside) / taken)) / STILLS_PER_SECOND,
    );
  }

  const plain = (shot: Shot): Tile => ({
    time: timesIn(shot, 1)[0],
    marks: caption(`#${shot.index} ${formatShortClock(shot.start)} ${shot.enters}`),
  });

  function moving(shot: Shot): Tile {
    const { time, marks } = plain(shot);
    const camera = cameraArrows(shot.camera, width, height).map((points) => arrow(points, CAMERA_COLOUR, 6));
    const tracks = shot.tracks.map(({ id, points: shares }, index) => {
      const points = shares.map(([x, y]): Point => [x * width, y * height]);
      const name = `<text x="${points[0][0]}" y="${points[0][1] - 8}" font-family="sans-serif" font-size="15" font-weight="bold" fill="${TRACK_COLOURS[index]}">${id}</text>`;
      return arrow(points, TRACK_COLOURS[index], 4) + name;
    });
    // The caption goes last to stay readable above the arrows.
    return { time, marks: [...camera, ...tracks, marks].join("") };
  }

  // Upright pictures are narrow, so twice as many fit in a row.
  const across = width >= height ? 3 : 6;
  return {
    sheet(shot: Shot) {
      const tiles = timesIn(shot, SHEET_TILES).map((time) => ({
        time,
        marks: caption(formatShortClock(time)),
      }));
      return draw(`${shot.id}-sheet.jpg`, tiles, 3);
    },
    motionSheet: (shot: Shot) => draw(`${shot.id}-motion.jpg`, [moving(shot)], 1),
    storyboard: (shots: Shot[]) => draw("storyboard.jpg", shots.slice(0, BOARD_SHOTS).map(plain), across),
    motionStoryboard: (shots: Shot[]) =>
      draw("motion-storyboard.jpg", shots.slice(0, BOARD_SHOTS).map(moving), across),
  };
}
