// Convex solids of revolution with a curved profile.
import { labelledArcs } from "../../geometry/band-arcs";
import type { AxisFrame } from "../../geometry/frames";
import { clamp, TAU, times } from "../../geometry/numbers";
import { distanceToEdge } from "../../geometry/polygons";
import { distance2, type Flat } from "../../geometry/vectors";
import type { PartOf, RibSpec, SeamRing } from "../data";
import { setOutline } from "../outline";
import { pointsPath } from "../paths";
import type { TurnCamera } from "../poses";
import type { Body, RunOf, TurnFrame } from "../records";
import { latheSheets, type SheetLevel } from "./lathe-sheets";
import { emitEnds, emitRibs, emitSeams, type End as Level } from "./ring-marks";
import {
  CHORD,
  type FrameGeometry,
  geometryOf,
  limbCosine,
  pointsFor,
  rimOf,
  ringCloud,
  ringPoint,
  setSheets,
} from "./rings";
import { tightHull } from "./sphere";

/**
 * The profile is a list of levels along the axis, each with a place s, a radius r and a unit
 * normal split into a radial part nr and an axial part na. prepareLathe builds it once; emitLathe
 * reads it for each pose.
 */
export interface LatheShape extends Body {
  F: AxisFrame;
  levels: Level[];
  widest: Level;
  /** Points in a whole turn: of the sheets, and of a disc. */
  fine: number;
  capCount: number;
  seams: SeamRing[];
  ribs: RibSpec | null;
}

/**
 * Reads the profile's radius and slope at s by straight interpolation. Between levels (s 0, r 2)
 * and (s 4, r 4), s = 1 gives slope 0.5 and r 2.5. Outside the levels it falls back to the first
 * radius with slope 0.
 */
function seamAt(levels: Level[], s: number): SeamRing {
  // The product is at most zero when s lies between two levels, whichever way they run. Levels
  // that share one s are passed over, since the slope would divide by zero.
  const at = levels.findIndex(
    (b, i) => i > 0 && (s - levels[i - 1].s) * (s - b.s) <= 0 && levels[i - 1].s !== b.s,
  );
  if (at < 0) return { s, r: levels[0].r, slope: 0 };
  const [a, b] = [levels[at - 1], levels[at]];
  const slope = (b.r - a.r) / (b.s - a.s);
  return { s, r: a.r + slope * (s - a.s), slope };
}

export function prepareLathe({ spec, details }: PartOf<"lathe">, pixels: number): LatheShape {
  // Four numbers a level: s, r and the two parts of the normal.
  const levels = times(spec.levels.length / 4, (i): Level => {
    const [s, r, nr, na] = spec.levels.slice(4 * i, 4 * i + 4);
    // Packing leaves them a little short, and where the profile meets the axis at a right angle without a radial part.
    const length = Math.hypot(nr, na);
    return { s, r, nr: Math.max(nr, 5e-4) / length, na: na / length };
  });
  const widest = levels.reduce((most, level) => (level.r > most.r ? level : most));
  const around = TAU * widest.r * pixels;
  // Thins the levels for the cloud: 40 levels give a stride of 5. The last level is added whatever
  // the stride, so the cloud reaches both ends.
  const stride = Math.max(4, Math.floor(levels.length / 8));
  const sampled = [...levels.filter((_, i) => i % stride === 0), levels.at(-1)!];
  return {
    F: spec.F,
    levels,
    widest,
    fine: pointsFor(around, 2.2, 24, 96),
    capCount: pointsFor(around, CHORD, 24, 160),
    seams: (details?.seams ?? []).map((seam) => (typeof seam === "number" ? seamAt(levels, seam) : seam)),
    ribs: details?.ribs ?? null,
    cloud: Float64Array.from(sampled.flatMap((level) => ringCloud(spec.F, level, 8)).flat()),
    axes: [spec.F.a],
  };
}

/** The middle of an arc through two levels, where the normal is halfway between theirs. */
function middleOf(a: Level, b: Level): Level {
  const length = Math.hypot(a.nr + b.nr, a.na + b.na) || 1;
  const [nr, na] = [(a.nr + b.nr) / length, (a.na + b.na) / length];
  // The radial parts are kept above zero, so both angles lie within a quarter turn of zero and
  // their difference needs no wrapping.
  const turn = Math.abs(Math.atan2(b.na, b.nr) - Math.atan2(a.na, a.nr));
  // The height of an arc over its chord is half the chord times the tangent of a quarter of the
  // turn. For a quarter circle of radius 1 that is 0.7071 * 0.4142 = 0.2929, which puts the middle
  // back on the circle.
  const rise = (Math.hypot(b.s - a.s, b.r - a.r) / 2) * Math.tan(turn / 4);
  return { s: (a.s + b.s) / 2 + rise * na, r: (a.r + b.r) / 2 + rise * nr, nr, na };
}

function outlineOf({ levels, widest }: LatheShape, geo: FrameGeometry): Flat[] {
  // A level has silhouette points when the cosine lies strictly between -1 and 1. A level on the
  // axis is a single point and counts as well.
  const onLimb = (level: Level) => level.r <= 1e-9 || Math.abs(limbCosine(geo, level.nr, level.na)) < 1;
  const limbOf = (level: Level) => {
    // The clamp keeps acos from giving NaN for a level without a limb; its two points then fall
    // together.
    const half = Math.acos(clamp(limbCosine(geo, level.nr, level.na), -1, 1));
    return [ringPoint(geo, level, geo.view.phi - half), ringPoint(geo, level, geo.view.phi + half)];
  };
  // Near the axis the silhouette may pass between two levels, so the widest rim always counts.
  const rims = [...new Set([levels[0], widest, levels.at(-1)!])].filter(({ r }) => r > 1e-9);
  const points = rims.flatMap((level) => rimOf(geo, level));
  // Halves the stretch until both sides of the outline are short and straight, or ten halvings
  // deep. Points are added out of order, which the hull at the end allows.
  const refine = (a: Level, b: Level, depth: number) => {
    const [onA, onB] = [limbOf(a), limbOf(b)];
    // Where the profile meets the axis, the outline goes on down the other side.
    const chord = Math.min(a.r, b.r) > 1e-9 ? 1.2 : 0.6;
    const middle = middleOf(a, b);
    const onMiddle = limbOf(middle);
    // The narrow end of a ring bends within a pixel.
    const isStraight = onMiddle.every((point, i) => distanceToEdge(point, onA[i], onB[i]) < 0.01);
    const isShort = Math.max(distance2(onA[0], onB[0]), distance2(onA[1], onB[1])) < chord;
    if (depth >= 10 || (isShort && isStraight)) return;
    points.push(...onMiddle);
    refine(a, middle, depth + 1);
    refine(middle, b, depth + 1);
  };
  for (const [i, level] of levels.entries()) {
    const before = levels[i - 1];
    if (onLimb(level)) points.push(...limbOf(level));
    if (!before || !(onLimb(before) || onLimb(level))) continue;
    // When just one of the two levels has a limb, the silhouette ends between them. Start is the
    // level that has one, and the search keeps inner on the limb and outer off it.
    const [start, other] = onLimb(before) ? [before, level] : [level, before];
    let [inner, outer] = onLimb(other) ? [other, null] : [start, other];
    // Each round halves the turn between the normals, so 14 rounds leave about 1/16384 of it.
    for (let round = 0; outer && round < 14; round++) {
      const middle = middleOf(inner, outer);
      if (onLimb(middle)) inner = middle;
      else outer = middle;
    }
    if (outer) points.push(...limbOf(inner));
    refine(start, inner, 0);
  }
  return tightHull(points);
}

/** Levels so close that each tone's arcs change almost linearly from one to the next, and one more is not seen as a jump. */
function sheetLevels(levels: Level[], geo: FrameGeometry): SheetLevel[] {
  type Labelled = Level & SheetLevel;
  const label = (level: Level): Labelled => ({
    ...level,
    arcs: labelledArcs(level.nr, level.na, geo.view, geo.light),
  });
  const axisLength = Math.hypot(...geo.SA);
  // Arcs are compared by position in the list, so both levels need the same tones in the same
  // order.
  const alike = (a: Labelled, b: Labelled) =>
    a.arcs.length === b.arcs.length &&
    a.arcs.every(({ tone, full }, i) => tone === b.arcs[i].tone && full === b.arcs[i].full);
  const straight = (a: Labelled, middle: Labelled, b: Labelled) =>
    middle.arcs.every((arc, i) =>
      (["from", "to"] as const).every((end) => {
        // How far an arc's end lies from the middle level's, with whole turns taken out so that a
        // jump past the seam does not count as movement.
        const off = ({ arcs }: Labelled) =>
          arcs[i][end] - arc[end] - TAU * Math.round((arcs[i][end] - arc[end]) / TAU);
        // If the ends moved linearly the two offsets would cancel. Offsets of 0.01 and -0.004 at
        // radius 10 and scale 1 leave 0.03, which passes.
        return (Math.abs(off(a) + off(b)) / 2) * Math.max(a.r, b.r) * geo.k <= 0.05;
      }),
    );
  const sampled = [label(levels[0])];
  const refine = (a: Labelled, b: Labelled, depth: number) => {
    const widening = Math.abs(b.r - a.r) * geo.k;
    // No middle is made eight halvings deep or once the two rings are closer than 0.1 on screen,
    // which ends the refinement.
    const middle =
      depth < 8 && Math.hypot((b.s - a.s) * axisLength, widening) + widening >= 0.1 && label(middleOf(a, b));
    // The order of the tests matters: straight looks up arcs of a and b by the middle's index, so
    // alike must have matched all three first.
    if (middle && !(alike(a, b) && alike(a, middle) && straight(a, middle, b))) {
      refine(a, middle, depth + 1);
      refine(middle, b, depth + 1);
    } else sampled.push(b);
  };
  // A call adds the levels after a and finishes with b, so the last one sampled is where the next
  // stretch starts.
  for (const level of levels.slice(1)) refine(sampled.at(-1)!, label(level), 0);
  return sampled;
}

export function emitLathe(run: RunOf<"lathe">, cam: TurnCamera, frame: TurnFrame) {
  const { levels, role } = run;
  const geo = geometryOf(run.F, cam);
  setSheets(frame, run, latheSheets(sheetLevels(levels, geo), geo, TAU / run.fine));
  const outline = outlineOf(run, geo);
  frame.d[role.fill] = frame.d[role.edge] = pointsPath(outline, true);
  setOutline(frame, outline);
  // An end disc takes its place and radius from the last level but its normal from the level
  // beside it, so a lathe needs at least two levels.
  const endOf = ({ s, r }: Level, { nr, na }: Level) => ({ s, r, nr, na });
  emitEnds(
    frame,
    run,
    geo,
    [endOf(levels[0], levels[1]), endOf(levels.at(-1)!, levels.at(-2)!)],
    run.capCount,
  );
  emitSeams(frame, run, geo, run.seams);
  if (run.ribs) emitRibs(frame, run, geo, run.ribs);
}
