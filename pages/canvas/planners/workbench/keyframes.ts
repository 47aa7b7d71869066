import { computeAssetHash, shortHash } from "../../../../common/planning/replicate/hashes";
import { buildKeyframeSynthesisPrompt } from "../../../../common/planning/replicate/keyframe-prompt";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import type { PlevikKeyframe } from "../fields";
import { type GroupWork, holdGroup, refusesAsBusy } from "../group-work";
import { edit, layNode, mediaSizeOf } from "../laying";
import { type BuyPicture, CannotPay, drawShots, pictureFrom, pictureSizeFor } from "../pictures";
import { grabFrames } from "../plan/source";
import { isShotReady } from "../shot-runs";
import { syncPlevikGroupDrafts } from "./compile";
import { relayoutPlevikGroup } from "./layout";
import {
  extrasOf,
  hasFreshKeyframe,
  isKeyframe,
  isSegment,
  type Keyframe,
  needsKeyframes,
  numberOf,
  plevikActiveSlotsForShot,
  plevikKeyframeOf,
  plevikShots,
  plevikUnreplacedRolesForShot,
  presentAssetHash,
  type Segment,
  stretchOf,
  type Workbench,
} from "./records";

/*
 * A video model that is given the old frame and the new faces mixes them. So an image model first draws each segment's
 * frame clean, with the replacements in their places.
 */

/** The image model takes four pictures, and the first is the frame. */
const SLOTS_SENT = 3;
/** Where a segment's action is shown by more than its first frame. */
const EXTRA_FRAMES = 2;

type Drawn = Pick<PlevikKeyframe, "extras" | "extraSourceSrcs" | "assetHash">;

function attachPlevikKeyframe(
  canvas: Canvas,
  group: Workbench,
  segment: CanvasNode,
  src: string,
  drawn: Drawn,
) {
  if (!isSegment(segment)) return;
  const shot = numberOf(segment);
  const known = canvas.nodeById(segment.plevikShot.keyframeNodeId);
  const node =
    known ??
    layNode(canvas, "image", {
      title: `段 ${shot} 合成关键帧`,
      parentId: group.id,
      ...mediaSizeOf(group.plevik),
    });
  canvas.putMedium(node, {
    src,
    status: "ready",
    plevikKeyframe: { groupId: group.id, shotNodeId: segment.id, shot, ...drawn },
  });
  segment.plevikShot.keyframeNodeId = node.id;
  group.plevik.skippedSynth = false;
  if (!known) relayoutPlevikGroup(canvas, group, true);
  syncPlevikGroupDrafts(canvas, group);
}

/** What a segment's pictures are drawn from. It is read once, so that their fingerprint is of what was really sent. */
function inputsOf(canvas: Canvas, group: Workbench, shotId: string) {
  const segment = canvas.nodeById(shotId);
  if (!isSegment(segment) || !segment.plevikShot.frameSrc) return undefined;
  const { frameSrc, visual: shotVisual } = segment.plevikShot;
  const { direction, density, sourceUrl } = group.plevik;
  const slots = plevikActiveSlotsForShot(canvas, group, segment);
  const sent = slots.slice(0, SLOTS_SENT);
  const unreplacedRoles = plevikUnreplacedRolesForShot(canvas, group, segment);
  const prompt = buildKeyframeSynthesisPrompt({ slots: sent, unreplacedRoles, shotVisual, direction });
  const size = pictureSizeFor(group.plevik);
  const { start, end } = stretchOf(segment);
  const hashOf = (extraFrameSrcs: string[]) => computeAssetHash({ frameSrc, extraFrameSrcs, slots });
  return {
    frameSrc,
    hashOf,
    sourceUrl: density === "multi" ? sourceUrl : undefined,
    fresh: hasFreshKeyframe(canvas, segment)
      ? structuredClone(plevikKeyframeOf(canvas, segment)?.plevikKeyframe)
      : undefined,
    extraTimes: [
      Math.min(start + 0.55 * (end - start), end - 0.12),
      Math.min(start + 0.85 * (end - start), end - 0.08),
    ],
    /** Place 0 is the main frame. */
    orderOf: (frame: string, place: number) => ({
      key: shortHash([hashOf([]), place]),
      prompt,
      size,
      refImages: [frame, ...sent.map(({ src }) => src)],
    }),
  };
}

/** What drawing these segments' missing pictures will use. */
export function keyframePrice(canvas: Canvas, group: Workbench, segments: Segment[]): string {
  const orders = segments.flatMap((segment) => {
    const isFresh = hasFreshKeyframe(canvas, segment);
    const kept = isFresh ? extrasOf(plevikKeyframeOf(canvas, segment)).length : 0;
    const extras = group.plevik.density === "multi" && group.plevik.sourceUrl ? EXTRA_FRAMES - kept : 0;
    const sent = plevikActiveSlotsForShot(canvas, group, segment).slice(0, SLOTS_SENT);
    return Array.from({ length: (isFresh ? 0 : 1) + extras }, () => pictureFrom(1 + sent.length));
  });
  return canvas.quotaLabelForNodes(orders);
}

async function drawSegment(
  canvas: Canvas,
  work: GroupWork<Workbench>,
  shotId: string,
  isForced: boolean,
  buy: BuyPicture<Workbench>,
) {
  const inputs = await work.read((group) => inputsOf(canvas, group, shotId));
  if (!inputs) return false;
  const { frameSrc, hashOf, orderOf, sourceUrl } = inputs;
  const kept = isForced ? undefined : inputs.fresh;
  if (!kept) {
    const drawn = { extras: [], extraSourceSrcs: [], assetHash: hashOf([]) };
    await buy(orderOf(frameSrc, 0), (group, segment, src) =>
      attachPlevikKeyframe(canvas, group, segment, src, drawn),
    );
  }
  if (!sourceUrl) return true;

  // An action frame that fails is drawn by the next run. It fails its segment only when that has got nothing new.
  const failures: unknown[] = [];
  const note = (error: unknown) => {
    if (error instanceof CannotPay) throw error;
    failures.push(error);
    return [];
  };
  const extraSourceSrcs =
    kept?.extraSourceSrcs?.length === 2
      ? kept.extraSourceSrcs
      : await grabFrames(canvas, sourceUrl, inputs.extraTimes).catch(note);
  const extras = extraSourceSrcs.map((_, at) => kept?.extras?.[at] ?? "");
  let hasNews = !kept;
  for (const [at, frame] of extraSourceSrcs.entries()) {
    if (extras[at]) continue;
    await buy(orderOf(frame, at + 1), (group, segment, src) => {
      const main = plevikKeyframeOf(canvas, segment)?.src;
      extras[at] = src;
      hasNews = true;
      const drawn = { extras: [...extras], extraSourceSrcs, assetHash: hashOf(extraSourceSrcs) };
      if (main) attachPlevikKeyframe(canvas, group, segment, main, drawn);
    }).catch(note);
  }
  if (!hasNews && failures.length > 0) throw failures[0];
  return true;
}

/** Draws what is missing or stale; segments that are named are drawn whatever they have. */
export async function synthesizePlevikKeyframes(canvas: Canvas, group: Workbench, ...shotIds: string[]) {
  if (refusesAsBusy(canvas, group)) return;
  const targets = plevikShots(canvas, group).filter((segment) =>
    shotIds.length > 0 ? shotIds.includes(segment.id) : needsKeyframes(canvas, group, segment),
  );
  if (targets.length === 0) return canvas.toast("所有关键帧都已经是最新状态");
  // The bar films only what has no film yet.
  const next = targets.every(isShotReady) ? "在段上点「重跑本段」" : "点顶栏出片";

  await holdGroup(
    canvas,
    group,
    { kind: "synthesizing", label: "合成关键帧…", sourceId: group.plevik.sourceId },
    async (work) => {
      const drawn = await drawShots(canvas, work, targets, {
        label: (place) => `合成关键帧 ${place}`,
        failure: (segment) => `段 ${numberOf(segment)} 合成失败`,
        draw: (id, buy) => drawSegment(canvas, work, id, shotIds.length > 0, buy),
      });
      const failures = drawn < targets.length ? `，${targets.length - drawn} 段失败` : "";
      if (drawn > 0) canvas.toast(`已合成 ${drawn} 段关键帧${failures}；可对比原帧细节，满意后${next}`);
    },
  );
}

/** The user's own picture counts as fresh for the replacements of this moment. */
export function swapKeyframe(canvas: Canvas, { id, title }: Keyframe) {
  canvas.openAssetPicker({
    title: `替换「${title}」`,
    types: ["image"],
    max: 1,
    onConfirm([{ src }]) {
      const keyframe = canvas.nodeById(id);
      if (!src || !isKeyframe(keyframe)) return;
      edit(canvas, () => {
        canvas.putMedium(keyframe, { src, status: "ready", imported: true });
        keyframe.plevikKeyframe.assetHash = presentAssetHash(canvas, keyframe);
      });
      canvas.toast("已替换为选定图片");
    },
  });
}
