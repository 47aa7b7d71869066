// A bitmap is its rows from the top, "1" for a lit pixel.

/** Five columns a row, the leftmost in the highest bit. */
const GLYPHS = {
  " ": "00 00 00 00 00 00 00",
  "-": "00 00 00 1F 00 00 00",
  ".": "00 00 00 00 00 0C 0C",
  "0": "0E 13 15 15 15 19 0E",
  "1": "04 0C 04 04 04 04 0E",
  "2": "0E 11 01 06 08 10 1F",
  "3": "1F 02 04 02 01 11 0E",
  "4": "02 06 0A 12 1F 02 02",
  "5": "1F 10 1E 01 01 11 0E",
  "6": "06 08 10 1E 11 11 0E",
  "7": "1F 01 02 04 08 08 08",
  "8": "0E 11 11 0E 11 11 0E",
  "9": "0E 11 11 0F 01 02 0C",
  A: "0E 11 11 1F 11 11 11",
  C: "0E 11 10 10 10 11 0E",
  D: "1E 11 11 11 11 11 1E",
  E: "1F 10 10 1E 10 10 1F",
  F: "1F 10 10 1E 10 10 10",
  H: "11 11 11 1F 11 11 11",
  I: "0E 04 04 04 04 04 0E",
  K: "11 12 14 18 14 12 11",
  L: "10 10 10 10 10 10 1F",
  M: "11 1B 15 15 11 11 11",
  N: "11 19 15 13 11 11 11",
  O: "0E 11 11 11 11 11 0E",
  P: "1E 11 11 1E 10 10 10",
  R: "1E 11 11 1E 14 12 11",
  S: "0F 10 10 0E 01 01 1E",
  T: "1F 04 04 04 04 04 04",
  U: "11 11 11 11 11 11 0E",
  Y: "11 11 0A 04 04 04 04",
  Z: "1F 01 02 04 08 10 1F",
};

/**
 * Turns each hexadecimal row into five characters: "13" is 19, so "10011". The padding keeps the
 * columns in place, as "04" would otherwise be "100" and not "00100". A character without a glyph
 * gives undefined, though the type does not say so.
 */
export const FONT: Record<string, string[]> = Object.fromEntries(
  Object.entries(GLYPHS).map(([glyph, rows]) => [
    glyph,
    rows.split(" ").map((row) => Number.parseInt(row, 16).toString(2).padStart(5, "0")),
  ]),
);

/**
 * Brings a drawn sprite into the same form as the font, so "..#" becomes "001". Spaces part the
 * rows, which is why an unlit pixel has to be written as a dot.
 */
const sprite = (rows: string) => rows.replaceAll("#", "1").replaceAll(".", "0").split(" ");
/**
 * The six rows that both jelly poses share. Each pose adds two rows of its own, so both come out
 * ten wide and eight high and can take each other's place.
 */
const JELLY = "...####... ..######.. .##.##.##. ########## ########## ..#.##.#..";
/**
 * Five shared rows of eight pixels; each eye pose adds the sixth.
 */
const EYE = "..####.. .######. ##.##.## ######## .##..##.";

export const SPRITES = {
  jellyA: sprite(`${JELLY} .#......#. ..#....#..`),
  jellyB: sprite(`${JELLY} ...#..#... ..#....#..`),
  eyeA: sprite(`${EYE} ##....##`),
  eyeB: sprite(`${EYE} ..####..`),
  ship: sprite(".....#..... ....###.... ....###.... .#########. ########### ##.#####.## #....#....#"),
  boom: sprite("#...#...#. .#..#..#.. ..#...#... ##......## ..#...#... .#..#..#.. #...#...#."),
};
