/*
 * Turns the record of a finished stage into the words and HTML of the choice shown at its pause.
 * The wording is picked by `nextStage`, then the record's own labels take over the title and name
 * the stage to go on to. The markup carries data attributes and no handlers, so whoever puts it on
 * the page must bind the clicks.
 */
import { goOnTo, REVISE } from "../../../common/film-sentences";
import { escapeHtml, icon } from "../../markup";
import { countdownBadgeHtml } from "../choice/countdown";
import type { AssistantEntry } from "../records";

/**
 * Keyed by the stage that comes next, not by the one that ended: key 4 tells that 阶段 1 is done.
 */
const TEXTS: Record<number, Omit<StageTexts, "primaryLabel">> = {
  4: {
    doneTitle: "阶段 1 完成：立项 / 大纲 / 逐镜分镜已就绪",
    primaryHint: "以轻量新上下文开始生成三类图片资产",
    secondaryLabel: "微调分镜或台词后再继续",
    secondaryHint: "先修改分镜表、台词或角色/产品锚点",
    reviseText: REVISE.storyboard,
  },
  5: {
    doneTitle: "阶段 2 完成：参考图与关键帧资产已就绪",
    primaryHint: "以轻量新上下文编译视频提示词并提交出片",
    secondaryLabel: "调整参考图或关键帧后再继续",
    secondaryHint: "先重新生成或调整画布上的图片资产",
    reviseText: REVISE.pictures,
  },
};
const OTHER = {
  doneTitle: "本阶段已完成",
  primaryHint: "以轻量新上下文启动下一阶段",
  secondaryLabel: "微调本阶段结果后再继续",
  secondaryHint: "先在下方输入框补充修改意见",
  reviseText: REVISE.stage,
};

export interface StageTexts {
  doneTitle: string;
  primaryLabel: string;
  primaryHint: string;
  secondaryLabel: string;
  secondaryHint: string;
  /** The beginning of what the user wants changed. */
  reviseText: string;
}

/** How a finished stage is told, and what can follow it. */
export function stagePauseOptionsFor(entry: AssistantEntry): StageTexts {
  // A missing `nextStage` becomes NaN, which matches no key and ends at `OTHER`, as an unlisted
  // number does.
  const texts = TEXTS[Number(entry.nextStage)] ?? OTHER;
  return {
    ...texts,
    doneTitle: entry.stageDoneLabel?.trim() || texts.doneTitle,
    primaryLabel: goOnTo(entry.stageLabel),
  };
}

export function chatStagePanelHtml(entry: AssistantEntry): string {
  const texts = stagePauseOptionsFor(entry);
  // `data` and `mark` go in unescaped, so they must stay literals.
  const option = (data: string, label: string, hint: string, mark: string) =>
    `<button type="button" class="choice-option" ${data}><span><strong>${escapeHtml(label)}</strong><small>${escapeHtml(hint)}</small></span><kbd>${mark}</kbd></button>`;
  return (
    `<div class="choice-panel"><header class="choice-head">${icon("check")}<strong>${escapeHtml(texts.doneTitle)}</strong>` +
    `<span class="choice-wait" data-choice-wait>${countdownBadgeHtml(entry)}</span></header><div class="choice-options is-stage">` +
    option("data-stage-resume", texts.primaryLabel, texts.primaryHint, "→") +
    option("data-stage-revise", texts.secondaryLabel, texts.secondaryHint, "✎") +
    `</div></div>`
  );
}
