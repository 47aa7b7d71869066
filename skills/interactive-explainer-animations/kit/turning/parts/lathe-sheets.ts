// Between two levels of a lathe, each tone's arcs on the lower ring are joined to those on the upper one. An
// arc may widen, vanish, split or merge on the way, and the strips of all tones must still fit together.
import type { BandArc } from "../../geometry/band-arcs";
import { clamp, TAU, wrapped } from "../../geometry/numbers";
import { type Angles, type FrameGeometry, type Ring, stripOf } from "./rings";

export interface SheetLevel extends Ring {
  arcs: BandArc[];
}

const centreOf = ({ from, to }: Angles) => (from + to) / 2;
const moved = ({ from, to }: Angles, by: number): Angles => ({ from: from + by, to: to + by });
const pointOf = (arc: Angles): Angles => ({ from: centreOf(arc), to: centreOf(arc) });
const isWhole = ({ from, to }: Angles) => to - from >= TAU - 1e-6;
const byStart = (a: Angles, b: Angles) => a.from - b.from;

/** Moved by whole turns to lie next to the reference. */
const aligned = (reference: Angles, arc: Angles) =>
  moved(arc, TAU * Math.round((centreOf(reference) - centreOf(arc)) / TAU));

function overlapOf(a: Angles, b: Angles): number {
  const { from, to } = aligned(a, b);
  return Math.min(a.to, to) - Math.max(a.from, from);
}

/** Divides one arc among several on the other ring, in the middle of their gaps. */
function shared(span: Angles, arcs: Angles[]): [part: Angles, piece: Angles][] {
  const whole = isWhole(span);
  const base = arcs[0].from;
  const parts = arcs
    .map((arc) => (whole ? moved(arc, -TAU * Math.floor((arc.from - base) / TAU)) : aligned(span, arc)))
    .sort(byStart);
  const gaps = parts.slice(1).map((part, i) => (parts[i].to + part.from) / 2);
  const seam = (parts.at(-1)!.to + parts[0].from + TAU) / 2;
  const cuts = whole
    ? [seam - TAU, ...gaps, seam]
    : [span.from, ...gaps.map((gap) => clamp(gap, span.from, span.to)), span.to];
  return parts.map((part, i) => [part, { from: cuts[i], to: cuts[i + 1] }]);
}

function joined(below: Angles[], above: Angles[]): [lower: Angles, upper: Angles][] {
  const linked = (lower: Angles, upper: Angles) => overlapOf(lower, upper) > -0.05;
  const over = (lower: Angles) => above.filter((upper) => linked(lower, upper));
  const under = (upper: Angles) => below.filter((lower) => linked(lower, upper));
  const pairs: [Angles, Angles][] = [];
  const done = new Set<Angles>();
  for (const upper of above) {
    const lowers = under(upper);
    if (lowers.length < 2 || lowers.some((lower) => over(lower).length > 1)) continue;
    pairs.push(...shared(upper, lowers));
    for (const arc of [upper, ...lowers]) done.add(arc);
  }
  for (const lower of below) {
    const uppers = over(lower);
    if (done.has(lower) || uppers.length < 2 || uppers.some((upper) => under(upper).length > 1)) continue;
    for (const [part, piece] of shared(lower, uppers)) pairs.push([piece, part]);
    for (const arc of [lower, ...uppers]) done.add(arc);
  }
  for (const lower of below) {
    if (done.has(lower)) continue;
    const [best] = over(lower)
      .filter((upper) => !done.has(upper))
      .sort((a, b) => overlapOf(lower, b) - overlapOf(lower, a));
    pairs.push([lower, best ? aligned(lower, best) : pointOf(lower)]);
    done.add(best);
  }
  for (const upper of above) if (!done.has(upper)) pairs.push([pointOf(upper), upper]);
  return pairs;
}

/** A whole ring begins and ends in the middle of its partner's gap. */
const seated = (arc: Angles, partner: Angles): Angles =>
  isWhole(arc) && !isWhole(partner)
    ? { from: centreOf(partner) - Math.PI, to: centreOf(partner) + Math.PI }
    : arc;

export function latheSheets(levels: SheetLevel[], geo: FrameGeometry, step: number): string[] {
  const fromLight = (arc: Angles) => wrapped(centreOf(arc) - geo.light.phi);
  return [0, 1, 2, 3, 4].map((tone) => {
    const arcs = levels.map((level) =>
      level.arcs.filter((arc) => arc.tone === tone).sort((a, b) => fromLight(a) - fromLight(b)),
    );
    let sheet = "";
    for (let i = 1; i < levels.length; i++) {
      // At a corner two levels share one ring. A strip without area would still show as a hairline, by its stroke.
      if (levels[i].s === levels[i - 1].s || (!arcs[i - 1].length && !arcs[i].length)) continue;
      for (const [lower, upper] of joined(arcs[i - 1], arcs[i])) {
        sheet += stripOf(geo, levels[i - 1], seated(lower, upper), levels[i], seated(upper, lower), step);
      }
    }
    return sheet;
  });
}
