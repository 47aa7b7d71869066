import { markChance } from "./boil";
import { clamp, lerp, type Point, upTo } from "./numbers";
import { boundsOf, lineLength, subdivided, tracePolygon, waveOf } from "./outlines";
import { distance, heading, sideways } from "./points";
import { SURFACE } from "./surface";

interface Brush {
  weight: number;
  scatter: number;
  opacity: number;
  pressure: number[];
  noise: number;
  strands?: number;
}

/** `scatter` is how far a stroke strays, `noise` how much it swells; a brush with `strands` is dry and skips. */
export const BRUSHES: Record<string, Brush> = {
  ink: { weight: 5, scatter: 0.25, opacity: 235, pressure: [1.15, 0.75], noise: 0.15 },
  inkfine: { weight: 2.6, scatter: 0.15, opacity: 230, pressure: [1.1, 0.8], noise: 0.1 },
  dry: { weight: 14, scatter: 3, opacity: 90, pressure: [1, 0.6], noise: 0.4, strands: 6 },
  HB: { weight: 2, scatter: 0.4, opacity: 170, pressure: [1.1, 0.9], noise: 0.2 },
  charcoal: { weight: 9, scatter: 2, opacity: 80, pressure: [1.1, 0.8], noise: 0.4, strands: 3 },
};

/** Adds a band with round ends to the path. All bands turn the same way, so where they overlap the ink lies once. */
function traceBand(line: Point[], radii: number[]) {
  if (line.length < 2) return;
  const cap = (from: number, at: number) => {
    const angle = Math.atan2(line[at][1] - line[from][1], line[at][0] - line[from][0]);
    SURFACE.arc(...line[at], radii[at], angle + Math.PI / 2, angle - Math.PI / 2, true);
  };
  const left = sideways(line, (i) => radii[i]);
  SURFACE.moveTo(...left[0]);
  for (const [x, y] of left) SURFACE.lineTo(x, y);
  cap(line.length - 2, line.length - 1);
  for (const [x, y] of sideways(line, (i) => -radii[i]).reverse()) SURFACE.lineTo(x, y);
  cap(1, 0);
  SURFACE.closePath();
}

/** One band from corner to corner, left out where `isLifted`. */
function traceStrand(line: Point[], radii: number[], isLifted: (i: number) => boolean) {
  let from = 0;
  for (let i = 1; i < line.length; i++) {
    const [into, onward] = [heading(line[i - 1], line[i]), heading(line[i], line[i + 1] ?? line[i])];
    if (into[0] * onward[0] + into[1] * onward[1] > 0.8 && !isLifted(i)) continue;
    if (i - from > 1 || !isLifted(from)) traceBand(line.slice(from, i + 1), radii.slice(from, i + 1));
    from = i;
  }
}

/** One tapering stroke along a line. */
export function brushStroke(pts: Point[], weight: number, col: string, name: string) {
  const chance = markChance();
  const brush = BRUSHES[name];
  if (!brush) throw new Error(`no brush named "${name}"; there are ${Object.keys(BRUSHES).join(", ")}`);
  const length = lineLength(pts);
  const width = 0.8 * brush.weight * weight;
  if (!(length > 0 && width > 0)) return;
  const line = subdivided(pts, clamp(length / 24, 5, 22));
  let travelled = 0;
  const along = line.map((point, i) => (travelled += distance(line[i - 1] ?? point, point)) / length);
  const { strands = 1, pressure, noise, scatter } = brush;
  const isDry = strands > 1;

  SURFACE.beginPath();
  for (const strand of upTo(strands)) {
    const [stray, swell, skip] = [70, 45, 50].map((span) => waveOf(chance, length / span));
    const lane = ((strand + 0.5) / strands - 0.5) * width;
    const path = sideways(line, (i) => lane + stray(along[i]) * scatter * (isDry ? 0.6 * weight : 2.4));
    const radii = along.map((k) => {
      // The brush comes down and lifts off.
      const touch = 0.55 + 0.45 * clamp((Math.min(k, 1 - k) * length) / (3 * width));
      return (width / strands / 2) * lerp(pressure[0], pressure[1], k) * touch * (1 + 1.8 * noise * swell(k));
    });
    traceStrand(path, radii, (i) => isDry && skip(along[i]) < 0.6 * along[i] - 0.6);
  }
  SURFACE.fillStyle = col;
  // Strands cover only a part of their width.
  SURFACE.globalAlpha = clamp((brush.opacity / 255) * (isDry ? 1.7 : 1));
  SURFACE.fill();
}

export interface Hatch {
  d: number;
  a?: number;
  o?: { rand?: number; gradient?: number };
  b?: string;
  c?: string;
  w?: number;
}

/** Strokes `d` apart at the angle `a`, inside a shape. `rand` disturbs them, `gradient` spreads them out. */
export function hatchShape(
  outline: Point[],
  { d, a = 0, o = { rand: 0.15 }, b = "HB", w = 1 }: Hatch,
  col: string,
) {
  const chance = markChance();
  const box = boundsOf(outline);
  const [cos, sin] = [Math.abs(Math.cos(a)), Math.abs(Math.sin(a))];
  const [reach, depth] = [(box.w * cos + box.h * sin) / 2, (box.w * sin + box.h * cos) / 2];
  SURFACE.save();
  tracePolygon(outline);
  SURFACE.clip();
  SURFACE.translate(box.x + box.w / 2, box.y + box.h / 2);
  SURFACE.rotate(a);
  let gap = Math.max(1, d);
  for (let y = gap / 2 - depth; y < depth; y += gap) {
    const end = (x: number): Point => [x, y + (chance() - 0.5) * gap * (o.rand ?? 0)];
    brushStroke([end(-reach), end(reach)], w, col, b);
    gap *= 1 + 0.1 * clamp(o.gradient ?? 0);
  }
  SURFACE.restore();
}
