/*
 * Studies the chosen part of a source film, has it planned, and describes the plan panel in which
 * the result is checked, changed and confirmed. `startLongformPlan` runs the steps in order, since
 * the study needs what was heard and the planner needs the study. `flowOf` then closes over one
 * `draft`, one `choices` and one `isAccepted`, which the panel's callbacks read and change. A
 * change takes effect on screen only with the `redraw` that follows it.
 */
import { longformSegmentMax } from "../../../../../common/models/segment-models";
import { baselineOf, longformShotsFromPlan } from "../../../../../common/planning/long/panel-shots";
import { longformPreflight, refusalOf, wordsOf } from "../../../../../common/planning/long/preflight";
import type { DraftPlan, PlanDraft } from "../../../../../common/planning/plan-draft";
import { shotLimits } from "../../../../../common/planning/shot-schedule";
import { hundredths } from "../../../../../common/values";
import { onPress } from "../../../../shell/dialog-parts";
import type { Canvas } from "../../../core/canvas";
import { paragraph } from "../../dialog";
import { holdSource } from "../../group-work";
import type { PlanFlow } from "../../plan/flow";
import { openPlanPanel } from "../../plan/panel";
import { replicateListen } from "../../plan/source";
import { type ClipStudy, studyClip } from "../analysis/analyze";
import { longformAnalysisMarkup, longformPreflightMarkup, onAcceptance } from "../analysis/markup";
import { cutStyleRow } from "../controls";
import { offerPlan, wishOf } from "../planning";
import { buildLongformStoryboard, type Reshoot } from "./layout";
import { type Cutting, planOnEvents, planReshoot } from "./planner";

type Plan = DraftPlan & { notes: string[] };
/**
 * Taken from `planReshoot`, so the panel accepts a plan from any of the planner's ways without a
 * type of its own.
 */
type Planned = Awaited<ReturnType<typeof planReshoot>>;

export const RESHOOT_TITLE = "长视频分段";

function flowOf(
  canvas: Canvas,
  reshoot: Reshoot,
  study: ClipStudy,
  cutting: Cutting,
  planned: Planned,
): PlanFlow<Plan> {
  const { node, modelId, info } = reshoot;
  const { analysis, events, words } = study;
  const { duration: total, modelMax } = cutting;
  // Makes the panel's plan from the planner's. `before` holds the shots shown so far and is
  // missing for the first plan.
  const shown = (plan: Planned["plan"], before?: DraftPlan["shots"]): Plan => {
    const { strategy, notes } = plan;
    return { total, strategy, notes, shots: longformShotsFromPlan(plan, words, before) };
  };
  const draft: PlanDraft<Plan> = {
    ...shotLimits(total, 4, modelMax),
    plan: shown(planned.plan),
    baselineCpm: baselineOf(words, total),
    coversSpans: true,
  };
  // Read once from the first plan. It stays as it is when the shots are edited or planned anew, so
  // `preflight` measures later plans against the same words.
  const heard = wordsOf(draft.plan);
  // An object and not a plain variable, as the panel holds it and `build` spreads whatever planner
  // stands in it by then.
  const choices = { planner: planned.planner };
  let isAccepted = false;
  let panel: HTMLElement | null = null;

  // Computed afresh at each call, because `draft.plan` may have been exchanged or edited since the
  // last one.
  const preflight = () =>
    longformPreflight(canvas.scene, {
      node,
      modelId,
      plan: draft.plan,
      heard,
      hasSourceAudio: info.hasAudio,
      mode: "ref",
      source: "ref",
      audioSource: "original",
    });

  /** From the events that there are; it costs nothing. */
  function replanLongformMultiShot(multiShot: boolean) {
    const plan = planOnEvents(events, { ...cutting, multiShot });
    // An unset `multiShot` counts as false, so pressing the style that is in force does nothing. A
    // plan without shots is dropped, which keeps the present one on screen.
    if (plan.shots.length === 0 || multiShot === Boolean(draft.multiShot)) return;
    // `draft` is changed in place, since the flow holds this very object. `shown` runs before the
    // assignment and so still receives the old shots.
    Object.assign(draft, { multiShot, plan: shown(plan, draft.plan.shots) });
    choices.planner = { model: "内置规划器", ok: true, credits: 0 };
    // The tick was given for the old plan's findings and must not carry over to the new plan.
    isAccepted = false;
  }

  return {
    draft,
    film: [reshoot.sourceUrl, total, reshoot.version].join(" "),
    choices,
    title: RESHOOT_TITLE,
    icon: "clock",
    unit: "段",
    lengthName: "长视频",
    note: study.note,
    cost: "生成时使用视频额度",
    remarks() {
      // Read at each drawing, so that the line names the built-in planner after a change of the
      // cut style.
      const { planner } = choices;
      const count = draft.plan.shots.length;
      const outcome = planner.ok ? `排定 ${count} 段` : `没排成（${planner.reason}），已回落内置规划器`;
      return [
        paragraph(
          `并发提交 ${count} 个任务；全部出片后整体缝合，并把原片整条母带音轨贴回去——分段自带的音频一律丢弃。`,
          "plan-note",
        ),
        longformAnalysisMarkup(study, draft.plan, panel),
        paragraph(`生成层：${planner.model} ${outcome}`, "plan-note"),
        cutStyleRow(draft.multiShot, "一条生成里用硬切保留多个剪辑点（H3 支持段内切镜）"),
      ].join("");
    },
    check() {
      const check = preflight();
      return {
        markup: longformPreflightMarkup(check, analysis, isAccepted),
        isBlocked: refusalOf(check, analysis, isAccepted) !== undefined,
      };
    },
    confirmLabel: () => (preflight().ok ? undefined : "先解决上面的问题"),
    listen(body, redraw) {
      // Kept for `remarks`, which passes it to the analysis markup; at a first drawing before this
      // runs it is still null.
      panel = body;
      onAcceptance(body, (isTicked) => {
        isAccepted = isTicked;
        redraw();
      });
      onPress(body, "data-long-cuts", (style) => {
        replanLongformMultiShot(style === "inner");
        redraw();
      });
    },
    // Asks for the same three things as `check`, so the button is held back on the same grounds
    // that the panel shows.
    refusal: () => refusalOf(preflight(), analysis, isAccepted),
    // The check is made once more here, so that the record holds the state of the confirmed plan
    // and not that of the last drawing.
    build: (confirmed) =>
      buildLongformStoryboard(canvas, reshoot, { ...confirmed, ...choices, study, preflight: preflight() }),
  };
}

/** Listens to and looks at as much as will be made, and shows the plan. */
export function startLongformPlan(canvas: Canvas, reshoot: Reshoot) {
  // Read before the long wait, so `offerPlan` gets the wish as it stood when the work began.
  const wish = wishOf(canvas, reshoot.node);
  return holdSource(canvas, reshoot.node, "读原片…", async (work) => {
    const { sourceUrl, info, target, modelId, version = 1 } = reshoot;
    // The target may be rounded up beyond the film's end: 48 chosen for a source of 47.3 seconds
    // plans 47.3. Nothing shorter than one 4-second shot is planned.
    const duration = Math.max(4, hundredths(Math.min(target, info.duration)));
    const heard = await replicateListen(canvas, sourceUrl, { tell: work.tell, seconds: target });
    const study = await studyClip(canvas, sourceUrl, duration, heard, work);
    work.tell("让 gemini 排分段…");
    const cutting = { duration, modelId, modelMax: longformSegmentMax(modelId) };
    const flow = flowOf(canvas, reshoot, study, cutting, await planReshoot(canvas, study, cutting, version));
    // The panel is handed over as a callback, which leaves it to `offerPlan` when it opens.
    offerPlan(canvas, work.project, reshoot, wish, () => openPlanPanel(canvas, work.project, flow));
  });
}
