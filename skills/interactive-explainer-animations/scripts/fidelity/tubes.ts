/*
 * Compares each chunk of a tube route with the piece that the kit's tubePieces makes of the same
 * route, drawn at ten times the size. For each angle the route is cut with the same settings as
 * the runtime's, and chunks and pieces are paired by their place in the list. Lines are compared
 * role by role, rings across the whole route. Each difference above LIMIT becomes a note, and a
 * single note fails the run.
 */
import { distanceToEdge } from "../../kit/geometry/polygons";
import type { Flat } from "../../kit/geometry/vectors";
import type { Projection } from "../../kit/iso-kit";
import { distanceToPolygon } from "../../kit/orbit/path-reader";
import { type TubePiece, tubePieces } from "../../kit/tube";
import type { BuiltScene } from "../build-module";
import { type Drawn, FINE, type FidelityResult, isCompared, largest, turnedViews } from "./turned";

const LIMIT = 0.05;
const ROLES = ["body", "shine", "shade", "edges"] as const;

function lineError(a: Flat[], b: Flat[]): number {
  // Lines with equally many points are compared point by point, so the order of the points
  // matters. Otherwise each line's points are measured to the other line, in both directions.
  if (a.length === b.length)
    return largest(a, ([x, y], i) => Math.max(Math.abs(x - b[i][0]), Math.abs(y - b[i][1])));
  const oneWay = (from: Flat[], to: Flat[]) =>
    largest(from, (point) => distanceToPolygon(point, to, 0, Math.max(1, to.length - 1)));
  return Math.max(oneWay(a, b), oneWay(b, a));
}

/** How far the worst segment is from lying on one of the others. */
const ringError = (segments: Flat[][], others: Flat[][]) =>
  largest(segments, ([a, b]) =>
    others.reduce(
      (least, [c, d]) => Math.min(least, Math.max(distanceToEdge(a, c, d), distanceToEdge(b, c, d))),
      Infinity,
    ),
  );

export function tubes(T: BuiltScene, P: Projection, angles: readonly number[]): FidelityResult {
  const errors = { body: 0, shine: 0, shade: 0, edges: 0, rings: 0 };
  const notes: string[] = [];
  let frames = 0;
  for (const { angle, emit, kit } of turnedViews(T, P, angles)) {
    for (const route of T.routes) {
      if (!isCompared(route.group)) continue;
      const view = kit(route.group, FINE);
      const { spacing, gaps, breaks, caps, rings } = route;
      // Lets the route be cut again with other ring settings while everything else stays the same.
      const piecesWith = (marks: typeof rings) =>
        tubePieces(route.world, route.r, view.P, {
          maxLength: route.chunk,
          spacing,
          gaps,
          breaks,
          caps,
          rings: marks,
          stripes: route.wide,
        });
      const pieces = piecesWith(rings);
      const chunks = T.parts.filter((part) => part.kind === "tube" && part.route === route.name);
      // Without equal counts the pairing by index would set chunks against the wrong pieces, so
      // the route is noted and left out at this angle.
      if (chunks.length !== pieces.length) {
        notes.push(`${route.name}: ${chunks.length} chunks vs kit ${pieces.length}`);
        continue;
      }
      const drawn = chunks.map(emit);
      const ringsOn = ({ run, polys }: Drawn) =>
        run.roles.flatMap(({ name }) => (name.startsWith("r") ? polys(name) : []));
      const ringsOf = (piece: TubePiece) => piece.rings.flatMap(({ d }) => view.read(d));
      // A ring at a joint may fall to either chunk, and the two leave out the faintest at different opacities.
      const ourRings = rings ? drawn.flatMap(ringsOn) : [];
      const theirRings = rings ? piecesWith({ ...rings, fade: null }).flatMap(ringsOf) : [];
      chunks.forEach((chunk, i) => {
        frames++;
        const { run, polys } = drawn[i];
        const note = (role: keyof typeof errors, error: number, why: string) => {
          errors[role] = Math.max(errors[role], error);
          if (error > LIMIT) notes.push(`${chunk.name} ${role} at ${angle}°: ${why}`);
        };
        // A role that the chunk does not have is skipped, not counted as an error.
        for (const role of ROLES.filter((name) => name in run.role)) {
          const [ours, theirs] = [polys(role), view.read(pieces[i][role])];
          // An unequal number of subpaths cannot be paired, so it counts as an infinite error.
          if (ours.length !== theirs.length)
            note(role, Infinity, `subpaths ${ours.length} vs ${theirs.length}`);
          else {
            const error = largest(ours, (line, j) => lineError(line, theirs[j]));
            note(role, error, error.toFixed(3));
          }
        }
        if (!rings) return;
        // Each chunk's rings are looked for among those of the whole route, in both directions, so
        // a ring at a joint matches whichever chunk holds it. If the other side has no rings at
        // all, the error is Infinity.
        const error = Math.max(
          ringError(ringsOn(drawn[i]), theirRings),
          ringError(ringsOf(pieces[i]), ourRings),
        );
        note("rings", error, error.toFixed(3));
      });
    }
  }
  const measured = Object.entries(errors).map(([role, error]) => `${role} ${error.toFixed(4)}`);
  return {
    pass: !notes.length,
    text: `tubes: ${frames} chunk frames at ${angles.length} angles against tubePieces at 10x: ${measured.join(" · ")} px`,
    worst: notes.slice(0, 20),
  };
}
