import { markChance, steadyChance } from "./boil";
import { PAL } from "./colour";
import { clamp, ease, lcg, lerp, type Point, upTo } from "./numbers";
import { boundsOf, lineLength, subdivided, waveOf } from "./outlines";
import { distance, heading } from "./points";
import { makeLayer, SURFACE, tinter } from "./surface";

const GLAZES = 6;

/** Where pigment settles as it dries: a seamless tile of blooms and granules. */
function makePigmentTex(): HTMLCanvasElement {
  const size = 512;
  const chance = lcg(23);
  const octaves = [3, 7, 16, 48, 170].map((cells) => ({ cells, knots: upTo(cells * cells).map(chance) }));
  const weights = [0.26, 0.24, 0.18, 0.15, 0.17];
  const tile = makeLayer(size, size);
  const image = tile.createImageData(size, size);
  image.data.fill(255);
  for (let at = 0; at < size * size; at++) {
    let density = 0;
    for (let octave = 0; octave < octaves.length; octave++) {
      const { cells, knots } = octaves[octave];
      const x = ((at % size) * cells) / size;
      const y = (Math.floor(at / size) * cells) / size;
      const knot = (dx: number, dy: number) =>
        knots[(Math.floor(y + dy) % cells) * cells + (Math.floor(x + dx) % cells)];
      const across = ease(x % 1);
      density +=
        weights[octave] *
        lerp(lerp(knot(0, 0), knot(1, 0), across), lerp(knot(0, 1), knot(1, 1), across), ease(y % 1));
    }
    image.data[4 * at + 3] = 255 * ease((density - 0.3) / 0.45);
  }
  tile.putImageData(image, 0, 0);
  return tile.canvas;
}

const pigmentIn = tinter(makePigmentTex);

/** The tile stays where it is from step to step: boiling, a large wash would flicker. */
function fillWithPigment(col: string, strength: number, shift = 0) {
  const granules = SURFACE.createPattern(pigmentIn(col), "repeat")!;
  granules.setTransform({ e: shift, f: shift });
  SURFACE.save();
  // Smoothing costs more than all the glazes, and noise does not need it.
  SURFACE.imageSmoothingEnabled = false;
  SURFACE.fillStyle = granules;
  SURFACE.globalAlpha = clamp(strength);
  SURFACE.fill();
  SURFACE.restore();
}

/** The outline as wet paint finds it: pushed in and out by up to `reach`, and rounded. */
function traceWetEdge(
  ring: Point[],
  reach: number,
  length: number,
  chance: () => number,
  boil: () => number,
) {
  const lobes = clamp(length / (7 * reach + 30), 4, 24);
  const [broad, fine] = [waveOf(chance, lobes), waveOf(chance, 3.5 * lobes)];
  const [level, tremble] = [chance() - 0.5, waveOf(boil, 3.5 * lobes)];
  let travelled = 0;
  const edge = ring.map((point, i): Point => {
    const [dx, dy] = heading(ring.at(i - 1)!, ring[(i + 1) % ring.length]);
    travelled += distance(ring[i - 1] ?? point, point) / length;
    const spread = reach * (0.9 * level + 0.4 * broad(travelled) + 0.22 * fine(travelled));
    const by = spread + Math.min(0.3 * reach, 3) * tremble(travelled);
    return [point[0] + dy * by, point[1] - dx * by];
  });
  const between = (a: Point, b: Point): Point => [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
  SURFACE.beginPath();
  SURFACE.moveTo(...between(edge.at(-1)!, edge[0]));
  edge.forEach((point, i) => {
    SURFACE.quadraticCurveTo(...point, ...between(point, edge[(i + 1) % edge.length]));
  });
}

/** Thin glazes whose edges wander by `bleed` and dry darker by `border`, under granules by `tex`. */
export function wetFill(
  outline: Point[],
  col: string,
  opacity: number,
  bleed: number,
  tex: number,
  border: number,
) {
  const [chance, boil] = [steadyChance(), markChance()];
  const { w, h } = boundsOf(outline);
  const closed = [...outline, outline[0]];
  const length = lineLength(closed);
  if (!(length > 0 && opacity > 0)) return;
  const size = Math.min(w, h, 520);
  const ring = subdivided(closed, Math.max(4, length / 110)).slice(0, -1);
  const glaze = 1 - (1 - clamp(opacity) * (0.95 - 0.4 * clamp(tex))) ** (1 / GLAZES);
  SURFACE.fillStyle = col;
  SURFACE.strokeStyle = col;
  SURFACE.lineJoin = "round";
  SURFACE.lineWidth = clamp(size / 40, 1, 3);
  for (let layer = 0; layer < GLAZES; layer++) {
    traceWetEdge(ring, 0.7 * bleed * size, length, chance, boil);
    SURFACE.globalAlpha = glaze;
    SURFACE.fill();
    SURFACE.globalAlpha = clamp(1.5 * glaze * border);
    SURFACE.stroke();
  }
  if (tex <= 0) return;
  fillWithPigment(col, 1.3 * opacity * tex);
}

/** Where water has lifted the current path's wash, so that the paper shines through. */
export const liftBlooms = (strength: number) => fillWithPigment(PAL.paper, strength, 230);
