// The motions that the audit walks: one sweep of the turn, and the clips that the figure names.
import { isRootTurn, type SceneRecord } from "../compiler/records";
import { mustBeAboveZero, mustBeFinite, mustBeGiven } from "../compiler/refusals";
import { fixed, times } from "../geometry/numbers";
import type { Values } from "../turning/data";

export interface OrbitFamily {
  name: string;
  /** The values of all groups. */
  at: (x: number) => Values;
  from: number;
  to: number;
  frame: number;
  /** It ends where it began. */
  periodic?: boolean;
  unit: string;
}

export function familiesOf(
  { groups }: SceneRecord,
  sweep?: Partial<OrbitFamily> | null,
  clips: Partial<OrbitFamily>[] = [],
) {
  const roots = groups.filter(isRootTurn);
  const at = (x: number) => Object.fromEntries(roots.map(({ name }) => [name, x]));
  const turn = { name: "sweep", at, from: 0, to: 360, frame: 0.3, periodic: true, unit: "°", ...sweep };
  const played = clips.map((clip, index) => ({
    name: `clip#${index}`,
    from: 0,
    frame: 1 / 60,
    unit: "s",
    ...clip,
  }));
  return [...(sweep || roots.length ? [turn] : []), ...played].map((family) => {
    const who = `the motion ${family.name}`;
    mustBeGiven(who, { at: family.at, to: family.to });
    mustBeFinite(who, family);
    mustBeAboveZero(who, { frame: family.frame, "a length": family.to! - family.from });
    return family as OrbitFamily;
  });
}

export function samplesOf({ from, to, frame, periodic }: OrbitFamily): number[] {
  const count = Math.max(1, Math.round((to - from) / frame));
  // A coarse frame must not carry a clip beyond its end, nor stop short of it.
  return times(count + (periodic ? 0 : 1), (i) => (i === count ? to : from + i * frame));
}

export function evenSamples({ from, to, periodic }: OrbitFamily, count: number): number[] {
  return times(count, (i) => from + ((to - from) * i) / (periodic ? count : count - 1));
}

export const tagOf = ({ name, unit }: OrbitFamily, x: number) =>
  `${name} ${fixed(x, 3)}${unit === "°" ? "" : " "}${unit}`;
