// The two ways in which a study gets its boundaries.
import {
  listOf,
  type MotionTrack,
  type Params,
  paramsOf,
  SAME_TIME,
  type ShotRecord,
  type ShotsDoc,
  shotNo,
  shotsOf,
  totalOf,
  type VideoMeta,
} from "./document";
import { medianMotion } from "./measure";
import { msgs } from "./messages";
import { ascending, isNumber, round2 } from "./numbers";

type Track = MotionTrack | null | undefined;

const blankShot = (index: number, start: number, end: number, track: Track): ShotRecord => ({
  id: shotNo(index),
  start: round2(start),
  end: round2(end),
  seconds: round2(end - start),
  motion: medianMotion(track, start, end),
  size: "",
  category: "",
  camera: "",
  transitionIn: "cut",
  subjects: [],
  frame: "",
  onscreenText: "",
  audio: "",
});

/**
 * Neighbouring boundaries become spans: 0, 4, 7, 10 gives 0–4, 4–7 and 7–10.
 */
const spansOf = (boundaries: number[]) => boundaries.slice(1).map((end, index) => [boundaries[index], end]);
const distinct = (times: number[]) => [...new Set(times)].sort(ascending);

interface SeedOptions {
  source?: string;
  title?: string;
  lang?: string;
  params?: Partial<Params>;
}

export function buildSeed(
  meta: VideoMeta,
  cuts: number[],
  track: Track,
  options: SeedOptions = {},
): ShotsDoc {
  const { minShotSeconds } = paramsOf(options);
  const total = meta.durationSeconds;
  // Kept whole in the document, with the cuts that are merged away below, so there may be more
  // seed cuts than shot boundaries.
  const seedCuts = distinct(cuts.filter((cut) => cut > 0 && cut < total));
  const boundaries = [0];
  // Each cut is measured against the last boundary kept, not the last cut seen. With a minimum of
  // 0.3 s, cuts at 4, 4.2 and 4.4 leave 4 and 4.4.
  for (const cut of seedCuts) if (cut - boundaries.at(-1)! >= minShotSeconds) boundaries.push(cut);
  // A last shot that would be too short joins the one before it; the length check keeps the
  // opening 0 from being removed.
  if (boundaries.length > 1 && total - boundaries.at(-1)! < minShotSeconds) boundaries.pop();
  return {
    source: options.source ?? "",
    title: options.title ?? "",
    lang: options.lang === "en" ? "en" : "zh",
    meta,
    params: options.params ?? {},
    seedCuts,
    manualCuts: [],
    cast: [],
    shots: spansOf([...boundaries, total]).map(([start, end], index) => blankShot(index, start, end, track)),
  };
}

interface Changes {
  splits?: number[];
  merges?: number[];
  track?: Track;
}

function movedBoundaries(doc: ShotsDoc, splits: number[], merges: number[]): number[] {
  const total = totalOf(doc);
  const { cutTolerance } = paramsOf(doc);
  const edges = shotsOf(doc).flatMap(({ start, end }) => [round2(start), round2(end)]);
  const boundaries = new Set([0, total, ...edges.filter(isNumber)]);
  const near = (time: number) => [...boundaries].filter((one) => Math.abs(one - time) <= cutTolerance);
  // Merges go first, so that a boundary can be moved in one call: with 4 merged away, a split at
  // 4.05 no longer meets it within the tolerance.
  for (const time of merges) {
    // The film's start and end are not boundaries between shots and cannot be merged away.
    const found = near(time).find((one) => one !== 0 && one !== total);
    if (found === undefined)
      throw new Error(`--merge ${time}：这个时刻上没有镜头边界（容差 ${cutTolerance} 秒）`);
    boundaries.delete(found);
  }
  for (const time of splits) {
    const at = round2(time);
    // Written as a negation so that NaN is refused as well.
    if (!(at > 0 && at < total)) throw new Error(`--split ${time}：超出片长 0–${total}`);
    if (near(at).length > 0) throw new Error(`--split ${time}：这里已经有一刀了`);
    boundaries.add(at);
  }
  return [...boundaries].sort(ascending);
}

/** A shot whose boundaries stay keeps all that was written about it; any other is blank and says where it came from. */
export function recut(doc: ShotsDoc, { splits = [], merges = [], track }: Changes): ShotsDoc {
  const boundaries = movedBoundaries(doc, splits, merges);
  const old = shotsOf(doc);
  const same = (one: number, other: number) => Math.abs(one - other) <= SAME_TIME;
  const shots = spansOf(boundaries).map(([start, end], index) => {
    const blank = blankShot(index, start, end, track);
    const kept = old.find((shot) => same(shot.start, start) && same(shot.end, end));
    // The words stay but the number follows the new position. Without a track the old motion is
    // kept, not blanked.
    if (kept) return { ...kept, id: blank.id, ...(track && { motion: blank.motion }) };
    // Old shots that merely touch this span do not count as its origin. Merging the cut between
    // S01 and S02 gives "S01+S02"; splitting S02 gives "S02" twice.
    const from = old.filter((shot) => shot.start < end - SAME_TIME && shot.end > start + SAME_TIME);
    return { ...blank, note: msgs(doc.lang)("recutNote", from.map(({ id }) => id).join("+") || "—") };
  });
  const declared = distinct([...listOf(doc.manualCuts), ...splits.map(round2)]);
  // A declared cut that was merged away loses its declaration too.
  return { ...doc, manualCuts: declared.filter((cut) => boundaries.some((one) => same(one, cut))), shots };
}
