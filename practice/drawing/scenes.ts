/*
 * Turns a prompt into SVG markup for a sky and a list of layers, leaving the enclosing svg element
 * to the caller. The prompt's words choose a painter and perhaps a figure, which is then added as
 * the nearest layer. Painters and helpers draw from one random source, so the order of their calls
 * is part of the result: one more draw early on shifts the ones after it. Positions are pixels of
 * the given frame, mostly worked out as fractions of its width, height or shorter side.
 */
import type { Palette } from "./palettes";
import type { Random } from "./random";
import { figureFor } from "./subjects";

export interface Frame {
  width: number;
  height: number;
}

/**
 * A scene is a sky and, before it, layers from far to near. Everything but the sky reaches a fifth beyond both
 * sides, so that a moving view never meets an edge.
 */
export interface Scene {
  sky: string;
  layers: string[];
}

type Painter = (random: Random, palette: Palette, frame: Frame) => Scene;

/**
 * Keeps one decimal, so 12.34 becomes 12.3, which is fine enough for pixels and shortens the
 * markup. Scale factors need more digits and are handled separately.
 */
const round = (value: number) => Math.round(value * 10) / 10;
/** How far the layers reach beyond each side, as a part of the width. */
export const BLEED = 0.2;
const LEFT = -BLEED;
const RIGHT = 1 + BLEED;

function sky(
  random: Random,
  { sky, light, night }: Palette,
  { width, height }: Frame,
  horizon: number,
): string {
  const unit = Math.min(width, height);
  const x = width * random.between(0.22, 0.78);
  // The horizon is a fraction of the height, and the disc's centre stays above it: with a horizon
  // of 0.6 and a height of 1000 it lies between 210 and 450.
  const y = height * horizon * random.between(0.35, 0.75);
  const radius = unit * random.between(0.06, 0.12);
  const details = night
    ? Array.from({ length: 90 }, () => {
        const size = round(unit * random.between(0.0008, 0.0028));
        const [cx, cy] = [round(width * random.next()), round(height * horizon * random.next())];
        return `<circle cx="${cx}" cy="${cy}" r="${size}" fill="${light}" opacity="${round(random.between(0.3, 1))}"/>`;
      }).join("")
    : Array.from({ length: 5 }, () => cloud(random, width, height * horizon, unit)).join("");
  // The ids in these definitions hold for the whole SVG document, so a scene may contain only one
  // sky. The last colour stop sits just below the horizon, at 0.7 for a horizon of 0.6, and has to
  // stay beyond the fixed middle stop at .55.
  return `<defs>
    <linearGradient id="sky" x1="0" y1="0" x2="0" y2="1">
      <stop offset="0" stop-color="${sky[0]}"/><stop offset=".55" stop-color="${sky[1]}"/>
      <stop offset="${round(Math.min(1, horizon + 0.1))}" stop-color="${sky[2]}"/>
    </linearGradient>
    <radialGradient id="glow"><stop offset="0" stop-color="${light}" stop-opacity=".75"/>
      <stop offset="1" stop-color="${light}" stop-opacity="0"/></radialGradient>
  </defs>
  <rect width="${width}" height="${height}" fill="url(#sky)"/>
  <circle cx="${round(x)}" cy="${round(y)}" r="${round(radius * 4)}" fill="url(#glow)"/>
  <circle cx="${round(x)}" cy="${round(y)}" r="${round(radius)}" fill="${light}"/>${details}`;
}

function cloud(random: Random, width: number, height: number, unit: number): string {
  const [x, y] = [width * random.next(), height * random.between(0.08, 0.7)];
  const length = unit * random.between(0.12, 0.34);
  const thick = unit * random.between(0.008, 0.016);
  // Shift and part are fractions of the cloud's length. Rows lie 1.5 thicknesses apart, which
  // leaves a gap of half a thickness between the bars.
  const bar = (shift: number, part: number, row: number) =>
    `<rect x="${round(x + length * shift)}" y="${round(y + thick * row * 1.5)}" width="${round(length * part)}" height="${round(thick)}" rx="${round(thick / 2)}"/>`;
  return `<g fill="#fff" opacity="${round(random.between(0.25, 0.55))}">${bar(0, 1, 0)}${bar(0.2, 0.9, 1)}${bar(-0.15, 0.6, 2)}</g>`;
}

/** A line of hills: a few waves of different length on top of each other. */
function ridge(random: Random, { width, height }: Frame, top: number, swing: number, waves: number) {
  // The length is in radians across the frame's width, so a larger value means a shorter wave.
  // Shorter waves weigh less; the weights add up to about 2.08, which after halving keeps the line
  // within roughly 1.04 times the swing around top.
  const parts = Array.from({ length: 4 }, (_, index) => ({
    length: waves * (index + 1) * random.between(0.8, 1.3),
    phase: random.between(0, 6.28),
    weight: 1 / (index + 1),
  }));
  // All random numbers were taken above, so the same x gives the same y again. The hills rely on
  // this when they set trees on a line that is drawn later.
  return (x: number) =>
    height *
    (top +
      (swing *
        parts.reduce(
          (sum, wave) => sum + Math.sin((x / width) * wave.length + wave.phase) * wave.weight,
          0,
        )) /
        2);
}

/**
 * Fills everything from the line down to the bottom edge. The 91 points run from LEFT to RIGHT, so
 * at a width of 900 they are 1260 / 90 = 14 pixels apart.
 */
function below(line: (x: number) => number, { width, height }: Frame, fill: string): string {
  const points: string[] = [];
  for (let step = 0; step <= 90; step += 1) {
    const x = width * (LEFT + ((RIGHT - LEFT) * step) / 90);
    points.push(`${round(x)},${round(line(x))}`);
  }
  return `<polygon points="${round(width * LEFT)},${height} ${points.join(" ")} ${round(width * RIGHT)},${height}" fill="${fill}"/>`;
}

const hills: Painter = (random, palette, frame) => {
  const unit = Math.min(frame.width, frame.height);
  const layers = palette.layers.map((fill, index) => {
    // Nearer ridges start lower and swing less: the tops go 0.5, 0.61, 0.72, 0.83 and the swings
    // 0.07 down to 0.04, so the farther ones stay visible above them.
    const line = ridge(random, frame, 0.5 + index * 0.11, 0.07 - index * 0.01, 4 + index);
    let trees = "";
    // Only the two nearest ridges carry trees, 26 each, and the factor index - 1 makes those on
    // the last one twice as large.
    for (let count = 0; index >= 2 && count < 26; count += 1) {
      const x = frame.width * random.between(LEFT, RIGHT);
      trees += pine(x, line(x) + unit * 0.006, unit * random.between(0.03, 0.07) * (index - 1), fill);
    }
    // The trees come before their hill in the markup, so the hill covers their feet, and the
    // shared fill joins both into one outline.
    return trees + below(line, frame, fill);
  });
  return { sky: sky(random, palette, frame, 0.55), layers };
};

/**
 * Three overlapping triangles, the tip of the top one at 0.62 + 0.55 = 1.17 times the size above
 * y.
 */
function pine(x: number, y: number, size: number, fill: string): string {
  const tier = (part: number, wide: number) =>
    `${round(x - size * wide)},${round(y - size * part)} ${round(x)},${round(y - size * (part + 0.55))} ${round(x + size * wide)},${round(y - size * part)}`;
  return `<g fill="${fill}"><polygon points="${tier(0.05, 0.26)}"/><polygon points="${tier(0.35, 0.2)}"/><polygon points="${tier(0.62, 0.13)}"/></g>`;
}

const sea: Painter = (random, palette, frame) => {
  const { width, height } = frame;
  const unit = Math.min(width, height);
  const horizon = random.between(0.48, 0.58);
  const glints = Array.from({ length: 46 }, () => {
    // The power pushes the values towards 0, a middling 0.5 becoming about 0.33, so the glints
    // crowd near the horizon. There they are also shorter and thinner, which gives the water its
    // depth.
    const depth = random.next() ** 1.6;
    const long = unit * (0.02 + depth * 0.16);
    const [x, y] = [
      width * random.between(LEFT, RIGHT),
      height * (horizon + 0.01 + depth * (0.97 - horizon)),
    ];
    return `<rect x="${round(x)}" y="${round(y)}" width="${round(long)}" height="${round(unit * (0.0015 + depth * 0.005))}" rx="${round(unit * 0.002)}" fill="${palette.light}" opacity="${round(0.25 + random.next() * 0.4)}"/>`;
  }).join("");
  const water = `<rect x="${width * LEFT}" y="${round(height * horizon)}" width="${width * (RIGHT - LEFT)}" height="${height}" fill="${palette.layers[0]}"/>${glints}`;
  // The line's middle lies 0.02 below the horizon, so only its crests rise out of the water as
  // islands.
  const island = below(ridge(random, frame, horizon + 0.02, 0.05, 5), frame, palette.layers[1]);
  // The inner svg cuts the island off at the waterline. Its viewBox equals its own position and
  // size, so coordinates inside stay those of the frame, and the extra pixel overlaps the water to
  // avoid a gap.
  const clipped = `<svg x="${width * LEFT}" y="0" width="${width * (RIGHT - LEFT)}" height="${round(height * horizon + 1)}" viewBox="${width * LEFT} 0 ${width * (RIGHT - LEFT)} ${round(height * horizon + 1)}">${island}</svg>`;
  const x = width * random.between(0.3, 0.7);
  const y = height * (horizon + random.between(0.08, 0.16));
  const size = unit * random.between(0.08, 0.13);
  // The boat is drawn in its own units with the waterline near 0. Rounding before the division
  // keeps three decimals in the scale: 104.26 becomes 1.043.
  const boat = `<g transform="translate(${round(x)} ${round(y)}) scale(${round(size) / 100})">
    <path d="M-60 0h120l-22 26h-76z" fill="${palette.layers[3]}"/><path d="M-3-6v-112l62 104z" fill="#fff" opacity=".95"/>
    <path d="M-10-8v-84l-44 78z" fill="${palette.accent}"/></g>`;
  const waves = [2, 3].map((index) =>
    below(ridge(random, frame, 0.72 + (index - 2) * 0.13, 0.018, 14), frame, palette.layers[index]),
  );
  return { sky: sky(random, palette, frame, horizon), layers: [clipped + water, boat, ...waves] };
};

const city: Painter = (random, palette, frame) => {
  const { width, height } = frame;
  const unit = Math.min(width, height);
  const ground = 0.86;
  const row = (index: number) => {
    let blocks = "";
    // The step is at the end of the body. A block is at least 0.05 of the shorter side wide, so x
    // grows on each pass and the loop ends.
    for (let x = width * LEFT; x < width * RIGHT; ) {
      const wide = unit * random.between(0.05, 0.11) * (1 + index * 0.25);
      // Nearer rows are wider and lower, the third 1.5 times as wide and 0.68 times as tall as the
      // first, so that the rows behind show above them.
      const tall = unit * random.between(0.16, 0.5) * (1 - index * 0.16);
      const top = height * ground - tall;
      // One extra pixel of width closes the seam to the next block. The full height reaches below
      // the ground, where the quay covers it.
      blocks += `<rect x="${round(x)}" y="${round(top)}" width="${round(wide + 1)}" height="${height}" fill="${palette.layers[index]}"/>`;
      if (random.next() < 0.25)
        blocks += `<rect x="${round(x + wide / 2)}" y="${round(top - unit * 0.05)}" width="${round(unit * 0.003)}" height="${round(unit * 0.05)}" fill="${palette.layers[index]}"/>`;
      if (index > 0) blocks += windows(random, x, top, wide, tall, unit * 0.009, palette);
      x += wide + (random.next() < 0.3 ? unit * 0.015 : 0);
    }
    return blocks;
  };
  const quay = below(ridge(random, frame, ground + 0.04, 0.008, 5), frame, palette.layers[3]);
  return { sky: sky(random, palette, frame, 0.6), layers: [row(0), row(1), row(2), quay] };
};

function windows(
  random: Random,
  x: number,
  top: number,
  wide: number,
  tall: number,
  size: number,
  palette: Palette,
) {
  let lit = "";
  for (let row = top + size * 1.5; row < top + tall - size * 2; row += size * 2.4) {
    for (let column = x + size; column < x + wide - size * 1.4; column += size * 2) {
      // About 45 of 100 windows are lit. A dark one takes one random number and a lit one two, so
      // the choice also shifts what follows.
      if (random.next() > 0.45) continue;
      const fill = random.next() < 0.15 ? palette.accent : palette.light;
      lit += `<rect x="${round(column)}" y="${round(row)}" width="${round(size)}" height="${round(size * 1.3)}" fill="${fill}" opacity=".75"/>`;
    }
  }
  return lit;
}

/** Quarter circles, discs and stripes on a grid: for everything that is no landscape. */
const pattern: Painter = (random, palette, frame) => {
  const { width, height } = frame;
  const cell = Math.min(width, height) / random.whole(3, 5);
  const colours = [...palette.sky, ...palette.layers, palette.accent, palette.light];
  const tiles: string[] = [];
  for (let y = 0; y < height; y += cell) {
    // Starts on a multiple of the cell at or before the left bleed, so that a tile edge falls on
    // 0: for a width of 1000 and a cell of 250 it begins at -250.
    for (let x = Math.floor((width * LEFT) / cell) * cell; x < width * RIGHT; x += cell) {
      // The three picks are independent, so a shape may get the colour of its base and the tile
      // then looks plainer.
      const [base, shape, dot] = [random.pick(colours), random.pick(colours), random.pick(colours)];
      const middle = cell / 2;
      const forms = [
        `<path d="M0 0h${cell}a${cell} ${cell} 0 0 1-${cell} ${cell}z" fill="${shape}"/>`,
        `<circle cx="${middle}" cy="${middle}" r="${middle * 0.86}" fill="${shape}"/><circle cx="${middle}" cy="${middle}" r="${middle * 0.4}" fill="${dot}"/>`,
        `<path d="M0 ${cell}a${middle} ${middle} 0 0 1 ${cell} 0z" fill="${shape}"/><path d="M0 ${middle}a${middle} ${middle} 0 0 1 ${cell} 0z" fill="${dot}"/>`,
        [0, 2, 4, 6]
          .map(
            (bar) => `<rect y="${(bar * cell) / 8}" width="${cell}" height="${cell / 8}" fill="${shape}"/>`,
          )
          .join(""),
        `<path d="M0 ${cell}L${cell} 0v${cell}z" fill="${shape}"/>`,
      ];
      const turn = random.whole(0, 3) * 90;
      // The base is one unit larger than the cell, which hides hairlines between neighbouring
      // tiles.
      tiles.push(
        `<g transform="translate(${round(x)} ${round(y)}) rotate(${turn} ${round(middle)} ${round(middle)})"><rect width="${cell + 1}" height="${cell + 1}" fill="${base}"/>${random.pick(forms)}</g>`,
      );
    }
  }
  return {
    sky: `<rect width="${width}" height="${height}" fill="${palette.sky[0]}"/>`,
    layers: [tiles.join("")],
  };
};

/** A wall, a table and soft light: the place for a thing that comes with no landscape. */
const studio: Painter = (random, palette, { width, height }) => {
  const [disc, x] = [Math.min(width, height) * random.between(0.3, 0.38), width * random.between(0.44, 0.56)];
  const wall = `<defs><linearGradient id="wall" x1="0" y1="0" x2="1" y2="1"><stop offset="0" stop-color="${palette.sky[2]}"/><stop offset="1" stop-color="${palette.sky[1]}"/></linearGradient></defs>
    <rect width="${width}" height="${height}" fill="url(#wall)"/><circle cx="${round(x)}" cy="${round(height * 0.44)}" r="${round(disc)}" fill="${palette.light}" opacity=".55"/>`;
  const shadow = `<path d="M${round(width * LEFT)} ${round(height * 0.2)}L${round(width * RIGHT)} ${round(height * 0.62)}V${round(height * 0.74)}L${round(width * LEFT)} ${round(height * 0.36)}z" fill="#fff" opacity=".16"/>`;
  // GROUND is declared further down, which works because it is read only when the painter runs,
  // after the module has loaded.
  const table = `<rect x="${round(width * LEFT)}" y="${round(height * GROUND)}" width="${round(width * (RIGHT - LEFT))}" height="${height}" fill="${palette.layers[1]}"/>`;
  return { sky: wall, layers: [shadow, table] };
};

/** Where figures stand. */
const GROUND = 0.7;

/**
 * The first match wins, so "street by the sea" becomes a city and a poster of a mountain becomes a
 * pattern.
 */
const SCENES: [RegExp, Painter][] = [
  [/图案|海报|logo|图标|抽象|几何|包装纸|pattern|poster|abstract|icon/i, pattern],
  [/城|街|楼|建筑|都市|赛博|夜市|city|street|building/i, city],
  [/海|湖|河|江|船|岛|沙滩|浪|sea|ocean|lake|river|boat/i, sea],
  [/山|森林|树|田|草|雪|乡|村|谷|竹|公园|mountain|forest|hill|valley/i, hills],
];

/**
 * The figure is made before the scene and so takes its random numbers first. Without a figure an
 * unmatched prompt gets a random landscape or pattern, with hills twice as likely as each other
 * choice; with one it gets the studio.
 */
export function paint(prompt: string, random: Random, palette: Palette, frame: Frame): Scene {
  const place = SCENES.find(([words]) => words.test(prompt))?.[1];
  const figure = figureFor(prompt, palette, random);
  if (!figure) return (place ?? random.pick([hills, hills, sea, city, pattern]))(random, palette, frame);
  const scene = (place ?? studio)(random, palette, frame);
  // Figures are about 100 units high, so on a shorter side of 1000 the scale is 4.2 in a
  // landscape, about 420 pixels, and 5 in the studio.
  const size = (Math.min(frame.width, frame.height) * (place ? 0.42 : 0.5)) / 100;
  const x = frame.width * random.between(0.38, 0.62);
  const foot = `<ellipse rx="34" ry="5" fill="#000" opacity=".18"/>`;
  scene.layers.push(
    `<g transform="translate(${round(x)} ${round(frame.height * (GROUND + 0.06))}) scale(${size.toFixed(3)})">${foot}${figure}</g>`,
  );
  return scene;
}
