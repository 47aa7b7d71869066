// Seamless shading: the visible surface is cut along the curves where its tone changes, one polygon a region.
import { type BandArc, labelledArcs } from "../geometry/band-arcs";
import { clamp, TAU, times, wrapped } from "../geometry/numbers";
import { distance2, type Flat, lerp2 } from "../geometry/vectors";
import { type CurvePiece, curveRuns, type Meridian, type OfS, type SmoothOptions, sloped } from "./meridian";
import type { Stage, Tones } from "./stage";

/** One cross-section, at the share u of its segment, with its visible arcs for each of the five tones. */
interface Level {
  u: number;
  s: number;
  r: number;
  arcs: BandArc[][];
}

/** The radial and the axial part. */
type Normal = [number, number];

const centreOf = (arc: BandArc) => (arc.from + arc.to) / 2;

function aligned(arc: BandArc, to: BandArc): BandArc {
  const shift = Math.round((centreOf(to) - centreOf(arc)) / TAU) * TAU;
  return { tone: arc.tone, from: arc.from + shift, to: arc.to + shift };
}

const alike = (a: Level, b: Level) => a.arcs.every((arcs, tone) => arcs.length === b.arcs[tone].length);

function unit(nr: number, na: number): Normal {
  const length = Math.hypot(nr, na) || 1;
  return [nr / length, na / length];
}

/** The slope of a radius that came without one, from values within its segment. */
function slopeOf(radius: OfS, from: number, to: number): OfS {
  const h = (to - from) / 1e4;
  return (s) => {
    const [a, b] = [Math.max(from, s - h), Math.min(to, s + h)];
    return (radius(b) - radius(a)) / (b - a);
  };
}

function levelMaker(
  meridian: Meridian,
  i: number,
  piece: CurvePiece | null,
  stage: Stage,
  options: SmoothOptions,
) {
  const [[s0, r0], [s1, r1]] = [meridian[i], meridian[i + 1]];
  const facetOf = (j: number) =>
    unit(meridian[j + 1][0] - meridian[j][0], meridian[j][1] - meridian[j + 1][1]);
  const facet = facetOf(i);
  const [first, last] = [i, i + 1].map((knot) => {
    if (!meridian[knot][2] || knot === 0 || knot === meridian.length - 1) return facet;
    const [before, after] = [facetOf(knot - 1), facetOf(knot)];
    return unit(before[0] + after[0], before[1] + after[1]);
  });
  const radius = options.radius ?? piece?.radius;
  const slope =
    options.slope ??
    (options.radius ? slopeOf(options.radius, Math.min(s0, s1), Math.max(s0, s1)) : piece?.slope);
  const sign = Math.sign(s1 - s0) || 1;
  const fromLight = (arc: BandArc) => wrapped(centreOf(arc) - stage.light.phi);
  return (u: number): Level => {
    const s = s0 + (s1 - s0) * u;
    // At the pole of a dome the slope is infinite.
    const [nr, na] = slope ? unit(sign, -sign * clamp(slope(s), -1e9, 1e9)) : unit(...lerp2(first, last, u));
    // A true curve turns away from the viewer where it does itself, and not where its chord would.
    const seen: Normal = slope && radius ? [nr, na] : facet;
    const found = labelledArcs(nr, na, stage.view, stage.light, ...seen).sort(
      (a, b) => fromLight(a) - fromLight(b),
    );
    const arcs = times(5, (tone) => found.filter((arc) => arc.tone === tone));
    return { u, s, r: radius ? radius(s) : r0 + (r1 - r0) * u, arcs };
  };
}

/** How far the ends of the middle level's arcs lie from the straight way between its neighbours. */
function strayOf(a: Level, middle: Level, b: Level, stage: Stage): number {
  let worst = 0;
  middle.arcs.forEach((arcs, tone) => {
    arcs.forEach((arc, j) => {
      for (const end of ["from", "to"] as const) {
        const on = (level: Level) => stage.at(level.s, level.r, aligned(level.arcs[tone][j], arc)[end]);
        worst = Math.max(worst, distance2(on(middle), lerp2(on(a), on(b), 0.5)));
      }
    });
  });
  return worst;
}

/** The levels of the whole meridian, in runs that flat faces keep apart. */
function stackLevels(meridian: Meridian, stage: Stage, options: SmoothOptions): Level[][] {
  const { error = 0.35, depth = 8, fineness = 0.1 } = options;
  const rows = Math.max(1, options.rows ?? 6);
  const pieces = options.slope ? [] : curveRuns(meridian);
  const runs: Level[][] = [[]];
  for (let i = 0; i < meridian.length - 1; i++) {
    if (!sloped(meridian, i)) {
      runs.push([]);
      continue;
    }
    const run = runs[runs.length - 1];
    const levelAt = levelMaker(meridian, i, pieces[i] ?? null, stage, options);
    const length = Math.hypot(meridian[i + 1][0] - meridian[i][0], meridian[i + 1][1] - meridian[i][1]);
    const limit = Math.max(
      1,
      Math.min(depth, Math.ceil(Math.log2(Math.max(2, (length * stage.k) / rows / fineness)))),
    );
    const refine = (a: Level, b: Level, level: number) => {
      if (level < limit) {
        const middle = levelAt((a.u + b.u) / 2);
        if (!alike(a, b) || !alike(a, middle) || (level < 6 && strayOf(a, middle, b, stage) > error)) {
          refine(a, middle, level + 1);
          refine(middle, b, level + 1);
          return;
        }
      }
      run.push(b);
    };
    run.push(levelAt(0));
    for (let j = 1; j <= rows; j++) refine(run[run.length - 1], levelAt(j / rows), 0);
  }
  return runs.filter((run) => run.length);
}

/** Pairs the arcs of two levels that have not equally many. One without a partner tapers to a point. */
function partners(lower: BandArc[], upper: BandArc[]): [BandArc, BandArc][] {
  const pointOf = (arc: BandArc): BandArc => ({ tone: arc.tone, from: centreOf(arc), to: centreOf(arc) });
  const unused = new Set(upper);
  const pairs = lower.map((arc): [BandArc, BandArc] => {
    let best: BandArc | undefined;
    let most = -0.05;
    for (const other of unused) {
      const { from, to } = aligned(other, arc);
      const overlap = Math.min(arc.to, to) - Math.max(arc.from, from);
      if (overlap > most) [best, most] = [other, overlap];
    }
    if (best) unused.delete(best);
    return [arc, best ? aligned(best, arc) : pointOf(arc)];
  });
  for (const arc of unused) pairs.push([pointOf(arc), arc]);
  return pairs;
}

/** Shades every segment that is not a flat face. */
export function smoothRows(meridian: Meridian, stage: Stage, options: SmoothOptions, tones: Tones): void {
  const step = TAU / clamp(1.5 * (options.steps ?? 48), 24, 192);
  const across = ({ s, r }: Level, from: number, to: number) =>
    stage.arc(s, r, from, to, Math.max(1, Math.ceil(Math.abs(to - from) / step)));
  const sheet = (levels: Level[], arcs: BandArc[]): Flat[] => {
    const last = levels.length - 1;
    // At a knot the visible range can jump. A side follows the surface there: a chord would cut the sheet's corner off.
    const side = (end: "from" | "to") =>
      times(last, (j) => {
        const [a, b] = [levels[j], levels[j + 1]];
        const turn = arcs[j + 1][end] - arcs[j][end];
        const count = Math.max(1, Math.ceil(Math.abs(turn) / step));
        return times(count, (i) =>
          stage.at(...lerp2([a.s, a.r], [b.s, b.r], i / count), arcs[j][end] + (turn * i) / count),
        );
      })
        .flat()
        .slice(1);
    return [
      ...across(levels[0], arcs[0].from, arcs[0].to),
      ...side("to"),
      ...across(levels[last], arcs[last].to, arcs[last].from),
      ...side("from").reverse(),
    ];
  };

  for (const run of stackLevels(meridian, stage, options)) {
    for (let tone = 0; tone < 5; tone++) {
      for (let start = 0, end = 1; end <= run.length; end++) {
        if (run[end]?.arcs[tone].length === run[start].arcs[tone].length) continue;
        const stretch = run.slice(start, end);
        if (stretch.length > 1) {
          stretch[0].arcs[tone].forEach((arc, j) => {
            tones.addWound(
              tone,
              sheet(
                stretch,
                stretch.map((level) => (arc = aligned(level.arcs[tone][j], arc))),
              ),
            );
          });
        }
        if (end < run.length) {
          for (const pair of partners(run[end - 1].arcs[tone], run[end].arcs[tone])) {
            tones.addWound(tone, sheet([run[end - 1], run[end]], pair));
          }
        }
        start = end;
      }
    }
  }
}
