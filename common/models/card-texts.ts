import { CHARACTER_TRANSFER_VIDEO_MODEL, CLONE_AUDIO_MODEL } from "./catalogue";
import { currentModel } from "./catalogue-rules";
import { longfilmQuote } from "./longfilm-quote";
import { audioNarration, type NarrationBlock } from "./narration";
import { quoteImageCredits, quoteVideoCredits } from "./prices";
import { referenceImagesFor } from "./references";
import type { GenerationRecord, Scene } from "./types";
import { videoBillableSeconds, videoResolutionValue } from "./video-rules";

/* The card's texts that depend on the node. */

export function promptPlaceholder(scene: Scene, node: GenerationRecord): string {
  if (node.type === "audio") {
    if (audioNarration(scene, node).blocks.length > 0) return "可选：写一句开场白，会念在连线内容前面";
    return audioPromptPlaceholder(node);
  }
  return node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL
    ? "选填。提交时自动整理，留空按默认规则。例：图1换黑衣男主，保留话筒。"
    : "描述画面内容，输入 @ 把素材直接放进正文。";
}

export function audioPromptPlaceholder(node: GenerationRecord): string {
  if (node.modelId === CLONE_AUDIO_MODEL) return "写下要念的内容，用克隆好的音色念出来";
  if (node.modelId === "seed-audio-1.0") return "写下台词，也可以写上周围的声音，例如雨声、脚步声";
  return "写下要念的内容，或者连一个文本、表格节点";
}

export const narrationCountLabel = ({ chars, maxChars }: { chars: number; maxChars: number }) =>
  chars > maxChars ? `${chars}/${maxChars} 字 · 超出 ${chars - maxChars} 字` : `${chars}/${maxChars} 字`;

const PREVIEW = 120;

export function narrationPreviewText(blocks: NarrationBlock[], expanded: boolean): string {
  const text = blocks.map((block) => block.text).join("\n\n");
  return expanded || text.length <= PREVIEW ? text : `${text.slice(0, PREVIEW).trimEnd()}…`;
}

/** What a submission will use: the quota, and the points where a price is known. */
export function quotaLabelForNode(scene: Scene, node: GenerationRecord): string {
  if (node.type === "audio") return "使用文本额度";
  const entry = currentModel(scene, node);
  if (node.type === "image") {
    const count = node.count || 1;
    const points = quoteImageCredits(entry, count, referenceImagesFor(scene, node).length);
    return withPoints(`${count} 张图片额度`, points ?? 0);
  }
  if (longfilmQuote(scene, node)) return "分段使用视频额度";
  const seconds = videoBillableSeconds(scene, node);
  const points = quoteVideoCredits(entry, videoResolutionValue(scene, node), seconds) ?? 0;
  return withPoints(`${seconds} 秒视频额度`, points);
}

const withPoints = (quota: string, points: number) => (points > 0 ? `${quota} · 约 ${points} 点` : quota);
