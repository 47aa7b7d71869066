/*
 * Divides a film into segments within the range of seconds that a model can make, and gives each
 * the parts of the shots that fall into it. The shots are first laid end to end as pieces, with
 * empty ones for uncovered time. The number of segments follows from the total, and fillSceneCuts
 * places their borders, on the starts of pieces where it can. Each piece is then clipped to its
 * segment, its line shared out by time, and the parts fitted to the seconds of the clip.
 */
import { stretchesOf } from "../../seconds";
import { hundredths, isRecord, trimmedText } from "../../values";
import { fillSceneCuts } from "./scene-cuts";
import {
  type DurationRange,
  type Fitted,
  fitShotsToDuration,
  type TimedShot,
  workshopClipSeconds,
  workshopDurationRange,
} from "./timing";

/* A source film's shot list, cut into segments that one request can make. */

const TARGET_SECONDS = 8;

export interface SourceShot extends TimedShot {
  spoken?: string;
}

/** The part of a shot that lies in one segment. A stretch that no shot covers has none of a shot's own fields. */
export type SegmentShot<Shot> = Fitted<Partial<Shot>> & {
  sourceStart: number;
  sourceEnd: number;
  spoken: string;
};

export interface SourceSegment<Shot = SourceShot> {
  sourceStart: number;
  sourceEnd: number;
  seconds: number;
  shots: SegmentShot<Shot>[];
}

interface Piece<Shot> {
  shot: Partial<Shot>;
  start: number;
  end: number;
}

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

/** Whole words with their punctuation; joined, they are the text again. */
function spokenUnits(text: string): string[] {
  const units = [""];
  // The first word joins the opening unit, so punctuation before it is not left as a unit without
  // a word.
  let hasWord = false;
  for (const { segment, isWordLike } of segmenter.segment(text)) {
    if (isWordLike && hasWord) units.push(segment);
    else units[units.length - 1] += segment;
    hasWord ||= Boolean(isWordLike);
  }
  return units;
}

/**
 * A missing time becomes NaN and is never after anything.
 */
const isAfter = (time: unknown, start: number) => Number.isFinite(Number(time)) && Number(time) > start;

/** Without gaps or overlaps, from 0 to the end. */
function layPieces<Shot extends SourceShot>(shots: Shot[], declared: number): Piece<Shot>[] {
  // For a shot without times: an even share of the declared length, or 3 s.
  const usual = declared && shots.length ? declared / shots.length : 3;
  const pieces: Piece<Shot>[] = [];
  let cursor = 0;
  // Each piece starts where the last one ended, which rules out gaps and overlaps. An end that is
  // not past the cursor lays nothing.
  const lay = (shot: Partial<Shot>, end: number) => {
    if (end <= cursor) return;
    pieces.push({ shot, start: cursor, end });
    cursor = end;
  };
  shots.forEach((shot, at) => {
    // Shots at 0–5 and 7–10 of a declared 12 s give 0–5, an empty 5–7, 7–10 and an empty 10–12.
    if (isAfter(shot.startSec, cursor)) lay({}, hundredths(Number(shot.startSec)));
    // An end that lies before the cursor is passed over for the start of the next shot, and then
    // for the duration.
    const stated = [shot.endSec, shots[at + 1]?.startSec].find((time) => isAfter(time, cursor));
    const end = Number(stated ?? cursor + (isAfter(shot.durationSec, 0) ? Number(shot.durationSec) : usual));
    // At least 0.01 s, so that a shot overlapped by earlier ones still gets a piece and its line
    // is not lost.
    lay(shot, Math.max(hundredths(end), hundredths(cursor + 0.01)));
  });
  lay({}, hundredths(declared));
  return pieces;
}

/** A line that a border cuts is shared out by time, between whole words. */
function spokenIn(piece: Piece<SourceShot>, start: number, end: number): string {
  const line = trimmedText(piece.shot.spoken);
  if (start === piece.start && end === piece.end) return line;
  const units = spokenUnits(line);
  // Neighbouring segments round the same border to the same unit, so no word is lost or said
  // twice: six units over 0–6 s, cut at 4, give four and two.
  const place = (time: number) =>
    Math.round((units.length * (time - piece.start)) / (piece.end - piece.start));
  return units.slice(place(start), place(end)).join("").trim();
}

export function planSourceSegments<Shot extends SourceShot>({
  shots = [],
  durationSec,
  durationRange,
}: {
  shots?: readonly Shot[];
  durationSec?: number;
  durationRange?: Partial<DurationRange>;
}): SourceSegment<Shot>[] {
  const range = workshopDurationRange(durationRange);
  const { min, max } = range;
  // The negation also catches a bound that is NaN.
  if (!(min <= max)) throw new RangeError("当前模型无法生成 4–15 秒的视频段。");

  const pieces = layPieces<Shot>(shots.filter(isRecord), isAfter(durationSec, 0) ? Number(durationSec) : 0);
  const total = pieces.at(-1)?.end;
  if (!total) return [];
  // About 8 s each, but no more segments than `min` allows: 30 s at 4 to 15 s gives the lesser of
  // 7 and 4.
  const wished = Math.min(Math.floor(total / min), Math.round(total / Math.min(TARGET_SECONDS, max)));
  // The upper limit can ask for more: 12 s at 4 to 5 s wishes for 2 but needs 3.
  const count = Math.max(1, Math.ceil(total / max), wished);
  const starts = pieces.map(({ start }) => start);

  return stretchesOf(fillSceneCuts(starts, total, count, min, max), total).map(({ start, end }) => {
    const seconds = workshopClipSeconds(end - start, range);
    const parts = pieces
      .filter((piece) => piece.start < end && piece.end > start)
      .map((piece) => {
        const [sourceStart, sourceEnd] = [Math.max(start, piece.start), Math.min(end, piece.end)];
        const spoken = spokenIn(piece, sourceStart, sourceEnd);
        // The shot's fields come first, so that its full line and duration are replaced by those
        // of the part.
        return {
          ...piece.shot,
          sourceStart,
          sourceEnd,
          spoken,
          durationSec: hundredths(sourceEnd - sourceStart),
        };
      });
    const fitted = fitShotsToDuration(parts, seconds) as unknown as SegmentShot<Shot>[];
    return { sourceStart: start, sourceEnd: end, seconds, shots: fitted };
  });
}
