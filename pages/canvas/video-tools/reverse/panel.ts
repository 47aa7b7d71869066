/*
 * Turns a reverse-prompt result into markup: a row of three tabs and, beneath it, the one that
 * `view.tab` names. What is drawn follows from the result and the `ReverseView`, and no clicks are
 * handled here; buttons carry `data-reverse-*` attributes that say what was asked for. The prompt
 * tab gets its text from `activeReversePromptText`, the second tab explains how the film was made,
 * and the third lists the shots with at most the opened one in detail. Stored pictures get their
 * address from `canvas.mediaAddress`.
 */
import type {
  DnaShot,
  ProductionShare,
  ReversePromptResult,
} from "../../../../common/records/reverse-prompt";
import { html, icon, type Markup } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { options } from "../../generation/card/sheet";
import { activeReversePromptText, type PromptChoice, SUMMARY_ROWS } from "./texts";

/** How a result is looked at; not part of the document. */
export interface ReverseView extends PromptChoice {
  tab: "prompt" | "how" | "shots";
  /**
   * Compared with `shot.index`, not with a place in the array; a number that no shot carries
   * leaves all of them closed.
   */
  openShot: number;
  /** The settings are shown although there is a result. */
  isConfiguring: boolean;
}

const MIX_COLOURS: Record<string, string> = {
  live_action: "#1D9E75",
  ai_video: "#7F77DD",
  avatar: "#D4537E",
  cg_3d: "#378ADD",
  code_render: "#BA7517",
  screen_capture: "#888780",
  still_motion: "#639922",
  static_hold: "#A8A69C",
  anim_2d: "#D85A30",
  stop_motion: "#993556",
  film_footage: "#185FA5",
};
/**
 * A label without an entry falls back to grey. The bar and the legend both ask here, so their
 * colours agree.
 */
const colourOf = (label: string) => MIX_COLOURS[label] ?? "#B4B2A9";

const FORMATS = [
  { value: "h3", label: "H3 成片词" },
  { value: "seedance", label: "通用分镜词" },
  { value: "i2v", label: "首帧 + I2V" },
];
/**
 * Looked up by `h3Mode` when the format is `h3` and by the format otherwise, so a new format or
 * mode needs an entry here.
 */
const NOTES = {
  ref: "已按 MiniMax H3 官方 Ref2VA 六字段编译，保留声场、环境微动与正向无字幕约束，可点「一键做同款」自动挂首帧。",
  t2v: "已按 MiniMax H3 官方 T2VA 三字段编译，不依赖参考图即可直接文生视频。",
  seedance: "通用中文时间戳分镜格式，适配即梦 Seedance 2.0、可灵、Sora、Veo 等模型。",
  i2v: "拆成「首帧生图词」+「图生视频 I2V 运动词」，适合先画同款构图首帧再转视频。",
};

const percent = (share: number) => `${Math.round(share * 100)}%`;

/** How much of a film was made in which way. */
export function reverseMixBar(mix: ProductionShare[]): Markup {
  // A ratio that is missing or no number counts as 0.
  const ratio = ({ ratio }: ProductionShare) => Number(ratio) || 0;
  // Widths are scaled by the sum, so the parts fill the bar: shares of 0.5 and 0.3 become 62.50%
  // and 37.50% wide, while their titles still say 50% and 30%. The `|| 1` prevents a division by 0
  // when there are no shares or all are 0.
  const total = mix.reduce((sum, one) => sum + ratio(one), 0) || 1;
  const parts = mix.map((one) => {
    const width = ((ratio(one) / total) * 100).toFixed(2);
    const title = `${one.labelZh} ${percent(ratio(one))}`;
    return html`<i style="width:${width}%;background:${colourOf(one.label)}" title="${title}"></i>`;
  });
  return html`<div class="film-mix">${parts}</div>`;
}

/**
 * `what` names the text to copy: `active`, `firstFrame`, `i2v`, or a shot such as `shot-2`.
 */
const copyButton = (what: string, label: string) =>
  html`<button type="button" class="button quiet small" data-reverse-copy="${what}">${icon("copy")}${label}</button>`;
const textBox = (label: string, text: string, rows: number) =>
  html`<textarea class="input" readonly rows="${rows}" aria-label="${label}">${text}</textarea>`;

function promptTab(result: ReversePromptResult, view: ReverseView): Markup {
  const { format, h3Mode } = view;
  const { prompts, firstFrameUrl, credits } = result;
  const note = NOTES[format === "h3" ? h3Mode : format];
  // Null leaves the cost out; 0 is a known cost and is shown.
  const cost = credits === null ? "" : ` · 本次消耗 ${credits} 积分`;
  const formats = html`<div class="tool-line">${options("提示词格式", "data-reverse-format", format, FORMATS)}${copyButton("active", "复制提示词")}</div>`;
  const foot = html`<p class="tool-hint">${note}${cost}</p>`;
  // This format has two prompts for two separate steps, so each gets its own box and copy button
  // and the method returns early.
  if (format === "i2v") {
    const part = (label: string, what: "firstFrame" | "i2v", copy: string) =>
      html`<div class="tool-line"><span>${label}</span>${copyButton(what, copy)}</div>${textBox(label, prompts[what], 4)}`;
    return html`${formats}${part("① 首帧生图提示词", "firstFrame", "复制首帧词")}${part("② 图生视频（I2V）运动提示词", "i2v", "复制运动词")}${foot}`;
  }
  // The mode that needs a first frame is disabled when the result has none. The pressed state
  // follows `h3Mode` all the same.
  const mode = (id: string, label: string, isOff = false) =>
    html`<button type="button" class="choice" data-reverse-mode="${id}" aria-pressed="${id === h3Mode}" ${isOff ? "disabled" : ""}>${label}</button>`;
  const modes =
    format === "h3"
      ? html`<div class="choices" role="group" aria-label="首帧">${mode("ref", "带首帧 @图1（六字段）", !firstFrameUrl)}${mode("t2v", "纯文本直出（三字段）")}</div>`
      : "";
  // The heading counts this text by `length`, which is in UTF-16 units, so an emoji counts as two
  // or more.
  const text = activeReversePromptText(result, view);
  const h3 = h3Mode === "ref" ? "H3 Ref2VA 六字段" : "H3 T2VA 三字段";
  const heading = format === "h3" ? h3 : "时间戳分镜提示词";
  return html`${formats}${modes}<div class="tool-line"><span>${heading} · ${text.length} 字</span></div>${textBox(heading, text, 9)}${foot}`;
}

function howTab(
  canvas: Canvas,
  { forensics, summary, meta, shots, motionStoryboardUrl }: ReversePromptResult,
) {
  // `forensics` can be null; the bar and its legend are then left out together.
  const mix = forensics?.mix ?? [];
  const legend = mix.map(
    ({ label, labelZh, ratio }) =>
      html`<span><i style="background:${colourOf(label)}"></i>${labelZh} ${percent(ratio)}</span>`,
  );
  const facts = [
    `${(meta.durationSec || 0).toFixed(1)}s`,
    meta.ratio || "9:16",
    `${shots.length} 镜`,
    meta.hasAudio ? "含音轨" : "无音轨",
  ];
  // Fields that are missing or hold nothing but spaces get no row, so the list varies in length
  // from film to film.
  const rows = SUMMARY_ROWS.filter(([field]) => summary[field]?.trim()).map(
    ([field, label]) => html`<dt>${label}</dt><dd>${summary[field]}</dd>`,
  );
  const cut = meta.truncated
    ? html`<p class="notice">原片超过 60 秒，本次已取前 60 秒高密度核心段落拆解。</p>`
    : "";
  const motion = motionStoryboardUrl
    ? html`<details><summary>查看剪辑·运镜·轨迹视觉叠画图（青=相机 / 橙紫=前景轨迹）</summary><img src="${canvas.mediaAddress(motionStoryboardUrl)}" alt="运动轨迹叠画图" /></details>`
    : "";
  const shares = mix.length > 0 ? html`${reverseMixBar(mix)}<div class="film-legend">${legend}</div>` : "";
  return html`${shares}<strong>${summary.verdict}</strong><p class="tool-hint">${facts.join(" · ")}</p>${cut}${motion}<dl class="film-facts">${rows}</dl>`;
}

function shotDetail(canvas: Canvas, shot: DnaShot): Markup {
  const camera = shot.cameraPrimitiveZh ? `（${shot.cameraPrimitiveZh}）` : "";
  // Movement, action and surroundings show a dash when empty; the other entries may come out false
  // or empty and are filtered away. The first shot has no transition line, since no shot comes
  // before it.
  const lines = [
    `运镜：${shot.cameraMovement || "—"}${camera}`,
    shot.index > 1 && shot.transitionLabel && `入画转场：${shot.transitionLabel}`,
    `动作：${shot.subjectAction || "—"}`,
    ...(shot.trajectories ?? []).map(({ id, description }) => `轨迹 ${id}：${description}`),
    `环境：${shot.environmentMotion || "—"}`,
    shot.lightingMood && `光影：${shot.lightingMood}`,
    shot.spoken && `台词：“${shot.spoken}”`,
  ].filter(Boolean);
  const flow = shot.motionThumbUrl
    ? html`<figure><img src="${canvas.mediaAddress(shot.motionThumbUrl)}" alt="" /><figcaption>光流叠画帧（青=运镜 / 橙紫=轨迹）</figcaption></figure>`
    : "";
  const copy = shot.singleShotPrompt ? copyButton(`shot-${shot.index}`, "复制单镜提示词") : "";
  return html`<div class="film-shot-detail">${lines.map((line) => html`<p>${line}</p>`)}${flow}${copy}</div>`;
}

function shotsTab(canvas: Canvas, { shots }: ReversePromptResult, { openShot }: ReverseView): Markup {
  const row = (shot: DnaShot) => {
    const isOpen = shot.index === openShot;
    const thumb = shot.thumbUrl
      ? html`<img src="${canvas.mediaAddress(shot.thumbUrl)}" alt="" />`
      : html`<i></i>`;
    // The short name of a camera move is preferred here, with the longer description as a
    // fallback; `shotDetail` shows both.
    const facts = [
      shot.clock,
      shot.index > 1 && shot.transitionLabel,
      shot.shotSize || "镜头",
      shot.cameraPrimitiveZh || shot.cameraMovement,
    ];
    // The detail follows the button and is not put inside it, because it may hold a copy button
    // and HTML allows no button within another.
    return html`<button type="button" class="film-shot" data-key="${shot.index}" data-reverse-shot="${shot.index}" aria-expanded="${isOpen}">${thumb}<span><strong>#${shot.index}</strong> ${facts.filter(Boolean).join(" · ")}<small>${shot.subjectAction}</small></span></button>${isOpen ? shotDetail(canvas, shot) : ""}`;
  };
  return html`${shots.map(row)}`;
}

export function reverseResultMarkup(canvas: Canvas, result: ReversePromptResult, view: ReverseView): Markup {
  const tab = (id: ReverseView["tab"], label: string) =>
    html`<button type="button" data-reverse-tab="${id}" aria-pressed="${id === view.tab}">${label}</button>`;
  // Functions, not finished markup, so that the chosen tab alone is built.
  const body = {
    prompt: () => promptTab(result, view),
    how: () => howTab(canvas, result),
    shots: () => shotsTab(canvas, result, view),
  }[view.tab]();
  return html`<div class="tool-line"><div class="tabs" role="group" aria-label="结果">${tab("prompt", "反推提示词")}${tab("how", "怎么做的")}${tab("shots", `逐镜拆解 ${result.shots.length}`)}</div><span><button type="button" class="button quiet small" data-reverse-place>铺到画布</button><button type="button" class="button quiet small" data-reverse-again>重设</button></span></div>${body}`;
}
