// The arithmetic of editing: no page, no state.
import type { Clip, Track } from "../../common/quickcut/clips";
import { byStart, clipEnd, clipLength, clipsOf, editorClipId, MIN_LEN } from "../../common/quickcut/timeline";
import { clamp } from "../../common/values";

const SNAP_PX = 8;
const SPLIT_MARGIN = 0.12;
export const LONGEST = 3600;

/** So fine that a closed gap stays closed. */
export const snap = (time: number) => Math.round(time * 1000) / 1000;
export const endOf = (clips: Clip[]) => snap(Math.max(0, ...clips.map(clipEnd)));

/** Where clips overlap, the one that starts last, as in the film. Clips start on whole milliseconds, the playhead does not. */
export const activeAt = (clips: Clip[], time: number) =>
  clips.findLast((clip) => snap(time) >= clip.start && time < clipEnd(clip));

export const isSplittable = (clip: Clip, time: number) =>
  time - clip.start > SPLIT_MARGIN && clipEnd(clip) - time > SPLIT_MARGIN;

/** The clip becomes the left piece; answers the right one. */
export function split(clip: Clip, time: number): Clip {
  const at = snap(clip.in + time - clip.start);
  const right = { ...clip, id: editorClipId(), start: snap(time), in: at };
  clip.out = at;
  return right;
}

export function remove(track: Track, clip: Clip, ripple: boolean): void {
  track.clips = track.clips.filter((one) => one !== clip);
  if (!ripple) return;
  for (const one of track.clips) {
    if (one.start >= clip.start - 0.01) one.start = Math.max(0, snap(one.start - clipLength(clip)));
  }
}

/** For a clip whose start has changed: of those that start together, the last one in the list is seen. */
export const putOnTop = ({ clips }: Track, clip: Clip) => clips.push(...clips.splice(clips.indexOf(clip), 1));

/** The clips end to end, of those that start together the one that is seen first; nothing when they already stand so. */
export function withoutGaps(clips: Clip[]): Clip[] | undefined {
  let cursor = 0;
  let hasMoved = false;
  const closed = clips
    .toReversed()
    .sort(byStart)
    .map((clip) => {
      const start = snap(cursor);
      cursor += clipLength(clip);
      hasMoved ||= Math.abs(start - clip.start) > 0.05;
      return { ...clip, start };
    });
  return hasMoved ? closed : undefined;
}

/** Answers the point to which a time jumps, if any. */
export type Snapper = (time: number) => number | undefined;

export function snapper(
  view: { tracks: Track[]; playhead: number; px: number; snapEnabled: boolean },
  without?: Clip,
): Snapper {
  const edges = clipsOf(view).flatMap((clip) => (clip === without ? [] : [clip.start, clipEnd(clip)]));
  const points = view.snapEnabled ? [0, view.playhead, ...edges] : [];
  return (time) => {
    let [nearest, distance] = [undefined as number | undefined, SNAP_PX / Math.max(12, view.px)];
    for (const point of points) {
      if (Math.abs(point - time) < distance) [nearest, distance] = [point, Math.abs(point - time)];
    }
    return nearest;
  };
}

export type DragMode = "move" | "left" | "right";

/** Where a clip stands when it is dragged by `offset` seconds; `limit` is the end of its source. */
export function dragged(clip: Clip, mode: DragMode, offset: number, limit: number, applySnap: Snapper) {
  const { start, in: from, out } = clip;
  if (mode === "move") {
    const raw = Math.max(0, start + offset);
    const pulls = [raw, raw + clipLength(clip)].flatMap((edge) => {
      const point = applySnap(edge);
      return point === undefined ? [] : { point, by: point - edge };
    });
    const [pull] = pulls.sort((a, b) => snap(Math.abs(a.by)) - snap(Math.abs(b.by)));
    return {
      start: snap(Math.max(0, raw + (pull?.by ?? 0))),
      in: from,
      out,
      guide: pull?.point as number | undefined,
    };
  }

  const isLeft = mode === "left";
  const edge = isLeft ? start : clipEnd(clip);
  const room = clipLength(clip) - MIN_LEN;
  const held = (shift: number) =>
    isLeft ? clamp(shift, -Math.min(from, start), Math.max(0, room)) : clamp(shift, -room, limit - out);
  const point = applySnap(edge + held(offset));
  const shift = held(point === undefined ? offset : point - edge);
  const guide = point !== undefined && Math.abs(edge + shift - point) <= 0.02 ? point : undefined;
  return isLeft
    ? { start: snap(start + shift), in: snap(from + shift), out, guide }
    : { start, in: from, out: snap(out + shift), guide };
}
