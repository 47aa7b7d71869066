/*
 * Turns stretches of a source film into what its shots are made from: video slices, or a still
 * from the start of each stretch. Slices come from one request for all stretches, stills from one
 * request after another, and both report progress through `tell` and throw when a request fails.
 * The results then become references or picture cards of the group, titled with times from the
 * same stretch, and are wired to the card that uses them.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import { dataOf } from "../../../answer";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode, Reference } from "../../core/types";
import type { GroupWork } from "../group-work";
import { type FilmSize, layEdge, layNode, mediaSizeOf } from "../laying";
import { videoToolsOf } from "../plan/source";
import { frameTitle } from "./group";

/* What a shot that follows a film gets of it: its stretch, and that stretch's first picture. */

type Stretch = { index: number; start: number; end: number };
type Telling = Pick<GroupWork, "tell">;

export async function cutSlices(canvas: Canvas, url: string, shots: Stretch[], { tell }: Telling) {
  tell(`切分 ${shots.length} 段…`);
  const segments = shots.map(({ start, end }) => ({ start, end }));
  const { clips } = await dataOf(videoToolsOf(canvas).slice({ url, segments, label: "lf" }), "切片失败");
  // Clips come back without an index, so a caller can match them by position only. With 4 clips
  // for 5 stretches, a later shot could get its neighbour's slice.
  if (clips.length !== shots.length) throw new Error(`切片只出来 ${clips.length}/${shots.length} 段`);
  return clips.map(({ mediaUrl, durationSec }) => ({ src: mediaUrl, durationSec }));
}

export async function grabStartFrames(canvas: Canvas, url: string, shots: Stretch[], { tell }: Telling) {
  const frames: string[] = [];
  for (const { index, start } of shots) {
    // The index counts from 0: index 2 of 5 stretches is told as 3/5.
    tell(`截取第 ${index + 1}/${shots.length} 段…`);
    const frame = videoToolsOf(canvas).frame({ url, time: start });
    frames.push((await dataOf(frame, `第 ${index + 1} 段截帧失败`)).mediaUrl);
  }
  return frames;
}

export const sliceReference = (
  id: string,
  { start, end }: Stretch,
  slice: Pick<Reference, "src" | "durationSec">,
): Reference => ({
  id,
  kind: "video",
  name: `原片 ${replicateTimeLabel(start)}–${replicateTimeLabel(end)}`,
  ...slice,
});

export const shotTitle = ({ index, start, end }: Stretch) =>
  `第 ${index + 1} 段 · ${replicateTimeLabel(start)}→${replicateTimeLabel(end)}`;

export const layStartFrame = (
  canvas: Canvas,
  groupId: string,
  { index, start }: Stretch,
  src: string,
  size: FilmSize,
) =>
  layNode(canvas, "image", {
    title: `${frameTitle(index)} · ${replicateTimeLabel(start)}`,
    src,
    ...mediaSizeOf(size),
    parentId: groupId,
    longfilmFrame: { groupId, index },
  });

/** In the order of their slots. */
export function wireInto(
  canvas: Canvas,
  target: CanvasNode,
  ...pictures: (CanvasNode | undefined | false)[]
) {
  // Empty places are skipped, so a caller can pass a picture that may be missing; the edges follow
  // the order of the arguments.
  for (const picture of pictures) if (picture) layEdge(canvas, picture, target);
}
