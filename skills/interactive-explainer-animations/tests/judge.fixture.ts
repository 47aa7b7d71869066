// Holds the path texts of one solid against the rays.
import { bandOfNormal, caster, dot, type Solid, type Vec, type View } from "./ray-caster.fixture";

type Point = [number, number];

/** The polylines of a path of M, L and Z; a closed one ends on its first point. */
export function linesOf(d: string): Point[][] {
  return d
    .split("M")
    .slice(1)
    .map((text) => {
      const numbers = (text.match(/-?[\d.]+(?:e-?\d+)?/g) ?? []).map(Number);
      const points = numbers.flatMap((x, i): Point[] => (i % 2 ? [] : [[x, numbers[i + 1]]]));
      return text.includes("Z") ? [...points, points[0]] : points;
    });
}

/** Whether a filled path paints a point, by the non-zero rule. */
export function painter(d: string): (x: number, y: number) => boolean {
  const polygons = linesOf(d);
  return (x, y) => {
    let winding = 0;
    for (const polygon of polygons) {
      polygon.forEach(([ax, ay], i) => {
        const [bx, by] = polygon[(i + 1) % polygon.length];
        if (ay <= y !== by <= y && x < ax + ((bx - ax) * (y - ay)) / (by - ay)) winding += by > ay ? 1 : -1;
      });
    }
    return winding !== 0;
  };
}

const segmentsOf = (d: string) => linesOf(d).flatMap((line) => line.slice(1).map((end, i) => [line[i], end]));

function distance([x, y]: Point, [[ax, ay], [bx, by]]: Point[]): number {
  const t = Math.min(
    1,
    Math.max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2 || 1)),
  );
  return Math.hypot(x - ax - (bx - ax) * t, y - ay - (by - ay) * t);
}

export const around = (x: number, y: number, r: number): Point[] =>
  Array.from({ length: 8 }, (_, i) => [
    x + r * Math.cos(0.2 + (i * Math.PI) / 4),
    y + r * Math.sin(0.2 + (i * Math.PI) / 4),
  ]);

export interface Drawing {
  fill: string;
  /** In the order of painting, each with its tone. None: the shape alone is judged. */
  sheets?: [tone: number, d: string][];
  /** Every line, the outline among them. */
  lines: string;
}

/** What `judge` answers for a drawing without a fault. */
export const SOUND = { seen: true, wrongFill: [], wrongTones: [], strayLines: [], bareSilhouette: [] };

/**
 * Compares on a grid within `reach` screen units of the view's origin; each list holds the first few faults.
 * Points within 2 units of a boundary are left out, and 0.5 % of the tones may be wrong.
 */
export function judge(
  drawing: Drawing,
  solid: Solid,
  view: View,
  { reach = 100, grid = 4, toneOf = (normal: Vec) => bandOfNormal(normal, view) } = {},
) {
  const cast = caster(view, { solid });
  const filled = painter(drawing.fill);
  const sheets = drawing.sheets?.map(([tone, d]) => ({ tone, paints: painter(d) }));
  const segments = segmentsOf(drawing.lines);
  const found = {
    wrongFill: [] as Point[],
    wrongTones: [] as Point[],
    strayLines: [] as Point[],
    bareSilhouette: [] as Point[],
  };
  let judged = 0;

  for (let y = view.origin[1] - reach; y <= view.origin[1] + reach; y += grid) {
    for (let x = view.origin[0] - reach; x <= view.origin[0] + reach; x += grid) {
      const hit = cast(x, y);
      for (const [dx, dy] of [
        [grid, 0],
        [0, grid],
      ]) {
        if (!hit === !cast(x + dx, y + dy)) continue;
        let t = 0;
        for (let half = 0.5; half > 0.01; half /= 2)
          if (!hit === !cast(x + dx * (t + half), y + dy * (t + half))) t += half;
        const edge: Point = [x + dx * t, y + dy * t];
        if (!segments.some((segment) => distance(edge, segment) < 0.75)) found.bareSilhouette.push(edge);
      }
      const near = () => around(x, y, 2).map((point) => cast(...point));
      if (filled(x, y) !== !!hit && near().every((other) => !other === !hit)) found.wrongFill.push([x, y]);
      if (!hit) continue;
      judged++;
      const tone = toneOf(hit.normal);
      const wrong = sheets && sheets.findLast(({ paints }) => paints(x, y))?.tone !== tone;
      if (wrong && near().every((other) => other && toneOf(other.normal) === tone))
        found.wrongTones.push([x, y]);
    }
  }

  for (const [[ax, ay], [bx, by]] of segments) {
    const middle: Point = [(ax + bx) / 2, (ay + by) / 2];
    const hits = around(...middle, 0.75).map((point) => cast(...point));
    const onSilhouette = hits.some((hit) => !hit !== !hits[0]);
    const onEdge = hits.some((hit) => hit && hits[0] && dot(hit.normal, hits[0].normal) < Math.cos(0.3));
    if (!onSilhouette && !onEdge) found.strayLines.push(middle);
  }

  if (found.wrongTones.length <= judged * 0.005) found.wrongTones = [];
  return {
    seen: judged > 10,
    ...Object.fromEntries(Object.entries(found).map(([kind, points]) => [kind, points.slice(0, 5)])),
  };
}
