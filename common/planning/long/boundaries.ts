/*
 * Gathers hints of a content change from cuts, speech pauses, segment ends and sampled frames, and
 * merges those close together into weighted marks. Frame notes are first cleaned and sorted by
 * time, since a change of scene is judged against the sample just before. A mark's weight then
 * decides the level of the boundary, and its kinds decide the label.
 */
import { asNumber, cleanText, cutTo, hundredths, isRecord, trimmedText } from "../../values";
import type { TimedWord } from "../timed-words";

/* The evidence that a film's content changes at some moment. Only a cut in the picture is hard evidence. */

export const EVENT_DEFAULTS = Object.freeze({
  minEventSeconds: 1.6,
  mergeBoundarySeconds: 1.2,
  pauseGapSeconds: 0.35,
  practicalMinShot: 4,
  maxShots: 40,
});

export const BOUNDARY_LABEL = Object.freeze({
  hard: "内容断点",
  soft: "画面变化",
  none: "无边界证据",
  end: "片尾",
});
export type BoundaryLevel = keyof typeof BOUNDARY_LABEL;

/** A boundary of several kinds is named after the first of them here. */
const EVIDENCE = {
  cut: { weight: 3, label: "原片剪辑点" },
  handoff: { weight: 2, label: "交接迹象" },
  scene: { weight: 2, label: "换场迹象" },
  visual: { weight: 2, label: "画面变化" },
  pause: { weight: 2, label: "气口" },
  speech: { weight: 1, label: "语义段末" },
};
export type EvidenceKind = keyof typeof EVIDENCE;

/** What a vision model saw in one frame. */
export interface FrameSample {
  time: number;
  scene: string;
  subject: string;
  observed: string;
  change: string;
  handoff: string;
  role: string;
}

export interface BoundaryMark {
  time: number;
  kind: EvidenceKind;
  weight: number;
  kinds: EvidenceKind[];
  notes: string[];
}

export interface EventBoundary {
  level: BoundaryLevel;
  kinds: EvidenceKind[];
  notes: string[];
  label: string;
}

export function clip(text: string, limit: number): string {
  const whole = cleanText(text);
  return whole.length > limit ? `${cutTo(whole, limit)}…` : whole;
}

export const labelForKinds = (kinds: string[] | undefined, fallback: string): string =>
  Object.entries(EVIDENCE).find(([kind]) => kinds?.includes(kind))?.[1].label ?? fallback;

/**
 * Weight 3 is hard and 2 is soft. A lone segment end weighs 1, so its level is "none", though it
 * still gets its own label.
 */
export function boundaryOf(mark?: Pick<BoundaryMark, "weight" | "kinds" | "notes">): EventBoundary {
  const { weight = 0, kinds = [], notes = [] } = mark ?? {};
  const level = weight >= 3 ? "hard" : weight === 2 ? "soft" : "none";
  return { level, kinds, notes, label: labelForKinds(kinds, BOUNDARY_LABEL[level]) };
}

export function normalizeSamples(samples: unknown): FrameSample[] {
  return (Array.isArray(samples) ? samples : [])
    .filter(isRecord)
    .map((sample) => ({
      time: hundredths(Math.max(0, asNumber(sample.time))),
      scene: trimmedText(sample.scene),
      subject: trimmedText(sample.subject),
      observed: trimmedText(sample.observed),
      change: trimmedText(sample.change),
      handoff: trimmedText(sample.handoff),
      role: trimmedText(sample.role),
    }))
    .filter(({ observed, scene, change, handoff }) => observed || scene || change || handoff)
    .sort((a, b) => a.time - b.time);
}

/** Nearby evidence makes one mark. Cuts come first, so a mark that holds one lies exactly on it. */
export function collectMarks(film: {
  duration: number;
  words: TimedWord[];
  samples: FrameSample[];
  segments?: { end?: number }[];
  sceneCuts?: number[];
}): BoundaryMark[] {
  const { duration, words, samples, segments = [], sceneCuts = [] } = film;
  const marks: BoundaryMark[] = [];
  function add(moment: number | undefined, kind: EvidenceKind, note: string) {
    const time = hundredths(Number(moment));
    // Moments within 0.6 s of either end are dropped: a 10 s film keeps those between 0.6 and 9.4,
    // both excluded. A missing moment becomes NaN, which fails both comparisons and is dropped by
    // the negation.
    if (!(time > 0.6 && time < hundredths(duration - 0.6))) return;
    const { weight } = EVIDENCE[kind];
    // Distance is measured to the time of the mark's first evidence, which never moves, so a row
    // of close hints can't drag a mark along. Exactly 1.2 s apart makes two marks.
    const near = marks.find(
      (mark) => hundredths(Math.abs(mark.time - time)) < EVENT_DEFAULTS.mergeBoundarySeconds,
    );
    if (!near) return void marks.push({ time, kind, weight, kinds: [kind], notes: [note] });
    if (!near.kinds.includes(kind)) near.kinds.push(kind);
    near.notes.push(note);
    // The strongest weight counts, not the sum: a pause at 5.0 and a handoff at 5.8 stay at 2,
    // thus soft.
    if (weight > near.weight) Object.assign(near, { weight, kind });
  }

  for (const cut of sceneCuts) add(cut, "cut", "镜头切换");
  // `slice(1)` shifts the indexes, so `before` points at the preceding word; the mark lies where
  // that word ends.
  words.slice(1).forEach((word, before) => {
    const gap = hundredths(word.start - words[before].end);
    if (gap >= EVENT_DEFAULTS.pauseGapSeconds) add(words[before].end, "pause", `气口 ${gap.toFixed(2)}s`);
  });
  for (const segment of segments) add(segment?.end, "speech", "语义段末");
  // A sample gives one kind at most, with a scene change before a handoff before a visual change.
  // An empty scene on either side is no scene change.
  samples.forEach(({ time, scene, handoff, change }, at) => {
    const earlier = samples[at - 1]?.scene;
    if (earlier && scene && earlier !== scene)
      add(time, "scene", `换场迹象：${clip(earlier, 10)} → ${clip(scene, 10)}`);
    else if (handoff) add(time, "handoff", `交接迹象：${clip(handoff, 24)}`);
    else if (change) add(time, "visual", `画面变化：${clip(change, 24)}`);
  });
  // Marks were added kind by kind, so they need sorting by time here.
  return marks.sort((a, b) => a.time - b.time);
}
