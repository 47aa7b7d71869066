// A slab of glass over any outline. A joined pair has a waist, so unlike the kit's prisms it can hide its own lines.
import { along, edgeNormals, oriented } from "../../kit/geometry/polygons";
import { type Flat, onTop, type Plane, pathOf, SHADES } from "../../kit/iso-kit";
import { clamp, mix, smooth } from "../shared/numbers";
import { runsOf } from "../shared/runs";
import { at, bisect, CLIMB, LIGHT, P, VIEW } from "./rig";

const BEVEL = 2.2;
const TAPER = 10;
/** The most edges in a side strip: short strips sort well by depth. */
const STRIP = 8;
const SHINE_IN = 3.4;
const SHINE_FACING = 0.82;
/**
 * Distances up to this count as touching, which keeps a point from being hidden by the wall it
 * lies on.
 */
const NEAR = 0.05;

export interface GlassShape {
  fill: string;
  /** Farthest first. */
  shades: { d: string; shade: number }[];
  top: string;
  crease: string;
  bevel: string;
  outline: string;
  shine: string;
  /** Larger is nearer. */
  depth: number;
}

/** Whether the slab hides a point of its side. `own` are the edges that the point lies on. */
type HiddenTest = (point: Plane, z: number, own: number[]) => boolean;

const dot = (a: Plane, b: Plane) => a[0] * b[0] + a[1] * b[1];
/**
 * The mean position along the view direction, so larger is nearer.
 */
const depthOf = (points: Plane[]) => points.reduce((sum, point) => sum + dot(point, VIEW), 0) / points.length;
/**
 * Several faces are joined in one path string. With windings that differ, overlapping ones would
 * cancel out under SVG's default fill rule.
 */
const face = (points: Flat[]) => pathOf(oriented(points), true);

export const between = (a: Plane, b: Plane, share: number): Plane => [
  mix(a[0], b[0], share),
  mix(a[1], b[1], share),
];

/** The length of a line up to each of its points. */
export function lengthsOf(line: Plane[]) {
  // At index 0 the `&&` yields 0, so the first length is 0: (0,0), (3,4), (3,10) gives 0, 5, 11.
  let sum = 0;
  return line.map(([x, y], i) => (sum += i && Math.hypot(x - line[i - 1][0], y - line[i - 1][1])));
}

/**
 * Follows the line of sight from a point toward the viewer and looks for glass in its way. The
 * turned ring is computed once, since `bisect` asks about many points of the same ring.
 */
function hiddenTestOf(ring: Plane[], top: number): HiddenTest {
  // Turned so that every line of sight runs along the first coordinate.
  const turned = ring.map((point) => [dot(point, VIEW), dot(point, LIGHT)]);
  return (point, z, own) => {
    // How far the line of sight travels over the plan before it has climbed past the top. Glass
    // beyond that distance cannot hide the point.
    const reach = (top - z) / CLIMB;
    if (reach <= 0) return false;
    const [depth, side] = [dot(point, VIEW), dot(point, LIGHT)];
    let startsInside = false;
    for (let edge = 0; edge < ring.length; edge++) {
      const [a, b] = [turned[edge], turned[(edge + 1) % ring.length]];
      // An edge counts only if its ends lie on different sides of the line. Being strict on one
      // side only, the test counts a vertex on the line once, and it also keeps the division below
      // from being by zero.
      if (a[1] > side === b[1] > side) continue;
      const ahead = mix(a[0], b[0], (side - a[1]) / (b[1] - a[1])) - depth;
      if (ahead <= NEAR) continue;
      // The line meets a wall while still below the top, so the point is hidden. The point's own
      // edges are exempt, because rounding can place them slightly ahead.
      if (ahead < reach && !own.includes(edge)) return true;
      // Crossings are counted by parity: an odd number ahead means that the line sets out inside
      // the glass, which hides the point as well.
      startsInside = !startsInside;
    }
    return startsInside;
  };
}

function shadesOf(ring: Plane[], normals: Plane[], facing: boolean[], top: Flat[], bottom: Flat[]) {
  const strips: { shade: number; run: number[] }[] = [];
  normals.forEach((normal, edge) => {
    if (!facing[edge]) return;
    // Maps -1 to 1 onto the shade indices. With 4 shades, 0.2 gives floor(2.4) = 2. The clamp
    // matters at exactly 1, which would give an index one too high.
    const shade = clamp(Math.floor((SHADES * (dot(normal, LIGHT) + 1)) / 2), 0, SHADES - 1);
    const next = (edge + 1) % ring.length;
    const open = strips.at(-1);
    // A strip grows only over adjacent edges of one shade. The length is tested before the push,
    // so a strip ends with at most 9 points, which is 8 edges.
    if (open?.shade === shade && open.run.at(-1) === edge && open.run.length <= STRIP) open.run.push(next);
    else strips.push({ shade, run: [edge, next] });
  });
  strips.sort((a, b) => depthOf(along(ring, a.run)) - depthOf(along(ring, b.run)));
  const shades: GlassShape["shades"] = [];
  for (const { shade, run } of strips) {
    const d = face([...along(top, run), ...along(bottom, run).reverse()]);
    // Merges only neighbours in the sorted order. Collecting all strips of one shade would break
    // the far-to-near painting.
    const last = shades.at(-1);
    if (last?.shade === shade) last.d += d;
    else shades.push({ d, shade });
  }
  return shades;
}

/**
 * Edge i runs from vertex i to the next, so vertex i touches edges i - 1 and i, and vertex 0
 * touches the last edge.
 */
const edgesAt = (ring: Plane[], i: number) => [(i + ring.length - 1) % ring.length, i];

/** The pieces of a run's lower rim that the slab does not hide. */
function visiblePieces(ring: Plane[], run: number[], z: number, hidden: HiddenTest) {
  const shown = run.map((i) => !hidden(ring[i], z, edgesAt(ring, i)));
  const pieces: Plane[][] = [[]];
  run.forEach((i, k) => {
    if (k > 0 && shown[k] !== shown[k - 1]) {
      const edge = run[k - 1];
      const pointAt = (share: number) => between(ring[edge], ring[i], share);
      // Visibility changes somewhere along this edge. At share 0 the condition holds and at 1 it
      // does not, whichever way the change goes, as `bisect` requires.
      const { low, high } = bisect(0, 1, 14, (share) => hidden(pointAt(share), z, [edge]) === shown[k]);
      // On becoming visible the crossing point opens a new piece, otherwise it closes the current
      // one.
      if (shown[k]) pieces.push([]);
      pieces[pieces.length - 1].push(pointAt((low + high) / 2));
    }
    if (shown[k]) pieces[pieces.length - 1].push(ring[i]);
  });
  return pieces.filter((piece) => piece.length > 1);
}

/** `ring` may wind either way. Only a ring with a waist needs `occlude`. */
export function solidOf(ring: Plane[], z: number, height: number, occlude: boolean): GlassShape {
  const lid = z + height;
  const { normals } = edgeNormals(ring);
  const facing = normals.map((normal) => dot(normal, VIEW) > 1e-9);
  const front = runsOf(facing, true);
  const top = ring.map((point) => at([...point, lid]));
  const bottom = ring.map((point) => at([...point, z]));
  // Two bare circles are convex and cannot cover their own lower rims, so they skip the test.
  const hidden: HiddenTest = occlude ? hiddenTestOf(ring, lid) : () => false;
  const drawn = (lines: Plane[][], level = lid) => lines.map((line) => onTop(line, level, P)).join("");

  const outward = ring.map((_, i) => between(normals[edgesAt(ring, i)[0]], normals[i], 0.5));
  function inset(i: number, by: number): Plane {
    // `outward` is the mean of two normals and shorter than 1 at a corner, so it is scaled here.
    // The fallback avoids dividing by zero.
    const share = by / (Math.hypot(...outward[i]) || 1);
    return [ring[i][0] - outward[i][0] * share, ring[i][1] - outward[i][1] * share];
  }

  function silhouette(point: Plane, i: number) {
    const own = edgesAt(ring, i);
    // A vertical line belongs only where the outline turns from facing the viewer to facing away.
    if (facing[own[0]] === facing[i]) return "";
    // If the foot is hidden, the line starts at the lowest level that can be seen.
    const from = hidden(point, z, own) ? bisect(z, lid, 12, (level) => hidden(point, level, own)).high : z;
    return lid - from > NEAR ? pathOf([top[i], at([...point, from])]) : "";
  }

  function bevelOf(run: number[]) {
    const lengths = lengthsOf(along(ring, run));
    const total = lengths[run.length - 1];
    // The inset fades out toward both ends of the run, so the bevel line meets the crease there.
    return run.map((i, k) => inset(i, BEVEL * smooth(0, TAPER, Math.min(lengths[k], total - lengths[k]))));
  }

  const lit = outward.map((normal) => dot(normal, LIGHT) > SHINE_FACING);
  // The shine drops the first and last point of a run, so more than 3 are needed to leave a proper
  // line.
  const shines = runsOf(lit, true).filter((run) => run.length > 3);
  const farRim = runsOf(facing, false).map((run) => along(ring, run));
  const lowerRim = front.flatMap((run) => visiblePieces(ring, run, z, hidden));
  return {
    fill: face(top) + face(bottom),
    shades: shadesOf(ring, normals, facing, top, bottom),
    top: face(top),
    crease: drawn(front.map((run) => along(ring, run))),
    bevel: drawn(front.map(bevelOf)),
    outline: drawn(farRim) + drawn(lowerRim, z) + ring.map(silhouette).join(""),
    shine: drawn(shines.map((run) => run.slice(1, -1).map((i) => inset(i, SHINE_IN)))),
    depth: depthOf(ring),
  };
}
