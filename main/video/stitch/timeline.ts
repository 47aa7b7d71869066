import type { StitchClip, StitchRequest } from "../../../common/records/stitch";
import { need, type Source } from "../bench";

/** All lengths are in frames, so that picture and sound of a hundred clips still end together. */
export interface Clip {
  source: Source;
  /** The part of the source that may be shown, in seconds. */
  start: number;
  end: number;
  /** From its first picture to the first picture of the next. */
  place: number;
  /** How long the next one fades in over it. */
  fade: number;
  /** Below 1 when it is slowed to fill its place. */
  speed: number;
  trackAt?: number;
  isSpoken?: boolean;
}

/** A stretch of the film that is drawn in one go: out of one clip, or out of two while one fades into the next. */
export interface Piece {
  length: number;
  of: { clip: number; offset: number }[];
}

/** A part of the track, in seconds. */
export interface Stretch {
  start: number;
  end: number;
  /** Silence before it. */
  wait?: number;
}

const MAX_SIDE = 3840;
const SLOWEST = 0.5;
/** A picture that is held for less is not seen to stand still. */
const UNNOTICED_SECONDS = 0.1;

export function layClips(given: (StitchClip & { source: Source })[], request: StitchRequest, fps: number) {
  let planned = 0;
  const measured = given.map(({ source, start = 0, end = 0, span = 0, trackAt, isSpoken }) => {
    const begin = start < source.seconds ? Math.max(0, start) : 0;
    const finish = end > begin ? Math.min(end, source.seconds) : source.seconds;
    need(finish > begin, "读不到其中一段视频的时长", "NO_DURATION", "确认它能正常播放后再试");
    // The sum is rounded, not each part: the errors of many would add up.
    const before = Math.round(planned * fps);
    planned += span > 0 ? Number(span) : finish - begin;
    const length = Math.max(1, Math.round(planned * fps) - before);
    return { source, start: begin, end: finish, length, spanned: span > 0, trackAt, isSpoken };
  });
  const wanted = Math.round(Math.max(0, Number(request.transition) || 0) * fps);
  return measured.map(({ length, spanned, ...clip }, index): Clip => {
    const next = measured[index + 1]?.length ?? 0;
    const fade = Math.min(wanted, Math.floor(length / 2), Math.floor(next / 2));
    // A clip that has a span keeps it whole, and fades out during the span of the next.
    const place = spanned ? length : length - fade;
    const [has, needs] = [clip.end - clip.start, (place + fade) / fps];
    const slowed = request.avoidFreezePad && needs - has > UNNOTICED_SECONDS;
    return { ...clip, place, fade, speed: slowed ? Math.max(SLOWEST, has / needs) : 1 };
  });
}

export function piecesOf(clips: Clip[]): Piece[] {
  return clips.flatMap(({ place, fade }, clip) => {
    const before = clips[clip - 1]?.fade ?? 0;
    const body = { length: place - before, of: [{ clip, offset: before }] };
    const joint = {
      length: fade,
      of: [
        { clip, offset: place },
        { clip: clip + 1, offset: 0 },
      ],
    };
    return [body, joint].filter((piece) => piece.length > 0);
  });
}

/** The parts of the track that are heard, in seconds; one alone unless a clip names a place of its own. */
export function stretchesOf(clips: Clip[], fps: number): Stretch[] {
  const stretches: Stretch[] = [];
  for (const { trackAt, place } of clips) {
    const last = stretches.at(-1);
    const start = Math.max(0, trackAt ?? last?.end ?? 0);
    if (last && Math.abs(start - last.end) <= 1 / fps) last.end += place / fps;
    else stretches.push({ start, end: start + place / fps });
  }
  return stretches;
}

/** Frames a second; another rate than the clips' own would have every movement stutter. */
export function rateOf(sources: Source[]) {
  const [{ fps }] = sources;
  const isCommon = sources.every((source) => source.isSteady && source.fps === fps);
  return isCommon && fps >= 10 ? fps : 30;
}

type Sides = Pick<Source, "width" | "height">;

/** Models round the sides of what they make, so films of one shape differ by a few pixels. */
export const isOfShape = (one: Sides, other: Sides) =>
  Math.abs((one.width * other.height) / (one.height * other.width) - 1) < 0.02;

/** The largest clip of the first one's shape; a side that was asked for rules. */
export function frameSize(sources: Sides[], { width = 0, height = 0 } = {}) {
  const ratio = sources[0].width / sources[0].height;
  const alike = sources.filter((one) => isOfShape(one, sources[0]));
  const largest = Math.min(MAX_SIDE, Math.max(...alike.map((one) => one.width)));
  const wide = width || (height ? height * ratio : largest);
  const even = (side: number) => Math.min(MAX_SIDE, Math.max(16, Math.round(side / 2) * 2));
  return { width: even(wide), height: even(height || wide / ratio) };
}
