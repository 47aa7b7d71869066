/*
 * Assembles the studio page: the segments of the current group, the other saved segments, the
 * stage being worked on and the list of submitted videos. One table of stages supplies both the
 * step switcher and the function that draws the chosen stage. Sections with nothing to show give
 * false instead of markup. Review states come from the desk, while the state of a video comes from
 * its job.
 */
import { html, icon, served } from "../../../html";
import { badge, button, removeButton, switches } from "../../controls";
import { REWRITE, type ReviewState } from "../desk";
import type { VideoJob } from "../jobs";
import { adaptedOf, placeOf, type Segment } from "../segment";
import { generateStage } from "./generate";
import { productStage } from "./product";
import { scriptStage } from "./script";
import type { StudioView } from "./view";

/**
 * The keys are the values of `data.stage`, and their order gives the step numbers: product is 1,
 * script 2, generate 3.
 */
export const STAGES = {
  product: { label: "商品资料", markup: productStage },
  script: { label: "分镜脚本", markup: scriptStage },
  generate: { label: "预览与生成", markup: generateStage },
};
/**
 * Typed by `ReviewState`, so a newly added state does not compile until it has a look here.
 */
const STATE_LOOKS: Record<ReviewState, string> = { 已提交: "accent", 查看提示词: "warning", 待优化: "" };
/**
 * Keyed by plain strings, so a state not listed here is possible; `jobMarkup` then shows it as
 * being generated, with no special look.
 */
const JOB_STATES: Record<string, [string, string?]> = {
  submitting: ["正在提交"],
  queued: ["排队中"],
  succeeded: ["已完成", "accent"],
  failed: ["失败", "danger"],
};

function titleOf({ data }: Segment): string {
  const { template, productName } = data;
  // `||` passes over empty titles as well as missing ones.
  return adaptedOf(data)?.title || template?.titleZh || template?.title || productName || "自由创作的一段";
}

function groupMarkup({ desk }: StudioView) {
  const group = desk.group().map((segment) => ({ segment, state: desk.reviewStateOf(segment) }));
  if (group.length === 0) return false;
  const waiting = group.filter(({ state }) => state === "待优化").length;
  // The stored index starts at 0, so index 2 is shown as segment 3. A segment without a source
  // part is shown as segment 1.
  const choices = group.map(
    ({ segment: { id, data }, state }) =>
      html`<button class="choice" type="button" data-key="${id}" data-act="segment" data-value="${id}" aria-pressed="${id === desk.state.current.id}">第 ${(data.sourceSegment?.index ?? 0) + 1} 段 · ${data.videoSeconds} 秒${badge(state, STATE_LOOKS[state])}</button>`,
  );
  const unwritten = desk.unwritten();
  // While segments wait, the label gives their number and the unwritten message stands beside the
  // button. With none waiting the message moves into the label, so it does not appear twice.
  const label =
    waiting > 0 ? `优化全部待审段（${waiting} 段，使用文本额度）` : unwritten || "各段提示词已就绪";
  return html`<div class="viral-row" data-key="group">${choices}${button(label, "batch", { look: "quiet small", disabled: waiting === 0, busy: desk.isBusy("batch") })}${waiting > 0 && unwritten && html`<span class="field-hint">${unwritten}。${REWRITE}</span>`}</div>`;
}

function othersMarkup({ desk }: StudioView) {
  const rows = desk.others().map((segment) => {
    const { id, data } = segment;
    const state = desk.reviewStateOf(segment);
    return html`<span class="viral-row" data-key="${id}">${button(html`${titleOf(segment)}${placeOf(data)}${state === "已提交" && badge(state, "accent")}`, "segment", { value: id, look: "small" })}${removeButton("删除这一段", "removeSegment", id)}</span>`;
  });
  // `reverse` works in place, but on the array that `map` has just made, so the desk's own list
  // keeps its order. The last of the other segments comes first.
  return (
    rows.length > 0 &&
    html`<details class="viral-more"><summary>其他视频段（${rows.length}）</summary><div class="viral-row">${rows.reverse()}</div></details>`
  );
}

function jobMarkup({ id, title, modelLabel, resolution, seconds, state, videoUrl, error }: VideoJob) {
  const [label, look] = JOB_STATES[state] ?? ["生成中"];
  // Used only while there is no video URL. A URL wins over the state, so a job that has one shows
  // the player whatever its state says.
  const waiting = html`<div class="viral-player">${state === "failed" ? icon("alert") : icon("loader", "spinner")}</div>`;
  return html`<li class="viral-job card" data-key="${id}">
    ${videoUrl ? html`<video class="viral-player" src="${served(videoUrl)}" controls playsinline preload="metadata"></video>` : waiting}
    <div class="viral-heading"><strong>${title}</strong>${badge(label, look)}</div>
    <p class="field-hint">${modelLabel} · ${resolution} · ${seconds} 秒</p>
    ${error && html`<p class="field-error">${error}</p>`}
    ${!!videoUrl && button("去发布", "publish", { value: id, look: "small" })}
  </li>`;
}

export function studioMarkup(view: StudioView) {
  const { data, desk, jobs } = view;
  // An unknown stage falls back to the product stage.
  const stage = STAGES[data.stage] ?? STAGES.product;
  const steps = Object.entries(STAGES).map(([name, { label }], at) => [name, `${at + 1}  ${label}`] as const);
  // The stage's key joins segment id and stage name, so it changes when either of them does.
  return html`${groupMarkup(view)}${othersMarkup(view)}
    <div class="viral-heading">
      <h2 id="viralStageTitle" tabindex="-1">${stage.label}<small>${titleOf(desk.state.current)}</small></h2>
      ${switches("制作步骤", "stage", steps, data.stage, { id: "viralStages" })}
    </div>
    <div class="viral-stage" data-key="${desk.state.current.id} ${data.stage}">${stage.markup(view)}</div>
    ${jobs.length > 0 && html`<section class="viral-stack" id="viralStudioJobs" tabindex="-1"><h2>已提交的视频</h2><ul class="viral-cards">${jobs.map(jobMarkup)}</ul></section>`}`;
}
