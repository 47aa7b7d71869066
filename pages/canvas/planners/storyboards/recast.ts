import { shortHash } from "../../../../common/planning/replicate/hashes";
import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import { sum } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { CANCEL, openDialog, paragraph, priceLine } from "../dialog";
import { holdGroup, refusesAsBusy } from "../group-work";
import { layAnew, layEdge, layNode } from "../laying";
import { drawShots, pictureFrom, pictureSizeFor, SPLIT_REPAINT_MODEL } from "../pictures";
import { isShotPending, submitShots } from "../shot-runs";
import type { SplitShot } from "../split-layout";

/* 换角重拍: each shot's frame is painted anew with the user's person, is looked at, and only then becomes a film. */

const SPLIT_REPAINT_PROMPT =
  "Reference 1 is a frame of the source film: keep its action, pose, camera position, framing, setting and lighting exactly. Reference 2 shows the new person: take only their face, hair, skin tone and build. Repaint Reference 1 with the person from Reference 2 in the place and pose of its main person; everybody and everything else stays as it is. Output one single natural photograph in the aspect ratio of Reference 1, without titles, subtitles, watermarks or borders.";
const NO_SHOTS = "这个编组里还没有镜头";

export const splitRoleSlots = (canvas: Canvas, group: CanvasNode) =>
  canvas
    .groupChildren(group.id)
    .filter((node) => node.type === "subject" && node.splitSlot?.kind === "role")
    .sort((a, b) => a.x - b.x);

const faceOf = (card: CanvasNode | undefined) => card?.members?.[0]?.src;
export const splitRoleReplaced = (card: CanvasNode) => Boolean(faceOf(card));

/** A shot whose repainted frame the user has deleted is not repainted. */
export const repaintOf = (canvas: Canvas, shot: CanvasNode) => canvas.nodeById(shot.split?.repaintNodeId);

/** A shot whose own card is gone takes the first new face. */
const faceFor = (canvas: Canvas, group: CanvasNode, shot: CanvasNode) =>
  faceOf(canvas.nodeById(shot.split?.roleNodeId) ?? splitRoleSlots(canvas, group).find(splitRoleReplaced));

/** Those that a recast would draw now. */
export const shotsToRepaint = (canvas: Canvas, group: CanvasNode) =>
  canvas
    .splitShots(group)
    .filter((shot) => shot.split.frameSrc && !repaintOf(canvas, shot) && faceFor(canvas, group, shot));

function attachSplitRepaint(canvas: Canvas, group: CanvasNode, { split }: CanvasNode, src: string) {
  if (!split) return;
  const shot = split.shot ?? 1;
  const known = canvas.nodeById(split.repaintNodeId);
  const marks = {
    title: `镜头 ${shot} 重绘帧`,
    parentId: group.id,
    splitRepaint: { groupId: group.id, shot },
  };
  const frame = known ?? layNode(canvas, "image", marks);
  canvas.putMedium(frame, { src, status: "ready" });
  Object.assign(split, { repaintedSrc: src, repaintNodeId: frame.id });
  if (!known) layAnew(canvas, group, () => canvas.relayoutSplitGroup(group, true));
}

async function repaintSplitShots(canvas: Canvas, group: CanvasNode, shots: SplitShot[]) {
  const { sourceId, width, height } = group.split ?? {};
  await holdGroup(canvas, group, { kind: "repainting", label: "重绘…", sourceId }, async (work) => {
    const drawn = await drawShots(canvas, work, shots, {
      label: (place) => `重绘 ${place}`,
      failure: (shot) => `镜头 ${shot.split?.shot} 重绘失败`,
      async draw(shotId, buy) {
        const refImages = await work.read((now) => {
          const shot = shotsToRepaint(canvas, now).find(({ id }) => id === shotId);
          return shot && [shot.split.frameSrc ?? "", faceFor(canvas, now, shot) ?? ""];
        });
        if (!refImages) return false;
        const order = {
          key: shortHash(refImages),
          prompt: SPLIT_REPAINT_PROMPT,
          size: pictureSizeFor({ width, height }),
          refImages,
        };
        await buy(order, (now, shot, src) => attachSplitRepaint(canvas, now, shot, src));
        return true;
      },
    });
    const failures = drawn < shots.length ? `，${shots.length - drawn} 张失败` : "";
    if (drawn > 0) canvas.toast(`已出 ${drawn} 张重绘帧${failures}；逐张确认后点编组标题栏的「出片」`);
  });
}

export function runSplitRecap(canvas: Canvas, group: CanvasNode) {
  if (refusesAsBusy(canvas, group)) return;
  if (!splitRoleSlots(canvas, group).some(splitRoleReplaced))
    return canvas.toast("先把参考图拖到角色卡上，再点「换角重拍」", "alert");
  const all = canvas.splitShots(group);
  const shots = shotsToRepaint(canvas, group);
  if (all.length === 0) return canvas.toast(NO_SHOTS, "alert");
  if (shots.length === 0) {
    const hasAny = all.some((shot) => repaintOf(canvas, shot));
    return canvas.toast(
      hasAny
        ? "这套分镜已经重绘过了，直接点「出片」"
        : "换了图的角色不在任何镜头里：把参考图拖到别的角色卡上",
    );
  }
  openDialog(canvas, {
    title: "换角重拍",
    icon: "users",
    body:
      paragraph(
        `按原片每一镜的动作和机位，把人物换成你放进去的参考图，先出 ${shots.length} 张重绘帧。这些帧会铺在画布上，你逐张确认后再点「出片」。`,
      ) +
      paragraph(
        `重绘 ${shots.length} 张使用图片额度，模型为 ${SPLIT_REPAINT_MODEL}。出片时使用视频额度。`,
        "field-hint",
      ) +
      priceLine(
        canvas,
        // The frame and the new person.
        shots.map(() => pictureFrom(2)),
      ),
    actions: [CANCEL, { label: "开始重绘", run: () => repaintSplitShots(canvas, group, shots) }],
  });
}

/** A repainted frame shows the new person in the old pose, so it is its shot's only picture. */
function applySplitRepaintToShots(canvas: Canvas, group: CanvasNode) {
  const { state } = canvas;
  for (const shot of canvas.splitShots(group)) {
    const { frameNodeId = "", roleNodeId, repaintNodeId } = shot.split;
    if (!repaintNodeId) continue;
    const repaint = repaintOf(canvas, shot);
    const feeds = ({ id }: CanvasNode) => state.edges.some(({ from, to }) => from === id && to === shot.id);
    if (repaint)
      state.edges = state.edges.filter(
        ({ from, to }) => to !== shot.id || ![frameNodeId, roleNodeId].includes(from),
      );
    const inputs = repaint ? [repaint] : [canvas.nodeById(frameNodeId), canvas.nodeById(roleNodeId)];
    for (const input of inputs)
      if (input && !feeds(input)) layEdge(canvas, input, shot, { hidden: !repaint });
    // The prompts that the agent writes name the frame.
    const [from, to] = repaint ? [frameNodeId, repaintNodeId] : [repaintNodeId, frameNodeId];
    shot.prompt = shot.prompt?.replaceAll(promptMarker(from), promptMarker(to));
  }
}

export function runSplitShots(canvas: Canvas, group: CanvasNode) {
  if (refusesAsBusy(canvas, group)) return;
  const shots = canvas.splitShots(group);
  if (shots.length === 0) return canvas.toast(NO_SHOTS, "alert");
  if (splitRoleSlots(canvas, group).length > 0 && !shots.some((shot) => repaintOf(canvas, shot))) {
    return canvas.toast("还没有重绘帧：先点「换角重拍」", "alert");
  }
  const pending = shots.filter((shot) => isShotPending(canvas, shot));
  if (pending.length === 0) return canvas.toast("这些镜头都已经出片了");

  async function run() {
    const taken = await submitShots(canvas, pending, {
      prepare: () => applySplitRepaintToShots(canvas, group),
    });
    if (taken > 0) canvas.toast(`已提交 ${taken} 个镜头，全部出片后可在画布上拖进剪辑节点拼接`);
  }
  const seconds = sum(pending.map(({ videoSeconds = 0 }) => videoSeconds));
  openDialog(canvas, {
    title: "开始出片",
    icon: "sparkles",
    body:
      paragraph(
        `用重绘帧提交 ${pending.length} 个镜头，合计 ${seconds} 秒，使用视频额度。没重绘的镜头会沿用原帧。`,
      ) + priceLine(canvas, pending),
    actions: [CANCEL, { label: "开始生成", run }],
  });
}
