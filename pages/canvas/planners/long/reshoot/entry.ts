/*
 * Asks how much of a source film is to be made anew and opens the dialog that starts the planning.
 * `openLongformDuration` turns a node away step by step before it reads the source, then gathers
 * source, model and length in one `Reshoot`. That object is shared state: the length control
 * writes `target` into it, the redraw renders from it, and the confirm button passes the same
 * object to `startLongformPlan`.
 */
import {
  longformEstimate,
  longformModelFor,
  longformSegmentMax,
} from "../../../../../common/models/segment-models";
import { longformClock } from "../../../../../common/seconds";
import { clamp } from "../../../../../common/values";
import { escapeHtml } from "../../../../markup";
import { onPress } from "../../../../shell/dialog-parts";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { mayInterrupt, paragraph } from "../../dialog";
import { holdSource } from "../../group-work";
import { readSource } from "../../plan/source";
import { factList, footer, type LengthRange, lengthControl, onLength } from "../controls";
import { openLongfilmSetup } from "../film/setup";
import { openDraftDialog, opensWaitingPlan, showsExistingGroup } from "../planning";
import type { Earlier, Reshoot } from "./layout";
import { RESHOOT_TITLE, startLongformPlan } from "./panel";

/* Asks how much of a long film is to be shot anew. */

const LONGFORM_PRESETS = [30, 60, 120, 180, 300, 600];
const SHORTEST = 15;

/**
 * Rounds up, so that the last fraction of a second can be chosen too: 47.3 seconds give 48, and
 * 700 are cut to 600.
 */
const longformTargetMax = (seconds: number) => Math.min(600, Math.ceil(seconds));

/**
 * A source of 100.2 seconds has a `maxTarget` of 101, which gives a range of 15 to 101 with the
 * presets 30 and 60. At 12.4 seconds `min` and `max` are both 13 and no preset is left.
 */
const rangeOf = ({ maxTarget }: Reshoot): LengthRange => ({
  // A shorter source is shot anew as a whole.
  min: Math.min(SHORTEST, maxTarget),
  max: maxTarget,
  presets: LONGFORM_PRESETS.filter((seconds) => seconds <= maxTarget),
  mostMinutes: 10,
});

/**
 * Takes its numbers from `reshoot` on each call, so a redraw after a new `target` shows a new
 * count, average and waiting time.
 */
function renderLongformDuration(reshoot: Reshoot): string {
  const { info, target, modelId, label, noRefVideo } = reshoot;
  const { count, avgSeconds, modelMax } = longformEstimate(target, modelId);
  const longest = longformSegmentMax(modelId);
  const model = noRefVideo
    ? "当前没有能带参考视频的模型，切片不会挂到分段上（纯分镜重拍）。"
    : `分段模型：${label}（长视频统一用这一档，单条上限 ${modelMax} 秒，分镜按 4–${longest} 秒规划；带 1 段原片画面作动作参考）。`;
  return [
    paragraph(
      `原片 ${longformClock(info.duration)} · 单镜 4–${longest} 秒：切点取画面切换（本机 ffmpeg 检测），没有画面切点才退到台词气口，逐段并发生成后再缝回一条。`,
    ),
    lengthControl(target, rangeOf(reshoot)),
    factList([
      `<b>${count}</b> 段 · 每段约 ${avgSeconds}s（单镜 4–${longest}s；有画面切点就按切点断，最多 ${longest}s 一刀）`,
      `${count} 个任务并发 · 预估 ${count <= 4 ? "1–3" : count <= 16 ? "2–5" : "4–10"} 分钟出片`,
      "分段生成使用视频额度。",
      "「切分镜」要听台词、看画面、排分段，这三步按次扣费。",
    ]),
    `<p class="plan-note">检测到长视频需求：先看画面再下刀——切点优先落在原片真实的镜头切换处，没有切点时才用台词气口，不会把一句话从中间劈开；单镜最短 4 秒、最长 ${longest} 秒。成片会贴回原片整条母带音轨，分段自带的音频一律丢弃。<br />${escapeHtml(model)}</p>`,
    footer("下一步：确认切点与台词", "longformNext", "切分镜"),
  ].join("");
}

/** Answers what the dialog shows, when it has opened. */
export async function openLongformDuration(canvas: Canvas, node: CanvasNode, earlier: Earlier = {}) {
  // Undefined tells the caller that this dialog did not open, also where another dialog or a toast
  // came instead.
  if (node.type !== "video") return undefined;
  if (!node.src) {
    const { prompt, ref } = canvas.longfilmSourceOf(node);
    if (prompt || ref) return void (await openLongfilmSetup(canvas, node));
    return void canvas.toast("先在节点里写一句要拍什么，再用「长片」拆成分镜", "alert");
  }
  if (!canvas.bridge) return void canvas.toast("长视频要在桌面版里用：切片和缝合都靠本机 ffmpeg", "alert");
  // A re-plan names the group it replaces, so finding that group on the canvas must not end it
  // here.
  if (!earlier.replacesGroupId && showsExistingGroup(canvas, node, "长视频分段")) return undefined;
  if (opensWaitingPlan(canvas, { ...earlier, node })) return undefined;

  // Marked before the wait, so that `mayInterrupt` can compare it with the project that is open
  // once the source has been read.
  const project = canvas.projectMark();
  const source = await holdSource(canvas, node, "读原片…", () => readSource(canvas, node, project));
  if (!source || !mayInterrupt(canvas, project)) return undefined;
  const { duration } = source.info;
  if (duration < 8)
    return void canvas.toast(
      `原片只有 ${Math.round(duration)} 秒，还不到模型单次上限，直接用「生成」就行`,
      "alert",
    );

  const maxTarget = longformTargetMax(duration);
  // The proposal is the nearest multiple of five: 47.3 seconds give 45, within the bounds of 30
  // and 48.
  const target = clamp(5 * Math.round(duration / 5), 30, maxTarget);
  // Later spreads win: what a re-plan hands on in `earlier` goes over the source and the model,
  // and the three fields after it over everything.
  const reshoot: Reshoot = {
    ...source,
    ...longformModelFor(canvas.scene, node),
    ...earlier,
    node,
    target,
    maxTarget,
  };
  const dialog = openDraftDialog(canvas, RESHOOT_TITLE, "clock", "longformBody", () =>
    renderLongformDuration(reshoot),
  );
  if (!dialog) return undefined;
  // `target` has to be set before the redraw, since the body is rendered from `reshoot` and not
  // from `seconds`.
  onLength(dialog.body, rangeOf(reshoot), (seconds) => {
    reshoot.target = seconds;
    dialog.redraw();
  });
  onPress(dialog.body, "data-long-next", () => {
    canvas.ui.closeModal();
    return startLongformPlan(canvas, reshoot);
  });
  return reshoot;
}
