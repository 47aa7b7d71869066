/*
 * Turns a flow and its draft into the panel's HTML, as one string; nothing here reads the page or
 * changes the draft. planPanelMarkup asks the flow for its optional rows, puts them between the
 * head, the cut track, the cards and the foot, and wraps what is not empty in a `plan-…` block.
 * The `data-plan-…` attributes written here are what the panel's listeners look for, so both sides
 * must change together. While a cut is dragged, the shots away from it become empty `data-own`
 * elements, which leave what is on the page alone.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import { BOUNDARY_LABEL } from "../../../../common/planning/long/boundaries";
import { canChangeShotCount, type DraftShot, type PlanDraft } from "../../../../common/planning/plan-draft";
import { escapeHtml, type IconName, icon } from "../../../markup";
import { chip } from "../bar";
import type { PlanFlow } from "./flow";

const STRATEGY_LABELS: Record<string, string> = {
  scene: "切点取自画面切换",
  pause: "切点取自台词气口",
  sentence: "切点取自语义分段",
  segment: "切点取自语义分段",
  word: "只有词边界，可能切在句中",
  single: "整条一次生成（画面上没有切点）",
  event: "切点取自内容断点",
  "model-limit": "切点按模型上限",
  "events+model-limit": "内容断点 + 模型上限",
  rebalanced: "尾段太短，已对半重分",
  "multi-shot": "段内含剪辑点",
  gemini: "分段由 gemini 排定",
};
/**
 * A strategy without an entry above, "even" among them, is told as cut evenly by seconds. A new
 * strategy therefore needs its own label, or the head says something untrue.
 */
const planStrategyLabel = (strategy: string) => STRATEGY_LABELS[strategy] ?? "没有台词，按秒数均分";

/**
 * Silence is asked first, since a shot without a line has no pace to judge. `drift` is a fraction:
 * with `warn` set, 0.234 reads "偏快 23%" and -0.3 reads "偏慢 30%".
 */
function replicateShotBadge({ cpm, warn, drift }: DraftShot): string {
  if (cpm === 0) return chip("无台词");
  if (!warn) return chip("贴合", { tone: "accent" });
  return chip(`${drift > 0 ? "偏快" : "偏慢"} ${Math.abs(Math.round(drift * 100))}%`, { tone: "warning" });
}

export interface PanelView {
  /** The shots whose description is unfolded. */
  unfolded: Set<number>;
  /** While a cut is dragged, only the two shots beside it are drawn anew. */
  draggedCut?: number;
}

/**
 * Cut n lies between shots n and n + 1, so dragging cut 1 redraws shots 1 and 2. The test is
 * against undefined because 0 is a cut too.
 */
const isUnchanged = ({ draggedCut }: PanelView, at: number) =>
  draggedCut !== undefined && at !== draggedCut && at !== draggedCut + 1;

function head({ draft, unit, lengthName = "原片" }: PlanFlow): string {
  const { plan, guardSeconds, maxSeconds, baselineCpm } = draft;
  return [
    chip(`${lengthName} ${replicateTimeLabel(plan.total)}`),
    chip(`${plan.shots.length} ${unit} · 每${unit} ${guardSeconds}–${maxSeconds}s`),
    baselineCpm ? chip(`语速基线 ${baselineCpm} 字/分`) : "",
    chip(planStrategyLabel(plan.strategy), { tone: plan.strategy !== "even" && "accent" }),
  ].join("");
}

function track(shots: DraftShot[], view: PanelView): string {
  const bars = shots.map(({ span, text, warn }, at) => {
    // The handle in front of a bar moves the cut before it: three shots have handles 0 and 1, and
    // the first bar has none. It is written for unchanged bars too, so the row of elements stays
    // the same during a drag.
    const handle = at > 0 ? `<i class="plan-cut" data-plan-cut="${at - 1}" title="拖动调整这一刀"></i>` : "";
    if (isUnchanged(view, at)) return `${handle}<div class="plan-bar" data-own></div>`;
    const name = `${String(at + 1).padStart(2, "0")} · ${span}s`;
    // Widths follow the seconds, but a shot shorter than 0.4 s counts as 0.4, so that its bar does
    // not vanish.
    return `${handle}<div class="plan-bar${warn ? " is-off" : ""}" style="flex-grow:${Math.max(span, 0.4)}"><b>${name}</b><span>${escapeHtml(text || "（无台词）")}</span></div>`;
  });
  return `<div class="plan-scroll"><div class="plan-track" style="--shots:${shots.length}">${bars.join("")}</div></div>`;
}

function hint({ multiShot, plan: { strategy }, guardSeconds, maxSeconds }: PlanDraft): string {
  // This comes before the strategies because fixed cuts cannot be dragged, whatever the strategy
  // was.
  if (multiShot) {
    return "段内含剪辑点：段边界由单次生成上限决定（不再是事件），段内的刀仍来自事件时间线；切点不能拖，要自己调请切回「每个剪辑点单独生成」";
  }
  if (strategy === "even") return "没有逐字时间戳，切点是均分的，直接拖竖条调";
  if (strategy === "scene") return `竖条 = 原片画面切点（本机 ffmpeg 检测），可拖；单镜 4–${maxSeconds}s`;
  const kind = strategy === "pause" ? "台词气口" : "内容断点";
  return `竖条 = ${kind}，可拖；单镜 ${guardSeconds}–${maxSeconds}s，段落卡里改台词语速会实时重算`;
}

function card(shot: DraftShot, at: number, view: PanelView): string {
  if (isUnchanged(view, at)) return '<section class="plan-card" data-own></section>';
  const { span, chars, cpm, cutLabel, cuts = [], prompt } = shot;
  const inner = cuts.map((cut) => replicateTimeLabel(cut.at)).join("、");
  const figures = [
    `<b>段 ${at + 1}</b><span>${span}s</span><span>${chars} 字</span><span>${cpm ? `${cpm} 字/分` : "—"}</span>`,
    cutLabel && cutLabel !== BOUNDARY_LABEL.end ? chip(`切点：${cutLabel}`, { title: "这一刀凭什么切" }) : "",
    inner && chip(`段内 ${cuts.length} 刀 · ${inner}`, { title: "这一条生成里要保留的段内剪辑点" }),
    replicateShotBadge(shot),
    `<time>${replicateTimeLabel(shot.start)} → ${replicateTimeLabel(shot.end)}</time>`,
  ];
  // An emptied description keeps its box while it is open.
  const isOpen = view.unfolded.has(at);
  const description =
    prompt || isOpen
      ? `<details data-plan-fold="${at}"${isOpen ? " open" : ""}><summary>画面描述（生成时交给模型）</summary><textarea class="input" rows="3" data-plan-prompt="${at}" aria-label="段 ${at + 1} 画面描述">${escapeHtml(prompt)}</textarea></details>`
      : "";
  return `<section class="plan-card${shot.warn ? " is-off" : ""}"><header>${figures.join("")}</header><textarea class="input" rows="2" data-plan-line="${at}" aria-label="段 ${at + 1} 台词" placeholder="这一段要念的话">${escapeHtml(shot.text)}</textarea>${description}</section>`;
}

function foot(flow: PlanFlow, isBlocked: boolean): string {
  const { draft, unit } = flow;
  const count = `${draft.plan.shots.length} ${unit}`;
  // The delta goes into the attribute and comes back to the panel as text when the button is
  // pressed.
  const step = (delta: number, sign: IconName, name: string) =>
    `<button type="button" class="icon-button small" data-plan-count="${delta}" aria-label="${name}一${unit}"${canChangeShotCount(draft, delta) ? "" : " disabled"}>${icon(sign)}</button>`;
  const why = draft.multiShot
    ? ' title="段内含剪辑点时，段数由容量装箱决定；要手动增减请先切回「每个剪辑点单独生成」"'
    : "";
  return (
    `<div class="plan-stepper"${why}>${step(-1, "minus", "减少")}<span>${count}</span>${step(1, "plus", "增加")}</div>` +
    `<small>${escapeHtml(flow.cost)}</small><button type="button" class="button" data-close-modal>取消</button>` +
    `<button type="button" class="button primary" data-plan-confirm${isBlocked ? " disabled" : ""}>${escapeHtml(flow.confirmLabel?.() ?? `铺到画布 · ${count}`)}</button>`
  );
}

/** How the film was cut stands in the head: without a line, the cuts may still be the picture's. */
export const noteOf = ({ note }: Pick<PlanFlow, "note">) =>
  note.replace(/，这一段按秒数切| · 消耗 [\d,.]+ 积分$/g, "");

export function planPanelMarkup(flow: PlanFlow, view: PanelView): string {
  const { shots } = flow.draft.plan;
  // Asked once for each drawing, because the answer feeds both the row below the shots and the
  // confirm button.
  const check = flow.check?.();
  // The order of the keys is the order on the panel, and each key becomes a class name. The flow's
  // controls, remarks and check go in as markup, so the flow has to escape its own text; the note
  // is plain text and is escaped here.
  const parts = {
    head: head(flow),
    controls: flow.controls?.(),
    note: escapeHtml(noteOf(flow)),
    remarks: flow.remarks?.(),
    cuts: `${track(shots, view)}<small>${hint(flow.draft)}</small>`,
    cards: shots.map((shot, at) => card(shot, at, view)).join(""),
    check: check?.markup,
    foot: foot(flow, check?.isBlocked ?? false),
  };
  return Object.entries(parts)
    .map(([name, markup]) => (markup ? `<div class="plan-${name}">${markup}</div>` : ""))
    .join("");
}
