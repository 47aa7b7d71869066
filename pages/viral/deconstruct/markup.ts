/*
 * Draws the tab from its state and keeps nothing of its own. The input panel is there at all
 * times; the panels for the video and its shots join it once there is a study. Action and field
 * names on the controls, such as "run" or "visual", are the keys under which the tab holds its
 * handlers, so both sides must change together. What the user types comes back through those
 * handlers and not through this code.
 */
import type { TemplateShot } from "../../../common/records/viral";
import { sourceName } from "../../../common/source-names";
import { html, served } from "../../html";
import { badge, button, checkField, problem, textField } from "../controls";
import type { TemplateTaker } from "../workshop";
import type { DeconstructState, Study } from "./state";

const PLACEHOLDER = "粘贴抖音、TikTok、小红书等平台的分享链接，也可以把本地视频拖到这里。";

function inputMarkup({ urlInput, withAiEnrich, withReverse, progress, error }: DeconstructState) {
  // Progress is present exactly while a job runs, so it locks all three buttons. The main one
  // shows the spinner even if the job is an import or a mere download. The fields stay open
  // meanwhile.
  const disabled = !!progress;
  return html`<section class="viral-panel card" data-drop>
    ${textField("参考视频", "url", urlInput, { rows: 3, placeholder: PLACEHOLDER })}
    <details class="viral-more"><summary>拆解选项</summary><div class="viral-stack">
      ${checkField("拆解后用 AI 自动归纳钩子与痛点结构", "enrich", withAiEnrich)}
      ${checkField(html`开启 diz-ozodo 深度拍摄取证（识别实拍 / AI / 数字人，耗时较长）<small>看图复核最多 8 个镜头，使用文本额度</small>`, "reverse", withReverse)}
    </div></details>
    <div class="viral-row">
      ${button(disabled ? "处理中…" : "拆解视频", "run", { look: "primary", busy: disabled })}
      ${button("选择本地视频", "pick", { disabled })}
      ${button("仅下载原视频", "download", { look: "quiet", disabled })}
      <span class="field-hint">识别画面、转写台词和 AI 归纳会使用额度</span>
    </div>
    ${
      progress &&
      html`<div class="viral-progress" role="status">
        <div class="viral-heading"><span>${progress.text || "处理中..."}</span><span>${progress.percent}%</span></div>
        <div class="progress"><i style="width:${progress.percent}%"></i></div>
      </div>`
    }
    ${problem(error)}
  </section>`;
}

function videoMarkup({ video, transcript }: Study) {
  const { mediaUrl, title, platform, durationSec, width, height } = video;
  // Zero stands for not known. A length of 12.34 with a width of 0 gives the source, "12.3s" and
  // 0; the filter below drops the 0, so no size is shown. A length of 0 has its own wording
  // instead.
  const facts = [
    sourceName(platform) || "视频",
    durationSec ? `${durationSec.toFixed(1)}s` : "未知时长",
    width && `${width}×${height}`,
  ];
  // These actions need only the video, so they are offered before any template exists.
  const small = (label: string, action: string) => button(label, action, { look: "small" });
  return html`<section class="viral-panel card" data-key="video">
    <h2>视频预览</h2>
    <video class="viral-player" src="${served(mediaUrl)}" controls playsinline preload="metadata"></video>
    <div><strong>${title || "参考视频"}</strong><p class="field-hint">${facts.filter(Boolean).join(" · ")}</p></div>
    <div class="viral-row">
      ${small("导出 MP4", "export")}${small("提取原声音频", "sound")}${small("本机 2x 超分", "upscale")}
      ${small("展开到画布 Plevik 泳道", "recreate")}
    </div>
    ${
      transcript?.text &&
      html`<div class="viral-heading"><h3>ASR 识别口播原文</h3>${button("复制", "copy", { look: "small quiet" })}</div>
        ${transcript.trimmed && html`<p class="field-hint">转写覆盖视频前 ${Math.round(transcript.transcribedSec)} 秒。</p>`}
        <p class="viral-prompt">${transcript.text}</p>`
    }
  </section>`;
}

/**
 * `at` is the place in the template's array and travels with both text fields, so that an edit
 * finds its shot again. `index` is the shot's own number and is only displayed; it must not be
 * used for writing, as the two need not agree.
 */
const shotMarkup = (
  { index, startSec, endSec, frameMediaUrl, productionType, visual, spoken }: TemplateShot,
  at: number,
) =>
  html`<li class="viral-shot">
    <div class="viral-frame">${frameMediaUrl ? html`<img src="${served(frameMediaUrl)}" alt="" loading="lazy" decoding="async" />` : `Shot ${index}`}</div>
    <div class="viral-stack">
      <div class="viral-row"><strong>Shot ${index} · ${startSec.toFixed(1)}s–${endSec.toFixed(1)}s</strong>${badge(productionType, "accent")}</div>
      ${textField("画面描述", "visual", visual, { at, rows: 2, bare: true, placeholder: "画面描述" })}
      ${textField("该镜口播台词", "spoken", spoken, { at, rows: 1, bare: true, placeholder: "该镜口播台词" })}
    </div>
  </li>`;

/**
 * The notes can appear before the template does, because the pipeline attaches them as soon as the
 * split is done. Saving and using are offered only with a template, and the second is busy while
 * the studio is taking this one. The opening line is a mere placeholder for the pain point: it is
 * seen when that is empty, but never stored as its value.
 */
function shotsMarkup({ split, template, notes = [] }: Study, isTaking: TemplateTaker["isTaking"]) {
  return html`<section class="viral-panel card" data-key="shots">
    <div class="viral-heading">
      <h2>逐镜拆解时间轴${template && `（${template.shots.length} 镜）`}</h2>
      ${template && html`<div class="viral-row">${button("存入我的私有爆款库", "save")}${button("用这些分镜做商品视频 →", "use", { look: "primary", busy: isTaking(template) })}</div>`}
    </div>
    ${[split?.note, ...notes].map((note) => note && html`<p class="field-hint">${note}</p>`)}
    ${
      template
        ? html`<div class="viral-fields">${textField("模板标题", "title", template.title)}${textField("核心钩子 / 痛点", "pain", template.painPoint, { placeholder: template.openingLine })}</div>
          <ol class="viral-shots">${template.shots.map(shotMarkup)}</ol>`
        : html`<div class="empty">视频已就绪。点「拆解视频」查看镜头和台词。</div>`
    }
  </section>`;
}

export const deconstructMarkup = (state: DeconstructState, isTaking: TemplateTaker["isTaking"]) =>
  html`${inputMarkup(state)}${state.study && html`<div class="viral-study">${videoMarkup(state.study)}${shotsMarkup(state.study, isTaking)}</div>`}`;
