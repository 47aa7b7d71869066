/*
 * Prepares a shot that goes on from the one before it. The end of the finished video is cut out as
 * a still and, where the model of the shot takes it, as a short clip; both are attached to the
 * shot, and its prompt is compiled anew. Slow work is done outside of the group, and its result
 * lands on whatever shot has that id by then. A shot without a predecessor gets its own first
 * frame instead.
 */
import { videoRefKey, videoRefLimit, videoVideoLimit } from "../../../../../common/models/references";
import { reasonOf } from "../../../../../common/values";
import { dataOf } from "../../../../answer";
import type { Canvas } from "../../../core/canvas";
import type { Reference } from "../../../core/types";
import { videoToolsOf } from "../../plan/source";
import { isShotReady } from "../../shot-runs";
import { indexOf, type LongNode, type LongWork, longfilmFrameNode, longShotById } from "../group";
import { finishNode } from "./making";
import { attachLongfilmReference, compileLongfilmShotNodePrompt, inFront } from "./references";

/* Hands a shot the end of the one before it. */

/** Just inside the window of the models that enforce one. */
const TAIL_SECONDS = 2.05;

/** The end of another shot, as a reference of the one that goes on from it. */
export const isTail = ({ id }: Reference) => /^lf-(?:tail-clip|frame-tail)-/.test(id);

export async function takeTail(canvas: Canvas, shot: LongNode, url: string) {
  const tools = videoToolsOf(canvas);
  const index = indexOf(shot);
  // Puts the place and the step before the reason; the index counts from 0, so index 2 fails as "第
  // 3 段".
  const failed = (step: string) => (error: unknown) => {
    throw new Error(`第 ${index + 1} 段${step}失败：${reasonOf(error)}`);
  };
  // The clip comes beside the still, so the model must take videos and have room for two
  // references; otherwise the still alone carries the transition.
  const takesClip = videoVideoLimit(shot) > 0 && videoRefLimit(shot) >= 2;
  const request = { url, seconds: TAIL_SECONDS, includeAudio: false, label: `tail-${index}` };
  const clip = takesClip
    ? await dataOf(tools.tailClip(request), "ffmpeg 没切出尾段").catch(failed("提取尾段"))
    : undefined;
  const grab = () => dataOf(tools.frame({ url, lastFrame: true }), "ffmpeg 没取出帧").catch(failed("抽尾帧"));
  // The frame is grabbed only when the clip brought no last frame of its own, which is why grab is
  // a function and not a started request.
  return { clip, lastFrame: clip?.lastFrameUrl || (await grab()).mediaUrl };
}

export function attachTail(
  canvas: Canvas,
  group: LongNode,
  shot: LongNode,
  tailOf: string,
  tail: Awaited<ReturnType<typeof takeTail>>,
) {
  const { clip, lastFrame } = tail;
  const index = indexOf(shot);
  // Tails of an earlier run go first, under whatever index they were made, or a second run would
  // pile them up.
  shot.references = shot.references.filter((one) => !isTail(one));
  // A shot with a first-frame card shows the end on that card, so the card and the video begin
  // alike; without one, the still is a reference of the shot alone.
  const frame = longfilmFrameNode(canvas, group, index);
  if (frame) {
    const shown = { src: lastFrame, mediaKind: "image", imported: true } as const;
    canvas.putMedium(frame, { ...shown, status: "ready", progress: 100, error: "" });
    attachLongfilmReference(canvas, shot, frame);
  } else {
    // The name counts from 1 while the index counts from 0, so the same number means the shot
    // before: at index 2, the third shot, it reads "第 2 段末帧".
    const still: Reference = {
      id: `lf-frame-tail-${index}`,
      kind: "image",
      name: `第 ${index} 段末帧`,
      src: lastFrame,
    };
    shot.references.unshift(still);
    shot.videoRefOrder = inFront(shot.videoRefOrder, videoRefKey(still));
  }
  if (clip) {
    const moving: Reference = {
      id: `lf-tail-clip-${index}`,
      kind: "video",
      name: `上段尾段衔接 · 第 ${index} 段`,
      src: clip.mediaUrl,
      poster: lastFrame,
      durationSec: clip.durationSec || TAIL_SECONDS,
    };
    shot.references.push(moving);
    shot.videoVideoOrder = inFront(shot.videoVideoOrder, videoRefKey(moving));
  }
  // Keeps the address of the video that the tail was cut from, so it can be told which video this
  // shot goes on from.
  Object.assign(shot.longform, { isContinuation: true, tailOf });
}

/** Changes a shot, if it is still there, and compiles its prompt for what it has then. */
export const recompile = (
  canvas: Canvas,
  work: LongWork,
  id: string,
  change?: (group: LongNode, shot: LongNode) => void,
) =>
  work.land((group) => {
    // Looked up when the work lands, as the shot may have been deleted during the wait; then
    // nothing is changed.
    const shot = longShotById(canvas, id);
    if (!shot) return;
    change?.(group, shot);
    // Comes after the change, since the prompt has to fit the references that the shot has now.
    compileLongfilmShotNodePrompt(canvas, group, shot);
  });

async function prepareFirstShot(
  canvas: Canvas,
  work: LongWork,
  { id }: LongNode,
  frameId: string | undefined,
) {
  if (frameId) {
    work.tell("生成起始帧…");
    await finishNode(canvas, work, frameId);
  }
  await recompile(canvas, work, id, (_, shot) => {
    const frame = canvas.nodeById(frameId);
    if (!frame) return;
    // Leaves only the change: the prompt is compiled after it all the same, as it is where there
    // is no frame. A frame that is not ready throws, and the prompt is not compiled.
    if (isShotReady(frame)) return attachLongfilmReference(canvas, shot, frame);
    throw new Error(`第 1 段的起始帧没出图${frame.error ? `：${frame.error}` : "，先单独生成这张首帧"}`);
  });
}

export async function prepareContinuationContext(
  canvas: Canvas,
  work: LongWork,
  id: string,
  previousId?: string,
) {
  const found = await work.read((group) => {
    const shot = longShotById(canvas, id);
    return (
      shot && {
        shot,
        frame: longfilmFrameNode(canvas, group, indexOf(shot)),
        previous: canvas.nodeById(previousId),
      }
    );
  });
  if (!found) return;
  const { shot, frame, previous } = found;
  // Also taken where an id was given but its node is gone.
  if (!previous) return prepareFirstShot(canvas, work, shot, frame?.id);
  if (!previous.src || !isShotReady(previous))
    throw new Error(`第 ${indexOf(shot) + 1} 段要等第 ${indexOf(shot)} 段出片后才能续写衔接`);
  const { src } = previous;
  const tail = await takeTail(canvas, shot, src);
  // The address read before the cutting is used for both the tail and its origin, even if the shot
  // before has got another video meanwhile.
  await recompile(canvas, work, id, (group, present) => attachTail(canvas, group, present, src, tail));
}
