// For every two parts of a live layer that can overlap on screen: how the page will know which is in front.
import { fixed } from "../geometry/numbers";
import { boxOf } from "../geometry/polygons";
import { dot3, mul3, type Point3 } from "../geometry/vectors";
import type { Cut } from "../turning/data";
import { type CameraSet, cameraFor, screenOf } from "../turning/poses";
import { rotated, toLocal, toWorld, unrotated } from "../turning/rotations";
import { boxesOverlap, INTERLOCK } from "../turning/separation";
import { boundingSphere, farthest, quickSeparate, ROOMY, separate, UP } from "./planes";
import { areNeighbours, byGroup, indexOf, type TurnGroup, type TurnPart } from "./records";
import { thinCloud } from "./samples";
import { cached, type Sampling } from "./states";

export interface Margin {
  a: string;
  b: string;
  margin: number;
}

/** Flat lists, laid out as the packed scene holds them. */
export type PairLists = Record<"planar" | "framed" | "groupPairs" | "dynamic" | "free" | "skip", number[]>;

type Group = TurnGroup | null;

export const interlockText = ({ a, b, margin }: Margin) =>
  `interlock ${a} × ${b} ${fixed(margin, 2)}: split, flats or a flush contact`;

const cameraOfGroup = (cams: CameraSet, group: Group) => cameraFor(cams, indexOf(group));

function commonOf(a: Group, b: Group): Group {
  for (let above = b; above; above = above.parent) {
    for (let other = a; other; other = other.parent) if (other === above) return above;
  }
  return null;
}

/** A part's screen box in each state, and how far it usually moves from one to the next. */
function boxesOf(part: TurnPart, states: CameraSet[]) {
  const points = thinCloud(part.samples, 40);
  const boxes = states.map((cams) =>
    boxOf(points.map((point) => screenOf(cameraOfGroup(cams, part.group), point))),
  );
  const steps = boxes
    .slice(1)
    .map((box, i) => Math.max(...box.map((edge, side) => Math.abs(edge - boxes[i][side]))));
  return { boxes, step: steps.sort((a, b) => a - b)[Math.floor(0.95 * steps.length)] ?? 0 };
}

export function pairProver(sampling: Sampling, { fullClouds = false } = {}) {
  const margins: Margin[] = [];
  const planesByName = new Map<string, Cut>();
  const searchedStates = thinCloud(sampling.all, 24);
  const sphereOf = cached((part: TurnPart) => boundingSphere(part.samples));
  const boxesIn = cached((states: CameraSet[]) => cached((part: TurnPart) => boxesOf(part, states)));
  const cloudsIn = cached((frame: Group) =>
    cached((part: TurnPart) =>
      searchedStates.flatMap((cams) =>
        thinCloud(part.samples, 32).map((point) =>
          toLocal(cameraOfGroup(cams, frame), toWorld(cameraOfGroup(cams, part.group), point)),
        ),
      ),
    ),
  );

  function boxesMeet(a: TurnPart, b: TurnPart, states: CameraSet[]): boolean {
    const [ofA, ofB] = [a, b].map(boxesIn(states));
    return ofA.boxes.some((box, state) => boxesOverlap(box, ofB.boxes[state], -(1.5 + ofA.step + ofB.step)));
  }

  const carried = (directions: Point3[], from: Group, to: Group) =>
    directions.map((direction) =>
      from === to
        ? direction
        : unrotated(
            cameraOfGroup(searchedStates[0], to).R,
            rotated(cameraOfGroup(searchedStates[0], from).R, direction),
          ),
    );

  /** By state, twelve numbers in a row: how a group is turned and moved as a frame sees it. */
  const waysIn = cached((frame: Group) =>
    cached((group: Group) =>
      Float64Array.from(
        sampling.withEnds.flatMap((cams) => {
          const [seen, from] = [cameraOfGroup(cams, group), cameraOfGroup(cams, frame)];
          const columns = [0, 1, 2].map((c) => unrotated(from.R, [seen.R[c], seen.R[3 + c], seen.R[6 + c]]));
          return [...columns.flat(), ...toLocal(from, seen.t)];
        }),
      ),
    ),
  );

  /** How far the parts of one group reach along a direction of the frame, in the state that `way` holds from `at`. */
  function reachOf(parts: TurnPart[], way: Float64Array, at: number, [x, y, z]: Point3): number {
    const local: Point3 = [
      way[at] * x + way[at + 1] * y + way[at + 2] * z,
      way[at + 3] * x + way[at + 4] * y + way[at + 5] * z,
      way[at + 6] * x + way[at + 7] * y + way[at + 8] * z,
    ];
    let reach = -Infinity;
    for (const part of parts) {
      const { c, r } = sphereOf(part);
      if (dot3(c, local) + r > reach) reach = Math.max(reach, dot3(farthest(part.samples, local), local));
    }
    return reach + way[at + 9] * x + way[at + 10] * y + way[at + 11] * z;
  }

  /** The search sees a few states and points. This asks all of them, of two sets of parts of one group each. */
  function holdsAlways(A: TurnPart[], B: TurnPart[], frame: Group, n: Point3): boolean {
    const [wayA, wayB] = [A, B].map(([{ group }]) => waysIn(frame)(group));
    const back = mul3(n, -1);
    for (let at = 0; at < wayA.length; at += 12)
      if (reachOf(A, wayA, at, n) + reachOf(B, wayB, at, back) > 0) return false;
    return true;
  }

  /** The frame and the normal of a plane that parts the two sets in every pose. */
  function fixedPlane(A: TurnPart[], B: TurnPart[], hintsIn: (frame: Group) => Point3[], stride: number) {
    const frame = commonOf(A[0].group, B[0].group);
    const cloudOf = (parts: TurnPart[]) =>
      parts.flatMap((part) => cloudsIn(frame)(part).filter((_, i) => i % stride === 0));
    const { n, margin } = quickSeparate(cloudOf(A), cloudOf(B), hintsIn(frame));
    return margin >= ROOMY && holdsAlways(A, B, frame, n) ? [indexOf(frame), ...n] : null;
  }

  function planeWithinGroup(a: TurnPart, b: TurnPart): Point3 {
    const { n, d, margin } = separate(a.samples, b.samples, [UP, ...a.hints, ...b.hints]);
    margins.push({ a: a.name, b: b.name, margin });
    planesByName.set(`${a.name}|${b.name}`, { n, d: d + dot3(n, a.group?.origin ?? [0, 0, 0]) });
    return n;
  }

  function prove(members: TurnPart[]): PairLists {
    const free = members.filter(({ group }) => group?.loose).map(({ id }) => id);
    const lists: PairLists = { planar: [], framed: [], groupPairs: [], dynamic: [], free, skip: [] };
    const settled = new Set<string>();
    const groups = [...byGroup(members.filter(({ group }) => !group?.loose))];
    for (const [at, [first, A]] of groups.entries()) {
      for (const [second, B] of groups.slice(at + 1)) {
        const hintsOf = (parts: TurnPart[], frame: Group) =>
          carried(parts.flatMap(({ hints }) => hints).slice(0, 6), parts[0].group, frame);
        const plane = fixedPlane(
          A,
          B,
          (frame) => [UP, ...hintsOf(A, frame), ...hintsOf(B, frame)],
          fullClouds ? 1 : 2,
        );
        if (!plane) continue;
        lists.groupPairs.push(indexOf(first), indexOf(second), ...plane);
        settled.add(`${indexOf(first)} ${indexOf(second)}`).add(`${indexOf(second)} ${indexOf(first)}`);
      }
    }

    for (const [at, a] of members.entries()) {
      for (const b of members.slice(at + 1)) {
        if (areNeighbours(a, b)) lists.skip.push(a.id, b.id);
        else if (a.group === b.group) {
          // A group that tumbles brings any two of its parts in line, however far apart they lie.
          if (a.group?.loose || boxesMeet(a, b, sampling.ofGroup(a.group)))
            lists.planar.push(a.id, b.id, ...planeWithinGroup(a, b));
        } else if (
          !a.group?.loose &&
          !b.group?.loose &&
          !settled.has(`${indexOf(a.group)} ${indexOf(b.group)}`) &&
          boxesMeet(a, b, sampling.all)
        ) {
          const hintsIn = (frame: Group) => [
            ...carried([UP, ...a.hints, ...b.hints], a.group, frame),
            UP,
            ...carried(b.hints, b.group, frame),
          ];
          const plane = fixedPlane([a], [b], hintsIn, 1);
          if (plane) lists.framed.push(a.id, b.id, ...plane);
          else lists.dynamic.push(a.id, b.id);
        }
      }
    }
    return lists;
  }

  return {
    prove,
    margins,
    planesByName,
    interlocks: () => margins.filter(({ margin }) => margin < INTERLOCK),
  };
}
