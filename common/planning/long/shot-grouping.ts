/*
 * Divides a row of shots into consecutive groups and gives each group its seconds. countsOf sets
 * how many groups are wanted and how long an ideal one is; bestGroups builds up the divisions shot
 * by shot, adding points for each group and each seam. If no division covers all shots within the
 * cap, packedGroups fills groups greedily instead. The spans of the chosen groups are rounded
 * together at the end, so that they can be fitted to the total.
 */
import { clamp, sum } from "../../values";
import { roundToSeconds } from "./beat-planner";

/* Which shots of a structured prompt are made in one generation. */

export interface GroupedShot {
  span: number;
  /** Of its line; 0 without one. */
  chars: number;
  /**
   * Seconds that its line needs; ignored for a shot without characters.
   */
  minSec: number;
  showsProduct: boolean;
  /** The keyframe subjects that it names. */
  keyframes: number[];
  isMacro: boolean;
  isWide: boolean;
}

/**
 * Finds the possible and the preferred numbers of groups. For 30 s, a cap of 15 and 8 shots,
 * `least` is 2 and `most` is 7; the preferred range is 3 to 4, `desired` rounds 3.5 up to 4, and
 * the ideal span is 7.5 s.
 */
function countsOf(shots: number, total: number, cap: number) {
  const least = Math.max(1, Math.ceil(total / cap));
  const most = Math.max(least, Math.min(shots, Math.floor(total / 4)));
  let [from, to] = [least, most];
  if (total >= 28 && total <= 36) {
    from = Math.max(cap >= 12 ? 3 : least, least);
    to = Math.min(cap >= 12 ? 4 : 6, Math.max(from, most));
  } else if (total > cap) {
    // For 45 s, a cap of 10 and 12 shots the ideal is 7.5 s: `from` is 4 raised to the `least` of
    // 5, and `to` is 45 / 6 rounded up, 8.
    const ideal = clamp(0.75 * cap, 7.5, 11.5);
    from = clamp(Math.floor(total / Math.min(cap, ideal + 2)), least, most);
    to = clamp(Math.ceil(total / Math.max(6, ideal - 2)), from, most);
  }
  const desired = Math.max(from, Math.min(to, Math.round((from + to) / 2)));
  return {
    least,
    most,
    idealSpan: total / desired,
    isPreferred: (count: number) => count >= from && count <= to,
  };
}

const spanOf = (shots: GroupedShot[]) => sum(shots.map(({ span }) => span));
const hasKeyframe = ({ keyframes }: GroupedShot) => keyframes.length > 0;
const showsProduct = (shots: GroupedShot[]) => shots.some((shot) => shot.showsProduct);
/**
 * Adds the worth of the terms that hold. The worths are computed beforehand in either case, so
 * they must be valid even where the condition is false.
 */
const points = (...terms: [boolean, number][]) => sum(terms.map(([holds, worth]) => (holds ? worth : 0)));

/** A segment has time for its lines, and does not mix what needs different pictures. */
function scoreWithin(group: GroupedShot[], isLast: boolean): number {
  const span = spanOf(group);
  // A silent shot counts as 1.8 s. A line of 4 s beside a silent shot needs 5.8 s; a group of 5 s
  // then loses 28 × 0.8 = 22.4 points.
  const need = sum(group.map(({ chars, minSec }) => (chars ? minSec : 1.8)));
  // Shots with and without a keyframe may share a group at a small cost, but at a large one if a
  // framed shot is wide.
  const framed = group.filter(hasKeyframe);
  const macros = group.filter(({ isMacro }) => isMacro).length;
  return points(
    [span + 0.1 < need, -28 * (need - span)],
    [group.length > 3, -35 * (group.length - 3)],
    [span < 6.8 && group.filter(({ chars }) => chars).length >= 2, -32],
    [!isLast && !group[0].showsProduct && showsProduct(group), -18],
    [framed.length > 0 && framed.length < group.length, framed.some(({ isWide }) => isWide) ? -38 : -6],
    [new Set(group.flatMap(({ keyframes }) => keyframes)).size >= 2, -38],
    [macros > 0 && macros < group.length, -26],
  );
}

/** A seam is best where the story turns anyway. */
function scoreOfSeam(before: GroupedShot[], group: GroupedShot[]): number {
  // Compares the two shots that meet at the seam, but for the product the two whole groups.
  const [last, first] = [before[before.length - 1], group[0]];
  return points(
    [!showsProduct(before) && showsProduct(group), 45],
    [hasKeyframe(first) && first.isWide && !hasKeyframe(last), 28],
    [first.isMacro !== last.isMacro, 18],
  );
}

function bestGroups<Shot extends GroupedShot>(shots: Shot[], total: number, cap: number, floor: number) {
  const { least, most, idealSpan, isPreferred } = countsOf(shots.length, total, cap);
  type Way = { score: number; groups: Shot[][] };
  // By the shots covered, then by the number of groups.
  const ways = Array.from({ length: shots.length + 1 }, () => new Map<number, Way>());
  // Covering no shots with no groups is the starting point that the loops extend.
  ways[0].set(0, { score: 0, groups: [] });
  for (let from = 0; from < shots.length; from++) {
    // Safe to iterate while adding, because new ways go into later maps: `to` is always greater
    // than `from`.
    for (const [count, way] of ways[from]) {
      for (let to = from + 1; to <= shots.length && count < most; to++) {
        const group = shots.slice(from, to);
        const [span, isLast] = [spanOf(group), to === shots.length];
        // Adding shots only lengthens the group, so no later `to` can fit either. The 0.45 s lets
        // a slightly long group through.
        if (span > cap + 0.45) break;
        // Too short a group may still grow with the next shot. The last one cannot, so it is
        // admitted and loses 120 points.
        if (span < floor && !isLast) continue;
        const score =
          way.score +
          scoreWithin(group, isLast) +
          (count > 0 ? scoreOfSeam(way.groups[count - 1], group) : 0) +
          points(
            [true, -1.4 * Math.abs(span - idealSpan)],
            [span < floor, -120],
            [isLast && isPreferred(count + 1), 30],
          );
        // Keeps one way for each number of shots covered and groups used; on a tie the earlier one
        // stays.
        if (score > (ways[to].get(count + 1)?.score ?? Number.NEGATIVE_INFINITY))
          ways[to].set(count + 1, { score, groups: [...way.groups, group] });
      }
    }
  }
  // These points depend on the final count and so are added last. A preferred count is never below
  // `least` and earns both, 150.
  const worth = ({ score, groups }: Way) =>
    score + points([isPreferred(groups.length), 100], [groups.length >= least, 50]);
  // Undefined when no way reaches the last shot, for instance because a single shot exceeds the
  // cap by more than 0.45 s.
  return [...ways[shots.length].values()].sort((a, b) => worth(b) - worth(a))[0]?.groups;
}

function packedGroups<Shot extends GroupedShot>(shots: Shot[], cap: number): Shot[][] {
  const groups: Shot[][] = [];
  for (const shot of shots) {
    const open = groups.at(-1);
    // A shot longer than the cap still gets a group of its own.
    if (open && spanOf(open) + shot.span <= cap) open.push(shot);
    else groups.push([shot]);
  }
  // A tail under 4 s joins the group before it even past the cap: spans of 9 and 3 with a cap of
  // 10 end as one group of 12.
  while (groups.length > 1 && spanOf(groups[groups.length - 1]) < 4) groups.push(groups.splice(-2).flat());
  return groups;
}

/** The segments with their whole seconds. These may fall short of the total where the bounds allow no more. */
export function groupShots<Shot extends GroupedShot>(shots: Shot[], total: number, cap: number) {
  // Long films with long takes can afford a higher floor, both for the grouping and for the
  // rounded seconds.
  const isRoomy = total >= 15 && cap >= 10;
  const groups = bestGroups(shots, total, cap, isRoomy ? 5.5 : 3.6) ?? packedGroups(shots, cap);
  const seconds = roundToSeconds(groups.map(spanOf), total, isRoomy ? 6 : 4, cap);
  return groups.map((group, at) => ({ shots: group, seconds: seconds[at] }));
}
