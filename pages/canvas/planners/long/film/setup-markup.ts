/*
 * Turns a long-film draft into the HTML string of its setup dialog; it changes nothing in the
 * draft and attaches no handlers. Lengths and counts are worked out first, the phrases are then
 * chosen from them by what the film is made from, and the renderer joins both with the controls,
 * facts and price. The setup dialog calls the renderer again on redraw, so whatever should follow
 * a changed option has to be derived from the draft here.
 */
import { LONGFILM_SINGLE_SHOT_MAX, VIDEO_LONGFILM_MAX_SECONDS } from "../../../../../common/models/catalogue";
import { longfilmRefShotCount, longfilmSingleShot } from "../../../../../common/models/longfilm";
import { longfilmEstimate } from "../../../../../common/models/segment-models";
import { longfilmScriptSeconds } from "../../../../../common/planning/long/script-rows";
import { picturesInOrder } from "../../../../../common/planning/long/segment-pictures";
import { isLaidOut, spokenLength } from "../../../../../common/prompts/structured-prompt";
import { longformClock } from "../../../../../common/seconds";
import { cutTo } from "../../../../../common/values";
import { escapeHtml } from "../../../../markup";
import type { Canvas } from "../../../core/canvas";
import { paragraph, priceLine } from "../../dialog";
import { cutStyleRow, factList, footer, type LengthRange, lengthControl } from "../controls";
import type { LongfilmDraft } from "./draft";
import { isPlainIdea, optionRows } from "./options";
import { readingToBuy } from "./script-audio";

function figuresOf(canvas: Canvas, { node, mode, source, target, forceSplit, told }: LongfilmDraft) {
  // One ceiling feeds both the estimate and the single-take test, so the segment count and
  // `isSingle` are judged against the same limit.
  const ceiling = canvas.longfilmPlanMax(node, mode, forceSplit, source);
  const shotCount = source === "ref" ? longfilmRefShotCount(target, ceiling) : 0;
  const chars = spokenLength(told);
  return {
    ...longfilmEstimate(target, ceiling, { shotCount }),
    isSingle: longfilmSingleShot(target, ceiling),
    clock: longformClock(target),
    chars,
    reading: longformClock(longfilmScriptSeconds(chars)),
  };
}
type Figures = ReturnType<typeof figuresOf>;

/** What is said of a film, by what it is made from. */
function wordsOf(draft: LongfilmDraft, { isSingle, clock, chars, reading, modelMax }: Figures) {
  const { source, isText, canBeRead, refNode, anchorImage, characterImages, audioSource } = draft;
  // The order of the branches matters: reference and script are settled by `source`, and only what
  // remains is told apart as a laid-out script, a text to be filmed or a plain idea. `name` goes
  // into the markup unescaped and must stay fixed text; `more` can carry a node's title and is
  // escaped by the renderer.
  if (source === "ref") {
    // Without a `basis`, the renderer states only the range of a segment's length, not a number of
    // segments.
    return {
      lead: isSingle
        ? `参考视频 ${clock}，不到 ${LONGFILM_SINGLE_SHOT_MAX} 秒，整条一次就能出完。`
        : `参考视频 ${clock}，将按内容事件切段（单段 ≤ ${modelMax}s），逐段生成后缝合。`,
      name: "参考视频",
      more: ` · ${clock}${refNode?.title ? ` · ${cutTo(refNode.title, 18)}` : ""}`,
      hint: audioSource === "narration" ? "将按台词重新配旁白，原声丢弃。" : "成片直接贴回参考视频原声。",
      next: isSingle ? "生成分镜" : "分析并生成分镜",
    };
  }
  if (source === "script") {
    // The reading time here is estimated from the character count; the real one is probed from the
    // audio once it has been made.
    return {
      lead: isSingle
        ? `文案 ${chars} 字（约 ${reading}），先念成旁白母带再整条出片。`
        : `文案 ${chars} 字，先念成旁白母带拿到真实时长，再按句子边界分段生成后缝合。`,
      name: "文案",
      more: ` · ${chars} 字 ≈ ${reading}`,
      basis: "先念母带再定段",
      hint: "旁白只念一次并自动同步画面长度，避免每段换人声。不念全文、按内容来拍，就选「保留分段原声」。",
      next: isSingle ? "生成旁白并出片" : "生成旁白并拆分镜",
    };
  }
  if (!isPlainIdea(draft)) {
    return {
      lead: `将按你的 [Shot] 时间轴拆为 ≤ ${modelMax}s 的连续分段，逐段生成后缝成 ${clock} 成片。`,
      name: "分镜脚本",
      more: `（按 [Shot] 时间轴本地拆段，共 ${characterImages.length + (anchorImage ? 1 : 0)} 张参考图按段匹配）`,
      basis: "按时间轴拆段",
      next: "生成分镜",
    };
  }
  if (isText) {
    return {
      lead: `由分镜模型按内容拍成 ${clock}（每段 4–${modelMax}s），人物自己说台词，不念旁白；要把全文念出来，选「统一 TTS 旁白」。`,
      name: "文案",
      more: ` · ${chars} 字`,
      basis: "按内容定段",
      hint: "要拍得更全就加长总时长，或分几条来拍。",
      next: "生成分镜",
    };
  }
  // For a plain idea, `canBeRead` depends on the text's length: at a target of 60 seconds it must
  // fill max(45, 24) = 45 seconds of reading before narration is suggested.
  return {
    lead: `单段上限 ${modelMax} 秒；将先由分镜模型按内容拆成多段（每段 4–${modelMax}s，总长 ${clock}），逐段生成后缝合。`,
    name: "一句创意",
    more: "",
    basis: "按内容定段",
    hint: canBeRead ? "台词由分镜模型写；要把这段文字原样念出来，选「统一 TTS 旁白」。" : "",
    next: "生成分镜",
  };
}

function anchorChip(canvas: Canvas, draft: LongfilmDraft): string {
  const pictures = picturesInOrder(draft);
  const first = draft.anchorImage ?? pictures.at(0);
  if (!first?.src || isLaidOut(draft.prompt) || draft.source === "ref") return "";
  // Cut before escaping: the other way round, the cut could split an entity such as `&amp;`.
  const name = cutTo(first.title || first.name || "参考图", 16);
  const use = pictures.length > 1 ? ` 等 ${pictures.length} 张参考图 · 按段自动匹配` : " · 全片共用";
  return `<div class="long-anchor"><img src="${escapeHtml(canvas.mediaAddress(first.src))}" alt="" />${escapeHtml(name)}${use}</div>`;
}

export function renderLongfilmSetup(canvas: Canvas, draft: LongfilmDraft, range: LengthRange): string {
  const { node, mode, source, target, multiShot, told, audioOverride } = draft;
  const figures = figuresOf(canvas, draft);
  const { isSingle, count, avg, modelMax } = figures;
  const { lead, name, more, basis, hint, next } = wordsOf(draft, figures);
  const model = canvas.longfilmShotModel(node, mode, source);
  const hasCuts = source === "ref" && !isSingle;
  // Empty when a finished reading of exactly these words exists, which also drops the price line
  // below.
  const reading = source === "script" && !audioOverride ? readingToBuy(canvas, draft, told) : [];
  // The upper end assumes segments of 4 seconds: a 60-second target with a count of 8 gives 8–15.
  // `Math.max` keeps the range from running backwards when the count is already higher.
  const split = basis
    ? `${basis}：${count}–${Math.max(count, Math.floor(target / 4))} 段（每段 ≤ ${modelMax}s）`
    : `按内容切段：单段 4–${modelMax}s`;
  const most = VIDEO_LONGFILM_MAX_SECONDS;
  const ends = `<small class="long-ends"><span>${range.min}s</span><span>${Math.floor(most / 60)} 分钟 (${most}s)</span></small>`;
  // Only an idea gets the length control; the other sources take their target from the reference
  // or the text.
  return [
    paragraph(lead),
    `<p class="plan-note">素材来源：<b>${name}</b>${escapeHtml(more)}</p>`,
    anchorChip(canvas, draft),
    source === "idea" ? lengthControl(target, range) + ends : "",
    optionRows(draft),
    hasCuts ? cutStyleRow(multiShot, "一次生成里用硬切保留多个剪辑点") : "",
    factList([
      isSingle ? `<b>1</b> 段 · 整条 ${avg}s` : split,
      model.modelId !== node.modelId &&
        `分段模型：<b>${escapeHtml(model.label)}</b>（原选「${escapeHtml(node.model || node.modelId || "当前模型")}」只用于单条）`,
      hasCuts && multiShot && "切镜方式：<b>段内含剪辑点</b>",
      "分段生成使用视频额度。",
    ]),
    hint ? paragraph(hint, "plan-note") : "",
    reading.length > 0 ? priceLine(canvas, reading) : "",
    footer("下一步：确认分镜与台词", "longfilmNext", next, canvas.videoBusyEntryOf(node) !== undefined),
  ].join("");
}
