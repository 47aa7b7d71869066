// The shorthands of a drawing.
import {
  depthOf,
  dotsSvg,
  iso,
  lineSvg,
  type Plane,
  type Point3,
  type Projection,
  solidSvg,
} from "../../kit/iso-kit";

export const S = solidSvg;
export const L = lineSvg;

export function penFor(P: Projection) {
  const at = (point: Point3) => iso(point, P);
  return {
    at,
    /** Dots at model points. */
    D: (points: readonly Point3[], style?: Parameters<typeof dotsSvg>[1]) => dotsSvg(points.map(at), style),
    /** Far first, so that nearer copies of a part are drawn over farther ones. */
    byDepth: (points: readonly Plane[]) =>
      [...points].sort((a, b) => depthOf([...a, 0], P) - depthOf([...b, 0], P)),
  };
}
