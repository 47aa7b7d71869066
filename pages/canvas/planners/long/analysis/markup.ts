/*
 * Builds the HTML of a film's analysis and of the check before generation, as strings for a panel
 * to insert. `longformAnalysisMarkup` turns a study and its plan into a fold with a row per event,
 * and `longformPreflightMarkup` turns a check into a list, followed by a checkbox where consent is
 * needed. `onAcceptance` listens for that checkbox on the panel's body, not on the box, so it
 * keeps working when the markup inside is drawn again.
 */
import { BOUNDARY_LABEL } from "../../../../../common/planning/long/boundaries";
import type { ContentEvent } from "../../../../../common/planning/long/events";
import type { PlanCheck } from "../../../../../common/planning/long/plan-check";
import { needsAcknowledgement } from "../../../../../common/planning/long/preflight";
import { longformClock } from "../../../../../common/seconds";
import { sum } from "../../../../../common/values";
import { escapeHtml } from "../../../../markup";
import { chip } from "../../bar";
import type { ClipAnalysis, ClipStudy } from "./analyze";

/* The analysis and the check, as both plan panels show them. */

export const checkLine = (level: "ok" | "info" | "warn" | "error", text: string) =>
  `<li data-level="${level}">${escapeHtml(text)}</li>`;

/**
 * A hard boundary with a cut among its kinds gets the accent tone, another hard one danger and a
 * soft one warning; other levels get no tone. Without a label there is no chip.
 */
function eventRow({ start, end, title, boundary: { level, kinds, label } }: ContentEvent): string {
  // An edit of the source reads apart from a turn of its story.
  const tone =
    level === "hard" ? (kinds.includes("cut") ? "accent" : "danger") : level === "soft" && "warning";
  return `<li><time>${longformClock(start)}–${longformClock(end)}</time><span>${escapeHtml(title)}</span>${label ? chip(label, { tone }) : ""}</li>`;
}

/** The fold stays as the user left it; what it says follows the plan. */
export function longformAnalysisMarkup(
  { analysis, events }: ClipStudy,
  plan: { shots: { cutLabel?: string; cuts?: unknown[] }[]; notes?: string[] },
  body: HTMLElement | null,
): string {
  if (events.length === 0) return "";
  const { mode, hasWords, windows, frames } = analysis;
  // The label of the film's end is left out, since the last shot stops there without a choice of
  // where to cut.
  const labels = plan.shots.flatMap(({ cutLabel }) =>
    cutLabel && cutLabel !== BOUNDARY_LABEL.end ? cutLabel : [],
  );
  // Counted in order of first appearance: the labels A, B, A give "2 处A" and "1 处B".
  const counted = [...new Set(labels)].map(
    (label) => `${labels.filter((one) => one === label).length} 处${label}`,
  );
  // Cuts inside a shot, told separately from the labels above, which stand for the cuts between
  // shots.
  const inner = sum(plan.shots.map(({ cuts }) => cuts?.length ?? 0));
  // Without picture samples the scene cuts take the place of the pictures as a basis; speech is
  // named only if there are words.
  const basis = mode === "visual" ? ["画面", hasWords && "台词"] : [hasWords && "台词", "镜头切换"];
  const title = [
    `整片分析 · ${events.length} 个事件`,
    counted.length > 0 && `生成分段：${counted.join(" · ")}`,
    inner > 0 && `段内剪辑点 ${inner}`,
    frames > 0 ? `看了 ${windows} 段 / ${frames} 帧` : windows > 0 && "画面没看成",
    `依据：${basis.filter(Boolean).join(" + ")}`,
  ];
  // Reads the fold that is on the page now, so this must run before the body is replaced. On the
  // first drawing there is none, and the fold opens for up to 4 events and stays closed from 5.
  const isOpen = body?.querySelector<HTMLDetailsElement>(".long-analysis")?.open ?? events.length <= 4;
  const notes = escapeHtml(plan.notes?.slice(0, 3).join("；"));
  return `<details class="long-analysis"${isOpen ? " open" : ""}><summary>${escapeHtml(title.filter(Boolean).join(" · "))}</summary><ul>${events.map(eventRow).join("")}</ul><small>${notes}</small></details>`;
}

/** With the box by which a lesser plan is accepted, where that is needed. */
export function longformPreflightMarkup(
  check: PlanCheck,
  analysis: ClipAnalysis | undefined,
  isAccepted = false,
): string {
  const lines = [
    ...check.errors.map(({ message }) => checkLine("error", message)),
    ...check.warnings.map(({ message }) => checkLine("warn", message)),
    ...check.infos.map(({ message }) => checkLine("info", message)),
  ];
  // The box is drawn again with the whole list, so the caller has to pass the earlier answer in
  // `isAccepted` or the tick is lost.
  const box = needsAcknowledgement(check, analysis)
    ? `<label class="check"><input type="checkbox" data-long-accept${isAccepted ? " checked" : ""} />我知道上面这些是降级方案，仍然按这个计划生成</label>`
    : "";
  // An empty list would look as if no check had been made, so a line says that it passed.
  return `<ul class="long-checks">${lines.join("") || checkLine("ok", "生成前检查通过")}</ul>${box}`;
}

export function onAcceptance(body: HTMLElement, run: (isAccepted: boolean) => void) {
  body.addEventListener("change", ({ target }) => {
    const box = target as HTMLInputElement;
    // Changes of other fields in the panel bubble up to the body as well and are ignored here.
    if (box.matches("[data-long-accept]")) run(box.checked);
  });
}
