/*
 * Adds a panel to pictures and films that shows the words they were generated from, or a text that
 * a model writes from looking at them. A node's own prompt goes before a reversed one and rules
 * out a reversal. The answer of a reversal is stored in the node's fields, from which the panel is
 * drawn, while its progress and error stay in the paid look, which redraws the panel when they
 * change. Opening the panel starts a reversal by itself once for a wordless picture, if the user
 * opened it; a film waits for a press.
 */
import { brandMark } from "../../../../common/brand-marks";
import type { ImagePromptResult } from "../../../../common/chat";
import { escapedByHand, html, icon, type Markup } from "../../../html";
import { store } from "../../../shell/storage";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { promptEditorMarkup } from "../../generation/card/prompt-markup";
import type { ToolbarTool } from "../../toolbar/tools";
import { chosenLookingModel, LOOKING_MODELS } from "./models";
import { createPaidLook } from "./paid-look";

const MODEL = "kelvo-reverse-prompt-model";
/**
 * In characters; a longer answer is cut, not refused.
 */
const LONGEST = 4000;

const WAITING =
  "模型先认出主体、场景、光线与镜头，再拼成一段能复现的提示词。人像图通常 15–60 秒，看模型快慢。";
const OWN_NOTE = {
  image: "这张图就是用这段提示词生成的，复制出去改两笔再出图最快。",
  film: "这段就是出片时用的原话，连参考图一起复制出去，换个模型再跑一遍最快。",
};
const REVERSED_NOTE = "这段是看图倒推出来的，不是当初的原话；当起点改，比从零写快得多。";
const EMPTY_TITLE = { image: "还没有提示词", film: "这段视频没有保存提示词" };
const FAILED_NOTE = "换一张图、换一个模型，或用下面的按钮再试一次。";
const EMPTY_NOTE = {
  image: "导入或剪辑出来的图没有原话；可以让模型看图倒推一段当起点。",
  film: "导入或剪辑出来的片子本来就没有原话；可以让模型看封面帧倒推一段当起点。",
};

/**
 * The prompt of an imported node does not count as its own, so such a picture is offered a
 * reversal even if the field is filled.
 */
const ownPromptOf = ({ prompt, imported }: CanvasNode) => (imported ? "" : String(prompt ?? "").trim());
const reversedPromptOf = ({ reversedPrompt }: CanvasNode) => String(reversedPrompt ?? "").trim();

const actionMarkup = (name: string, label: string) =>
  html`<button type="button" class="button small" data-prompt-${name}>${icon("sparkles")}${label}</button>`;

/** Shows which prompt made a picture or a film, or has one written that could have. */
export function installPromptView(canvas: Canvas) {
  // Read anew at each use, so a choice made in the panel holds for the next question without being
  // passed on.
  const model = () => chosenLookingModel(MODEL);

  const isFilm = (node: CanvasNode) => canvas.mediumOf(node) === "film";
  const noteOf = (notes: typeof OWN_NOTE, node: CanvasNode) => notes[isFilm(node) ? "film" : "image"];

  const reversal = createPaidLook<ImagePromptResult>(canvas, "prompt-view", {
    async ask(node) {
      // A poster goes first, also for a picture that has one. A film without one has a frame
      // grabbed; a blank poster counts as none.
      const image = node.poster?.trim() || (isFilm(node) ? await canvas.grabPoster(node.src) : node.src);
      // Thrown before the model is asked. The paid look catches it and shows it as the panel's
      // error.
      if (!image) throw new Error("这条视频没有封面帧，看不了；先截一帧再逆推");
      return canvas.bridge!.mirabo.reversePrompt({ image, model: model().id });
    },
    land(node, { prompt, model: used, credits }) {
      const text = prompt.trim().slice(0, LONGEST);
      // This has to come before the fields are set, so that an empty answer does not wipe out an
      // earlier text.
      if (!text) throw new Error("模型这次没写出提示词");
      setFields(node, {
        reversedPrompt: text,
        reversedPromptModel: used,
        reversedPromptCredits: credits ?? null,
        reversedPromptAt: Date.now(),
      });
      return "已逆推提示词";
    },
  });

  function textMarkup(node: CanvasNode): Markup {
    const [own, reversed] = [ownPromptOf(node), reversedPromptOf(node)];
    const text = own || reversed;
    if (!text) {
      const { isBusy, error } = reversal.of(node);
      // The part below then shows the progress or the failure, and a note that there is no prompt
      // would get in its way.
      if (isBusy || error) return html``;
      return html`<strong>${noteOf(EMPTY_TITLE, node)}</strong><p class="tool-hint">${noteOf(EMPTY_NOTE, node)}</p>`;
    }
    const again = own && isFilm(node) ? actionMarkup("again", "重新生成") : "";
    const shown = own ? escapedByHand(promptEditorMarkup(canvas, node, true)) : reversed;
    // Own words are counted as the model gets them, since the stored prompt holds markers in place
    // of the pictures' names.
    const { length } = own ? canvas.promptTextForModel(node) : reversed;
    return html`<div class="tool-line"><span class="badge">${own ? "原始" : "逆推"}</span><span>${length} 字</span><button type="button" class="button small" data-prompt-copy>${icon("copy")}复制</button>${again}</div><div class="prompt-text" data-prompt-of="${node.id}" tabindex="0" role="region" aria-label="生成提示词">${shown}</div><p class="tool-hint">${own ? noteOf(OWN_NOTE, node) : REVERSED_NOTE}</p>`;
  }

  /** What was generated has its own words; nobody pays for others. */
  function reversalMarkup(node: CanvasNode): Markup {
    if (ownPromptOf(node)) return html``;
    const { isBusy, error } = reversal.of(node);
    // Set on the model buttons and the start button alike, so the model cannot be switched while
    // an answer is awaited.
    const idle = isBusy ? "disabled" : "";
    const models = LOOKING_MODELS.map(
      ({ id, name, mark }) =>
        html`<button type="button" class="icon-button small" data-prompt-model="${id}" aria-label="${name}" title="${name}" aria-pressed="${id === model().id}" ${idle}>${escapedByHand(brandMark(mark))}</button>`,
    );
    const label = isBusy ? "正在看这张图…" : reversedPromptOf(node) ? "重新逆推" : "开始逆推";
    const failure = error
      ? html`<p class="notice danger" role="alert">${error}</p><p class="tool-hint">${FAILED_NOTE}</p>`
      : "";
    // Asked at each drawing, so the tool for whole films may be installed after this one; without
    // it the button is left out.
    const readsFilms = canvas.toolbarTools.all("film").some(({ id }) => id === "reverse-prompt");
    const whole = isFilm(node) && readsFilms && !isBusy ? actionMarkup("whole", "完整视频反推") : "";
    const wait = isBusy ? html`<p class="tool-hint" role="status">${WAITING}</p>` : "";
    return html`${failure}<div class="tool-line"><div role="group" aria-label="逆推模型" class="prompt-models">${models}</div>${whole}<button type="button" class="button primary small" data-prompt-reverse ${idle}>${icon(isBusy ? "loader" : "sparkles", isBusy ? "spinner" : "")}${label}</button></div>${wait}`;
  }

  async function copy(node: CanvasNode) {
    // The reversed text is handed over just for a node without own words.
    const plain = ownPromptOf(node) ? "" : reversedPromptOf(node);
    const { ok } = await canvas.copyPromptWithRefs(node, plain);
    canvas.toast(ok ? "已复制提示词" : "提示词没能复制，请再试一次", ok ? undefined : "alert");
  }

  /** The pictures whose reversal has begun by itself. */
  const begun = new Set<string>();
  const view: ToolbarTool = {
    id: "prompt-view",
    label: "提示词",
    desc: "看这张图是用哪段提示词生成的",
    icon: "file-text",
    place: "more",
    order: 110,
    panel: {
      title: "查看提示词",
      body: (node) => html`${textMarkup(node)}${reversalMarkup(node)}`,
      // It costs something: the agent may show the panel, but not start that.
      opened(node, _, by) {
        // An earlier failure also keeps the reversal from starting by itself; the user then has to
        // press the button.
        const hasWords = ownPromptOf(node) || reversedPromptOf(node);
        if (by !== "user" || hasWords || isFilm(node) || begun.has(node.id) || reversal.of(node).error)
          return;
        // Noted before the answer is there and not taken back, so a run that ends without words or
        // error, as when access is refused, does not start again at the next opening.
        begun.add(node.id);
        void reversal.run(node);
      },
      controls: [
        {
          on: "click",
          control: "[data-prompt-again]",
          run({ node }) {
            canvas.closeImageToolPanel();
            canvas.openGenerationFor(node);
          },
        },
        {
          on: "click",
          control: "[data-prompt-whole]",
          run: ({ node }) => canvas.openImageTool("reverse-prompt", node),
        },
        { on: "click", control: "[data-prompt-copy]", run: ({ node }) => void copy(node) },
        { on: "click", control: "[data-prompt-reverse]", run: ({ node }) => void reversal.run(node) },
        { on: "click", control: "[data-prompt-model]", run: ({ value }) => store(MODEL, value) },
      ],
    },
    price(node) {
      if (ownPromptOf(node)) return "原始提示词 · 不消耗额度";
      if (reversedPromptOf(node)) return "已逆推";
      return reversal.of(node).isBusy ? "正在逆推…" : "逆推使用文本额度";
    },
  };
  // The film's entry shares the panel, price and place of the picture's and differs in id,
  // description and medium. It shares the set of begun reversals and the paid look too.
  const desc = "看这段视频是用哪段提示词生成的";
  canvas.toolbarTools.add(view, { ...view, id: "prompt", desc, on: "film" });
}
