// Cylinders, cones and capsules.
import { labelledArcs } from "../../geometry/band-arcs";
import { type AxisFrame, placeIn } from "../../geometry/frames";
import { clamp, TAU, times } from "../../geometry/numbers";
import { type Flat, mul3, unit3 } from "../../geometry/vectors";
import type { PartOf, RibSpec, RoundEnd, SeamRing } from "../data";
import { setOutline } from "../outline";
import { brokenPath, pointsPath } from "../paths";
import type { TurnCamera } from "../poses";
import type { Body, RunOf, TurnFrame } from "../records";
import { liesOnCut } from "./cuts";
import { type End, emitEnds, emitRibs, emitSeams, ribRings } from "./ring-marks";
import {
  CHORD,
  emptySheets,
  type FrameGeometry,
  geometryOf,
  limbCosine,
  pointsFor,
  rimOf,
  ringCloud,
  ringPoint,
  setSheets,
  stripOf,
} from "./rings";
import { shadeDome, tightHull } from "./sphere";

interface RoundRim extends End {
  form: RoundEnd;
  /** The direction out of the part along its axis. */
  sign: number;
  /** Another half goes on here, so the rim gets no outline. */
  cut: boolean;
}

export interface RoundShape extends Body {
  F: AxisFrame;
  rims: RoundRim[];
  /** Points in a whole turn: of the sheets, of a disc, of a dome's circles. */
  fine: number;
  capCount: number;
  domeCount: number;
  seams: SeamRing[];
  ribs: RibSpec | null;
}

export function prepareRound({ spec, details }: PartOf<"round">, pixels: number): RoundShape {
  const { F, s0, s1, r0, r1, cuts = [] } = spec;
  const slope = (r1 - r0) / (s1 - s0 || 1);
  const nr = 1 / Math.hypot(1, slope);
  const radiusAt = (s: number) => r0 + slope * (s - s0);
  const rims = spec.ends.map((form, at): RoundRim => {
    const [s, r, sign] = at ? [s1, r1, 1] : [s0, r0, -1];
    const cut = form === "open" && cuts.some((plane) => liesOnCut(placeIn(F, s, 0, 0), plane, F));
    return { s, r, nr, na: -slope * nr, form, sign, cut };
  });
  const given = details?.ribs;
  const ribs = given
    ? { ...given, r0: given.r0 ?? radiusAt(given.s0), r1: given.r1 ?? radiusAt(given.s1) }
    : null;
  const ribSeams = ribs?.seams
    ? ribRings(ribs).filter((_, at) => ribs.seams !== (at ? "first" : "last"))
    : [];
  const around = TAU * Math.max(r0, r1) * pixels;
  const small = around < 30;
  const fine = pointsFor(around, 2.2, small ? 16 : 24, 96);
  const domeCloud = ({ s, r, sign }: RoundRim) => [
    ...[0.5, 1, 1.35].flatMap((up) =>
      ringCloud(F, { s: s + sign * r * Math.sin(up), r: r * Math.cos(up) }, 6),
    ),
    placeIn(F, s + sign * r, 0, 0),
  ];
  const cloud = [...rims.flatMap((rim) => ringCloud(F, rim, 24)), ...rims.filter(isDome).flatMap(domeCloud)];
  return {
    F,
    rims,
    fine,
    capCount: pointsFor(around, CHORD, small ? 16 : 24, 160),
    domeCount: clamp(Math.round(0.75 * fine), small ? 12 : 16, 48),
    seams: [...((details?.seams ?? []) as number[]).map((s) => ({ s, r: radiusAt(s), slope })), ...ribSeams],
    ribs,
    cloud: Float64Array.from(cloud.flat()),
    axes: [F.a],
  };
}

const isDome = (rim: RoundRim) => rim.form === "dome";

/** The half circle that a dome adds to the outline. */
function domeLimb(geo: FrameGeometry, { s, r, sign }: RoundRim): Flat[] {
  const [x, y] = ringPoint(geo, { s, r: 0 }, 0);
  const radius = r * geo.k;
  const count = Math.max(24, Math.ceil((Math.PI * radius) / CHORD));
  const first = Math.atan2(geo.SA[1], geo.SA[0]) - (sign * Math.PI) / 2;
  return times(count + 1, (j) => {
    const angle = first + (Math.PI * j) / count;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  });
}

/** The outline, and by edge whether it lies on the rim of a cut end. */
function outlineOf({ rims }: RoundShape, geo: FrameGeometry): { outline: Flat[]; cut: boolean[] } {
  const [start, finish] = rims;
  const domes = rims.filter(isDome);
  if (domes.length === 2) return { outline: [...domeLimb(geo, finish), ...domeLimb(geo, start)], cut: [] };
  if (domes.length) {
    // In halves, so that the points where the sides begin are among them.
    const ends = rims.map((rim) =>
      [-0.5, 0.5].flatMap((turn) => {
        const from = geo.view.phi + turn * Math.PI;
        return rimOf(geo, rim, { from, to: from + Math.PI });
      }),
    );
    const outline = tightHull([...ends.flat(), ...domeLimb(geo, domes[0])]);
    const onCut = new Set(ends.filter((_, at) => rims[at].cut).flat());
    return {
      outline,
      cut: outline.map((p, j) => onCut.has(p) && onCut.has(outline[(j + 1) % outline.length])),
    };
  }

  const cosine = limbCosine(geo, start.nr, start.na);
  const faces = (rim: RoundRim) => rim.sign * geo.view.a > 0;
  if (Math.abs(cosine) >= 1) {
    const rim = cosine <= -1 !== faces(start) ? start : finish;
    const outline = rimOf(geo, rim).slice(0, -1);
    return { outline, cut: outline.map(() => rim.cut) };
  }
  const [low, high] = [geo.view.phi - Math.acos(cosine), geo.view.phi + Math.acos(cosine)];
  // An end that faces the viewer shows its far side, the other its near side.
  const arcs = rims.map((rim) =>
    rimOf(geo, rim, faces(rim) ? { from: high, to: low + TAU } : { from: low, to: high }),
  );
  if (faces(start) === faces(finish)) arcs[1].reverse();
  // The joins between the two arcs are the sides, which are drawn even when both ends are cut.
  return {
    outline: arcs.flat(),
    cut: arcs.flatMap((arc, at) => arc.map((_, j) => rims[at].cut && j + 1 < arc.length)),
  };
}

export function emitRound(run: RunOf<"round">, cam: TurnCamera, frame: TurnFrame) {
  const { F, rims, role } = run;
  const [start, finish] = rims;
  const geo = geometryOf(F, cam);
  const sheets = emptySheets();
  for (const arc of labelledArcs(start.nr, start.na, geo.view, geo.light)) {
    sheets[arc.tone] += stripOf(geo, start, arc, finish, arc, TAU / run.fine);
  }
  // Packing leaves the axis a little off unit length. Near the light or the view that would throw a dome's tones
  // far out of its outline.
  const axis = unit3(F.a);
  for (const { s, r, sign } of rims.filter(isDome)) {
    shadeDome(cam, placeIn(F, s, 0, 0), mul3(axis, sign), r, run.domeCount, sheets);
  }
  setSheets(frame, run, sheets);

  const { outline, cut } = outlineOf(run, geo);
  frame.d[role.fill] = frame.d[role.edge] = pointsPath(outline, true);
  if (cut.includes(true)) frame.d[role.edge] = brokenPath(outline, (edge) => cut[edge]);
  setOutline(frame, outline);
  emitEnds(frame, run, geo, rims, run.capCount);
  emitSeams(frame, run, geo, run.seams);
  if (run.ribs) emitRibs(frame, run, geo, run.ribs);
}
