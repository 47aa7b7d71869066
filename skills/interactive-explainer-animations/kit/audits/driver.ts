import type { Projection } from "../geometry/camera";
import { clearances, worstOf } from "./clearances";
import { coverage } from "./coverage";
import { crowding } from "./crowding";
import { type ExplodeState, explodeStates } from "./explode";
import { folds, selfOverlaps } from "./folds";
import { looseEnds, seats, supports, terminals } from "./holding";
import { mountsOf } from "./mounts";
import type { AllowPair, NamePattern } from "./names";
import { depthOrder, settle } from "./order";
import type { AuditRecorder, Ground } from "./recorder";
import { type AuditResult, counted, failures, report } from "./report";
import { linksOf, slenderOf } from "./screen";
import { solidClearances } from "./solid-clearances";
import { wobble } from "./wobble";

export interface AuditOptions {
  /** Pairs that may be painted in the wrong order. */
  allow?: readonly AllowPair[];
  /** Pairs that may crowd each other. */
  crowd?: readonly AllowPair[];
  /** Items that may draw more than their shapes. */
  cover?: readonly NamePattern[];
  ground?: Ground;
  frames?: readonly ExplodeState[];
  apart?: boolean;
}

/** Settles the recorder when the figure has not; items put after that are not seen. */
export function audit(R: AuditRecorder, P: Projection = R.P, options: AuditOptions = {}): AuditResult {
  const {
    allow,
    crowd,
    cover,
    ground = R.ground,
    frames = explodeStates(R.order, R.spring).frames,
    apart = R.order.length > 0,
  } = options;
  const { tubes, solids, routes } = R;
  const { items, overlaps, solved } = R.settled ?? settle(R, P);
  const mounts = mountsOf(tubes, solids);
  const screen = { links: linksOf(tubes, mounts), rods: slenderOf(solids), items, allow: crowd };
  const collisions = (state: ExplodeState, shifted = false) => [
    ...clearances(tubes, solids, { state, mounts, only: "through", shifted }),
    ...solidClearances(solids, { state }),
  ];
  return {
    clearance: clearances(tubes, solids, { mounts }),
    apart: apart ? collisions(1) : [],
    // What travels together was judged at rest.
    flight: worstOf(frames.map((state) => collisions(state, true))),
    crowding: (apart ? [0, 1] : [0]).flatMap((state) => crowding(routes, P, { ...screen, state })),
    cover: coverage(items, P, { allow: cover }),
    terminals: terminals(tubes, solids, { mounts }),
    loose: looseEnds(tubes, solids),
    folds: folds(routes, P, { items }),
    self: selfOverlaps(items, P),
    wobble: wobble(solids),
    seats: seats(solids),
    supports: supports(solids, tubes, { ground }),
    depth: depthOrder(items, P, { overlaps, solved, allow }),
  };
}

/** With the switch on the command line: prints the report, and makes the exit status 1 on a problem. The build goes on. */
export function auditOrExit(
  R: AuditRecorder,
  P: Projection = R.P,
  {
    flag = "--audit",
    argv = process.argv,
    ...options
  }: AuditOptions & { flag?: string; argv?: readonly string[] } = {},
): AuditResult | null {
  if (!argv.includes(flag)) return null;
  const began = Date.now();
  const result = audit(R, P, options);
  const { states, overlaps, solved } = R.settled!;
  const sizes = [
    `${R.tubes.length} tubes`,
    `${R.solids.length} solids`,
    `${R.items.length} items`,
    `${states.length} depth states`,
    `${overlaps.pairs.length} overlaps`,
    `${solved.rules} order rules`,
  ];
  console.log(report(result));
  console.log(`audit · ${sizes.join(" · ")} · ${((Date.now() - began) / 1000).toFixed(1)} s`);
  const problems = failures(result);
  console.log(problems ? `audit failed: ${counted(problems, "problem")}` : "audit passed");
  if (problems) process.exitCode = 1;
  return result;
}
