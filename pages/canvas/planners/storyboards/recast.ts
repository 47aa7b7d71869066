/*
 * Replaces the people of a split film in two rounds that the user starts separately: first a new
 * frame is painted for each due shot, then the shots are filmed from those frames. A painted frame
 * is a node of its own, and its shot remembers the node's id; the node records the faces it was
 * painted with. What is due is worked out by comparing these records with the role cards and films
 * as they are now, so either button can be pressed again and takes up just what is left. Nothing
 * is kept in the module itself.
 */
import { shortHash } from "../../../../common/planning/replicate/hashes";
import { ADD_NOBODY } from "../../../../common/planning/replicate/keyframe-prompt";
import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import { sum } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { CANCEL, openDialog, paragraph, priceLine } from "../dialog";
import { holdGroup, refusesAsBusy } from "../group-work";
import { layAnew, layEdge, layNode } from "../laying";
import { drawShots, pictureFrom, pictureSizeFor, SPLIT_REPAINT_MODEL } from "../pictures";
import { isShotPending, isShotRunning, submitShots } from "../shot-runs";
import type { SplitShot } from "../split-layout";

/* 换角重拍: each shot's frame is painted anew with the user's person, is looked at, and only then becomes a film. */

/** The image model takes four pictures, and the first is the frame. */
const MOST_FACES = 3;

interface Face {
  src: string;
  /** Whom it replaces. */
  target: string;
}

/**
 * The numbers follow the order's list of pictures: the frame is 1 and the faces start at 2, so two
 * faces are References 2 and 3. The faces must be given here in the order in which they are sent.
 */
const repaintPrompt = (faces: Face[]) =>
  [
    "Reference 1 is a frame of the source film: keep its action, pose, camera position, framing, setting and lighting exactly.",
    ...faces.map(
      ({ target }, at) =>
        `Reference ${at + 2} shows a new person: take only their face, hair, skin tone and build. Repaint Reference 1 with the person from Reference ${at + 2} in the place and pose of ${target}.`,
    ),
    // A shot in which nobody was recognised is ordered, too.
    ADD_NOBODY,
    "Everybody and everything else stays as it is. Output one single natural photograph in the aspect ratio of Reference 1, without titles, subtitles, watermarks or borders.",
  ].join(" ");
const NO_SHOTS = "这个编组里还没有镜头";

/**
 * Sorted from left to right as they lie on the canvas, which also decides whose face a shot
 * without cards of its own falls back to.
 */
export const splitRoleSlots = (canvas: Canvas, group: CanvasNode) =>
  canvas
    .groupChildren(group.id)
    .filter((node) => node.type === "subject" && node.splitSlot?.kind === "role")
    .sort((a, b) => a.x - b.x);

/**
 * Further pictures on the card have no say in whom a shot shows or whether it is due.
 */
const faceOf = (card: CanvasNode | undefined) => card?.members?.[0]?.src;
export const splitRoleReplaced = (card: CanvasNode) => Boolean(faceOf(card));

/** A shot whose repainted frame the user has deleted is not repainted. */
export const repaintOf = (canvas: Canvas, shot: CanvasNode) => canvas.nodeById(shot.split?.repaintNodeId);

/**
 * The list wins over the single id, even when it is empty, since an empty list is not nullish.
 */
const roleIdsOf = ({ split }: CanvasNode) => split?.roleNodeIds ?? [split?.roleNodeId ?? ""];

/** The new faces of those who are seen in a shot. One whose own cards are gone takes the first new face. */
function facesFor(canvas: Canvas, group: CanvasNode, shot: CanvasNode): Face[] {
  // Ids of deleted cards drop out here.
  const own = roleIdsOf(shot).flatMap((id) => canvas.nodeById(id) ?? []);
  // The fallback needs all of the shot's own cards to be gone. Cards that are there but have no
  // picture yet leave the shot without new faces.
  const cards = own.length > 0 ? own : splitRoleSlots(canvas, group).filter(splitRoleReplaced).slice(0, 1);
  // The names are chosen before cards without a picture are dropped: with 甲 empty and 乙 filled,
  // the one face left is still called "乙" and not the main person. The cut to three comes last, so
  // empty cards take up no place.
  return cards
    .map((card) => ({
      src: faceOf(card) ?? "",
      target: cards.length > 1 ? `"${card.splitSlot?.name || card.title}"` : "its main person",
    }))
    .filter(({ src }) => src)
    .slice(0, MOST_FACES);
}

/** Those that a recast would draw now: without a frame of their new people, or with one of other faces. */
export const shotsToRepaint = (canvas: Canvas, group: CanvasNode) =>
  canvas.splitShots(group).filter((shot) => {
    const faces = facesFor(canvas, group, shot).map(({ src }) => src);
    // Without a frame from the film there is nothing to paint over, and without a new face there
    // is nothing to paint in.
    if (!shot.split.frameSrc || faces.length === 0) return false;
    const repaint = repaintOf(canvas, shot);
    const painted = repaint?.splitRepaint?.faces;
    // The order of the faces counts as well, since the prompt numbers them. A frame node that
    // carries no record of faces is taken as it is and not painted again.
    return !repaint || (painted !== undefined && painted.join("\n") !== faces.join("\n"));
  });

/** Those that can be filmed: what is missing, and what shows another frame than the shot has now. */
export const isToBeFilmed = (canvas: Canvas, shot: CanvasNode) => {
  const { src } = repaintOf(canvas, shot) ?? {};
  // Both sides have to be known: a shot without a record of what it was made from, or whose
  // repainted frame was deleted, is not outdated.
  const isOutdated = shot.madeFrom !== undefined && src !== undefined && !shot.madeFrom.includes(src);
  // An outdated shot that is already running is left out, so that it is not ordered twice.
  return isShotPending(canvas, shot) || (isOutdated && !isShotRunning(canvas, shot));
};

function attachSplitRepaint(
  canvas: Canvas,
  group: CanvasNode,
  { split }: CanvasNode,
  src: string,
  faces: string[],
) {
  if (!split) return;
  const shot = split.shot ?? 1;
  // A frame that is still there is filled again, so its id, its place and its edges stay valid; a
  // deleted one is replaced by a new node.
  const known = canvas.nodeById(split.repaintNodeId);
  const marks = { title: `镜头 ${shot} 重绘帧`, parentId: group.id };
  const frame = known ?? layNode(canvas, "image", marks);
  // The faces are stored with the picture because `shotsToRepaint` later compares them with the
  // cards.
  canvas.putMedium(frame, { src, status: "ready", splitRepaint: { groupId: group.id, shot, faces } });
  Object.assign(split, { repaintedSrc: src, repaintNodeId: frame.id });
  // Only a new node needs a place, so a second painting does not shift what the user has arranged.
  if (!known) layAnew(canvas, group, () => canvas.relayoutSplitGroup(group, true));
}

async function repaintSplitShots(canvas: Canvas, group: CanvasNode, shots: SplitShot[]) {
  const { sourceId, width, height } = group.split ?? {};
  await holdGroup(canvas, group, { kind: "repainting", label: "重绘…", sourceId }, async (work) => {
    const drawn = await drawShots(canvas, work, shots, {
      label: (place) => `重绘 ${place}`,
      failure: (shot) => `镜头 ${shot.split?.shot} 重绘失败`,
      async draw(shotId, buy) {
        // Asked when the shot's turn comes and not when the dialog opened, because cards or shots
        // may have changed while earlier pictures were painted.
        const inputs = await work.read((now) => {
          const shot = shotsToRepaint(canvas, now).find(({ id }) => id === shotId);
          return shot && { frame: shot.split.frameSrc ?? "", faces: facesFor(canvas, now, shot) };
        });
        // The shot is gone or no longer due, so nothing is bought for it.
        if (!inputs) return false;
        const faces = inputs.faces.map(({ src }) => src);
        // One list serves the order and its key, with the frame first as the prompt expects. The
        // same frame with the same faces in the same order gives the same key.
        const refImages = [inputs.frame, ...faces];
        const order = {
          key: shortHash(refImages),
          prompt: repaintPrompt(inputs.faces),
          size: pictureSizeFor({ width, height }),
          refImages,
        };
        // The group and shot handed back are the ones to write to; the faces are those that were
        // ordered, even if a card has changed since.
        await buy(order, (now, shot, src) => attachSplitRepaint(canvas, now, shot, src, faces));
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
  // The same list gives the number in the dialog, the price and the work.
  const shots = shotsToRepaint(canvas, group);
  if (all.length === 0) return canvas.toast(NO_SHOTS, "alert");
  if (shots.length === 0) {
    // One existing frame is enough to point the user to filming; with none, the hint is about the
    // role cards.
    const hasAny = all.some((shot) => repaintOf(canvas, shot));
    return canvas.toast(
      hasAny
        ? "这套分镜已经重绘过了，直接点「出片」"
        : "换了图的角色不在任何镜头里：把参考图拖到别的角色卡上",
    );
  }
  // Painting starts only when the user agrees. A shot is priced by the pictures it sends: with two
  // new faces that makes 1 + 2 = 3.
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
        // The frame and the new people.
        shots.map((shot) => pictureFrom(1 + facesFor(canvas, group, shot).length)),
      ),
    actions: [CANCEL, { label: "开始重绘", run: () => repaintSplitShots(canvas, group, shots) }],
  });
}

/** A repainted frame shows the new person in the old pose, so it is its shot's only picture. */
function applySplitRepaintToShots(canvas: Canvas, group: CanvasNode) {
  const { state } = canvas;
  for (const shot of canvas.splitShots(group)) {
    const { frameNodeId = "", repaintNodeId } = shot.split;
    const roleIds = roleIdsOf(shot);
    // A shot that was never repainted keeps its edges and its prompt.
    if (!repaintNodeId) continue;
    // May be missing although the id is known, namely when the user has deleted the frame; the
    // steps below then restore the original inputs.
    const repaint = repaintOf(canvas, shot);
    const feeds = ({ id }: CanvasNode) => state.edges.some(({ from, to }) => from === id && to === shot.id);
    // The film's own frame and the role cards would show the old person or repeat the new one.
    // Edges from other nodes, such as the line, stay.
    if (repaint)
      state.edges = state.edges.filter(
        ({ from, to }) => to !== shot.id || ![frameNodeId, ...roleIds].includes(from),
      );
    const inputs = repaint ? [repaint] : [frameNodeId, ...roleIds].map((id) => canvas.nodeById(id));
    // An edge that exists is not laid twice, so this can run before every submission. Edges to
    // restored inputs are hidden, the one from the repainted frame is visible.
    for (const input of inputs)
      if (input && !feeds(input)) layEdge(canvas, input, shot, { hidden: !repaint });
    // The prompts that the agent writes name the frame.
    const [from, to] = repaint ? [frameNodeId, repaintNodeId] : [repaintNodeId, frameNodeId];
    // Works in both directions: the marker of the film's frame becomes that of the repainted one,
    // and turns back once that has been deleted. When the marker is already right, nothing is
    // replaced.
    shot.prompt = shot.prompt?.replaceAll(promptMarker(from), promptMarker(to));
  }
}

export function runSplitShots(canvas: Canvas, group: CanvasNode) {
  if (refusesAsBusy(canvas, group)) return;
  const shots = canvas.splitShots(group);
  if (shots.length === 0) return canvas.toast(NO_SHOTS, "alert");
  // One repainted frame lets the whole group pass; shots without one are filmed from the original
  // frame. A group without role cards has nobody to replace and is not held up.
  if (splitRoleSlots(canvas, group).length > 0 && !shots.some((shot) => repaintOf(canvas, shot))) {
    return canvas.toast("还没有重绘帧：先点「换角重拍」", "alert");
  }
  const pending = shots.filter((shot) => isToBeFilmed(canvas, shot));
  if (pending.length === 0) return canvas.toast("这些镜头都已经出片了");

  async function run() {
    // The edges and prompts are rewired here and not when the dialog opens, so cancelling leaves
    // them as they were. Whether a shot is still to be filmed is asked once more, as that may have
    // changed meanwhile.
    const taken = await submitShots(canvas, pending, {
      prepare: () => applySplitRepaintToShots(canvas, group),
      optionsOf: (shot) => (isToBeFilmed(canvas, shot) ? {} : undefined),
    });
    if (taken > 0) canvas.toast(`已提交 ${taken} 个镜头，全部出片后可在画布上拖进剪辑节点拼接`);
  }
  const seconds = sum(pending.map(({ videoSeconds = 0 }) => videoSeconds));
  // Shots that have a frame, but one with other faces than the cards show now. They are named in a
  // warning and can still be filmed as they are.
  const earlier = shotsToRepaint(canvas, group)
    .filter((shot) => pending.includes(shot) && repaintOf(canvas, shot))
    .map(({ split }) => split.shot);
  const warning = `镜头 ${earlier.join("、")} 的重绘帧还是换图之前的人物：要换成现在的，先点「换角重拍」。`;
  openDialog(canvas, {
    title: "开始出片",
    icon: "sparkles",
    body:
      paragraph(
        `用重绘帧提交 ${pending.length} 个镜头，合计 ${seconds} 秒，使用视频额度。没重绘的镜头会沿用原帧。`,
      ) +
      (earlier.length > 0 ? paragraph(warning, "notice warning") : "") +
      priceLine(canvas, pending),
    actions: [CANCEL, { label: "开始生成", run }],
  });
}
