import type { AxisFrame } from "../../geometry/frames";
import { distance3, dot3, len3, type Point3 } from "../../geometry/vectors";
import type { Cut } from "../data";

/** Frames and normals are packed to 0.001, and their error grows with the way from the group's origin. */
export const liesOnCut = (p: Point3, { n, d }: Cut, F: AxisFrame) =>
  Math.abs(dot3(n, p) - d) <= 0.002 * (1 + len3(F.o) + distance3(p, F.o));
