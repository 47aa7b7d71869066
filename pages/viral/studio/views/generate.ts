/*
 * Builds the markup of the generation stage: model settings, prompt editor, action buttons and,
 * while a quote holds, the confirmation panel. The settings, the missing-reference notice and the
 * panel are drawn from the same `submissionOf` result that the submission itself starts from.
 * Nothing here changes state; the buttons only carry action names.
 */
import { html, icon, served } from "../../../html";
import { button, checkField, problem, selectField } from "../../controls";
import { REWRITE } from "../desk";
import { capsOf, isOptimised, isSubmitted, ratiosOf, submissionOf, type VideoSubmission } from "../request";
import { lengthField } from "./script";
import { boundText, modelOptions, type StudioView } from "./view";

function settingsMarkup(
  { data, shelves }: StudioView,
  { tier, ratio, stylePreset, references }: VideoSubmission,
) {
  const caps = capsOf(data);
  const sent = references.map(
    ({ token, name, kind, src }) =>
      html`<span class="chip viral-reference" title="${name}">${kind === "image" ? html`<img src="${served(src)}" alt="" decoding="async" />` : icon(kind)}<span>${token} ${name}</span></span>`,
  );
  // A model that lists no tiers offers the current one as the sole choice. The source video
  // checkbox also stays visible for a model that takes no reference videos while `useRefVideo` is
  // still set, so that it can be switched off.
  return html`<div class="viral-fields">
      ${selectField("视频模型", "videoModelId", modelOptions(shelves.models("video"), data.videoModelId), data.videoModelId)}
      ${selectField(
        "清晰度",
        "videoTier",
        (caps.tiers ?? [{ id: tier, label: tier }]).map(({ id, label }) => [id, label]),
        tier,
      )}
      ${selectField(
        "画幅",
        "videoRatio",
        ratiosOf(caps).map((one) => [one, one]),
        ratio,
      )}
      ${lengthField(data)}
      ${
        stylePreset !== undefined &&
        selectField(
          "内容模式",
          "videoMode",
          (caps.modes ?? []).map(({ id, short }) => [id, short]),
          stylePreset,
        )
      }
    </div>
    <div class="viral-row">
      ${sent}
      ${!!(data.template?.localVideoUrl && (caps.maxRefVideos || data.useRefVideo)) && checkField("带入原片作为运镜参考", "useRefVideo", data.useRefVideo)}
    </div>`;
}

function promptState({ data, desk }: StudioView): string {
  // The order matters: once this test has failed, a filled `optimizedFor` means that the
  // optimisation was made for an earlier state of the shots or materials.
  if (isOptimised(desk.state.current)) return "已按当前分镜和素材优化，可以直接修改。";
  if (data.optimizedFor) return "分镜或素材改过了，请重新优化。";
  return data.promptEdited && data.shotsChanged
    ? "分镜改过了，这份手写的提示词还没有跟上。"
    : "这是草稿，优化之后才能核对额度。";
}

export function generateStage(view: StudioView) {
  const { data, desk, isQuoted } = view;
  const { current, quote, errors } = desk.state;
  const request = submissionOf(data);
  const [optimised, submitted] = [isOptimised(current), isSubmitted(current)];
  const unwritten = desk.unwritten([current]);
  const isWorking = desk.isBusy("optimize", "batch", "submit");
  // Covers only part of what `quoteRefusal` checks. Problems of format, length or shot timing
  // leave the button enabled and are reported when it is pressed.
  const canQuote = optimised && !!request.prompt && !request.missingReference && !submitted && !isWorking;
  // The busy state is tested first because submitting sets the segment's signature before the
  // request leaves; otherwise the label could say that it was submitted while it is still being
  // sent.
  const quoteLabel = desk.isBusy("submit")
    ? "正在提交…"
    : submitted
      ? "本段已提交"
      : "看过提示词，核对视频额度";
  // The primary look moves along with the next step: optimise, then check the quota, then confirm,
  // and after submission go on to the next segment.
  return html`${settingsMarkup(view, request)}
    ${request.missingReference && html`<p class="notice warning">${icon("info")}<span>${request.missingReference}</span></p>`}
    ${boundText(data, "视频提示词", "videoPrompt", { rows: 14, placeholder: "写下这段视频的拍摄要求，或先在「分镜脚本」里排好镜头" })}
    <p class="field-hint">${promptState(view)}${!optimised && unwritten && `${unwritten}。${REWRITE}`}</p>
    ${problem(errors.optimize)}
    <div class="viral-row">
      ${button(`${optimised ? "重新优化" : "优化提示词"}（使用文本额度）`, "optimize", { look: optimised ? "" : "primary", disabled: isWorking, busy: desk.isBusy("optimize") })}
      ${button(quoteLabel, "quote", { id: "viralStep1QuoteBtn", look: canQuote && !isQuoted ? "primary" : "", disabled: !canQuote, busy: desk.isBusy("quote", "submit") })}
      ${button("用当前分镜重写提示词", "compile", { look: "quiet", disabled: isWorking || data.shots.length === 0 })}
      <span class="viral-gap"></span>
      ${button("设为每日任务", "daily", { look: "quiet" })}
      ${button("下一段", "next", { look: submitted && !isWorking ? "primary" : "" })}
    </div>
    ${
      isQuoted &&
      quote &&
      html`<div class="viral-confirm" id="viralConfirm" role="status">
        <p><strong>本段 ${request.seconds} 秒</strong> · ${request.label} · ${request.tier} · ${request.ratio}<br />当前剩余 ${quote.remaining} 秒视频额度</p>
        ${button("确认生成", "confirm", { look: "primary", disabled: isWorking })}
      </div>`
    }`;
}
