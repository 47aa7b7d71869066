/*
 * Builds the text that the optimiser is asked with and mends the text that comes back. The request
 * stacks product facts, language, compiled draft and the user's own wording as paragraphs; the
 * mending compares the answer with the submission's references and voice direction and inserts
 * what is absent under the fitting heading. Both work on strings and leave the segment's data as
 * it is.
 */
import { spokenLanguageName } from "../../../common/planning/spoken-language";
import { continuityLine, type VideoSubmission } from "./request";
import type { SegmentData } from "./segment";

const ALWAYS =
  "保留各镜起点、可验证的商品事实与台词含义。使用所选商品、人物、背景和音色。原片里的售价、折扣、限时活动或功效只有当前商品资料明确提供时才可使用，否则改写为图上可见的产品展示。所有动作和台词在本段时长内结束。";
const TRANSFER =
  "角色迁移：依据参考图固定角色，延续参考片动作、走位、切镜、运镜与原声。总字数控制在 1600 字以内。";

/** What the optimiser is asked: the compiled draft, and what the user has written beside it. */
export function optimiserPrompt(
  data: SegmentData,
  request: VideoSubmission,
  draft: string,
  written: string,
): string {
  const told = {
    商品: data.productName,
    卖点: data.sellingPoints,
    禁提内容: data.forbiddenClaims,
    拍摄要求: data.extraDirection,
  };
  // Blank fields and conditions that don't hold become falsy entries, which the filter drops
  // before joining. The user's text is added only if it differs from the draft and was edited, or
  // if there is no draft.
  return [
    ...Object.entries(told).map(([name, text]) => text.trim() && `${name}：${text.trim()}`),
    `口播目标语言：${spokenLanguageName(data.language)}。所有引号中的对白、旁白和发声指令均使用这个语种。参考台词与目标语种不同时按含义翻译成自然口语，使演员能在各镜时间内说完。`,
    data.presenterMode === "hands-only" && "仅拍商品与手部，调整参考脚本中露脸的镜头。",
    draft,
    written && written !== draft && (data.promptEdited || !draft) && `当前正文与补充要求：\n${written}`,
    request.continuityDirection &&
      `本段每个分镜沿用以下素材；与参考脚本冲突时以这些素材为准：\n${request.continuityDirection}`,
    ALWAYS,
    request.isTransfer && TRANSFER,
  ]
    .filter(Boolean)
    .join("\n\n");
}

/**
 * Inserts after the first match of the heading; a prompt without that heading comes back
 * unchanged. The replacement is a function, so a "$" in the lines is kept literally.
 */
const underHeading = (prompt: string, heading: string, lines: string[]) =>
  lines.length === 0
    ? prompt
    : prompt.replace(
        new RegExp(`(${heading}[ \\t]*[:：])[ \\t]*\\n?`),
        (_, found) => `${found}\n${lines.join("\n")}\n`,
      );

/** Puts back what the optimiser has left out: what each reference is for, and the voice. */
export function repaired(
  prompt: string,
  data: SegmentData,
  { references, voiceDirection }: VideoSubmission,
): string {
  const [definitions] = prompt.split(/^\s*summary\s*[:：]/m);
  const unbound = references.filter(({ token }) => !new RegExp(`${token}(?!\\d)`).test(definitions));
  const bound = underHeading(prompt, "subject_definitions", unbound.map(continuityLine));
  const speaks =
    data.sourceSegment || data.shots.some(({ spoken }) => spoken.trim()) || data.audioScript.trim();
  const lacksVoice = voiceDirection && speaks && !bound.includes(data.audioVoiceDesc.trim());
  return underHeading(bound, "overall_soundscape", lacksVoice ? [voiceDirection] : []);
}
