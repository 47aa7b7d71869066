import { evenShotCuts } from "../../seconds";
import { asNumber, clamp, hundredths } from "../../values";

/* Cuts that fall on the real scene changes of a film, as far as the limits of a part allow. */

const SLACK = 1e-6;
const TINY = 1e-9;

interface Parts {
  total: number;
  count: number;
  min: number;
  max: number;
}

/** The best way found to cover the film up to a point with a number of parts. */
interface Way {
  invented: number;
  imbalance: number;
  /** Its last step: from that point, in so many equal parts. */
  from: number;
  parts: number;
}

/** As many real cuts as possible, and among such plans the most even one. */
function bestSceneCuts(candidates: number[], { total, count, min, max }: Parts): number[] | undefined {
  const points = [0, ...candidates, total];
  const ideal = total / count;
  const ways = Array.from({ length: count + 1 }, (): (Way | undefined)[] => []);
  ways[0][0] = { invented: 0, imbalance: 0, from: 0, parts: 0 };

  for (let used = 0; used < count; used++) {
    for (let from = 0; from < points.length - 1; from++) {
      const before = ways[used][from];
      if (!before) continue;
      for (let to = from + 1; to < points.length; to++) {
        const span = hundredths(points[to] - points[from]);
        const most = Math.min(count - used, Math.floor((span + TINY) / min));
        for (let parts = Math.max(1, Math.ceil((span - TINY) / max)); parts <= most; parts++) {
          const invented = before.invented + parts - 1;
          const imbalance = before.imbalance + parts * ((span / parts - ideal) / ideal) ** 2;
          const known = ways[used + parts][to];
          const isBetter =
            !known ||
            invented < known.invented ||
            (invented === known.invented && imbalance < known.imbalance - TINY);
          if (isBetter) ways[used + parts][to] = { invented, imbalance, from, parts };
        }
      }
    }
  }

  const cuts: number[] = [];
  for (let used = count, to = points.length - 1; to > 0; ) {
    const way = ways[used][to];
    if (!way) return undefined;
    const [start, end] = [points[way.from], points[to]];
    for (let part = way.from === 0 ? 1 : 0; part < way.parts; part++) {
      cuts.push(hundredths(start + ((end - start) * part) / way.parts));
    }
    used -= way.parts;
    to = way.from;
  }
  return cuts.sort((a, b) => a - b);
}

/** For long and heavily cut films, where the exact search would take too long. */
function nearestSceneCuts(candidates: number[], { total, count, min, max }: Parts): number[] {
  const cuts: number[] = [];
  let next = 0;
  for (let remaining = count - 1; remaining > 0; remaining--) {
    const previous = cuts.at(-1) ?? 0;
    const lower = Math.max(previous + min, total - remaining * max);
    const upper = Math.min(previous + max, total - remaining * min);
    const ideal = clamp(previous + (total - previous) / (remaining + 1), lower, upper);
    const off = (at: number) => Math.abs(candidates[at] - ideal);
    while (candidates[next] < lower) next++;
    while (candidates[next + 1] <= upper && off(next + 1) <= off(next)) next++;
    cuts.push(hundredths(candidates[next] <= upper ? candidates[next++] : ideal));
  }
  return cuts;
}

/** The inner bounds of `count` parts of `guardSeconds` to `maxSeconds` each; even ones where that cannot be had. */
export function fillSceneCuts(
  sceneCuts: readonly number[],
  length: number,
  count: number,
  guardSeconds = 4,
  maxSeconds = 0,
): number[] {
  const total = hundredths(length);
  if (!(count > 1) || !(total > 0)) return [];
  const min = Math.max(1, asNumber(guardSeconds) || 4);
  const max = maxSeconds > 0 ? Math.max(min, maxSeconds) : Number.POSITIVE_INFINITY;
  const candidates = [...new Set(sceneCuts.map(hundredths))]
    .filter((cut) => cut >= min - SLACK && cut <= total - min + SLACK)
    .sort((a, b) => a - b);
  const isFeasible = total >= count * min - SLACK && total <= count * max + SLACK;
  if (!isFeasible || candidates.length === 0) return evenShotCuts(total, count);

  const parts = { total, count, min, max };
  if ((candidates.length + 2) * count > 2000 || count > 90) return nearestSceneCuts(candidates, parts);
  return bestSceneCuts(candidates, parts) ?? evenShotCuts(total, count);
}
