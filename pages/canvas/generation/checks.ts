/*
 * Finds the reason why a generation should not start and returns it as a Refusal; undefined means
 * that the function called has no objection. Each check stops at the first reason, so the order of
 * the tests decides which message the user sees when several apply. The exported functions do not
 * call one another: one looks for missing input, one at the request as it would go out, and one
 * for an empty prompt.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL, CLONE_AUDIO_MODEL } from "../../../common/models/catalogue";
import { isInternalModel, videoCapsOf } from "../../../common/models/catalogue-rules";
import {
  generationPromptLength,
  promptHardLimitOf,
  refVideoIssue,
} from "../../../common/models/submit-rules";
import { whyAwaited } from "../../../common/models/unused-inputs";
import { segmentLengthIssue } from "../../../common/models/video-rules";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

/** Why a submission ends before anything is sent. */
export interface Refusal {
  message: string;
  /** What of the card the user needs now. */
  open?: "prompt" | "params";
  /** The node has nothing to show but this. */
  failsEmptyNode?: boolean;
}

/** What is missing before a request can be thought of. */
export function missingInput(canvas: Canvas, node: CanvasNode): Refusal | undefined {
  // Without a `ui` or its state the models count as locked, so an internal model is refused then
  // too.
  if (isInternalModel(node.modelId) && !canvas.ui?.state?.unlockedModels) {
    return { message: `${node.model || "这个模型"} 只在点了 logo 里那个 s 之后可用` };
  }
  const awaited = whyAwaited(canvas.scene, node);
  if (awaited) return { message: awaited };
  if (node.type === "audio") return missingScript(canvas, node);
  // An empty prompt is no obstacle by itself: canSubmitGeneration may still accept the node for
  // what is connected to it. Audio has left by now, since its script is measured differently.
  if (!node.prompt?.trim() && !canvas.canSubmitGeneration(node)) {
    const message = canvas.longfilmDurationRequest(node)
      ? "先写一句要拍什么，或连一段参考视频：长片得有东西可拆"
      : "请输入生成内容，或先连一个参考节点";
    return { message, open: "prompt" };
  }
  return node.type === "video" ? missingReference(canvas, node) : undefined;
}

function missingScript(canvas: Canvas, node: CanvasNode): Refusal | undefined {
  const { chars, maxChars, over } = canvas.audioLengthState(node);
  // This has to come before the test for an empty script, because a script that is too long also
  // has more than 0 characters and would pass there.
  if (over) {
    const message = `口播稿 ${chars} 字，超过当前模型上限 ${maxChars} 字：删几行，或换支持更长文本的模型`;
    return { message };
  }
  return chars > 0 ? undefined : { message: "连一个文本或表格节点，或直接写下要念的内容", open: "prompt" };
}

function missingReference(canvas: Canvas, node: CanvasNode): Refusal | undefined {
  const caps = videoCapsOf(node.modelId);
  const [video] = canvas.videoVideoReferences(node);
  if (caps?.refImageRequired && canvas.referenceImagesFor(node).length === 0) {
    return { message: "ref_image_0 是必填：先连一张参考图，或点左上角 + 添加", open: "params" };
  }
  // A required video that is missing ends the check here, so the length window below is not what
  // reports it.
  if (caps?.refVideoRequired && !video) {
    return { message: "还需要一段参考视频，请上传或从画布连线", open: "params" };
  }
  const issue = caps?.refVideoWindow ? refVideoIssue(video) : "";
  return issue ? { message: `${issue}，参考视频要 2–15 秒`, open: "params" } : undefined;
}

const BUSY: Refusal = { message: "这个节点已经在生成了，等它跑完再点" };

/** Why this very request would be refused. */
export function refusedRequest(canvas: Canvas, node: CanvasNode): Refusal | undefined {
  if (canvas.generationTasks.has(node.id)) return BUSY;
  const tooLong = node.longform && segmentLengthIssue(canvas.scene, node);
  if (tooLong) return { message: tooLong, failsEmptyNode: true };
  if (node.type !== "audio") {
    // The prompt is measured as generationPromptFor builds it, not as typed. The limit itself is
    // allowed: with a limit of 2000, 2000 characters pass and 2003 are refused with the advice to
    // cut 3.
    const chars = generationPromptLength(node, canvas.generationPromptFor(node));
    const limit = promptHardLimitOf(node);
    if (chars > limit) {
      const message = `提示词 ${chars} 字，超过服务器上限 ${limit} 字：删掉 ${chars - limit} 字，或把细节交给参考图`;
      return { message, open: "prompt", failsEmptyNode: true };
    }
  }
  if (!["image", "video", "audio"].includes(node.type)) return { message: "这个节点类型还不支持直接生成" };
  // What follows concerns the cloning model alone; for other models the request has passed by this
  // point.
  if (node.modelId !== CLONE_AUDIO_MODEL) return undefined;
  if (!node.audioVoiceId) return { message: "先添加音色参考音频，再克隆音色", open: "params" };
  // An emotion reference is demanded only in the mode that uses one.
  if (node.audioEmotionMode === "使用情感参考音频" && !canvas.audioEmotionReferenceId(node)) {
    return {
      message: "情感参考还是空的：把一段音频连到这个节点，再点它旁边的「设为情感参考」",
      open: "params",
    };
  }
  return undefined;
}

/** What the gateway would miss, for whoever can still write it. */
export function missingWords(canvas: Canvas, node: CanvasNode): Refusal | undefined {
  // These are made from their references alone.
  const needsNone =
    node.type === "audio" ||
    node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL ||
    videoCapsOf(node.modelId)?.kind === "motion";
  // Trimming makes a prompt of mere spaces or line breaks count as empty.
  if (needsNone || canvas.generationPromptFor(node).trim()) return undefined;
  return { message: "提示词不能为空（在生成面板里写下画面描述）", open: "prompt" };
}
