import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { isShotPending, isShotReady, isShotRunning } from "../../shot-runs";
import { syncLongfilmFrameRefs } from "../frames";
import {
  isLongFilm,
  type LongNode,
  type LongWork,
  longfilmAnchorNode,
  longfilmSceneAnchorNode,
  longformFrameRows,
  longformShots,
} from "../group";
import { whoIsThere } from "./changed-card";
import { finishNodes } from "./making";
import { attachLongfilmReference, refreshLongfilmGroupPrompts, usesLead } from "./references";
import { whoSpeaks } from "./who-speaks";

/* The pictures that a run draws before its shots: only those that an unfinished shot needs. */

const isOpen = (canvas: Canvas, node: CanvasNode | undefined): node is CanvasNode =>
  node !== undefined && (!isShotReady(node) || isShotRunning(canvas, node));

const usesScene = ({ longform }: LongNode) => !longform.structured;

/** The shots that are still to be made, or the named ones. */
const dueShots = (canvas: Canvas, group: LongNode, only?: Set<string>) =>
  longformShots(canvas, group).filter((shot) => (only ? only.has(shot.id) : !isShotReady(shot)));

function missingAnchors(canvas: Canvas, group: LongNode, only?: Set<string>): CanvasNode[] {
  const shots = dueShots(canvas, group, only);
  return [
    shots.some(usesLead) ? longfilmAnchorNode(canvas, group) : undefined,
    shots.some(usesScene) ? longfilmSceneAnchorNode(canvas, group) : undefined,
  ].filter((node) => isOpen(canvas, node));
}

/** The lead and the scene that these frames are drawn from, as far as they are still to be made. */
export function anchorsOfFrames(canvas: Canvas, group: LongNode, frames: CanvasNode[]): CanvasNode[] {
  const sources = frames.flatMap((frame) => canvas.connectedNodes(frame)).map(({ id }) => id);
  return [longfilmAnchorNode(canvas, group), longfilmSceneAnchorNode(canvas, group)]
    .filter((node) => isOpen(canvas, node))
    .filter(({ id }) => sources.includes(id));
}

/** A source's frames are drawn only when the user asks for it; a run waits for them, or fetches what is paid. */
function missingFrames(canvas: Canvas, group: LongNode, only?: Set<string>): CanvasNode[] {
  const shots = dueShots(canvas, group, only);
  return longformFrameRows(canvas, group).flatMap(({ video, frame }) => {
    if (!shots.includes(video) || !isOpen(canvas, frame) || frame.longfilmFrame?.isTailBridge) return [];
    const isDrawn = isLongFilm(group) && Boolean(frame.prompt?.trim());
    return isDrawn || frame.recoveryId || isShotRunning(canvas, frame) ? [frame] : [];
  });
}

export const missingPictures = (canvas: Canvas, group: LongNode, only?: Set<string>) => [
  ...missingAnchors(canvas, group, only),
  ...missingFrames(canvas, group, only),
];

export const picturesToBuy = (canvas: Canvas, group: LongNode) =>
  missingPictures(canvas, group).filter((node) => !node.recoveryId && !isShotRunning(canvas, node));

/** Of the named shots those that have got theirs are left out: what has gone since was taken off by the user. */
const shotsToDress = (canvas: Canvas, group: LongNode, only?: Set<string>) =>
  dueShots(canvas, group, only).filter((shot) => !only || !shot.longform.hasPictures);

function attachAnchors(canvas: Canvas, group: LongNode, withScene: boolean, only?: Set<string>) {
  const [anchor, scene] = [longfilmAnchorNode(canvas, group), longfilmSceneAnchorNode(canvas, group)];
  for (const shot of shotsToDress(canvas, group, only)) {
    if (anchor && isShotReady(anchor) && usesLead(shot)) attachLongfilmReference(canvas, shot, anchor);
    const isWired = canvas.connectedNodes(shot).some(({ id }) => id === scene?.id);
    if (withScene && scene && isShotReady(scene) && usesScene(shot) && !isWired)
      attachLongfilmReference(canvas, shot, scene);
  }
}

/** After the anchors: what is attached last takes the first slot. */
function attachFrames(canvas: Canvas, group: LongNode, only?: Set<string>) {
  syncLongfilmFrameRefs(canvas, group);
  const shots = shotsToDress(canvas, group, only);
  for (const { video, frame } of longformFrameRows(canvas, group)) {
    if (!shots.includes(video)) continue;
    if (frame && isShotReady(frame) && !frame.longfilmFrame?.isTailBridge)
      attachLongfilmReference(canvas, video, frame);
    video.longform.hasPictures = true;
  }
}

/** For whoever finds all of them made. */
export function attachPictures(canvas: Canvas, group: LongNode, only: Set<string>) {
  attachAnchors(canvas, group, true, only);
  attachFrames(canvas, group, only);
}

/** Draws them; the frames can do without their scene, but not without their lead. */
export async function ensureAnchorsOfFrames(canvas: Canvas, work: LongWork, ids: string[]) {
  const missing = () =>
    work.read((group) =>
      anchorsOfFrames(
        canvas,
        group,
        ids.flatMap((id) => canvas.nodeById(id) ?? []),
      ),
    );
  work.tell("生成定妆参考…");
  await finishNodes(canvas, work, (await missing()) ?? [], 0);
  if ((await missing())?.some((node) => node.longfilmAnchor)) throw new Error("定妆参考图没出图");
}

/** Also those whose turn comes later are written anew: who is there by now could not be told from them any more. */
async function askWhoIsThere(canvas: Canvas, work: LongWork, only?: Set<string>) {
  const isRewritten = (shot: LongNode) => isShotPending(canvas, shot) || only?.has(shot.id) === true;
  const ask = await work.read(
    (group) => whoIsThere(canvas, group, work, isRewritten) ?? whoSpeaks(canvas, group, work, isRewritten),
  );
  await ask?.();
}

async function ensureAnchors(canvas: Canvas, work: LongWork, withScene: boolean, only?: Set<string>) {
  await askWhoIsThere(canvas, work, only);
  // What the user has written on a shot's card tells who is in it, also in its first frame.
  await work.land((group) => refreshLongfilmGroupPrompts(canvas, group));
  const all = (await work.read((group) => missingAnchors(canvas, group, only))) ?? [];
  const missing = all.filter((node) => withScene || node.longfilmAnchor);
  if (missing.length > 1) work.tell("生成主角定妆与场景空镜…");
  else if (missing.length > 0) work.tell(missing[0].longfilmAnchor ? "生成定妆参考…" : "生成统一场景空镜…");
  await finishNodes(canvas, work, missing, 0);

  await work.land((group) => {
    // The shots can do without their scene, but not without their lead.
    if (missingAnchors(canvas, group, only).some((node) => node.longfilmAnchor))
      throw new Error("定妆参考图没出图");
    attachAnchors(canvas, group, withScene, only);
  });
}

export const ensureAnchorReady = (canvas: Canvas, work: LongWork) => ensureAnchors(canvas, work, false);
export const ensureStoryBibleReady = (canvas: Canvas, work: LongWork, only?: Set<string>) =>
  ensureAnchors(canvas, work, true, only);

/** A frame that fails leaves its shot without one. */
export async function ensureHardCutKeyframesReady(canvas: Canvas, work: LongWork, only?: Set<string>) {
  const missing = (await work.read((group) => missingFrames(canvas, group, only))) ?? [];
  if (missing.length > 0) work.tell(`生成 ${missing.length} 张首帧关键帧…`);
  await finishNodes(canvas, work, missing, 250);
  await askWhoIsThere(canvas, work, only);
  await work.land((group) => {
    attachFrames(canvas, group, only);
    refreshLongfilmGroupPrompts(canvas, group);
  });
}
