// What changes in a part's drawing from one step of a motion to the next.
import type { Flat } from "../geometry/vectors";
import { TURN } from "../turn";
import { pointsOf } from "../turning/outline";
import type { TurnFrame, TurnRun } from "../turning/records";
import { areaOfPath, outlineDistance, pathPolys } from "./path-reader";
import type { StepMeasure } from "./result";

export const isSheet = (role: string) => /^s[0-4]$/.test(role);

export interface Snapshot {
  /** Faces and sheets; a sheet has no tone of its own. */
  patches: { on: boolean; area: number; q: number }[];
  /** Of dots and planes. */
  opacities: number[];
  /** By the prefix and the key of each faded line. */
  fade: Map<string, number>;
  outline: Flat[];
  /** How many opacity levels the faded lines have beyond their slots. */
  merged: number;
}

export function snapshotOf(run: TurnRun, frame: TurnFrame): Snapshot {
  const patches: Snapshot["patches"] = [];
  const opacities: number[] = [];
  for (const [at, { name, type }] of run.roles.entries()) {
    if (type === "face" || isSheet(name))
      patches.push({ on: !!frame.d[at], area: areaOfPath(frame.d[at]), q: frame.q[at] });
    else if (type === "dot" || type === "plane") opacities.push(frame.o[at]);
  }
  const fade = new Map<string, number>();
  for (const [prefix, { key, alpha }] of Object.entries(frame.fade)) {
    for (const [i, line] of key.entries())
      fade.set(prefix + line, Math.round(alpha[i] * TURN.levels) / TURN.levels);
  }
  const slots = Math.max(run.slots.bevel ?? 0, run.slots.ribs ?? 0);
  const outline =
    run.kind === "fixed"
      ? pointsOf(frame.hull, frame.hullN)
      : (pathPolys(frame.d[run.role.fill ?? run.role.body])[0] ?? []);
  return { patches, opacities, fade, outline, merged: slots && Math.max(0, frame.levels - slots) };
}

/** `travel` is the most px that the motion itself moves a point of the part. */
export function measureStep(a: Snapshot, b: Snapshot, travel: number): StepMeasure {
  const m = { q: 0, birth: 0, dot: 0, fade: 0, motion: 0, merge: Math.max(a.merged, b.merged), area: 0 };
  for (const [i, before] of a.patches.entries()) {
    const after = b.patches[i];
    const change = Math.abs(after.area - before.area);
    m.area = Math.max(m.area, change);
    if (before.on !== after.on) m.birth = Math.max(m.birth, change);
    else if (before.on) m.q = Math.max(m.q, (Math.abs(after.q - before.q) * 16) / TURN.q);
  }
  for (const [i, opacity] of a.opacities.entries())
    m.dot = Math.max(m.dot, Math.abs(b.opacities[i] - opacity));
  for (const line of [...a.fade.keys(), ...b.fade.keys()]) {
    m.fade = Math.max(m.fade, Math.abs((a.fade.get(line) ?? 0) - (b.fade.get(line) ?? 0)));
  }
  m.motion = Math.max(0, outlineDistance(a.outline, b.outline) - (1.5 * travel + 0.05));
  return m;
}
