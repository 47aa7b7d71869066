// Every drawing must change smoothly while its group moves: each group is swept alone, and each clip is played.
import type { TurnGroup } from "../compiler/records";
import { cameraOf } from "../geometry/camera";
import { cross3, len3 } from "../geometry/vectors";
import { TURN } from "../turn";
import type { Values } from "../turning/data";
import { cameraFor } from "../turning/poses";
import type { TurnRun } from "../turning/records";
import { type OrbitFamily, samplesOf } from "./families";
import { halving } from "./halving";
import { areaOfPath } from "./path-reader";
import type { StepMeasure } from "./result";
import type { Audit } from "./states";
import { isSheet, measureStep, type Snapshot, snapshotOf } from "./step-measure";

/** Degrees. At this step every default fade stays under the limits. */
const BASE_STEP = 0.05;

interface Step {
  /** The group or the clip. */
  motion: string;
  valuesAt: (x: number) => Values;
  run: TurnRun;
  x: number;
  dx: number;
  size: number;
}

/** Keeps the largest of the steps it is offered; a full sweep makes hundreds of thousands. */
function largest(most: number) {
  let steps: Step[] = [];
  const trimmed = () => (steps = steps.sort((a, b) => b.size - a.size).slice(0, most));
  return {
    offer(step: Step) {
      if (steps.push(step) > 8 * most) trimmed();
    },
    steps: trimmed,
  };
}

type Offer = (step: Step) => void;

/** px² from which something that was not there is seen to appear. */
const SEEN = 2;
const HALVINGS = 20;

/**
 * The largest patch that is there at once somewhere in the step. What turns into view has no area at first, though
 * it may grow fast: a light band on a leaning cylinder opens like a root.
 */
function suddenArea(snapshotAt: (x: number) => Snapshot, from: number, to: number): number {
  // At the end of the halving a patch is thinner than the hundredths of a path.
  TURN.exact(true);
  const [first, last] = [from, to].map(snapshotAt);
  const areas = first.patches.map(({ on, area }, i) => {
    if (on === last.patches[i].on) return 0;
    let [low, high, shown] = [from, to, on ? area : last.patches[i].area];
    for (let round = 0; round < HALVINGS; round++) {
      const middle = (low + high) / 2;
      const patch = snapshotAt(middle).patches[i];
      if (patch.on === on) low = middle;
      else high = middle;
      if (patch.on) shown = patch.area;
    }
    return shown;
  });
  TURN.exact(false);
  return Math.max(0, ...areas);
}

/** `scale` is the step in base steps; `sudden` asks for the px² that appear at once. */
const isJump = (m: StepMeasure, scale: number, sudden: () => number) =>
  m.q > Math.ceil(scale) ||
  (m.birth > SEEN * scale && sudden() > SEEN) ||
  m.dot > 0.0105 * scale ||
  m.fade > Math.ceil(scale) / TURN.levels + 0.005 ||
  m.merge > 0 ||
  m.motion > 0;

function sweepGroup({ T, scene, quick, result, say }: Audit, group: TurnGroup, offer: Offer) {
  const runs = scene.runs.filter((run) => run.group === group.index);
  if (!runs.length) return;
  const { name, kind, axis = [0, 0, 1] } = group;
  const slides = kind === "slide";
  const ends = kind === "turn" ? [0, 360] : group.range!;
  const [from, span] = [Math.min(...ends), Math.abs(ends[1] - ends[0])];
  const step = slides ? Math.max(0.01, span / 400) : BASE_STEP * (quick ? 10 : 1);
  const count = Math.max(1, Math.round(span / step));
  say(`continuity ${name}: ${count} steps of ${step}${slides ? "" : "°"} over ${runs.length} parts`);

  const { k } = cameraOf(scene.P);
  const reachOf = ({ index }: TurnRun) =>
    T.parts[index].samples.reduce((most, point) => Math.max(most, len3(cross3(point, axis))), 0);
  const travels = runs.map((run) => (slides ? 1 : (reachOf(run) * Math.PI) / 180) * k * step);
  const valuesAt = (x: number) => ({ [name]: x });
  const frames = runs.map(TURN.frame);
  const cameraAt = (x: number) => TURN.cams(scene, valuesAt(x))[group.index];
  const snapshotsAt = (x: number) => {
    const cam = cameraAt(x);
    return runs.map((run, i) => snapshotOf(run, TURN.emit(run, cam, frames[i])));
  };
  const stats = result.stats.continuity;
  let before = snapshotsAt(from);
  for (let c = 1; c <= count; c++) {
    const at = from + c * step;
    const after = snapshotsAt(at);
    for (const [i, run] of runs.entries()) {
      const m = measureStep(before[i], after[i], travels[i]);
      for (const field of Object.keys(stats.worst) as (keyof typeof stats.worst)[])
        stats.worst[field] = Math.max(stats.worst[field], m[field]);
      const snapshotAt = (x: number) => snapshotOf(run, TURN.emit(run, cameraAt(x), frames[i]));
      if (isJump(m, step / BASE_STEP, () => suddenArea(snapshotAt, at - step, at)))
        result.continuity.push({ part: run.name, group: name, at, m });
      const size = m.birth + 4 * m.motion + m.area;
      if (size > 1e-6) offer({ motion: name, valuesAt, run, x: at - step, dx: step, size });
    }
    stats.measures += runs.length;
    before = after;
  }
}

function playClip({ scene, result, say }: Audit, family: OrbitFamily, offer: Offer) {
  const { runs } = scene;
  const samples = samplesOf(family);
  say(`continuity ${family.name}: ${samples.length} frames over ${runs.length} parts`);
  const frames = runs.map(TURN.frame);
  let before: number[][] = [];
  for (const [at, x] of samples.entries()) {
    const cams = TURN.cams(scene, family.at(x));
    const areas = runs.map((run) => {
      const { d } = TURN.emit(run, cameraFor(cams, run.group), frames[run.index]);
      return run.roles.map(({ name, type }, role) =>
        type === "face" || isSheet(name) || name === "body" ? areaOfPath(d[role]) : 0,
      );
    });
    for (const run of at ? runs : []) {
      const size = Math.max(
        0,
        ...areas[run.index].map((area, role) => Math.abs(area - before[run.index][role])),
      );
      if (size < 0.5) continue;
      result.stats.continuity.measures++;
      offer({
        motion: family.name,
        valuesAt: family.at,
        run,
        x: samples[at - 1],
        dx: x - samples[at - 1],
        size,
      });
    }
    before = areas;
  }
}

export function continuity(audit: Audit, families: OrbitFamily[]) {
  const { T, scene, quick, result } = audit;
  const halve = (steps: Step[], of: "step" | "frame") => {
    for (const { motion, valuesAt, run, x, dx } of steps) {
      const text = halving(scene, run, valuesAt, x, dx);
      result.stats.continuity.halvingChecked++;
      if (!text) continue;
      result.stats.continuity.halvingFails++;
      result.continuity.push({ part: run.name, group: motion, at: x, m: { halving: `${text} ${of}` } });
    }
  };
  const swept = largest(quick ? 40 : 400);
  for (const group of T.groups) if (!group.loose) sweepGroup(audit, group, swept.offer);
  halve(swept.steps(), "step");
  const played = largest(quick ? 60 : 400);
  for (const family of families) if (!family.periodic) playClip(audit, family, played.offer);
  halve(played.steps(), "frame");
}
