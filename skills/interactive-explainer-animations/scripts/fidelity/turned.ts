// The runtime turns a group under a still camera; the static kit is shown the same by turning its camera back.
import type { TurnGroup, TurnPart } from "../../kit/compiler/records";
import type { Flat } from "../../kit/geometry/vectors";
import { AZIMUTH, iso, type Projection } from "../../kit/iso-kit";
import { pathPolys } from "../../kit/orbit/path-reader";
import { TURN } from "../../kit/turn";
import type { TurnFrame, TurnRun } from "../../kit/turning/records";
import type { BuiltScene } from "../build-module";

export interface FidelityResult {
  pass: boolean;
  text: string;
  worst: string[];
}

/** A way to draw with the static kit, and to read what it drew back into page units. */
export interface KitView {
  P: Projection;
  read(path: string): Flat[][];
}

export interface Drawn {
  run: TurnRun;
  frame: TurnFrame;
  /** The subpaths of a role; none when the part has no such role. */
  polys(role: string): Flat[][];
}

export interface Turned {
  angle: number;
  emit(part: TurnPart): Drawn;
  /** With `zoom` the kit draws that much larger, so that its rounding matters that much less. */
  kit(group: TurnGroup, options?: { zoom?: number; off?: number }): KitView;
}

export const FINE = { zoom: 10 };

const topOf = (group: TurnGroup): TurnGroup => (group.parent ? topOf(group.parent) : group);

export const isCompared = (group: TurnGroup | null): group is TurnGroup =>
  !!group && group.kind !== "free" && topOf(group).kind === "turn";

export function turnedViews(T: BuiltScene, P: Projection, angles: readonly number[]): Turned[] {
  const scene = TURN.prepare(T.data, { unit: 1 });
  return angles.map((angle) => {
    const roots = T.groups.filter(({ kind, parent }) => kind === "turn" && !parent);
    const cams = TURN.cams(scene, Object.fromEntries(roots.map(({ name }) => [name, angle])));
    const turned = { ...P, azimuth: (P.azimuth ?? AZIMUTH) - angle };
    return {
      angle,
      emit(part) {
        const run = scene.runs[part.id];
        const frame = TURN.emit(run, cams[run.group], TURN.frame(run));
        return { run, frame, polys: (role) => pathPolys(frame.d[run.role[role]]) };
      },
      kit(group, { zoom = 1, off = 0 } = {}) {
        // The camera turns about the world's origin and the group about its pivot; a shift is all the difference.
        const [x, y] = topOf(group).origin;
        const [here, there] = [P, turned].map((view) => iso([x, y, 0], view));
        return {
          P: {
            ...turned,
            azimuth: turned.azimuth - off,
            scale: P.scale * zoom,
            origin: [P.origin[0] * zoom, P.origin[1] * zoom],
          },
          read: (path) =>
            pathPolys(path).map((points) =>
              points.map(([px, py]) => [px / zoom + here[0] - there[0], py / zoom + here[1] - there[1]]),
            ),
        };
      },
    };
  });
}

/** A half of a split part leaves its cut out of its edge: its fill is its outline then, and the edge must lie on it. */
export function outlineOf(part: TurnPart, { polys }: Drawn): { outline: Flat[]; edge: Flat[] } {
  const cut = "cuts" in part.spec && part.spec.cuts?.length;
  return { outline: polys(cut ? "fill" : "edge")[0] ?? [], edge: cut ? polys("edge").flat() : [] };
}

/** Null between two tones, where the runtime crossfades. */
export function toneOfFace({ run, frame }: Drawn, role: string): number | null {
  const level = frame.q[run.role[role]];
  return level % TURN.q ? null : level / TURN.q;
}

export const largest = <T>(list: readonly T[], value: (one: T, index: number) => number): number =>
  list.reduce((most, one, index) => Math.max(most, value(one, index)), 0);
