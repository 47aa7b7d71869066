import type { Bearing } from "./frames";
import { BANDS, bandOf } from "./light";
import { TAU, wrapped } from "./numbers";

/** A visible stretch of a ring in one tone. It may begin below 0 or end above 2π. */
export interface BandArc {
  tone: number;
  from: number;
  to: number;
  full?: boolean;
}

const HIDDEN = -1;

/**
 * Divides a ring into its visible arcs by tone. (nr, na) are the radial and axial parts of the normal that is
 * lit; (gr, ga) those of the normal that decides what is seen.
 */
export function labelledArcs(
  nr: number,
  na: number,
  view: Bearing,
  light: Bearing,
  gr = nr,
  ga = na,
): BandArc[] {
  const found: number[] = [];
  const cutAt = (phi: number, cosine: number) => {
    if (!(cosine > -1 && cosine < 1)) return;
    const half = Math.acos(cosine);
    found.push(Math.round(wrapped(phi - half) * 1e9) / 1e9, Math.round(wrapped(phi + half) * 1e9) / 1e9);
  };
  if (Math.abs(gr) > 1e-9) cutAt(view.phi, -(ga * view.a) / (gr * view.flat));
  if (Math.abs(nr) > 1e-9)
    for (const edge of BANDS) cutAt(light.phi, (edge - na * light.a) / (nr * light.flat));
  const cuts = found.sort((a, b) => a - b).filter((cut, i) => cut !== found[i - 1]);

  const toneAt = (angle: number) =>
    gr * view.flat * Math.cos(angle - view.phi) + ga * view.a <= 1e-9
      ? HIDDEN
      : bandOf(nr * light.flat * Math.cos(angle - light.phi) + na * light.a);
  if (!cuts.length) {
    const tone = toneAt(0);
    return tone === HIDDEN ? [] : [{ tone, from: 0, to: TAU, full: true }];
  }

  const arcs: BandArc[] = [];
  cuts.forEach((from, i) => {
    const to = cuts[i + 1] ?? cuts[0] + TAU;
    const tone = toneAt((from + to) / 2);
    const last = arcs[arcs.length - 1];
    if (last?.tone === tone) last.to = to;
    else arcs.push({ tone, from, to });
  });
  if (arcs.length > 1 && arcs[0].tone === arcs[arcs.length - 1].tone) arcs[0].from = arcs.pop()!.from - TAU;
  return arcs.filter((arc) => arc.tone !== HIDDEN);
}
