/*
 * Divides a film's duration into gapless stretches and describes them from whatever evidence there
 * is: frames, spoken words and cuts. Marks are collected first, the spaces between them become
 * pieces with a frame and the words spoken there, pieces that are too short are joined, and what
 * remains becomes numbered events. This relies on marks that come in order of time. One list of
 * notes is passed along and gathers what was lacking or joined.
 */
import { spokenLength } from "../../prompts/structured-prompt";
import { asNumber, hundredths } from "../../values";
import type { PlacedShot } from "../shot-schedule";
import { joinSpeech, normalizeWords, textBetween } from "../timed-words";
import {
  BOUNDARY_LABEL,
  type BoundaryMark,
  boundaryOf,
  clip,
  collectMarks,
  EVENT_DEFAULTS,
  type EventBoundary,
  type EvidenceKind,
  type FrameSample,
  normalizeSamples,
} from "./boundaries";

/* A film as stretches of content. They describe it; where generations are cut is the shot planner's decision. */

/** Stored with a plan. */
export interface ContentEvent extends Omit<PlacedShot, "seconds"> {
  id: string;
  title: string;
  observed: string;
  role: string;
  scene: string;
  subject: string;
  text: string;
  chars: number;
  /** At its end. */
  boundary: EventBoundary;
  /**
   * 0.9 when a frame's observation tells what is seen, 0.6 when there are spoken words without
   * one, 0.35 when there is neither.
   */
  confidence: number;
  evidence: { kind: EvidenceKind | "frame"; time: number }[];
}

export interface EventTimeline {
  events: ContentEvent[];
  duration: number;
  mode: string;
  /** Also those that a merged event swallowed. */
  boundaries: ({ time: number } & Omit<EventBoundary, "label">)[];
  notes: string[];
}

interface Piece {
  start: number;
  end: number;
  text: string;
  /**
   * What closes the piece. The film's last piece starts without one, since nothing but the end of
   * the duration closes it.
   */
  mark?: BoundaryMark;
  sample?: FrameSample;
}

/**
 * A frame near one of the stretch's ends explains it best; one from outside only when there is no other: before its start is
 * still what was last, and with the frame at its end begins what comes next.
 */
function sampleFor(samples: FrameSample[], start: number, end: number): FrameSample | undefined {
  // Lower is better. For the stretch 10–20, frames at 9, 12 and 19 score 1006, 2 and 1, so the one
  // at 19 wins; the 1000 pushes outside frames behind. A frame at exactly 20 counts as outside.
  const scores = samples.map(({ time }) =>
    time >= start && time < end
      ? Math.min(time - start, end - time)
      : Math.abs(time - (start + end) / 2) + 1000,
  );
  // Without samples the minimum is Infinity, its index -1, and the result undefined. Of equal
  // scores the earlier sample wins.
  return samples[scores.indexOf(Math.min(...scores))];
}

function mergeFragments(pieces: Piece[], notes: string[]): Piece[] {
  const isShort = ({ start, end }: Piece) => hundredths(end - start) < EVENT_DEFAULTS.minEventSeconds;
  const isCut = (piece: Piece | undefined) => piece?.mark?.kinds.includes("cut") === true;
  const merged: Piece[] = [];
  for (const piece of pieces) {
    const before = merged.at(-1);
    // A cut in the picture cannot move: what follows it closely belongs to the next event.
    const isAfterCut = isCut(before) && piece.mark !== undefined && !isCut(piece);
    // A short predecessor takes in whatever follows, even across a cut. A short piece joins
    // backwards, except right after a cut: then it stands alone and, being short, takes in the
    // next one. The film's last piece has no mark, so it may join backwards even there.
    if (!before || !(isShort(before) || (isShort(piece) && !isAfterCut))) {
      merged.push({ ...piece });
      continue;
    }
    before.end = piece.end;
    before.text = joinSpeech([before.text, piece.text]);
    before.sample ??= piece.sample;
    // The heavier mark survives a merge, and the earlier one on a tie. After a cut the later mark
    // replaces it regardless of weight, because the cut now lies inside the merged event.
    if (isAfterCut || (piece.mark?.weight ?? 0) > (before.mark?.weight ?? 0)) before.mark = piece.mark;
    notes.push(`第 ${merged.length} 段过短，已与相邻内容合并`);
  }
  return merged;
}

function eventOf({ start, end, text, mark, sample }: Piece, index: number, all: Piece[]): ContentEvent {
  // A film of one event is both first and last: its place is the opening, while its boundary still
  // becomes the end.
  const isLast = index === all.length - 1;
  const place = index === 0 ? "开场" : isLast ? "收束" : "推进";
  const told = sample?.observed || sample?.change || text || place;
  const boundary = boundaryOf(mark);
  return {
    id: `ev-${index + 1}`,
    index,
    start,
    end,
    span: hundredths(end - start),
    title: clip(told, 16),
    observed: clip(told, 60),
    role:
      sample?.role ||
      (sample?.handoff && "交接") ||
      (sample?.change && "变化") ||
      (text && "台词推进") ||
      place,
    scene: sample?.scene ?? "",
    subject: sample?.subject ?? "",
    text,
    chars: spokenLength(text),
    boundary: isLast ? { ...boundary, level: "end", label: BOUNDARY_LABEL.end } : boundary,
    confidence: sample?.observed ? 0.9 : text ? 0.6 : 0.35,
    evidence: [
      ...boundary.kinds.map((kind) => ({ kind, time: end })),
      ...(sample ? [{ kind: "frame" as const, time: sample.time }] : []),
    ],
  };
}

export function buildEvents(
  film: {
    duration?: number;
    transcript?: { words?: unknown; segments?: { end?: number }[] } | null;
    sceneCuts?: number[];
    samples?: unknown;
    mode?: string;
  } = {},
): EventTimeline {
  const duration = hundredths(Math.max(0, asNumber(film.duration)));
  if (duration === 0) {
    return {
      events: [],
      duration,
      mode: film.mode || "structural",
      boundaries: [],
      notes: ["没有可分析的时长"],
    };
  }
  const words = normalizeWords(film.transcript?.words);
  const samples = normalizeSamples(film.samples);
  const { sceneCuts, transcript } = film;
  const marks = collectMarks({ duration, words, samples, sceneCuts, segments: transcript?.segments });

  const notes: string[] = [];
  if (samples.length === 0) notes.push("没有画面描述证据，事件只按台词与镜头切换推断");
  if (words.length === 0) notes.push("没有逐字台词，事件只按画面与镜头切换推断");

  // The added undefined yields one piece more than there are marks: with marks at 10 and 20 in 30
  // seconds, the pieces are 0–10, 10–20 and 20–30. Without marks, one piece spans the film.
  const pieces = [...marks, undefined].map((mark, at): Piece => {
    const [start, end] = [marks[at - 1]?.time ?? 0, mark?.time ?? duration];
    return { start, end, mark, sample: sampleFor(samples, start, end), text: textBetween(words, start, end) };
  });
  return {
    events: mergeFragments(pieces, notes).map(eventOf),
    duration,
    mode: film.mode || (samples.length > 0 ? "visual" : "structural"),
    boundaries: marks.map((mark) => {
      const { level, kinds, notes } = boundaryOf(mark);
      return { time: mark.time, level, kinds, notes };
    }),
    notes,
  };
}
