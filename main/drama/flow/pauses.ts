import { goOnTo } from "../../../common/film-sentences";
import { findTasks, messageText } from "../../agent/run/messages";
import type { Message, RunEnd } from "../../agent/run/state";
import type { XijuGuard } from "../guard";
import { ofCategory } from "../pictures";
import { clipsWithoutFrames, isInFilm } from "./film";
import { isStepByStep, type Production } from "./production";

/** Step by step, a run stops between its stages, and the next begins with a brief alone. */

/** The stage whose result the user confirms by going on from a pause. */
export const stageBefore = (nextStage: number) => (nextStage === 4 ? 3 : 4);

/** The stage before which the run is to stop; 0 when it goes on. */
export function pendingStagePauseTarget(production: Production): number {
  const { run, guard, lacksPictures } = production;
  const { oneShotMode, wroteStoryboard, generatedImages } = guard.state;
  if (!isStepByStep(run) || !guard.active || oneShotMode) return 0;
  if (!guard.hasReadStage("stage-04")) return wroteStoryboard && !guard.hasStageQuestion(3) ? 4 : 0;
  // A pause goes on by itself, and the clips would be made without them.
  if (lacksPictures || clipsWithoutFrames(production).length > 0) return 0;
  if (guard.hasReadStage("stage-05") || guard.hasStageQuestion(4)) return 0;
  if (guard.isDuanju) return ofCategory(generatedImages, "keyframe").length > 0 ? 6 : 0;
  return generatedImages.length > 0 ? 5 : 0;
}

/** All that the film was ordered with. */
export const orderOf = ({ state }: XijuGuard, goal: string) => [...state.saidBefore, goal].join("\n");

/** Whoever draws the pictures must see the product, so the user's photos go along. */
export function handoffMessage({ run, guard, pictures, earlierPeople }: Production, stage: number): Message {
  const brief = guard.buildStageHandoffBrief(stage, orderOf(guard, run.userGoal));
  if (stage !== 4) return { role: "user", content: brief };
  const text = [brief, earlierPeople, pictures && messageText(pictures)].filter(Boolean).join("\n\n");
  if (!guard.isDaihuoShipin) return { role: "user", content: text };
  const [task = run.conversation[0]] = findTasks(run.conversation, [run.userGoal]);
  const { content = "" } = pictures ?? task ?? {};
  const photos = Array.isArray(content) ? content.filter((part) => part.type === "image_url") : [];
  return { role: "user", content: photos.length > 0 ? [{ type: "text", text }, ...photos] : text };
}

/** Ends the run when it has reached the pause before this stage. */
export function stagePauseAt(production: Production, nextStage: number, preview: string): RunEnd | undefined {
  const { guard } = production;
  if (nextStage === 0 || pendingStagePauseTarget(production) !== nextStage) return undefined;
  guard.markStageConfirmed(stageBefore(nextStage));
  const [stageDoneLabel, stageLabel, count, next] =
    nextStage === 4
      ? ["阶段 1 完成：立项 / 大纲 / 逐镜分镜已就绪", "阶段 2：生成三类图片资产", "", "开始生图"]
      : [
          "阶段 2 完成：参考图与关键帧资产已就绪",
          "阶段 3：编译并生成视频",
          `（共 ${guard.state.generatedImages.filter(isInFilm(production)).length} 张资产）。`,
          "编译视频提示词并提交生成",
        ];
  const footer = `**${stageDoneLabel}**${count}\n分步模式已在此自动换段并清理前置过程上下文。点击下方 **「${goOnTo(stageLabel)}」**，将以轻量全新上下文${next}。`;
  return {
    nextStage,
    stageLabel,
    stageDoneLabel,
    stopReason: "stage_pause",
    reply: preview.trim() ? `${preview.trim()}\n\n---\n${footer}` : footer,
    handoffConversation: [handoffMessage(production, nextStage)],
  };
}
