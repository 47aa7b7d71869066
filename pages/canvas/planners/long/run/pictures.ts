import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { isShotReady, isShotRunning } from "../../shot-runs";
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
import { finishNodes } from "./making";
import { attachLongfilmReference, refreshLongfilmGroupPrompts } from "./references";

/* The pictures that a run draws before its shots: only those that an unfinished shot needs. */

const isOpen = (canvas: Canvas, node: CanvasNode | undefined): node is CanvasNode =>
  node !== undefined && (!isShotReady(node) || isShotRunning(canvas, node));

const usesAnchor = ({ longform }: LongNode) => longform.usesAnchor !== false;
const usesScene = ({ longform }: LongNode) => !longform.structured;

function missingAnchors(canvas: Canvas, group: LongNode): CanvasNode[] {
  const shots = longformShots(canvas, group).filter((shot) => !isShotReady(shot));
  return [
    shots.some(usesAnchor) ? longfilmAnchorNode(canvas, group) : undefined,
    shots.some(usesScene) ? longfilmSceneAnchorNode(canvas, group) : undefined,
  ].filter((node) => isOpen(canvas, node));
}

/** A source's frames are drawn only when the user asks for it; a run waits for them, or fetches what is paid. */
const missingFrames = (canvas: Canvas, group: LongNode): CanvasNode[] =>
  longformFrameRows(canvas, group).flatMap(({ video, frame }) => {
    if (isShotReady(video) || !isOpen(canvas, frame) || frame.longfilmFrame?.isTailBridge) return [];
    const isDrawn = isLongFilm(group) && Boolean(frame.prompt?.trim());
    return isDrawn || frame.recoveryId || isShotRunning(canvas, frame) ? [frame] : [];
  });

export const picturesToBuy = (canvas: Canvas, group: LongNode) =>
  [...missingAnchors(canvas, group), ...missingFrames(canvas, group)].filter(
    (node) => !node.recoveryId && !isShotRunning(canvas, node),
  );

async function ensureAnchors(canvas: Canvas, work: LongWork, withScene: boolean) {
  const all = (await work.read((group) => missingAnchors(canvas, group))) ?? [];
  const missing = all.filter((node) => withScene || node.longfilmAnchor);
  if (missing.length > 1) work.tell("生成主角定妆与场景空镜…");
  else if (missing.length > 0) work.tell(missing[0].longfilmAnchor ? "生成定妆参考…" : "生成统一场景空镜…");
  await finishNodes(canvas, work, missing, 0);

  await work.land((group) => {
    // The shots can do without their scene, but not without their lead.
    if (missingAnchors(canvas, group).some((node) => node.longfilmAnchor))
      throw new Error("定妆参考图没出图");
    const [anchor, scene] = [longfilmAnchorNode(canvas, group), longfilmSceneAnchorNode(canvas, group)];
    for (const shot of longformShots(canvas, group)) {
      if (anchor && isShotReady(anchor) && usesAnchor(shot)) attachLongfilmReference(canvas, shot, anchor);
      const isWired = canvas.connectedNodes(shot).some(({ id }) => id === scene?.id);
      if (withScene && scene && isShotReady(scene) && usesScene(shot) && !isWired)
        attachLongfilmReference(canvas, shot, scene);
    }
  });
}

export const ensureAnchorReady = (canvas: Canvas, work: LongWork) => ensureAnchors(canvas, work, false);
export const ensureStoryBibleReady = (canvas: Canvas, work: LongWork) => ensureAnchors(canvas, work, true);

/** After the anchors: what is attached last takes the first slot. A frame that fails leaves its shot without one. */
export async function ensureHardCutKeyframesReady(canvas: Canvas, work: LongWork) {
  const missing = (await work.read((group) => missingFrames(canvas, group))) ?? [];
  if (missing.length > 0) work.tell(`生成 ${missing.length} 张首帧关键帧…`);
  await finishNodes(canvas, work, missing, 250);
  await work.land((group) => {
    syncLongfilmFrameRefs(canvas, group);
    for (const { video, frame } of longformFrameRows(canvas, group)) {
      if (frame && isShotReady(frame) && !frame.longfilmFrame?.isTailBridge)
        attachLongfilmReference(canvas, video, frame);
    }
    refreshLongfilmGroupPrompts(canvas, group);
  });
}
