/*
 * Draws a convex ring of corners pushed along an axis from s0 to s1. preparePrism works out once
 * what does not depend on the view: corners, side normals, the bevel's inner ring and which
 * corners lie on cuts. For each pose emitPrism projects the corners, finds the run of sides that
 * face the viewer, and derives the silhouette, faces, creases and seams from that run. Corner i at
 * s0 and corner n + i at s1 stand on the same edge, and the index arithmetic throughout relies on
 * it.
 */
import { type AxisFrame, placeIn } from "../../geometry/frames";
import { BANDS } from "../../geometry/light";
import { times } from "../../geometry/numbers";
import { cornerNormals, edgeNormals } from "../../geometry/polygons";
import { add3, dot3, type Flat, mul3, type Point3 } from "../../geometry/vectors";
import type { PartOf } from "../data";
import { sliverWidth, smooth, toneLevel } from "../levels";
import { pointsOf, setOutline } from "../outline";
import { brokenPath, pointsPath, setMatrix } from "../paths";
import { screenOf, type TurnCamera } from "../poses";
import type { Body, RunOf, TurnFrame } from "../records";
import { liesOnCut } from "./cuts";
import { emitFaded, type FadedLine } from "./faded";

export interface PrismShape extends Body {
  n: number;
  /** It stays upright, and is shaded as the static kit shades an extrusion. */
  up: boolean;
  F: AxisFrame;
  s0: number;
  s1: number;
  ring: Flat[];
  /**
   * The ring moved inward by the bevel, in the same order as `ring`; null without a bevel.
   */
  inset: Flat[] | null;
  /** The corners at s0, then those at s1. */
  corners: Point3[];
  /** By corner: the cuts on which it lies. Another half goes on there, so a line would cross one body. */
  onCuts: number[][] | null;
  /**
   * Index 0 is the end at s0, index 1 the end at s1. An end or side is cut when one single cut
   * holds all its corners.
   */
  cutEnds: boolean[];
  cutSides: boolean[];
  /** By side; side i runs from corner i to the next. */
  normals: Point3[];
  /**
   * False for a side that lies on a cut, so no face is drawn there.
   */
  hasFace: boolean[];
  /**
   * By corner: whether the sides before and after it turn by more than 0.35 radians, about 20
   * degrees. Gentler edges get no crease.
   */
  sharp: boolean[];
  seams: number[];
}

export const FLOOR: AxisFrame = { o: [0, 0, 0], a: [0, 0, 1], u: [1, 0, 0], v: [0, 1, 0] };
/** The band edges of upright sides, on (normal · plan light + 1) / 2. */
const PLAN_BANDS = [0.25, 0.5, 0.75];
const FACING = 1e-6;

/** Whether some cut holds all these corners. */
const onOneCut = ({ onCuts }: Pick<PrismShape, "onCuts">, corners: number[]) =>
  !!onCuts?.[corners[0]].some((cut) => corners.every((corner) => onCuts[corner].includes(cut)));

export function preparePrism({ spec, details }: PartOf<"prism">): PrismShape {
  // An upright prism gives only its two heights and stands in the floor's frame, so its ring is
  // already in plan coordinates.
  const { F, s0, s1 } = spec.up ? { F: FLOOR, s0: spec.z0, s1: spec.z1 } : spec;
  const ring = pointsOf(spec.ring, spec.ring.length / 2);
  const edges = edgeNormals(ring);
  const { normals: plan, faces } = edges;
  const normals = plan.map(([x, y]) => add3(mul3(F.u, x), mul3(F.v, y)));
  const n = ring.length;
  const corners = [s0, s1].flatMap((s) => ring.map(([x, y]) => placeIn(F, s, x, y)));
  const cuts = spec.cuts ?? [];
  const onCuts = cuts.length
    ? corners.map((p) => cuts.flatMap((cut, at) => (liesOnCut(p, cut, F) ? [at] : [])))
    : null;
  const rims = [0, n].map((end) => times(n, (i) => end + i));
  const cutSides = ring.map((_, i) => onOneCut({ onCuts }, [i, n + ((i + 1) % n)]));
  const outward = cornerNormals(edges);
  const inward = ([x, y]: Flat, i: number): Flat => {
    let [bx, by] = outward[i];
    const before = (i + n - 1) % n;
    if (cutSides[before] !== cutSides[i]) {
      // The line runs on into the other half, as far from its side as at the side's other end.
      const [side, other] = cutSides[i] ? [before, before] : [i, (i + 1) % n];
      const depth = outward[other][0] * plan[side][0] + outward[other][1] * plan[side][1];
      [bx, by] = [plan[side][0] * depth, plan[side][1] * depth];
    }
    return [x - bx * spec.bevel, y - by * spec.bevel];
  };
  // Directions within about 2 degrees of one already kept, or of its opposite, add nothing. A
  // regular hexagon gives four: the axis and three for its six sides.
  const axes = [F.a];
  for (const normal of normals)
    if (axes.every((kept) => Math.abs(dot3(kept, normal)) < 0.9995)) axes.push(normal);
  return {
    n,
    up: !!spec.up,
    F,
    s0,
    s1,
    ring,
    inset: spec.bevel ? ring.map(inward) : null,
    corners,
    onCuts,
    cutEnds: rims.map((rim) => onOneCut({ onCuts }, rim)),
    cutSides,
    normals,
    hasFace: faces.map((face, i) => face && !cutSides[i]),
    sharp: plan.map(([x, y], i) => x * plan.at(i - 1)![0] + y * plan.at(i - 1)![1] < Math.cos(0.35)),
    seams: (details?.seams ?? []) as number[],
    cloud: Float64Array.from(corners.flat()),
    axes,
  };
}

/** The least extent of a convex polygon across one of its edges. */
function leastWidth(polygon: Flat[]): number {
  let least = Infinity;
  for (let i = 0; i < polygon.length; i++) {
    const [x, y] = polygon[i];
    const next = polygon[(i + 1) % polygon.length];
    const length = Math.hypot(next[0] - x, next[1] - y);
    if (length < 1e-9) continue;
    // Both start at zero because the edge itself lies there. A 10 by 4 rectangle measures 4 across
    // its long edges and 10 across its short ones, so the result is 4.
    let [low, high] = [0, 0];
    for (const p of polygon) {
      const across = ((p[0] - x) * (next[1] - y) - (p[1] - y) * (next[0] - x)) / length;
      low = Math.min(low, across);
      high = Math.max(high, across);
    }
    least = Math.min(least, high - low);
  }
  return least;
}

function sideWidth([x, y]: Flat, along: Flat, down: Flat): number {
  const [ax, ay, bx, by] = [along[0] - x, along[1] - y, down[0] - x, down[1] - y];
  // The area of the parallelogram over its longer edge is its smaller height: edges of 10 and 4 at
  // a right angle give 40 / 10 = 4. A side collapsed to a point gives 0.
  return Math.abs(ax * by - ay * bx) / (Math.sqrt(Math.max(ax * ax + ay * ay, bx * bx + by * by)) || 1);
}

/** The corners of the one run of sides that face the viewer; none when the axis points at the viewer. */
function frontCorners(facing: number[]): number[] {
  const n = facing.length;
  const on = (side: number) => facing[side % n] > 1e-9;
  // The run starts at a facing side whose predecessor does not face. With six sides of which 4, 5
  // and 0 face, it starts at 4 and the corners are 4, 5, 0 and 1. That hidden predecessor also
  // stops the loop below.
  const first = facing.findIndex((_, side) => on(side) && !on(side + n - 1));
  if (first < 0) return [];
  let sides = 1;
  while (on(first + sides)) sides++;
  return times(sides + 1, (step) => (first + step) % n);
}

function bevelLines(
  run: RunOf<"prism">,
  cam: TurnCamera,
  facing: number[],
  aV: number,
  rim: Flat[],
): FadedLine[] {
  // Bevel lines belong to the end nearer the viewer; if that end is a cut, the other half goes on
  // there.
  if (run.cutEnds[aV >= 0 ? 1 : 0]) return [];
  const s = aV >= 0 ? run.s1 : run.s0;
  const inset = run.inset!.map(([x, y]) => screenOf(cam, placeIn(run.F, s, x, y)));
  const capAlpha = run.up ? 1 : smooth(0.02, 0.2, Math.abs(aV));
  const alphas = facing.map((side) => capAlpha * smooth(0, 0.14, side));
  const lines: FadedLine[] = [];
  for (const [i, alpha] of alphas.entries()) {
    const before = alphas.at(i - 1)!;
    // Where the bevel ends, a short line joins it to the rim.
    const end = run.cutSides[i] || run.cutSides.at(i - 1) ? 0 : alpha * (1 - before) + before * (1 - alpha);
    // Even keys are the lines along sides and odd keys the joining ones, so a line keeps its key
    // in whatever pose it appears.
    if (alpha > 0.01 && !run.cutSides[i])
      lines.push({ d: pointsPath([inset[i], inset[(i + 1) % run.n]], false), alpha, key: 2 * i });
    if (end > 0.01) lines.push({ d: pointsPath([inset[i], rim[i]], false), alpha: end, key: 2 * i + 1 });
  }
  return lines;
}

export function emitPrism(run: RunOf<"prism">, cam: TurnCamera, frame: TurnFrame) {
  const { n, F, role, onCuts } = run;
  const screen = run.corners.map((corner) => screenOf(cam, corner));
  const facing = run.normals.map((normal) => dot3(normal, cam.V));
  const aV = dot3(F.a, cam.V);
  // Offsets into the corner list: 0 for the end at s0, n for the end at s1. Later tests read
  // `near` as true when the s1 end is nearer.
  const [far, near] = aV >= 0 ? [0, n] : [n, 0];
  const front = frontCorners(facing);
  const endRing = (end: number) => screen.slice(end, end + n);
  const frontRim = (end: number) => {
    const rim = front.map((corner) => screen[end + corner]);
    const isCut = (j: number) => onOneCut(run, [end + front[j], end + front[j + 1]]);
    // The last point has no next corner, so it must be tested before isCut looks one up.
    return onCuts ? brokenPath(rim, (j) => j === rim.length - 1 || isCut(j)) : pointsPath(rim, false);
  };

  // Along the far end under the visible sides, and back around the near end.
  const around = front.length
    ? [
        ...front.map((corner) => far + corner),
        ...times(n + 2 - front.length, (step) => near + ((front.at(-1)! + step) % n)),
      ]
    : times(n, (corner) => near + corner);
  // The list ends at the near corner on the same edge as its first, far corner. When the axis
  // points almost at the viewer the two meet on screen, and one of them is dropped.
  const [first, last] = [screen[around[0]], screen[around.at(-1)!]];
  if (around.length > 2 && Math.abs(first[0] - last[0]) < 1e-9 && Math.abs(first[1] - last[1]) < 1e-9)
    around.pop();
  const silhouette = around.map((corner) => screen[corner]);
  frame.d[role.fill] = pointsPath(silhouette, true);
  frame.d[role.edge] = onCuts
    ? brokenPath(silhouette, (j) => onOneCut(run, [around[j], around[(j + 1) % around.length]]))
    : frame.d[role.fill];
  // Infinity turns off thinning, so the hull is the exact silhouette.
  setOutline(frame, silhouette, Infinity);

  for (let i = 0; i < n; i++) {
    const face = role.f0 + i;
    const next = (i + 1) % n;
    // Emptied first, so a face that has turned away does not keep its last path.
    frame.d[face] = "";
    if (!(facing[i] > FACING && run.hasFace[i])) continue;
    const normal = run.normals[i];
    frame.d[face] = pointsPath([screen[n + i], screen[n + next], screen[next], screen[i]], true);
    // Brings the cosine from -1..1 to 0..1 for the plan bands: a side square to the light gets 1,
    // one edge-on to it 0.5.
    frame.q[face] = run.up
      ? toneLevel((normal[0] * cam.lx + normal[1] * cam.ly + 1) / 2, PLAN_BANDS)
      : toneLevel(dot3(normal, cam.L), BANDS);
    frame.w[face] = sliverWidth(sideWidth(screen[n + i], screen[n + next], screen[i]));
  }

  const endSeen = Math.abs(aV) > FACING && !run.cutEnds[near ? 1 : 0];
  if (run.up) {
    const { m } = cam;
    // The top is not traced again: the matrix carries a drawing made in plan up to height s1.
    setMatrix(frame, role.top, [m[0], m[3], m[1], m[4], ...screenOf(cam, [0, 0, run.s1])]);
  } else {
    // Both ends are emptied before the nearer one is drawn, since the nearer end changes as the
    // part turns.
    frame.d[role.f0 + n] = frame.d[role.f0 + n + 1] = "";
    if (endSeen) {
      const face = role.f0 + n + (near ? 1 : 0);
      frame.d[face] = pointsPath(endRing(near), true);
      // The sign turns the axis into the outward normal of the end that is seen.
      frame.q[face] = toneLevel(Math.sign(aV) * dot3(F.a, cam.L), BANDS);
      frame.w[face] = sliverWidth(leastWidth(endRing(near)));
    }
  }

  if (role.crease !== undefined) {
    let crease = "";
    for (let i = 0; !run.up && i < n; i++) {
      // A crease needs both sides at the edge in view; with one of them hidden, the edge is part
      // of the silhouette.
      if (run.sharp[i] && facing[i] > FACING && facing.at(i - 1)! > FACING && !onOneCut(run, [i, n + i]))
        crease += pointsPath([screen[i], screen[n + i]], false);
    }
    frame.d[role.crease] = run.up ? frontRim(n) : crease + (endSeen ? frontRim(near) : "");
  }
  // bevelLines takes the inset as present, so this slot may exist only on a prism with a bevel.
  if (role.v0 !== undefined)
    emitFaded(frame, run, "v", () => bevelLines(run, cam, facing, aV, endRing(near)));
  if (role.inner !== undefined) {
    // A seam follows the ring at height s, but just along the front corners, so its hidden part is
    // not drawn.
    const seamAt = (s: number) => front.map((corner) => screenOf(cam, placeIn(F, s, ...run.ring[corner])));
    frame.d[role.inner] = run.seams.map((s) => pointsPath(seamAt(s), false)).join("");
  }
}
