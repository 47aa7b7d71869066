// Parts that hide one another in a ring cannot be painted in any order. Cutting one in two opens the ring.
import type { AxisFrame } from "../geometry/frames";
import { signedArea } from "../geometry/polygons";
import { dot3, type Flat, lerp2, type Point3 } from "../geometry/vectors";
import type { Cut, RibSpec } from "../turning/data";
import { mustBeInScene, whoIs } from "./part";
import { centreOf } from "./planes";
import { addPrism } from "./prisms";
import type { PartDetails, PartOfKind, PartOptions, RoundForm, SceneRecord, TurnPart } from "./records";
import { directionOf, mustBeFinite, mustBeGiven, refuse } from "./refusals";
import { addRound } from "./revolved";

type Half = PartOfKind<"prism"> | PartOfKind<"round">;
/** Makes one half with the options that all halves take over. */
type Maker = (options: PartOptions) => Half;

/**
 * True if the plane's normal runs along the axis, in either direction. Both vectors must have
 * length 1 for this test to hold.
 */
const isAcross = ({ a }: AxisFrame, n: Point3) => Math.abs(Math.abs(dot3(a, n)) - 1) <= 1e-6;

function cutPosition(name: string, { F, s0, s1 }: Pick<RoundForm, "F" | "s0" | "s1">, { n, d }: Cut): number {
  // Solves n·(o + s·a) = d for s. With o = (0, 0, 2), a = (0, 0, 1), n = (0, 0, 1) and d = 5, s is
  // 3; turning both n and d round gives 3 again.
  const s = (d - dot3(n, F.o)) / dot3(n, F.a);
  // A cut at an end, or within 1e-6 of it, would leave a half without length.
  return s > s0 + 1e-6 && s < s1 - 1e-6 ? s : refuse(`split plane misses ${name}`);
}

/** What lies of a band of ribs before the cut (half 0) or behind it. */
function ribsOfHalf(
  ribs: RibSpec,
  cut: number,
  half: number,
  radius: (s: number) => number,
): RibSpec | undefined {
  const { s0, s1, phase = 0, twist = 0, r0 = radius(s0), r1 = radius(s1) } = ribs;
  // Clamps the band to its half. A band from 0 to 10 cut at 4 gives 0 to 4 and 4 to 10; a band
  // from 0 to 3 gives 4 to 4 for half 1, which is empty.
  const [from, to] = [s0, s1].map((s) => (half ? Math.max(s, cut) : Math.min(s, cut)));
  if (from === to) return undefined;
  // Shares of the old band, by which radius and twist are divided. For the half from 4 to 10 they
  // are 0.4 and 1, so a twist of 30 becomes a phase 12 further on and a twist of 18, and the ribs
  // meet at the cut.
  const [start, end] = [(from - s0) / (s1 - s0), (to - s0) / (s1 - s0)];
  // A seam stays only at an end that the band had before; the cut itself gets none.
  const first = ribs.seams && ribs.seams !== "last" && from === s0;
  const last = ribs.seams && ribs.seams !== "first" && to === s1;
  return {
    ...ribs,
    s0: from,
    s1: to,
    r0: r0 + (r1 - r0) * start,
    r1: r0 + (r1 - r0) * end,
    phase: phase + twist * start,
    twist: twist * (end - start),
    seams: first && last ? true : first ? "first" : last ? "last" : undefined,
  };
}

/**
 * A seam exactly at the cut goes to half 0: with a cut at 4, seams 2, 4 and 6 become 2, 4 and 6
 * alone.
 */
const seamsOfHalf = ({ seams = [] }: PartDetails, cut: number, half: number) =>
  seams.filter((s) => s > cut === !!half);

function prismHalves(
  scene: SceneRecord,
  { name, world, spec: { bevel }, details }: PartOfKind<"prism">,
  plane: Cut,
): Maker[] {
  const { F, ring, s0, s1 } = world;
  const { n, d } = plane;
  // Makers put off `addPrism`, so a plane that misses is refused before any half enters the scene.
  const maker =
    (polygon: Flat[], from: number, to: number, seams?: number[]): Maker =>
    (options) =>
      addPrism(scene, { ...options, F, polygon, s0: from, s1: to, bevel, details: { seams } });
  if (isAcross(F, n)) {
    const s = cutPosition(name, world, plane);
    return [maker(ring, s0, s, seamsOfHalf(details, s, 0)), maker(ring, s, s1, seamsOfHalf(details, s, 1))];
  }
  if (Math.abs(dot3(F.a, n)) >= 1e-6)
    refuse(`a prism can only be split by a plane along or across its axis (${name})`);
  // Clips the ring once for each side of the plane. Sign 1 keeps the corners with n·p ≤ d and
  // becomes half 0.
  return [1, -1].map((sign) => {
    // Signed distances of the corners from the plane, negative on the side that is kept. The axis
    // adds nothing because it is at right angles to n.
    const sides = ring.map(([x, y]) => sign * (dot3(n, F.u) * x + dot3(n, F.v) * y + dot3(n, F.o) - d));
    const polygon = ring.flatMap((corner, i) => {
      const next = (i + 1) % ring.length;
      // Distances of -1 and 3 put the new corner a quarter of the way along the edge. A corner on
      // the plane has distance 0 and makes no crossing, so it is not doubled.
      const crossing =
        sides[i] * sides[next] < 0 ? [lerp2(corner, ring[next], sides[i] / (sides[i] - sides[next]))] : [];
      return sides[i] <= 0 ? [corner, ...crossing] : crossing;
    });
    // Written as a negation so that an area of NaN is refused too.
    if (!(signedArea(polygon) > 1e-9)) refuse(`split plane misses ${name}`);
    return maker(polygon, s0, s1, details.seams);
  });
}

function roundHalves(scene: SceneRecord, { name, details }: TurnPart, form: RoundForm, plane: Cut): Maker[] {
  const { F, s0, s1, r0, r1, ends } = form;
  if (!isAcross(F, plane.n)) refuse(`a round can only be split across its axis (${name})`);
  const s = cutPosition(name, form, plane);
  const radius = (at: number) => r0 + ((r1 - r0) * (at - s0)) / (s1 - s0);
  // Both halves take the same radius at the cut, so the slope runs on; their ends there are open,
  // and the outer ends stay as they were.
  const forms: Omit<RoundForm, "F">[] = [
    { s0, s1: s, r0, r1: radius(s), ends: [ends[0], "open"] },
    { s0: s, s1, r0: radius(s), r1, ends: ["open", ends[1]] },
  ];
  return forms.map((own, half) => (options) => {
    const kept = {
      seams: seamsOfHalf(details, s, half),
      ribs: details.ribs && ribsOfHalf(details.ribs, s, half, radius),
    };
    return addRound(scene, { ...options, ...own, F, fixed: false, details: kept }) as Half;
  });
}

/** Cuts a prism or a round along the plane n·p = d of the world at rest. */
export function split(scene: SceneRecord, part: TurnPart, given: Cut): Half[] {
  mustBeInScene(scene, part);
  const who = `the split of ${whoIs(part)}`;
  mustBeGiven(who, { d: given?.d });
  mustBeFinite(who, given);
  const plane = { n: directionOf(who, "a normal", given.n), d: given.d };
  const form = part.kind === "round" ? part.world : part.kind === "fixed" ? part.round : undefined;
  if (part.kind !== "prism" && !form) refuse(`split supports prisms and rounds (${part.name})`);
  const makers =
    part.kind === "prism" ? prismHalves(scene, part, plane) : roundHalves(scene, part, form!, plane);

  const { owner, group, layer, tone, crease, lit, material } = part;
  const halves = makers.map((make, at) =>
    make({ name: `${part.name}.${"ab"[at]}`, owner, group, layer, tone, crease, lit, material }),
  );
  // Moves the plane into the group's coordinates: d = 5 along z with a group origin at z = 2
  // becomes 3.
  const cut = { n: plane.n, d: plane.d - dot3(plane.n, group?.origin ?? [0, 0, 0]) };
  for (const half of halves) {
    // Earlier cuts are carried over, so a half that is split again holds all of them.
    half.spec.cuts = [...(("cuts" in part.spec && part.spec.cuts) || []), cut];
    half.hints.unshift(plane.n);
  }
  const sideOf = (point: Point3) => dot3(cut.n, point) - cut.d;
  // Half 1 may lie on either side of the normal, so the centre of its samples tells which sign
  // belongs to it.
  const second = Math.sign(sideOf(centreOf(halves[1].samples)));
  // A point on the plane, within 1e-9, goes to half 0.
  const halfAt = (point: Point3) => halves[sideOf(point) * second > 1e-9 ? 1 : 0];
  for (const dot of part.dots) halfAt(dot.p).dots.push(dot);
  for (const drawing of part.planes) halfAt(drawing.o).planes.push(drawing);

  part.dead = true;
  const recorded = scene.R?.solids.indexOf(part.shapes[0]) ?? -1;
  if (recorded >= 0) scene.R!.solids.splice(recorded, 1);
  // `id` is a part's place in `scene.parts`, so removing one means numbering the rest again, the
  // new halves included.
  scene.parts.splice(part.id, 1);
  for (const [id, other] of scene.parts.entries()) other.id = id;
  return halves;
}
