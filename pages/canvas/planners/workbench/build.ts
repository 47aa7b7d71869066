/*
 * Builds a workbench from a confirmed plan: it gathers a reference frame for each segment, cuts
 * motion clips if the route wants them, and only then lays the nodes. Since all waiting is over
 * before the first node is laid, a failed frame leaves no half-built group, while failed clips
 * merely change the route. Shots, dialogues, frames and clips are parallel lists, tied together by
 * their position. Once the nodes stand, they are arranged, their drafts are derived, and the group
 * is moved to a free place and shown.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import { onPlan, type Recognition } from "../../../../common/planning/replicate/recognition";
import { plevikSlotTitle } from "../../../../common/planning/replicate/slots";
import { shotFrameTime } from "../../../../common/planning/shot-schedule";
import { cutTo } from "../../../../common/values";
import { friendlyMessage } from "../../../friendly-message";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { holdSource } from "../group-work";
import { layGroup, layNode, mediaSizeOf, moveToFreePlace, shotShape, showGroup } from "../laying";
import type { ConfirmedPlan } from "../plan/flow";
import { grabFrames, newPersonFor, type SourceInfo, sourceModelOf } from "../plan/source";
import type { Choices } from "./choices";
import { syncPlevikGroupDrafts } from "./compile";
import { layMaster, relayoutPlevikGroup } from "./layout";
import { motionModelFor, sliceMotionClips } from "./motion";
import { kindOf, plevikGroupsOf, type Workbench } from "./records";
import { cropPlevikSlotPreviews, laySlot, slotsFor } from "./slot-nodes";

/* From the confirmed plan to the workbench on the canvas. Nothing here is paid for. */

interface Order extends ConfirmedPlan {
  source: CanvasNode;
  url: string;
  info: SourceInfo;
  recognised: Recognition;
  /** All that was heard in the source. */
  heard: string;
  speakers: string[];
  /**
   * Not copied on the way: when the clips fail, the build changes the route in this very object.
   */
  choices: Choices;
}

/** One of each a segment; no clips unless the route follows the source's motion. */
interface Media {
  frames: string[];
  clips: string[];
}

/**
 * Each shot becomes three nodes that know each other by id: the source frame, the video and the
 * card with its dialogue. The video's record is written last because it needs the ids of the other
 * two.
 */
function laySegments(
  canvas: Canvas,
  group: Workbench,
  { source, info, plan, dialogues }: Order,
  { frames, clips }: Media,
) {
  const { id: groupId, plevik } = group;
  // The parent is set after the given fields, so no caller can lay a node outside the group.
  const lay = (type: string, fields: Partial<CanvasNode>) =>
    layNode(canvas, type, { ...fields, parentId: groupId });
  const modelId = plevik.route === "motion" ? motionModelFor(sourceModelOf(source)) : sourceModelOf(source);

  plan.shots.forEach(({ start, end, span }, at) => {
    // Segment numbers count from 1 and the lists from 0: segment 1 reads dialogues[0] and
    // frames[0].
    const [shot, dialogue, frameSrc] = [at + 1, dialogues[at], frames[at]];
    const [beat, visual] = [plevik.analysis?.shotRoles?.[at] ?? "", plevik.analysis?.shotVisuals?.[at] ?? ""];
    const frame = lay("image", {
      title: `原片帧 ${shot} · ${replicateTimeLabel(start)}–${replicateTimeLabel(end)}`,
      src: frameSrc,
      ...mediaSizeOf(info),
      plevikSourceFrame: { groupId, shot },
    });
    // Laid before the card, which stores this node's id.
    const video = lay("video", {
      title: `段 ${shot} 出片`,
      modelId,
      videoTier: source.videoTier || "720p",
      videoStyleMode: source.videoStyleMode,
      ...shotShape(source, modelId, info),
    });
    const card = lay("text", {
      title: `段 ${shot} 台词`,
      text: dialogue,
      plevikDialogue: { groupId, shotNodeId: video.id, shot, span, beat },
    });
    // The empty values mean that nothing has been drawn or submitted yet; currentHash is filled
    // when the drafts are synced at the end of laying. Without a clip the action reference stays
    // empty, and the draft then goes without one.
    video.plevikShot = {
      groupId,
      shot,
      start,
      end,
      span,
      lockedSeconds: true,
      beat,
      visual,
      dialogue,
      sourceFrameNodeId: frame.id,
      frameSrc,
      keyframeNodeId: "",
      dialogueNodeId: card.id,
      actionClipUrl: clips[at] ?? "",
      currentHash: "",
      submittedHash: "",
    };
  });
}

function layWorkbench(canvas: Canvas, order: Order, media: Media) {
  const { source, url, info, plan, heard, speakers, choices } = order;
  // Without a recognition the slots that stand in for a cast show the segments' own frames.
  const own = plan.shots.map((shot, at) => ({ ...shot, frameSrc: media.frames[at] }));
  const recognised =
    order.recognised.shots.length > 0 ? order.recognised : { ...order.recognised, shots: own };
  // Counted before the new group exists. With two workbenches on the source the title ends in #3;
  // the first one gets no number.
  const variants = plevikGroupsOf(canvas, source.id).length;

  // Comes before the first node, so that one undo takes back the whole workbench.
  canvas.pushHistory();
  // The choices are spread first, so the fields written out below them win, such as the trimmed
  // voice description.
  const group: Workbench = layGroup(canvas, source, {
    label: `视频复刻 · ${cutTo(source.title || "参考片", 12)}${variants > 0 ? ` #${variants + 1}` : ""}`,
    groupColor: "purple",
    plevik: {
      ...choices,
      voiceDescription: choices.voiceDescription.trim(),
      sourceId: source.id,
      sourceUrl: url,
      total: plan.total,
      width: info.width,
      height: info.height,
      baselineCpm: plan.baselineCpm,
      heard,
      speakers,
      shareMaterials: true,
      density: "single",
      direction: "",
      voiceNodeIds: [],
      skippedSynth: false,
      stitchedAt: 0,
      analysis: onPlan(recognised, plan.shots).analysis,
    },
  });
  const parentId = group.id;
  layNode(canvas, "label", { title: "① 替换资产 · 不放图即保持原样", plevikLane: "assets", parentId });
  layNode(canvas, "label", { title: "② 分镜流水线 · 从左到右", plevikLane: "shots", parentId });
  const slots = slotsFor(recognised, plan.shots).map((slot) =>
    laySlot(canvas, group, plevikSlotTitle(slot), slot),
  );
  // A person who comes with the source goes into the first slot of the kind shown, or into the
  // very first slot if there is none of that kind.
  const given = newPersonFor(canvas, source);
  // A person takes the lead's place.
  const replaced = slots.find((slot) => kindOf(slot) === given?.shows) ?? slots[0];
  if (given) canvas.addSubjectMembers(replaced, [{ src: given.src, name: given.name || "连线人像" }]);
  layNode(canvas, "text", {
    title: "AI 改版导演卡（选填）",
    plevikDirector: { groupId: parentId },
    parentId,
  });
  laySegments(canvas, group, order, media);

  // These steps work on the finished set of nodes: syncing walks the group's segments and would
  // find none if it ran before they were laid.
  relayoutPlevikGroup(canvas, group, true);
  syncPlevikGroupDrafts(canvas, group);
  moveToFreePlace(canvas, group, layMaster(canvas, group));
  showGroup(canvas, group, source.id);
  // Not awaited, so the workbench is shown without waiting for the previews.
  void cropPlevikSlotPreviews(canvas, group);
}

/** Only those are taken anew that the recognition has not taken already. */
async function framesFor(canvas: Canvas, { url, plan, recognised }: Order): Promise<string[]> {
  const times = plan.shots.map(shotFrameTime);
  // A recognised frame within 0.05 s counts as the same moment. For a wanted 4.20 s, one seen at
  // 4.23 s is reused, while one at 4.30 s is not and the frame is grabbed.
  const known = times.map(
    (time) => recognised.shots.find((seen) => Math.abs(shotFrameTime(seen) - time) < 0.05)?.frameSrc,
  );
  const fresh = await grabFrames(
    canvas,
    url,
    times.filter((_, at) => !known[at]),
  );
  // Gaps are filled from the front of the fresh list, which relies on its being in the order of
  // the times asked for: known a, gap, c with fresh b gives a, b, c. A gap that stays empty drops
  // out and would shift the later frames, so the length check below must follow.
  const frames = known.flatMap((frame) => frame ?? fresh.shift() ?? []);
  if (frames.length < times.length) throw new Error(`只抽到 ${frames.length}/${times.length} 张参考帧`);
  return frames;
}

export async function buildPlevikWorkbench(canvas: Canvas, order: Order) {
  const { source, url, plan, choices } = order;
  return holdSource(canvas, source, "抽取分镜参考帧…", async ({ project, tell }) => {
    const media: Media = { frames: await framesFor(canvas, order), clips: [] };
    let failure = "";
    if (choices.route === "motion") {
      tell("裁切动作参考片段…");
      try {
        media.clips = await sliceMotionClips(canvas, url, plan.shots);
      } catch (error) {
        failure = friendlyMessage(error);
        // Set before laying, so that the group's record and the choice of model both follow the
        // route without motion.
        choices.route = "replace";
      }
    }
    await canvas.landIn(project, "planner", () => {
      // The source is looked up again because time has passed since the order was made; the node
      // given at the start serves if the lookup finds none.
      layWorkbench(canvas, { ...order, source: canvas.nodeById(source.id) ?? source }, media);
      const laid = `已铺好「视频复刻」工作台（${plan.shots.length} 段 · 不扣视频额度）`;
      if (failure) canvas.toast(`${laid}，但动作参考没切出来，先关着：${failure}`, "alert");
      else canvas.toast(`${laid}，把新图拖进泳道 ① 或直接合成关键帧`);
    });
    return true;
  });
}
