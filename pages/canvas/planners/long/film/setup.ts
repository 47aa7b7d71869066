import { VIDEO_LONGFILM_MAX_SECONDS } from "../../../../../common/models/catalogue";
import { longfilmKindOf } from "../../../../../common/models/longfilm-quote";
import { USUAL_SOUND } from "../../../../../common/planning/long/records";
import { longfilmScriptSeconds } from "../../../../../common/planning/long/script-rows";
import { spokenLength } from "../../../../../common/prompts/structured-prompt";
import { clamp } from "../../../../../common/values";
import { onPress, whileBusy } from "../../../../shell/dialog-parts";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { mayInterrupt } from "../../dialog";
import { BUSY_TOAST } from "../../group-work";
import { readSource } from "../../plan/source";
import { type LengthRange, onLength } from "../controls";
import { openDraftDialog, opensWaitingPlan, showsExistingGroup } from "../planning";
import { type LongfilmDraft, materialsOf, referenceFilm } from "./draft";
import { isPlainIdea, onOptions } from "./options";
import { startLongfilmPlan } from "./roads";
import { renderLongfilmSetup } from "./setup-markup";

const LONGFILM_MIN_TARGET = 15;
const LONGFILM_PRESETS = [30, 45, 60, 90, 120];
const USUAL_TARGET = 60;

const withinBounds = (seconds: number) =>
  clamp(Math.round(seconds), LONGFILM_MIN_TARGET, VIDEO_LONGFILM_MAX_SECONDS);

/** An idea's film is longer than its node's single take. */
function rangeOf(canvas: Canvas, node: CanvasNode): LengthRange {
  const min = withinBounds(canvas.longfilmNodeRealMax(node) + 1);
  const presets = LONGFILM_PRESETS.filter((seconds) => seconds >= min);
  return { min, max: VIDEO_LONGFILM_MAX_SECONDS, presets, mostMinutes: 2 };
}

/** A shorter text tells what to film, also for a film that is shorter than usual. */
const fillsFilm = ({ told, target }: LongfilmDraft) =>
  longfilmScriptSeconds(spokenLength(told)) >= Math.max(0.75 * USUAL_TARGET, 0.4 * target);

type Ways = (isRead?: boolean) => Partial<LongfilmDraft>;

function openSetupDialog(canvas: Canvas, draft: LongfilmDraft, ways: Ways) {
  const range = rangeOf(canvas, draft.node);
  function set(chosen: Partial<LongfilmDraft>) {
    Object.assign(draft, chosen);
    draft.canBeRead = draft.isText || draft.source === "script" || (isPlainIdea(draft) && fillsFilm(draft));
    const isRead = draft.audioSource === "narration";
    if (draft.canBeRead && isRead !== (draft.source === "script")) Object.assign(draft, ways(isRead));
    if (draft.source === "idea" && draft.target < range.min) draft.target = Math.max(range.min, USUAL_TARGET);
  }
  set({});
  const dialog = openDraftDialog(canvas, "长片 · 分段生成", "film", "longfilmBody", () =>
    renderLongfilmSetup(canvas, draft, range),
  );
  if (!dialog) return;
  const change = (chosen: Partial<LongfilmDraft>) => {
    set(chosen);
    dialog.redraw();
  };
  onLength(dialog.body, range, (target) => change({ target }));
  onOptions(dialog.body, change);
  // It stays while a text is read out.
  onPress(dialog.body, "data-long-next", (_, button) =>
    whileBusy(button, () => startLongfilmPlan(canvas, { ...draft }, dialog.body)),
  );
}

/** An idea whose length has been chosen is planned at once. Answers the draft, when there is one. */
export async function openLongfilmSetup(
  canvas: Canvas,
  node: CanvasNode,
  { target = 0, forceSplit = false } = {},
): Promise<LongfilmDraft | undefined> {
  if (node.type !== "video") return undefined;
  const wired = canvas.longfilmSourceOf(node);
  if (!wired.prompt && !wired.ref)
    return void canvas.toast("先写一句要拍什么，或连一段参考视频：长片要有东西可拆", "alert");
  if (showsExistingGroup(canvas, node, "长片分镜")) return undefined;
  if (canvas.videoBusyEntryOf(node)) return void canvas.toast(BUSY_TOAST, "alert");
  if (opensWaitingPlan(canvas, { node })) return undefined;

  const project = canvas.projectMark();
  const requested = target > 0 ? target : canvas.longfilmDurationRequest(node);
  const refNode = referenceFilm(canvas, node, wired.ref?.id);
  // One that cannot be read is refused when it is planned.
  const measured = refNode && (await readSource(canvas, refNode, project).catch(() => undefined));
  const config = await canvas.syncGenerationLimit();

  const own = {
    ref: Math.max(4, Math.round(measured?.info.duration ?? refNode?.durationSec ?? 0) || USUAL_TARGET),
    script: Math.min(longfilmScriptSeconds(wired.chars), VIDEO_LONGFILM_MAX_SECONDS),
    idea: USUAL_TARGET,
  };
  const ways = (isRead?: boolean) => {
    const { source, mode, isStructured, isText } = longfilmKindOf(wired, isRead);
    return {
      source,
      mode,
      isText,
      // Planning measures a reference and a reading all the same; the dialog must not promise another length.
      target: requested && source === "idea" ? withinBounds(requested) : own[source],
      audioSource: USUAL_SOUND[source],
      keyframesFirst: !refNode && !isStructured,
    };
  };
  const usual = ways();
  const draft: LongfilmDraft = {
    ...materialsOf(canvas, node, usual.source),
    ...usual,
    refNode,
    forceSplit,
    keyReady: config?.hasKey === true,
  };
  if (!mayInterrupt(canvas, project)) return undefined;
  canvas.closeGenerationPanel();
  // Who goes back to the idea without a plan finds its card at a click.
  canvas.state.generationClosedFor = null;
  // Whoever has brought a long text should see what becomes of it before it is paid for.
  if (requested && draft.source === "idea" && !draft.isText) await startLongfilmPlan(canvas, draft);
  else openSetupDialog(canvas, draft, ways);
  return draft;
}
