/*
 * Shows one template in full in a dialog, from which its prompt can be copied, sent to the canvas
 * or used. The markup is built from the template and the chosen language and patched into the body
 * each time the language is switched. A click is traced by its data-act to an entry in a table of
 * actions; those that lead elsewhere close the dialog before they run.
 */
import type { ViralTemplate } from "../../../common/records/viral";
import { dataOf } from "../../answer";
import { html } from "../../html";
import { patch } from "../../patch";
import { copyPlainText } from "../../shell/clipboard";
import { badge, button, switches } from "../controls";
import { placeOnCanvas } from "../to-canvas";
import type { Workshop } from "../workshop";
import { SOURCE_LABELS, shownOf } from "./cards";

export interface DetailActions {
  use(template: ViralTemplate): unknown;
  deconstruct(url: string, title: string): void;
}

const VIEWS = [
  ["zh", "中文视图"],
  ["en", "英文提示词"],
] as const;

/**
 * Only an overseas template has its rankPeriod added. A text that Date cannot read, or the empty
 * default, gives NaN, and the label then stands alone.
 */
function sourceOf({ origin, rankPeriod = "" }: ViralTemplate): string {
  const date = new Date(rankPeriod);
  const isDated = origin === "builtin_overseas" && !Number.isNaN(date.getTime());
  return SOURCE_LABELS[origin] + (isDated ? ` · ${date.toLocaleDateString("zh-CN")}` : "");
}

function detailMarkup(template: ViralTemplate, view: string, prompt: string) {
  const { opening, pain, market, category, form, hook, length } = shownOf(template);
  const tags = html`<div class="viral-row">${template.keyVisuals?.map((tag) => html`<span class="chip">${tag}</span>`)}</div>`;
  // Shown only where there is a Chinese title. Otherwise the tags stand by themselves, so they
  // appear once either way.
  const original = html`<details class="viral-more"><summary>查看案例原文</summary><div class="viral-stack"><strong>${template.title}</strong><q>${template.openingLine}</q><p>${template.painPoint}</p>${tags}</div></details>`;
  // Number() also takes seconds that come as text, which has no toFixed: 0 and "2.5" read 0.0–2.5.
  const shots = (template.shots ?? []).map(
    ({ index, startSec, endSec, sceneType, visual, spoken }) => html`<li>
      <div class="viral-row"><strong>镜头 ${index}</strong><span class="field-hint">${Number(startSec).toFixed(1)}–${Number(endSec).toFixed(1)} 秒</span>${badge(sceneType)}</div>
      <p>${visual}</p>${spoken && html`<p class="viral-pain">原片口播：${spoken}</p>`}
    </li>`,
  );
  return html`<div class="viral-row">${badge(market, "accent")}${[category, form, hook, length, sourceOf(template)].map((text) => badge(text))}</div>
    ${opening && html`<p>开场文案：「${opening}」</p>`}
    ${pain && html`<p>用户痛点：${pain}</p>`}
    ${template.titleZh ? original : tags}
    <div class="viral-heading"><h3>结构化提示词与逐镜脚本</h3>${switches("提示词语言", "view", VIEWS, view)}</div>
    ${shots.length > 0 && html`<ol class="viral-script">${shots}</ol>`}
    <pre class="viral-prompt">${prompt}</pre>
    ${template.origin === "builtin_overseas" && html`<p class="field-hint">原视频口播与品牌信息仅作结构学习，生成前请在合成台替换为您的自有商品与原创口播。</p>`}
    <div class="modal-actions">
      ${button("复制提示词", "copy", { look: "quiet" })}${button("发送脚本到画布", "send", { look: "quiet" })}
      ${template.sourceUrl && [button("在浏览器看原片", "browse", { look: "quiet" }), button("无水印下载并拆解原片", "deconstruct")]}
      ${button("用此框架拍我的商品 →", "use", { look: "primary" })}
    </div>`;
}

export function openTemplateDetailModal(workshop: Workshop, template: ViralTemplate, hand: DetailActions) {
  const { shell, bridge, toast, warn, fail } = workshop;
  const { title } = shownOf(template);
  const { promptZh = "", promptEn = "", sourceUrl = "" } = template;
  const dialog = shell.openModal(`${shell.modalTitle(title, "flame")}<div class="viral-stack"></div>`, {
    wide: true,
  });
  const body = dialog?.querySelector(".viral-stack");
  if (!body) return;
  let view = promptZh ? "zh" : "en";
  // Each language falls back to the other, so the text is empty only when both prompts are.
  const prompt = () => (view === "zh" ? promptZh || promptEn : promptEn || promptZh);
  // The dialog goes first: closing it afterwards could close one that the action itself had just
  // opened.
  const leaving = (run: () => unknown) => () => {
    shell.closeModal();
    return run();
  };
  const actions: Record<string, (value: string) => unknown> = {
    view(value) {
      view = value;
      patch(body, detailMarkup(template, view, prompt()));
    },
    use: leaving(() => hand.use(template)),
    deconstruct: leaving(() => hand.deconstruct(sourceUrl, title)),
    browse: () =>
      dataOf(bridge.viralStudio.openExternal(sourceUrl), "打开链接失败").catch((error) =>
        fail(error, "无法打开外部链接"),
      ),
    copy: async () => ((await copyPlainText(prompt())) ? toast("已复制提示词") : warn("复制失败")),
    send: leaving(() => {
      // The note takes the Chinese prompt where there is one, whichever view is showing, while
      // copying takes what is on screen.
      const note = { title: title || "爆款参考脚本", text: promptZh || promptEn, width: 340, height: 280 };
      if (placeOnCanvas(workshop, "text", note)) toast("已发送到当前画布");
    }),
  };
  // Fills the empty body for the first time, by the same path as a click on the language switch.
  actions.view(view);
  // One listener on the body also serves buttons that later patches bring in. A click outside any
  // data-act yields the empty name, which matches no action, so nothing happens.
  body.addEventListener("click", ({ target }) => {
    const { act = "", value = "" } = (target as Element).closest<HTMLElement>("[data-act]")?.dataset ?? {};
    void actions[act]?.(value);
  });
}
