/*
 * Picks the drawing routine for a part's kind and lets it fill a frame, which is reused when the
 * caller hands one in. Tubes, fixed parts and items are finished in one step; the other kinds draw
 * their body first and their marks after it, and are skipped when they have no roles.
 */
import { setHull } from "./outline";
import { emitBall } from "./parts/ball";
import { emitFixed } from "./parts/fixed";
import { emitLathe } from "./parts/lathe";
import { emitMarks } from "./parts/marks";
import { emitPrism } from "./parts/prism";
import { emitRound } from "./parts/round";
import { emitTube } from "./parts/tube";
import type { TurnCamera } from "./poses";
import { frameOf, type TurnFrame, type TurnRun } from "./records";

/** Draws one part, as its group's camera sees it, into the frame. */
export function emit(run: TurnRun, cam: TurnCamera, out?: TurnFrame | null): TurnFrame {
  const frame = out ?? frameOf(run);
  frame.arenaN = 0;
  if (run.kind === "tube") emitTube(run, cam, frame);
  else if (run.kind === "fixed") emitFixed(run, cam, frame);
  else if (run.kind === "item") {
    // The hull is a flat list of x and y, so eight numbers make four points.
    setHull(frame, run.itemHull, run.itemHull.length >> 1);
    frame.box.set(run.itemBox);
  } else if (run.roles.length) {
    if (run.kind === "prism") emitPrism(run, cam, frame);
    else if (run.kind === "round") emitRound(run, cam, frame);
    else if (run.kind === "ball") emitBall(run, cam, frame);
    else emitLathe(run, cam, frame);
    emitMarks(run, cam, frame);
  }
  return frame;
}
