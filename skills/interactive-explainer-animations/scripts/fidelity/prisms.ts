/*
 * Measures how far the runtime's drawing of each compared prism lies from the static kit's drawing
 * of the same solid, at each given angle. For every view, identity emits the part, draws it again
 * through kitDrawing at ten times the size, and reads both back as polygons in page units.
 * Outline, top and side faces are measured apart with hausdorff, and the largest error of each
 * decides the result.
 */
import { numbersOf } from "../../kit/audits/svg-text";
import type { PartOfKind } from "../../kit/compiler/records";
import { placeIn } from "../../kit/geometry/frames";
import { distance2, type Flat } from "../../kit/geometry/vectors";
import { extrude, type Projection, type SolidPaths } from "../../kit/iso-kit";
import { prismOf } from "../../kit/lathe";
import { distanceToPolygon, pathPolys } from "../../kit/orbit/path-reader";
import type { BuiltScene } from "../build-module";
import { FINE, type FidelityResult, isCompared, largest, outlineOf, toneOfFace, turnedViews } from "./turned";

/** The runtime rounds coordinates and directions. */
const LIMIT = 0.06;

/** A corner that both drawings have is measured along x and y, as it was rounded. */
function oneWay(from: Flat[], to: Flat[]): number {
  return largest(from, (p) => {
    const corner = to.reduce(
      (best, other) => (distance2(p, other) < distance2(p, best) ? other : best),
      [Infinity, Infinity],
    );
    // A corner 0.05 off in both x and y is 0.071 away, which would exceed LIMIT, yet it counts as
    // 0.05 because each axis is rounded by itself. From 0.15 on, the corner is taken to have no
    // partner and is measured to the other polygon instead.
    return distance2(p, corner) < 0.15
      ? Math.max(Math.abs(p[0] - corner[0]), Math.abs(p[1] - corner[1]))
      : distanceToPolygon(p, to);
  });
}

const hausdorff = (a: Flat[], b: Flat[]) => Math.max(oneWay(a, b), oneWay(b, a));

function kitDrawing({ spec, world: { F, ring, s0, s1 } }: PartOfKind<"prism">, P: Projection): SolidPaths {
  if (!spec.up) return prismOf(F, ring, s0, s1, P);
  // The ring and the heights are in the prism's own frame.
  const plan = ring.map(([x, y]) => placeIn(F, 0, x, y)).map(([x, y]): Flat => [x, y]);
  // The lower of the two ends is the base, whichever way the frame's axis points.
  return extrude(plan, Math.min(placeIn(F, s0, 0, 0)[2], placeIn(F, s1, 0, 0)[2]), s1 - s0, P);
}

/** `plant` names a prism that the kit draws 2° off, to show that the comparison can fail. */
export function identity(
  T: BuiltScene,
  P: Projection,
  angles: readonly number[],
  { plant }: { plant?: string } = {},
): FidelityResult {
  const errors = { outline: 0, top: 0, faces: 0 };
  const faces = { compared: 0, fading: 0, missing: 0 };
  const views = turnedViews(T, P, angles);
  const worst: string[] = [];
  for (const part of T.parts) {
    if (part.kind !== "prism" || !isCompared(part.group)) continue;
    const own = { error: 0, angle: 0 };
    for (const { angle, emit, kit } of views) {
      const drawn = emit(part);
      const view = kit(part.group, { ...FINE, off: part.name === plant ? 2 : 0 });
      const paths = kitDrawing(part, view.P);
      const [fill] = view.read(paths.fill);
      const { outline, edge } = outlineOf(part, drawn);
      // Only a split part has points in edge; for other parts that list is empty and its term is
      // 0.
      const error = Math.max(hausdorff(outline, fill), oneWay(edge, fill));
      if (error > own.error) Object.assign(own, { error, angle });

      if (part.spec.up) {
        const [a, b, c, d, e, f] = numbersOf(drawn.frame.t[drawn.run.role.top]);
        // The runtime places the top by a matrix on its plan path, so the matrix is applied here
        // by hand before the points can be compared.
        const top = pathPolys(part.planPath)[0].map(([x, y]): Flat => [a * x + c * y + e, b * x + d * y + f]);
        errors.top = Math.max(errors.top, hausdorff(top, view.read(paths.top)[0]));
      }

      // The place in this list is the tone that toneOfFace returns, so the shades must keep their
      // order, with the top after them.
      const buckets = [...paths.shades, part.spec.up ? "" : paths.top].map(view.read);
      for (const { name } of drawn.run.roles) {
        const [face] = /^f\d/.test(name) ? drawn.polys(name) : [];
        if (!face) continue;
        const tone = toneOfFace(drawn, name);
        if (tone === null) faces.fading++;
        else if (!buckets[tone].length) faces.missing++;
        else {
          // Several kit faces may share a tone, so the face is held against the closest of them.
          faces.compared++;
          errors.faces = Math.max(
            errors.faces,
            Math.min(...buckets[tone].map((other) => hausdorff(face, other))),
          );
        }
      }
    }
    errors.outline = Math.max(errors.outline, own.error);
    if (own.error > LIMIT) worst.push(`${part.name} outline ${own.error.toFixed(3)} at ${own.angle}°`);
  }
  const measured = Object.entries(errors).map(([what, error]) => `${what} ${error.toFixed(4)} px`);
  // One missing face fails the run even when each error is within LIMIT. Only outline errors are
  // named in worst.
  return {
    pass: Object.values(errors).every((error) => error <= LIMIT) && !faces.missing,
    text:
      `prisms at ${angles.length} angles: ${measured.join(" · ")} over ${faces.compared} faces ` +
      `(${faces.fading} in crossfade windows, ${faces.missing} with no kit face of that tone)`,
    worst,
  };
}
