/*
 * Lays a confirmed plan on the canvas as a group of video segments, with their start frames,
 * reference slices and an optional character picture. `buildLongformStoryboard` first cuts the
 * media, which takes time and may fail, and then changes the canvas in one callback without a wait
 * in it. `recordOf` writes down on the group what the plan was made from. Slices, frames and
 * dialogues are matched to shots by position, so they have to stay in the order of `plan.shots`.
 */
import { videoCapsOf } from "../../../../../common/models/catalogue-rules";
import type { ModelChoice } from "../../../../../common/models/segment-models";
import type { PlanCheck } from "../../../../../common/planning/long/plan-check";
import {
  type LongFilmPlan,
  type LongVideoRecord,
  type Music,
  type PlannerInfo,
  recordedCuts,
  recordedEvents,
  recordedEvidence,
  recordedShot,
} from "../../../../../common/planning/long/records";
import { longformShotExtra } from "../../../../../common/planning/long/shot-prompts";
import type { DraftPlan } from "../../../../../common/planning/plan-draft";
import { longformClock } from "../../../../../common/seconds";
import type { Canvas } from "../../../core/canvas";
import { timeMark } from "../../../core/lookups";
import type { CanvasNode } from "../../../core/types";
import { shortTitle } from "../../../video-tools/jobs";
import { holdSource } from "../../group-work";
import { layGroup, layNode, replicateFrameSize, shotShape } from "../../laying";
import type { ConfirmedPlan } from "../../plan/flow";
import { newPersonFor, type SourceInfo } from "../../plan/source";
import type { ClipStudy } from "../analysis/analyze";
import { arrangeStoryboard } from "../grid";
import { removeLongformGroupDeep } from "../group";
import { replacedGroup, replacementRefusal } from "../planning";
import { cutSlices, grabStartFrames, layStartFrame, shotTitle, sliceReference, wireInto } from "../slices";

/** What a re-plan hands on. */
export interface Earlier {
  /** It goes when the new plan is laid. */
  replacesGroupId?: string;
  /**
   * Counts as 1 where it is missing, both in the record and in the question to the planner's
   * model.
   */
  version?: number;
  music?: Music;
  planVersions?: LongFilmPlan[];
}

/** A source film, and how it is to be shot anew. */
export interface Reshoot extends ModelChoice, Earlier {
  node: CanvasNode;
  sourceUrl: string;
  info: SourceInfo;
  /** The length that the user chose, in whole seconds. */
  target: number;
  /**
   * The source's length rounded up to whole seconds, at most 600, so it can lie a fraction above
   * `info.duration`.
   */
  maxTarget: number;
}

/**
 * What the panel adds to a confirmed plan: the study it rests on, who planned it and the check at
 * the moment of confirming.
 */
interface Confirmed extends ConfirmedPlan<DraftPlan> {
  study: ClipStudy;
  planner: PlannerInfo;
  preflight: PlanCheck;
}

const LAID_ALREADY = "这条片子已经展开过长视频分段了";

/**
 * `targetSeconds` is the length that was chosen and `total` the one that was planned; they differ
 * where the source ends within the last chosen second. A missing `music` spreads to nothing, and
 * as the audio fields stand after it, the original soundtrack wins over any that it carries.
 */
function recordOf(reshoot: Reshoot, { plan, study, planner, preflight }: Confirmed): LongVideoRecord {
  const { node, modelId, version = 1, music, planVersions = [] } = reshoot;
  const { total, strategy, shots } = plan;
  return {
    sourceId: node.id,
    total,
    targetSeconds: reshoot.target,
    shotCount: shots.length,
    modelId,
    planVersions,
    ...music,
    audioSource: "original",
    audioUrl: reshoot.info.hasAudio ? reshoot.sourceUrl : "",
    plan: {
      version,
      createdAt: Date.now(),
      total,
      strategy,
      planner,
      preflight,
      source: "ref",
      mode: "anchor",
      audioSource: "original",
      model: { modelId, label: videoCapsOf(modelId)?.label || modelId, maxSeconds: 0 },
      events: recordedEvents(study.events),
      shots: shots.map(recordedShot),
      analysis: recordedEvidence(study.analysis),
    },
  };
}

export const buildLongformStoryboard = (canvas: Canvas, reshoot: Reshoot, confirmed: Confirmed) =>
  holdSource(canvas, reshoot.node, "铺分段…", async (work) => {
    const { sourceUrl, info, modelId, noRefVideo } = reshoot;
    const { plan, dialogues } = confirmed;
    // Both kinds of media are made before `landIn`, so a failed cut ends the work while the old
    // group still stands.
    const slices = await cutSlices(canvas, sourceUrl, plan.shots, work);
    const frames = await grabStartFrames(canvas, sourceUrl, plan.shots, work);

    await canvas.landIn(work.project, "planner", () => {
      // The node is looked up again, because it may have been replaced during the cutting; the one
      // held so far serves if it is not found.
      const source = canvas.nodeById(reshoot.node.id) ?? reshoot.node;
      // This is asked again here although the entry dialog did so, since a group may have been
      // laid meanwhile. It throws ahead of `pushHistory`, so a refusal leaves no empty step in the
      // history.
      const refusal = replacementRefusal(canvas, { ...reshoot, node: source }, LAID_ALREADY);
      if (refusal) throw new Error(refusal);
      // The history entry comes before both the removal and the laying, which makes the exchange
      // of the groups one step.
      canvas.pushHistory();
      const old = replacedGroup(canvas, reshoot);
      if (old) removeLongformGroupDeep(canvas, old);
      // Without a person there is no character node, and `hasCharacter` is false in the group's
      // record and in the prompts alike.
      const person = newPersonFor(canvas, source);
      const hasCharacter = person !== undefined;
      const group = layGroup(canvas, source, {
        label: `长视频 · ${shortTitle(source, 10)}`,
        groupColor: "blue",
        longform: { ...recordOf(reshoot, confirmed), hasCharacter },
      });
      // One stamp serves the whole group; the shot's `index` after it tells the reference ids
      // apart.
      const [parentId, stamp] = [group.id, timeMark()];
      const character =
        person &&
        layNode(canvas, "image", {
          title: "角色参考 · 全部分段",
          src: person.src,
          parentId,
          longfilmAnchor: { groupId: parentId },
        });

      const rows = plan.shots.map((planned, at) => {
        const { index, start, end, span, seconds, cuts } = planned;
        const frame = layStartFrame(canvas, parentId, planned, frames[at], info);
        // The order of the fields counts: `shotShape` comes after the tier and the style and may
        // override them, while prompt, references and record come last. The tier is asked for with
        // the plan's `modelId` in place of the node's own.
        const shot = layNode(canvas, "video", {
          title: shotTitle(planned),
          parentId,
          modelId,
          videoSeconds: seconds,
          videoTier: canvas.videoTierOf({ ...source, modelId }),
          videoStyleMode: source.videoStyleMode,
          ...shotShape(source, modelId, info),
          prompt: longformShotExtra(planned, { hasRef: !noRefVideo, hasCharacter }),
          references: noRefVideo ? [] : [sliceReference(`lf-ref-${stamp}-${index}`, planned, slices[at])],
          longform: {
            sourceId: source.id,
            index,
            start,
            end,
            span,
            dialogue: dialogues[at],
            cuts: recordedCuts(cuts),
          },
        });
        // The shot is wired to its own start frame and, where there is one, to the character that
        // all segments share.
        wireInto(canvas, shot, frame, character);
        return { frame, shot };
      });
      const cell = replicateFrameSize(info.width, info.height);
      arrangeStoryboard(canvas, group, { cell, shared: character ? [character] : [], rows });
      canvas.toast(`已铺 ${rows.length} 段 · 原片 ${longformClock(plan.total)}；点分组标题栏的「并发生成」`);
    });
    // Tells the flow that the build went through; a refusal or a failed cut throws before this.
    return true;
  });
