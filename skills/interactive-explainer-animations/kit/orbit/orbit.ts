/*
 * Samples a built scene along its families of motion and gathers what the checks find in one
 * result. A single audit record carries the scene and that result to the checks, which write into
 * it; their return values are not used. The build's own margins are judged first, then the drawing
 * order is walked, then the shape checks share one walk of poses, and continuity comes last.
 * Within a family both walks draw a state from the one before it, so samples must be visited in
 * sequence.
 */
import type { AllowPair, AuditRecorder } from "../audit";
import type { SceneRecord } from "../compiler/records";
import { refuse } from "../compiler/refusals";
import type { Projection } from "../geometry/camera";
import { TURN } from "../turn";
import { INTERLOCK } from "../turning/separation";
import { posedCheck, sweptCheck } from "./collisions";
import { continuity } from "./continuity";
import { depthCheck } from "./depth-check";
import { evenSamples, familiesOf, type OrbitFamily, samplesOf, tagOf } from "./families";
import { orderCheck } from "./order-check";
import { dataOf } from "./posing";
import {
  emptyResult,
  LINE_NAMES,
  ORBIT_CHECKS,
  ORBIT_LINES,
  type OrbitCheck,
  type OrbitResult,
} from "./result";
import { coverageCheck, rigidCheck } from "./rigid-check";
import { routeCheck } from "./route-check";
import { type Audit, type DrawnState, drawState, type PosedState, poseState } from "./states";
import { type Sample, swapCheck } from "./swaps";

export interface OrbitOptions {
  sweep?: Partial<OrbitFamily> | null;
  clips?: Partial<OrbitFamily>[];
  /** Pairs of routes or parts that may crowd each other. */
  crowd?: readonly AllowPair[];
  /** Undersampled: for work in progress, never the proof. */
  quick?: boolean;
  /**
   * Names from ORBIT_CHECKS. Null, absent or empty runs all of them, and an unknown name makes
   * orbit refuse.
   */
  only?: readonly string[] | null;
  log?: ((line: string) => void) | null;
}

/** What is wrong with a list of check names, if anything. */
export function complaintAbout(only: OrbitOptions["only"]): string | null {
  const unknown = only?.find((name) => !ORBIT_CHECKS.includes(name as OrbitCheck));
  return unknown === undefined ? null : `unknown check "${unknown}"; use one of ${ORBIT_CHECKS.join(", ")}`;
}

function walkOrder(audit: Audit, families: OrbitFamily[]) {
  const checkOrder = orderCheck(audit);
  const checkSwaps = swapCheck(audit);
  for (const family of families) {
    const samples = samplesOf(family);
    audit.say(`order ${family.name}: ${samples.length} states`);
    let first: Sample | undefined;
    let last: Sample | undefined;
    for (const x of samples) {
      // The previous state goes into the next drawing, and the first sample of a family has none,
      // so no order carries over between families.
      const sample: Sample = { x, state: drawState(audit.scene, family.at(x), last?.state) };
      checkOrder(sample.state, tagOf(family, x));
      if (last) checkSwaps(family, last, sample);
      audit.result.stats.orderStates++;
      first ??= sample;
      last = sample;
    }
    // A periodic motion ends where it began, so the step from the last sample back to the first
    // state is compared too, placed at `family.to`. This needs at least one sample in the family.
    if (family.periodic) checkSwaps(family, last!, { x: family.to, state: first!.state });
  }
}

function visitPoses(audit: Audit, families: OrbitFamily[], checks: ((state: PosedState) => void)[]) {
  for (const family of families) {
    // This count goes to evenSamples for each family: 12 in a quick run, otherwise 72.
    const samples = evenSamples(family, audit.quick ? 12 : 72);
    audit.say(`shapes ${family.name}: ${samples.length} states`);
    let drawn: DrawnState | null = null;
    for (const x of samples) {
      drawn = drawState(audit.scene, family.at(x), drawn);
      const state = poseState(audit, drawn, tagOf(family, x));
      for (const check of checks) check(state);
    }
  }
}

/** Walks a built scene through its motions, and notes whatever the page would draw wrongly. */
export function orbit(
  T: SceneRecord,
  R: AuditRecorder | null = T.R,
  P: Projection = T.P,
  options: OrbitOptions = {},
): OrbitResult {
  const started = performance.now();
  const { quick = false, only, crowd = [], log } = options;
  const complaint = complaintAbout(only);
  if (complaint) refuse(complaint);
  // A line without a check is always wanted. With only = ["rigid"], the line `separation` still
  // counts while `layers`, filled by "depth", is listed as skipped.
  const wanted = (check: OrbitCheck | null) => !check || !only?.length || only.includes(check);
  const result = {
    ...emptyResult(),
    quick,
    skipped: LINE_NAMES.filter((line) => !wanted(ORBIT_LINES[line])),
  };
  const audit: Audit = { T, R, P, scene: TURN.prepare(dataOf(T)), quick, result, say: (line) => log?.(line) };
  // Copies are changed, not the families handed over. A quick run stretches `frame` tenfold, so
  // 0.5 becomes 5.
  const families = familiesOf(T, options.sweep, options.clips).map((family) => ({
    ...family,
    frame: family.frame * (quick ? 10 : 1),
  }));

  const { margins } = T.built!.report;
  result.separation = margins.filter(({ margin }) => margin < INTERLOCK);
  result.stats.planes = margins.length;
  // Starting from the first margin keeps the result finite: margins 0.4 and 0.1 give 0.1, and an
  // empty list gives 0.
  result.stats.tightest = margins.reduce(
    (least, { margin }) => Math.min(least, margin),
    margins[0]?.margin ?? 0,
  );

  if (wanted("order")) walkOrder(audit, families);
  const ofShapes = {
    rigid: rigidCheck,
    swept: sweptCheck,
    posed: posedCheck,
    routes: () => routeCheck(audit, crowd),
    coverage: coverageCheck,
    depth: depthCheck,
  };
  // Each wanted check is begun once, before any pose, and the function it returns is called for
  // the states of all families. Whatever it remembers therefore spans the whole walk.
  const checks = Object.entries(ofShapes).flatMap(([name, begin]) =>
    wanted(name as OrbitCheck) ? [begin(audit)] : [],
  );
  // Posing is skipped altogether when no shape check is wanted.
  if (checks.length) visitPoses(audit, families, checks);
  if (wanted("continuity")) continuity(audit, families);
  result.stats.seconds = (performance.now() - started) / 1000;
  return result;
}
