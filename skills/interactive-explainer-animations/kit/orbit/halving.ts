// Fast change shrinks with the step; a jump does not. A large step is drawn again in halves, quarters and eighths.
import { fixed, times } from "../geometry/numbers";
import { boxOf } from "../geometry/polygons";
import type { Flat } from "../geometry/vectors";
import { TURN } from "../turn";
import type { Values } from "../turning/data";
import { cameraFor } from "../turning/poses";
import type { PreparedScene, TurnFrame, TurnRun } from "../turning/records";
import { pathPolys } from "./path-reader";
import { fillPolygons, gridOver } from "./raster";
import { isSheet } from "./step-measure";

const PLAIN_TONES: Record<string, number> = { fill: 2, body: 2, shine: 4, shade: 0 };

/**
 * The cells stand askew to the screen. On an upright grid a whole vertical edge crosses a column of centres
 * at once, and the gentlest motion would look like a jump.
 */
const [COS, SIN] = [Math.cos(0.185), Math.sin(0.185)];
const askew = ([x, y]: Flat): Flat => [x * COS - y * SIN, x * SIN + y * COS];

/** By role: what it paints, and its tone in bands. */
function toneLayers({ roles }: TurnRun, frame: TurnFrame) {
  return roles.map(({ name, type }, at) => {
    const tone = type === "face" ? frame.q[at] / TURN.q : isSheet(name) ? Number(name[1]) : PLAIN_TONES[name];
    return {
      tone,
      polygons: tone === undefined ? [] : pathPolys(frame.d[at]).map((polygon) => polygon.map(askew)),
    };
  });
}

/** Gives the change from one of the frames to another, in tone·px². */
function visibleChange(run: TurnRun, frames: TurnFrame[], cellsPerPx: number) {
  const layers = frames.map((frame) => toneLayers(run, frame));
  const points = layers.flat().flatMap(({ polygons }) => polygons.flat());
  const grid = gridOver(boxOf(points.length ? points : [[0, 0]]), 1 / cellsPerPx);
  const owners = layers.map((ofFrame) => {
    const cells = new Int16Array(grid.width * grid.height).fill(-1);
    for (const [role, { polygons }] of ofFrame.entries()) fillPolygons(cells, grid, polygons, role);
    return cells;
  });
  return (from: number, to: number) => {
    const [before, after] = [owners[from], owners[to]];
    let sum = 0;
    for (let cell = 0; cell < before.length; cell++) {
      if (before[cell] === after[cell]) continue;
      const step =
        before[cell] < 0 || after[cell] < 0
          ? 2
          : Math.abs(layers[from][before[cell]].tone - layers[to][after[cell]].tone);
      if (step > 1 / 16 + 1e-6) sum += step;
    }
    return sum / cellsPerPx ** 2;
  };
}

/** A root keeps at most 0.61 of its size over an eighth, and a jump beside the motion at least 0.7. */
const WHOLE = 0.65;

/** The changes over the whole step and its largest half, quarter and eighth, when they refuse to shrink. */
function stubborn(change: (from: number, to: number) => number): number[] | null {
  const sizes: number[] = [];
  for (const stride of [8, 4, 2, 1]) {
    const size = Math.max(...times(8 / stride, (j) => change(j * stride, (j + 1) * stride)));
    if (size <= 0.6 * (sizes.at(-1) ?? 0) || (size < 2 && (stride === 8 || stride === 1))) return null;
    sizes.push(size);
  }
  return sizes;
}

/** The step's stubborn changes, and the change in each of its eighths. */
function examined(
  scene: PreparedScene,
  run: TurnRun,
  valuesAt: (x: number) => Values,
  x: number,
  dx: number,
) {
  const cams = times(9, (j) => TURN.cams(scene, valuesAt(x + (dx * j) / 8)));
  // An eighth of a step is less than the hundredths of a path, and their rounding would pass for a jump.
  TURN.exact(true);
  const frames = cams.map((set) => TURN.emit(run, cameraFor(set, run.group)));
  TURN.exact(false);
  if (!stubborn(visibleChange(run, frames, 4))) return null;
  const change = visibleChange(run, frames, 16);
  const sizes = stubborn(change);
  const eighths = times(8, (j) => change(j, j + 1));
  return sizes && { sizes, eighths };
}

/** The text of the finding when the step from x to x + dx holds a jump. */
export function halving(
  scene: PreparedScene,
  run: TurnRun,
  valuesAt: (x: number) => Values,
  x: number,
  dx: number,
): string | null {
  const found = examined(scene, run, valuesAt, x, dx);
  if (!found) return null;
  // A small part that flies its own length in an eighth changes as much there as in the whole step, and a light band
  // that opens like a root shrinks slowly. Only a jump is still whole when that eighth is divided again.
  const jumps = (size: number, j: number) => {
    const within = size >= 2 && examined(scene, run, valuesAt, x + (dx * j) / 8, dx / 8);
    return within && within.sizes[3] > WHOLE * within.sizes[0];
  };
  if (!found.eighths.some(jumps)) return null;
  const [full, half, quarter, eighth] = found.sizes.map((size) => fixed(size, 2));
  return `${full} tone·px² step stays ${half}, ${quarter} and ${eighth} at a half, a quarter and an eighth of the`;
}
