/*
 * Turns a template into what the library shows of it. The texts and labels are chosen in one
 * place, from which both the card here and the detail dialog draw, so the two agree. The card's
 * buttons carry the template's id as their value, which is how a click finds its way back to the
 * template.
 */
import type { ViralTemplate } from "../../../common/records/viral";
import { HOOK_LABELS, MARKET_LABELS, VIDEO_TYPE_LABELS } from "../../../common/records/viral-names";
import { html } from "../../html";
import { badge, button } from "../controls";

export const SOURCE_LABELS: Record<ViralTemplate["origin"], string> = {
  builtin_overseas: "海外精选",
  builtin_cn: "国内抖音/小红书精选",
  user_custom: "我的私有拆解库",
};

/**
 * A code without a label of its own is shown in capitals, so an unlisted "xx" reads "XX".
 */
export const marketLabel = (code = "") => MARKET_LABELS.get(code) ?? code.toUpperCase();

/** What cards and the detail show of a template, in Chinese where it has that. */
export const shownOf = (template: ViralTemplate) => ({
  title: template.titleZh || template.title,
  opening: template.openingLineZh ?? template.openingLine,
  pain: template.painPointZh ?? template.painPoint,
  market: marketLabel(template.market),
  category: template.categoryLabel || template.category,
  form: VIDEO_TYPE_LABELS.get(template.videoType) ?? template.videoType,
  hook: HOOK_LABELS.get(template.hook) ?? template.hook,
  length: `参考片 ${template.durationSec || 15} 秒`,
});

export function cardMarkup(template: ViralTemplate, isTaking: boolean) {
  const { id: value, origin } = template;
  // An empty Chinese title gives way to the original one, but an empty Chinese opening line or
  // pain point stays empty, and its paragraph then falls away.
  const { title, opening, pain, market, category, form, hook, length } = shownOf(template);
  const isOwn = origin === "user_custom";
  return html`<article class="viral-card card" data-key="${value}">
    <div class="viral-row">${badge(isOwn ? `${market} · 私有` : market, isOwn ? "warning" : origin === "builtin_cn" ? "accent" : "")}${badge(category)}${badge(length)}</div>
    <h2>${title}</h2>
    ${opening && html`<p class="viral-quote">“${opening}”</p>`}
    ${pain && html`<p class="viral-pain">痛点：${pain}</p>`}
    <p class="field-hint">${form} · ${hook} · ${template.shots?.length ?? 0} 镜</p>
    <div class="viral-row">
      ${button("看文案和分镜", "detail", { value, look: "small quiet" })}
      ${button("换成我的商品 →", "use", { value, look: "small", busy: isTaking })}
      ${isOwn && button("删", "remove", { value, look: "small quiet", title: "删除私有模板" })}
    </div>
  </article>`;
}
