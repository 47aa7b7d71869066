// The kit's path builders under one camera, for a figure that keeps paths and leaves the markup to components.

import type { Plan, Plane, Point3, Projection } from "../../kit/iso-kit";
import * as kit from "../../kit/iso-kit";

export function shapesFor(P: Projection) {
  return {
    solid: (plan: Plan, z: number, height: number, steps = 6, bevel = 0) =>
      kit.slabOf(plan, z, height, P, steps, bevel),
    cylinder: ([x, y]: Plane, radius: number, z: number, height: number, steps = 32) =>
      kit.cylinder(x, y, radius, z, height, P, steps),
    ring: ([x, y]: Plane, radius: number, z: number, steps = 40) => kit.ring(x, y, radius, z, P, steps),
    /** The outline of a footprint, `by` inside its edge. */
    inlay: (plan: Plan, by: number, z: number, steps = 8) =>
      kit.planOutline(kit.insetPlan(plan, by), z, P, steps),
    /** Plan points at one height, on screen. */
    spots: (z: number, ...points: Plane[]) => points.map(([x, y]) => kit.iso([x, y, z], P)),
    segment: (from: Point3, to: Point3) => kit.segment(from, to, P),
  };
}
