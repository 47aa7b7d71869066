// The bright lines on the two flanks of a joined pair's waist.
import { along, signedArea } from "../../kit/geometry/polygons";
import { type Flat, type Plane, pathOf } from "../../kit/iso-kit";
import { smooth } from "../shared/numbers";
import { runsOf } from "../shared/runs";
import { between, lengthsOf } from "./glass";
import { at, GLASS_TOP } from "./rig";

/** A bend is measured over this much outline on each side, because single edges are of any length. */
const WINDOW = 4;
const BEND = 0.3;
const FADE_SHARE = 0.3;
const FADE_MOST = 9;
const FADE_STEPS = 6;

export interface Glint {
  d: string;
  alpha: number;
}

function measured(line: Plane[]) {
  const lengths = lengthsOf(line);
  function pointAt(length: number) {
    const i = Math.min(
      lengths.findLastIndex((sofar) => sofar <= length),
      line.length - 2,
    );
    return between(line[i], line[i + 1], (length - lengths[i]) / (lengths[i + 1] - lengths[i] || 1));
  }
  return { lengths, total: lengths[line.length - 1], pointAt };
}

function concaveRuns(ring: Plane[]) {
  const { lengths, total, pointAt } = measured([...ring, ring[0]]);
  const turn = signedArea(ring) > 0 ? 1 : -1;
  const concave = ring.map(([x, y], i) => {
    const [a, b] = [-WINDOW, WINDOW].map((by) => pointAt((lengths[i] + by + total) % total));
    return turn * ((x - a[0]) * (b[1] - y) - (y - a[1]) * (b[0] - x)) < -BEND;
  });
  return runsOf(concave, true).filter((run) => run.length > 2);
}

/** A stroke cannot fade along a curve, so ever shorter and stronger pieces of it are stacked. */
function glintsOf(line: Flat[]): Glint[] {
  const { lengths, total, pointAt } = measured(line);
  if (total < 0.5) return [];
  const fade = Math.min(FADE_SHARE * total, FADE_MOST);
  const clearAfter = (layers: number) => 1 - smooth(0, FADE_STEPS, layers);
  return Array.from({ length: FADE_STEPS }, (_, layer) => {
    const cut = (fade * layer) / (FADE_STEPS - 1);
    const inner = line.filter((_, i) => lengths[i] > cut && lengths[i] < total - cut);
    return {
      d: pathOf([pointAt(cut), ...inner, pointAt(total - cut)]),
      alpha: Math.round(100 * (1 - clearAfter(layer + 1) / clearAfter(layer))) / 100,
    };
  });
}

export const neckGlints = (ring: Plane[]): Glint[] =>
  concaveRuns(ring).flatMap((run) => glintsOf(along(ring, run).map((point) => at([...point, GLASS_TOP]))));
