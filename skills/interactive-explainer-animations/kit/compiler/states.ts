// The poses over which a scene is proven.
import { TAU, times } from "../geometry/numbers";
import { TURN } from "../turn";
import type { GroupData, Range, Values } from "../turning/data";
import type { CameraSet } from "../turning/poses";
import type { PreparedScene } from "../turning/records";
import { isRootTurn, type SceneRecord, type TurnGroup } from "./records";
import { mustBeFinite } from "./refusals";

export type Poses = Values[] | (() => Values[]) | null;

const within = (range: Range | null, share: number) => (range ? range[0] + (range[1] - range[0]) * share : 0);

const sweepState = (
  groups: Pick<GroupData, "name" | "kind" | "range">[],
  degrees: number,
  share: number,
): Values =>
  Object.fromEntries(
    groups.map(({ name, kind, range }) => [name, kind === "turn" ? degrees : within(range, share)]),
  );

/** Random rotations of the group's free root, the same in every build. */
function tumbleStates({ groups }: SceneRecord, group: TurnGroup): Values[] {
  let root: TurnGroup | null = group;
  while (root && root.kind !== "free") root = root.parent;
  if (!root) return [];
  const { name } = root;
  let seed = 977;
  const draw = () => (seed = (seed * 16807) % 2147483647) / 2147483647;
  const hinges = groups.filter(({ kind, loose }) => loose && kind === "hinge");
  return times(160, () => {
    const [u, a, b] = [draw(), draw() * TAU, draw() * TAU];
    const q = [
      Math.sqrt(1 - u) * Math.sin(a),
      Math.sqrt(1 - u) * Math.cos(a),
      Math.sqrt(u) * Math.sin(b),
      Math.sqrt(u) * Math.cos(b),
    ];
    return {
      [name]: { q },
      ...Object.fromEntries(hinges.map((hinge) => [hinge.name, within(hinge.range, draw())])),
    };
  });
}

/** Remembers the answer for each key. */
export function cached<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const known = new Map<Key, Value>();
  return (key) => {
    if (!known.has(key)) known.set(key, make(key));
    return known.get(key)!;
  };
}

export function samplingOf(scene: SceneRecord, prepared: PreparedScene, poses: Poses = null) {
  const given = (typeof poses === "function" ? poses() : poses) ?? [];
  const camsOf = (states: Values[]) => states.map((state) => TURN.cams(prepared, state));
  // Without poses: one turn, in which every range is swept four times.
  const all = camsOf(
    given.length ? given : times(180, (i) => sweepState(scene.groups, 2 * i, (i % 45) / 45)),
  );
  for (const [at, { poses: placed }] of all.entries()) {
    for (const [group, { R, t }] of placed.entries())
      mustBeFinite(`group ${scene.groups[group].name}`, { [`pose ${at}`]: [R, t] });
  }
  const alone = ({ name }: TurnGroup, count: number, value: (step: number) => number) =>
    camsOf(times(count, (step) => ({ [name]: value(step) })));

  /** The default sweep stops short of the upper end of each range; what is proven must hold there too. */
  const withEnds = given.length
    ? all
    : [...all, ...camsOf(times(4, (i) => sweepState(scene.groups, 90 * (i + 1), 1)))];

  /** The states in which a group's parts are seen. */
  const ofGroup = cached((group: TurnGroup | null): CameraSet[] => {
    if (!group) return camsOf([{}]);
    if (group.loose || group.parent) return withEnds;
    return isRootTurn(group)
      ? alone(group, 360, (step) => step)
      : alone(group, 33, (step) => within(group.range, step / 32));
  });
  return {
    all,
    withEnds,
    ofGroup,
    withTumbles: cached((group: TurnGroup | null) =>
      group?.loose ? [...withEnds, ...camsOf(tumbleStates(scene, group))] : ofGroup(group),
    ),
  };
}

export type Sampling = ReturnType<typeof samplingOf>;
