/*
 * Measures a node's prompt against its limit, decides whether the node may be submitted, and words
 * what is still missing. The limits and required materials come from the model's caps, the
 * materials themselves from the scene's connections and references. The submit check reuses the
 * counter and the reference video check, so a character transfer is refused on the same count that
 * the card shows.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL, REF_VIDEO_MAX_SECONDS, REF_VIDEO_MIN_SECONDS } from "./catalogue";
import { videoCapsOf } from "./catalogue-rules";
import { characterCount, videoTrackingIssue } from "./character-transfer";
import { connectedNodes, connectedTextContext } from "./inputs";
import { audioLengthState, audioMaxChars } from "./narration";
import { generationPromptFor } from "./prompt-text";
import { referenceImagesFor, videoVideoReferences } from "./references";
import type { GenerationRecord, ReferenceRecord, Scene } from "./types";

/* What the card counts, allows and asks for. Counter, button and refusals follow the same rules. */

const PROMPT_LIMIT = 7500;

const isTransfer = (node: GenerationRecord) => node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL;

/**
 * A model's own limit wins; 7500 stands in only where the caps are absent or name none.
 */
export const promptHardLimitOf = (node: GenerationRecord): number =>
  videoCapsOf(node.modelId)?.promptMaxChars ?? PROMPT_LIMIT;

/**
 * Other models count UTF-16 units, so one emoji outside the basic plane counts as two.
 */
export const generationPromptLength = (node: GenerationRecord, text: string): number =>
  isTransfer(node) ? characterCount(text) : text.length;

/** What the card's counter shows. */
export function promptCounter(scene: Scene, node: GenerationRecord) {
  const isAudio = node.type === "audio";
  const max = isAudio ? audioMaxChars(node) : promptHardLimitOf(node);
  // A character transfer is measured on the prompt that is built for it, other films and images on
  // the text as typed.
  const count = isAudio
    ? audioLengthState(scene, node).chars
    : isTransfer(node)
      ? generationPromptLength(node, generationPromptFor(scene, node))
      : (node.prompt ?? "").length;
  // Exactly max still fits: 7500/7500 is not over.
  return { count, max, over: count > max, label: `${count}/${max}` };
}

/** Why a reference video lies outside the window; a length that was never stored is no issue. */
export function refVideoIssue(reference: ReferenceRecord | null | undefined): string {
  // A missing reference, an absent length and an unreadable one all become 0 and pass.
  const seconds = Number(reference?.durationSec) || 0;
  if (seconds === 0) return "";
  if (seconds < REF_VIDEO_MIN_SECONDS) {
    return `这段只有 ${Math.round(seconds)} 秒，短于 ${REF_VIDEO_MIN_SECONDS} 秒下限`;
  }
  if (seconds > REF_VIDEO_MAX_SECONDS) {
    return `这段有 ${Math.round(seconds)} 秒，超过 ${REF_VIDEO_MAX_SECONDS} 秒上限`;
  }
  return "";
}

/** Whether the node may be submitted now. */
export function canSubmitGeneration(scene: Scene, node: GenerationRecord): boolean {
  if (node.type === "audio") {
    const { chars, over } = audioLengthState(scene, node);
    return chars > 0 && !over;
  }
  if (node.type === "video") {
    const caps = videoCapsOf(node.modelId);
    // Only the first reference video is held to the length window.
    const [video] = videoVideoReferences(scene, node);
    if (caps?.refImageRequired && referenceImagesFor(scene, node).length === 0) return false;
    if (caps?.refVideoRequired && !video) return false;
    if (caps?.refVideoWindow && refVideoIssue(video)) return false;
    if (isTransfer(node)) {
      return !videoTrackingIssue(node.videoSubjectToReplace) && !promptCounter(scene, node).over;
    }
    // Pose transfer needs no text: once the material checks above have passed, it may go.
    if (caps?.kind === "motion") return true;
  }
  return (
    (node.prompt ?? "").trim() !== "" ||
    referenceImagesFor(scene, node).length > 0 ||
    connectedTextContext(scene, node).length > 0
  );
}

/** The one line that says which material is still missing; empty when nothing is. */
export function missingReferenceNotice(scene: Scene, node: GenerationRecord): string {
  const caps = node.type === "video" ? videoCapsOf(node.modelId) : undefined;
  if (!caps) return "";
  const noImage = Boolean(caps.refImageRequired) && referenceImagesFor(scene, node).length === 0;
  const noVideo = Boolean(caps.refVideoRequired) && videoVideoReferences(scene, node).length === 0;
  if (!noImage && !noVideo) return "";
  // Drops the part that is present; with both missing, the two names are joined by 和.
  const missing = (image: string, video: string) =>
    [noImage && image, noVideo && video].filter(Boolean).join("和");

  if (isTransfer(node)) {
    return `必填素材缺少${missing("至少一张角色参考图", "一段参考视频")}。点 + 上传，或从画布连线。`;
  }
  if (caps.kind === "motion") {
    return `动作迁移还差${missing("一张正面清晰的人物照", "一段舞蹈 / 动作视频")} · 两样都连好才能开始`;
  }
  // At least one material is missing here, so a present image means that the video is what lacks.
  if (!noImage) return "还差一段参考视频 · 动作从这段视频迁移到照片人物上";
  const role = caps.imageRoleHint ? ` · ${caps.imageRoleHint}` : "";
  const hasIdleVideo =
    !caps.maxRefVideos && connectedNodes(scene, node).some((source) => source.type === "video" && source.src);
  const idle = hasIdleVideo ? "连着的视频这个版本不接收，换支持参考视频的版本，或者取它的首帧当参考图。" : "";
  // With both missing, this asks for the image first; the video's line follows once an image is
  // there.
  return `还差参考图 · 点左上角 + 或从画布连一张${role}${idle}`;
}
