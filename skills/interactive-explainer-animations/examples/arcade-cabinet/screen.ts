// The picture tube's raster. The tube lies on its side, so the grid is upright.
import { FONT, SPRITES } from "./bitmaps";

const [W, H] = [224, 288];
const SHIP_Y = 250;
/** Half the face that the grid is fitted to. */
const [HALF_W, HALF_H] = [29, 37.3];

/**
 * Three rows of six. Alien 8 is in row 1, column 2, at x 34 + 52 = 86 and y 92 + 18 = 110. The
 * index is also its place in the game's alive list and its data-alien.
 */
const FORMATION = Array.from({ length: 18 }, (_, i) => {
  const [row, col] = [Math.floor(i / 6), i % 6];
  return { row, col, x: 34 + 26 * col, y: 92 + 18 * row, kind: row === 0 ? "eye" : "jelly" } as const;
});

const round = (value: number) => Math.round(value * 100) / 100;
const bar = (x: number, y: number, w: number, h: number) =>
  `M${round(x)} ${round(y)}h${round(w)}v${round(h)}h${round(-w)}z`;

/**
 * A run of 1s becomes a single bar: 01101 gives one of width 2 at 1 and one of width 1 at 4.
 */
const bitmap = (rows: readonly string[], x: number, y: number, s = 1) =>
  rows
    .flatMap((row, r) =>
      [...row.matchAll(/1+/g)].map((run) => bar(x + run.index * s, y + r * s, run[0].length * s, s)),
    )
    .join("");

const text = (str: string, x: number, y: number, s = 1, adv = 8) =>
  [...str].map((glyph, i) => bitmap(FONT[glyph] ?? FONT[" "], x + i * adv * s, y, s)).join("");

/**
 * The gap of adv − 5 after the last letter is left out: SELF TEST is 9 × 8 − 3 = 69 wide and
 * starts at 77.5.
 */
const centred = (str: string, s = 1, adv = 8) => round((W - (str.length * adv - (adv - 5)) * s) / 2);

const HIDDEN = ' display="none"';
const px = (d: string, attributes = "") => `<path class="ac-px"${attributes} d="${d}"/>`;
const part = (name: string, d: string, attributes = "") => px(d, ` data-part="${name}"${attributes}`);
const line = (str: string, y: number, s = 1) => text(str, centred(str, s), y, s);
/**
 * The last line is pulled in to size − 1 to stay inside the grid: 224 ends with 208 and 223.
 */
const every16 = (size: number) => Array.from({ length: size / 16 + 1 }, (_, i) => Math.min(16 * i, size - 1));

function selfTest() {
  const hatch = [...every16(W).map((x) => bar(x, 0, 1, H)), ...every16(H).map((y) => bar(0, y, W, 1))];
  // The order matters, since picture.ts shows step i after TEST[i] seconds.
  const steps = [
    line("SELF TEST", 56),
    text("RAM OK", 56, 104),
    text("ROM OK", 56, 120),
    text("Z80 3.072 MHZ", 56, 152),
  ];
  return [
    `<g data-mode="test"${HIDDEN}><path class="ac-px ac-dim" d="${hatch.join("")}"/>`,
    ...steps.map((d, i) => px(d, ` data-step="${i}"`)),
    "</g>",
  ].join("");
}

function attract() {
  const aliens = FORMATION.map(({ x, y, kind }, i) => {
    const frame = (name: "A" | "B") => bitmap(SPRITES[`${kind}${name}`], kind === "eye" ? x + 1 : x, y);
    return `<g data-alien="${i}">${px(frame("A"), ' data-frame="a"')}${px(frame("B"), ` data-frame="b"${HIDDEN}`)}</g>`;
  });
  return [
    `<g data-mode="attract"${HIDDEN}>`,
    px(text("1UP", 24, 8) + text("HI-SCORE", 80, 8) + text("2UP", 176, 8)),
    part("score", text("00000", 16, 20)),
    px(text("12500", 92, 20)),
    px(line("ISOLINE", 44, 2)),
    `<g data-part="formation">${aliens.join("")}</g>`,
    part("boom", bitmap(SPRITES.boom, 0, 0), HIDDEN),
    part("shot", bar(0, 0, 1, 5), HIDDEN),
    part("ship", bitmap(SPRITES.ship, -5.5, 0), ` transform="translate(${W / 2} ${SHIP_Y})"`),
    px(bar(8, SHIP_Y + 12, W - 16, 1)),
    part("insert", line("INSERT COIN", 200)),
    part("start", line("PUSH START", 200), HIDDEN),
    part("credit", text("CREDIT 0", 120, 274)),
    "</g>",
  ].join("");
}

function svg() {
  // The width decides the scale, 58 / 224 ≈ 0.2589; the height then comes to about 74.6, twice
  // HALF_H.
  const fit = `translate(${-HALF_W} ${-HALF_H}) scale(${((2 * HALF_W) / W).toFixed(6)})`;
  // The lines stand upright, 0.518 apart, which is two pixels of the fitted grid.
  const scan = Array.from({ length: 113 }, (_, i) => `M${round(0.518 * i - HALF_W)} ${-HALF_H}V${HALF_H}`);
  // The dot is outside the raster group, so it can still glow when the raster has folded to
  // nothing.
  return [
    `<g data-part="raster"><g transform="${fit}">${selfTest()}${attract()}</g>`,
    `<path class="ac-scan" d="${scan.join("")}"/></g>`,
    '<ellipse class="ac-dot" data-part="dot" rx="1.2" ry="1.2" opacity="0"/>',
  ].join("");
}

export const SCREEN = { W, H, FONT, SPRITES, FORMATION, SHIP_Y, bitmap, text, centred, svg };
