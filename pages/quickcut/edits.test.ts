/*
 * Checks the editing arithmetic on small hand-made clips, without a page. Clips are built from a
 * start and the two ends of the shown source range, and `times` reduces results to those three
 * numbers for comparison. Several functions change their arguments in place, so the tests read the
 * original clip or track again after the call.
 */
import { expect, test } from "vitest";
import { type Clip, normalizeClip } from "../../common/quickcut/clips";
import { byStart } from "../../common/quickcut/timeline";
import {
  activeAt,
  type DragMode,
  dragged,
  isSplittable,
  putOnTop,
  remove,
  snapper,
  split,
  withoutGaps,
} from "./edits";

const clip = (start: number, from: number, out: number) => normalizeClip({ src: "a", start, in: from, out });
const times = (clips: Pick<Clip, "start" | "in" | "out">[]) =>
  clips.map((one) => [one.start, one.in, one.out]);

// The dragged clip lies from 4 to 7 and shows 1 to 4 of a source of 6 s; another lies from 10 to 12.
test.each<[string, DragMode, number, number[], number?]>([
  ["moves freely", "move", 1.5, [5.5, 1, 4]],
  ["stops at 0", "move", -9, [0, 1, 4], 0],
  ["its end jumps to a neighbour's start", "move", 2.9, [7, 1, 4], 10],
  ["its start jumps to the playhead", "move", -1.9, [2, 1, 4], 2],
  ["is not held by its own place", "move", 0.05, [4.05, 1, 4]],
  ["is trimmed at the left", "left", 1, [5, 2, 4]],
  ["shows nothing before its source", "left", -3, [3, 0, 4]],
  ["keeps a least length", "left", 9, [6.8, 3.8, 4]],
  ["shows nothing after its source, though an edge calls", "right", 2.95, [4, 1, 6]],
  ["keeps a least length at the right", "right", -9, [4, 1, 1.2]],
])("a dragged clip %s", (_, mode, offset, expected, guide) => {
  // At 64 px per second the snap reach is 8 / 64 = 0.125 s. A move by 2.9 puts the clip's end at
  // 9.9, which is 0.1 from the neighbour at 10, so the start becomes 7. A right trim by 2.95 is
  // first held to the 2 s of source that remain, ending at 9, too far from 10 to snap.
  const one = clip(4, 1, 4);
  const tracks = [{ id: "v1", kind: "video", clips: [one, clip(10, 0, 2)] }];
  const result = dragged(
    one,
    mode,
    offset,
    6,
    snapper({ tracks, playhead: 2, px: 64, snapEnabled: true }, one),
  );
  expect([times([result])[0], result.guide]).toEqual([expected, guide]);
});

test("a split keeps every frame where it was", () => {
  const left = clip(4, 1, 4);
  // At 4.1 the left piece would last 0.1 s and at 6.9 the right one would, both under the margin
  // of 0.12 s.
  expect([4.1, 5.5, 6.9].map((time) => isSplittable(left, time))).toEqual([false, true, false]);
  // The cut lies at 1 + 5.5 - 4 = 2.5 in the source; `left` is shortened by the same call.
  const right = split(left, 5.5);
  expect(times([left, right])).toEqual([
    [4, 1, 2.5],
    [5.5, 2.5, 4],
  ]);
  expect(right.id).not.toBe(left.id);
});

test("whoever splits a clip and deletes what is before the playhead sees the rest", () => {
  // The right piece starts at the rounded 5.5, slightly after this playhead, so it is found only
  // because `activeAt` rounds the time before comparing starts.
  const playhead = 5.49961;
  const rest = split(clip(4, 1, 4), playhead);
  expect(activeAt([rest], playhead)).toBe(rest);
});

test.each([
  [false, [0, 6]],
  [true, [0, 4]],
])("a deletion with ripple %s leaves clips at %j", (ripple, starts) => {
  const track = { id: "v1", kind: "video", clips: [clip(0, 0, 2), clip(3, 0, 2), clip(6, 0, 2)] };
  // The removed clip is 2 s long, so with ripple the clip at 6 moves to 4 while the one before it
  // stays.
  remove(track, track.clips[1], ripple);
  expect(track.clips.map(({ start }) => start)).toEqual(starts);
});

test("closed gaps stay closed", () => {
  // The clips are given out of order. The odd length of 5.04 shows that starts are not rounded to
  // tenths, which would open or overlap the joints.
  const closed = withoutGaps([clip(9, 0, 5.04), clip(1, 0, 5.04), clip(20, 0, 1)])!;
  expect(closed.map(({ start }) => start)).toEqual([0, 5.04, 10.08]);
  expect(withoutGaps(closed)).toBeUndefined();
});

test("a clip that is dragged onto another's start is seen there, and comes before it once the gaps are closed", () => {
  const clips = [clip(0, 0, 3), clip(3, 0, 4), clip(7, 0, 5), clip(12, 0, 1)];
  const [first, second, third, last] = clips;
  const track = { id: "v1", kind: "video", clips };
  third.start = 3;
  // Both clips now start at 3, and sorting keeps equal starts in list order, so being last in the
  // list decides which is seen.
  putOnTop(track, third);
  clips.sort(byStart);
  expect(activeAt(clips, 3)).toBe(third);
  const order = withoutGaps(clips)!.map(({ id }) => id);
  expect(order).toEqual([first, third, second, last].map(({ id }) => id));
});

test("where clips overlap, the preview shows the later, as the film does", () => {
  const clips = [clip(0, 0, 3), clip(1, 0, 1)];
  // An end is exclusive: at 2 the short clip is over and the long one shows again, and at 3
  // nothing is left.
  expect([0.5, 1, 2, 3].map((time) => activeAt(clips, time)?.start)).toEqual([0, 1, 0, undefined]);
});
