// A part whose look does not change as its group moves is drawn once, and only carried across the screen.
import type { AxisFrame } from "../../geometry/frames";
import { rounded } from "../../geometry/numbers";
import type { Flat, Point3 } from "../../geometry/vectors";
import type { PartOf, RibSpec } from "../data";
import { setHull } from "../outline";
import { setTranslation, switches } from "../paths";
import { screenOf, type TurnCamera } from "../poses";
import type { Body, RunOf, TurnFrame } from "../records";
import { emitMarks } from "./marks";
import { emitRibs } from "./ring-marks";
import { geometryOf } from "./rings";

export interface FixedShape extends Body {
  anchor: Point3;
  /** The anchor, the box and the hull on screen at rest. */
  home: Flat;
  box0: number[];
  hull0: number[];
  F: AxisFrame | null;
  ribs: RibSpec | null;
}

export function prepareFixed({ spec, details, cloud = [] }: PartOf<"fixed">): FixedShape {
  const { anchor, home, box: box0, hull: hull0, F = null } = spec;
  return {
    anchor,
    home,
    box0,
    hull0,
    F,
    ribs: details?.ribs ?? null,
    cloud: Float64Array.from(cloud),
    axes: F ? [F.a] : [],
  };
}

export function emitFixed(run: RunOf<"fixed">, cam: TurnCamera, frame: TurnFrame) {
  const shift = screenOf(cam, run.anchor).map((at, axis) => rounded(at - run.home[axis], 2));
  const moved = (xy: number[]) => xy.map((value, i) => value + shift[i % 2]);
  if (switches.numeric || shift[0] || shift[1]) setTranslation(frame, run.role.move, shift[0], shift[1]);
  else frame.t[run.role.move] = "";
  frame.box.set(moved(run.box0));
  setHull(frame, moved(run.hull0), run.hull0.length / 2);
  // Ribs and marks follow the whole pose, but lie inside the element that has just been moved.
  const inside = { ...cam, ox: cam.ox - shift[0], oy: cam.oy - shift[1] };
  if (run.ribs && run.F) emitRibs(frame, run, geometryOf(run.F, inside), run.ribs);
  emitMarks(run, inside, frame);
}
