/*
 * Words the hint in the prompt field, the narration counter and preview, and the quota line of a
 * generation node. Each text is computed afresh from what is passed in. For a quota, each node is
 * turned into an amount and a price, the nodes are grouped by medium, and each group that has
 * nodes gives one part of the line. A price of 0 stands for an unknown one, so it hides the points
 * instead of showing the work as free.
 */
import { sum } from "../values";
import { CHARACTER_TRANSFER_VIDEO_MODEL, CLONE_AUDIO_MODEL } from "./catalogue";
import { currentModel } from "./catalogue-rules";
import { longfilmQuote } from "./longfilm-quote";
import { audioNarration, type NarrationBlock } from "./narration";
import { quoteImageCredits, quoteSpeech, quoteVideoCredits } from "./prices";
import { referenceImagesFor } from "./references";
import type { GenerationRecord, Scene } from "./types";
import { videoBillableSeconds, videoResolutionValue } from "./video-rules";

/* The card's texts that depend on the node. */

export function promptPlaceholder(scene: Scene, node: GenerationRecord): string {
  if (node.type === "audio") {
    // Wired-in narration goes before the model's own hint, because the prompt is then only an
    // optional opening.
    if (audioNarration(scene, node).blocks.length > 0) return "可选：写一句开场白，会念在连线内容前面";
    return audioPromptPlaceholder(node);
  }
  return node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL
    ? "选填。提交时自动整理，留空按默认规则。例：图1换黑衣男主，保留话筒。"
    : "描述画面内容，输入 @ 把素材直接放进正文。";
}

function audioPromptPlaceholder(node: GenerationRecord): string {
  if (node.modelId === CLONE_AUDIO_MODEL) return "写下要念的内容，用克隆好的音色念出来";
  if (node.modelId === "seed-audio-1.0") return "写下台词，也可以写上周围的声音，例如雨声、脚步声";
  return "写下要念的内容，或者连一个文本、表格节点";
}

export const narrationCountLabel = ({ chars, maxChars }: { chars: number; maxChars: number }) =>
  chars > maxChars ? `${chars}/${maxChars} 字 · 超出 ${chars - maxChars} 字` : `${chars}/${maxChars} 字`;

const PREVIEW = 120;

export function narrationPreviewText(blocks: NarrationBlock[], expanded: boolean): string {
  const text = blocks.map((block) => block.text).join("\n\n");
  // The limit counts the blank lines between blocks too, and exactly 120 characters stay whole.
  // Trimming keeps a break from standing before the ellipsis.
  return expanded || text.length <= PREVIEW ? text : `${text.slice(0, PREVIEW).trimEnd()}…`;
}

/** Pictures, texts to speak or seconds, and the points that they cost; 0 where no price is known. */
function useOf(scene: Scene, node: GenerationRecord): { amount: number; points: number } {
  const entry = currentModel(scene, node);
  if (node.type === "image") {
    // A count of 0 or none is quoted as one picture.
    const amount = node.count || 1;
    const references = referenceImagesFor(scene, node).length;
    return { amount, points: quoteImageCredits(entry, amount, references) ?? 0 };
  }
  if (node.type === "audio") {
    const { blocks, credits } = quoteSpeech(entry, (node.prompt ?? "").trim());
    return { amount: blocks, points: credits ?? 0 };
  }
  const amount = videoBillableSeconds(scene, node);
  return { amount, points: quoteVideoCredits(entry, videoResolutionValue(scene, node), amount) ?? 0 };
}

/** What a submission will use: the quota, and the points where a price is known. */
export function quotaLabelForNode(scene: Scene, node: GenerationRecord): string {
  if (node.type === "audio") return "使用文本额度";
  // Has to come before the general label, which would state a number of seconds.
  if (node.type !== "image" && longfilmQuote(scene, node)) return "分段使用视频额度";
  return quotaLabelForNodes(scene, [node]);
}

/** The same for several that are sent with one press. */
export function quotaLabelForNodes(scene: Scene, nodes: GenerationRecord[]): string {
  const told = (isMeant: (node: GenerationRecord) => boolean, quota: string) => {
    const uses = nodes.filter(isMeant).map((node) => useOf(scene, node));
    if (uses.length === 0) return "";
    // One unpriced node hides the points of its whole group, since a partial sum would read as the
    // full cost.
    const isPriced = uses.every(({ points }) => points > 0);
    // Rounded up to hundredths. The tiny deduction absorbs floating-point noise: 0.1 + 0.2 makes
    // 30.000000000000004 hundredths, which would otherwise become 0.31 instead of 0.3.
    const points = isPriced ? Math.ceil(sum(uses.map((use) => use.points)) * 100 - 1e-6) / 100 : 0;
    return withPoints(`${sum(uses.map(({ amount }) => amount))} ${quota}`, points);
  };
  const labels = [
    told(({ type }) => type === "image", "张图片额度"),
    told(({ type }) => type === "audio", "段配音的文本额度"),
    told(({ type }) => type !== "image" && type !== "audio", "秒视频额度"),
  ];
  return labels.filter(Boolean).join("，");
}

const withPoints = (quota: string, points: number) => (points > 0 ? `${quota} · 约 ${points} 点` : quota);
