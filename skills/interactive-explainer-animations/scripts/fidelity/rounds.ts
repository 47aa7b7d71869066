/*
 * Compares the runtime's round and lathe parts with the static kit's lathe drawing of the same
 * solid, in outline and in the borders between tones. For each part and angle, referenceOf builds
 * the meridian, and the kit draws it at normal size and at ten times that size. The outlines are
 * compared as polygons, while compareBands fills both drawings into grids of cells and measures
 * how far apart equal tones lie. Only the large drawing decides whether the run passes; the normal
 * one is just reported.
 */
import type { PartOfKind, RoundForm } from "../../kit/compiler/records";
import { clamp, times } from "../../kit/geometry/numbers";
import { boxOf } from "../../kit/geometry/polygons";
import type { Flat } from "../../kit/geometry/vectors";
import type { Projection } from "../../kit/iso-kit";
import { type Knot, lathe, type Meridian, type Smooth } from "../../kit/lathe";
import { distanceToPolygon, outlineDistance } from "../../kit/orbit/path-reader";
import { fillPolygons, type Grid, gridOver } from "../../kit/orbit/raster";
import type { BuiltScene } from "../build-module";
import {
  type Drawn,
  FINE,
  type FidelityResult,
  isCompared,
  largest,
  outlineOf,
  toneOfFace,
  turnedViews,
} from "./turned";

const CELL = 0.1;
const OUTLINE_LIMIT = 0.05;
const BAND_LIMIT = 0.5;
/**
 * Cells hold a tone, EMPTY or CROSSFADE in one Int8Array, so neither marker may equal a real tone.
 */
const EMPTY = -1;
const CROSSFADE = 9;

type Revolved = PartOfKind<"round"> | PartOfKind<"lathe">;
type Layer = [tone: number, polygons: Flat[][]];

/**
 * The radius runs straight from r0 to r1 and beyond a domed end follows a circle. With s0 = 0, r0
 * = 5 and a dome at the first end, s = -3 gives a radius of sqrt(25 - 9) = 4 and a slope of 3 / 4.
 * s0 and s1 must differ, since both formulas divide by their difference.
 */
function domed({ s0, s1, r0, r1, ends }: RoundForm): [Meridian, Smooth] {
  const [first, second] = ends.map((end) => end === "dome");
  const beyond = (s: number) => (first && s < s0 ? s - s0 : second && s > s1 ? s - s1 : 0);
  const radius = (s: number) =>
    Math.sqrt(Math.max(0, (r0 + ((r1 - r0) * (clamp(s, s0, s1) - s0)) / (s1 - s0)) ** 2 - beyond(s) ** 2));
  // The floor of 1e-4 keeps the slope finite at the tip of a dome, where the radius is 0.
  const slope = (s: number) => (beyond(s) ? -beyond(s) / Math.max(1e-4, radius(s)) : (r1 - r0) / (s1 - s0));
  const [lo, hi] = [first ? s0 - r0 : s0, second ? s1 + r1 : s1];
  // These 63 knots leave out both ends. A flat end then gets its rim added, while a dome shrinks
  // to the axis by itself.
  const knots = times(63, (i) => lo + ((hi - lo) * (i + 1)) / 64).map((s): Knot => [s, radius(s), 1]);
  if (!first) knots.unshift([lo, r0]);
  if (!second) knots.push([hi, r1]);
  return [[[lo, 0], ...knots, [hi, 0]], { radius, slope }];
}

/**
 * Adds a point on the axis at each end that is not "open". Knots already on the axis are dropped
 * first, so none is doubled. An empty list of ends closes both, which is what the lathe case
 * relies on.
 */
function closed(profile: Meridian, ends: readonly string[]): Meridian {
  const onAxis = (end: number): Knot[] =>
    ends[end] === "open" ? [] : [[profile[end * (profile.length - 1)][0], 0]];
  return [...onAxis(0), ...profile.filter(([, r]) => r > 1e-9), ...onAxis(1)];
}

/** The same solid as the static kit is told it. */
function referenceOf(part: Revolved): [Meridian, Smooth] {
  if (part.kind === "round")
    return part.world.ends.includes("dome")
      ? domed(part.world)
      : [closed(part.world.profile, part.world.ends), true];
  const { s0, s1, radius, slope } = part.world.curve;
  const inner = part.world.knots.slice(1, -1).map((s): Knot => [s, radius(s), 1]);
  return [closed([[s0, radius(s0)], ...inner, [s1, radius(s1)]], []), { slope, radius }];
}

/**
 * Growth is in page units and becomes whole cells: 0.2 is 2 cells. Rounding matters, as 0.6 / 0.1
 * comes out just below 6.
 */
function raster(grid: Grid, layers: Layer[], growth = 0): Int8Array {
  const cells = new Int8Array(grid.width * grid.height).fill(EMPTY);
  for (const [tone, polygons] of layers) fillPolygons(cells, grid, polygons, tone, Math.round(growth / CELL));
  return cells;
}

/** The cells within a square, the nearest first. */
function squareOf(reach: number): [dx: number, dy: number][] {
  const side = times(2 * reach + 1, (i) => i - reach);
  return side
    .flatMap((dx) => side.map((dy): Flat => [dx, dy]))
    .sort((a, b) => Math.hypot(...a) - Math.hypot(...b));
}

const NEAR_EDGE = squareOf(3);
/**
 * BAND_LIMIT is 5 cells, so the search reaches 7 cells along each axis. A border slightly over the
 * limit still gets a measured distance rather than Infinity.
 */
const SEARCHED = squareOf(Math.ceil(BAND_LIMIT / CELL) + 2);

/** Where the two drawings differ in tone, how far it is to where the reference has the runtime's tone. */
function compareBands(part: Revolved, drawn: Drawn, outline: Flat[], reference: Layer[], fine: Flat[]) {
  const [x0, y0, x1, y1] = boxOf(outline);
  // The margin of 1 unit is 10 cells, more than the 7 that SEARCHED reaches, so offsets from a
  // cell within the outline's box do not wrap into another row.
  const grid = gridOver([x0 - 1, y0 - 1, x1 + 1, y1 + 1], CELL);
  const caps = ["k0", "k1"].map((role): Layer => [toneOfFace(drawn, role) ?? CROSSFADE, drawn.polys(role)]);
  const ours = raster(grid, [...times(5, (tone): Layer => [tone, drawn.polys(`s${tone}`)]), ...caps], 0.2);
  const theirs = raster(grid, reference, 0.2);
  const inside = raster(grid, [[0, drawn.polys("edge")]]);
  const insideKit = raster(grid, [[0, [fine]]]);
  // On a lathe part, the caps and 0.6 units around them are left out of the comparison.
  const capCells = part.kind === "lathe" ? raster(grid, caps, 0.6) : null;
  const found = { counted: 0, mismatched: 0, band: 0 };
  for (let cell = 0; cell < ours.length; cell++) {
    const tone = ours[cell];
    if (inside[cell] === EMPTY || insideKit[cell] === EMPTY || tone === EMPTY || tone === CROSSFADE) continue;
    if (theirs[cell] === EMPTY || (capCells && capCells[cell] !== EMPTY)) continue;
    found.counted++;
    // Within 3 cells of the edge a different tone is let pass, though the cell still counts as
    // compared.
    if (tone === theirs[cell] || NEAR_EDGE.some(([dx, dy]) => inside[cell + dy * grid.width + dx] === EMPTY))
      continue;
    found.mismatched++;
    // The offsets are sorted by distance, so the first hit is the nearest. An offset of (3, 4) is
    // 5 cells, or 0.5 units, which is just allowed.
    const way = SEARCHED.find(([dx, dy]) => theirs[cell + dy * grid.width + dx] === tone);
    found.band = Math.max(found.band, way ? Math.hypot(...way) * CELL : Infinity);
  }
  return found;
}

export function rounds(
  T: BuiltScene,
  P: Projection,
  angles: readonly number[],
  { only }: { only?: RegExp } = {},
): FidelityResult {
  const frames = turnedViews(T, P, angles).flatMap(({ angle, emit, kit }) =>
    T.parts.flatMap((part) => {
      if (
        (part.kind !== "round" && part.kind !== "lathe") ||
        !isCompared(part.group) ||
        (only && !part.name.match(only))
      )
        return [];
      const drawn = emit(part);
      const { outline, edge } = outlineOf(part, drawn);
      const [meridian, smooth] = referenceOf(part);
      const [coarse, fine] = [kit(part.group), kit(part.group, FINE)].map(({ P: view, read }) => {
        // Whatever the compiler takes is convex. Drawn larger, it must not pass for a part with a waist.
        const { fill, shades, top } = lathe(meridian, part.world.F, view, { smooth, fill: "hull" });
        return {
          outline: read(fill)[0],
          layers: [...shades, top].map((path, tone): Layer => [tone, read(path)]),
        };
      });
      const head = { name: part.name, angle, coarse: outlineDistance(outline, coarse.outline) };
      // A part that the runtime does not draw at all is as far off as can be.
      if (!outline.length) return [{ ...head, fine: Infinity, band: Infinity, counted: 0, mismatched: 0 }];
      const error = Math.max(
        outlineDistance(outline, fine.outline),
        largest(edge, (point) => distanceToPolygon(point, fine.outline)),
      );
      return [{ ...head, fine: error, ...compareBands(part, drawn, outline, fine.layers, fine.outline) }];
    }),
  );
  const most = (what: "coarse" | "fine" | "band") => largest(frames, (frame) => frame[what]);
  const sum = (what: "counted" | "mismatched") => frames.reduce((total, frame) => total + frame[what], 0);
  // Two infinite errors subtract to NaN, which is falsy, so the order falls through to the next
  // key and at last to 0.
  const noted = frames
    .filter(({ fine, band }) => fine > OUTLINE_LIMIT || band > BAND_LIMIT)
    .sort((a, b) => b.band - a.band || b.fine - a.fine || 0);
  return {
    pass: !noted.length,
    text:
      `rounds: ${frames.length} frames at ${angles.length} angles: outline vs kit ${most("coarse").toFixed(4)} px (kit rounds to 0.1), ` +
      `vs kit at 10x ${most("fine").toFixed(4)} px · band boundaries ≤ ${most("band").toFixed(2)} px apart ` +
      `(${sum("mismatched")} of ${sum("counted")} interior cells differ)`,
    worst: noted
      .slice(0, 12)
      .map(
        ({ name, angle, fine, band }) =>
          `${name} at ${angle}°: outline ${fine.toFixed(3)} px, band ${band.toFixed(2)} px`,
      ),
  };
}
