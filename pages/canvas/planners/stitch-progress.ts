import { clamp } from "../../../common/values";
import { escapedByHand } from "../../html";
import { escapeHtml } from "../../markup";
import { patch } from "../../patch";
import { type Canvas, innerPart } from "../core/canvas";
import { workContent } from "../core/draw";
import type { CanvasNode } from "../core/types";
import { groupKey } from "./group-work";

/*
 * How far a stitch seems to be, on its group's button and over its master. The master's record knows nothing of it: it
 * changes only when the new film is there, and until then the earlier one plays.
 */

const TICK_MS = 220;

export interface StitchStart {
  group: CanvasNode;
  master: CanvasNode;
  /** Marks the group's stitch button: "data-plevik-stitch". */
  buttonAttr: string;
  stage: string;
  detail: string;
  initialProgress?: number;
  /** The progress climbs towards it and stops there. */
  maxCap?: number;
}

export interface StitchProgress {
  setStage(stage: string, detail?: string, minPct?: number, cap?: number): void;
  finish(): void;
}

interface Shown {
  stage: string;
  detail: string;
  percent: number;
}

const part = innerPart<{ shown?: Map<string, Shown> }>();
/** By the keys of the group and of its master. */
const stitches = (canvas: Canvas) => (part(canvas).shown ??= new Map());

const contentOf = ({ stage, percent }: Shown) => workContent(stage, percent);

/** The button of a group that is being stitched; nothing for any other. */
export function stitchButtonProgressMarkup(
  canvas: Canvas,
  group: CanvasNode,
  buttonAttr: string,
): string | undefined {
  const shown = stitches(canvas).get(groupKey(canvas, group));
  return (
    shown &&
    `<button type="button" class="button small primary stitch-progress" ${buttonAttr}="${escapeHtml(group.id)}" disabled>${contentOf(shown)}</button>`
  );
}

export function startStitchProgress(canvas: Canvas, start: StitchStart): StitchProgress {
  const { group, master, buttonAttr, stage, detail } = start;
  let { initialProgress: progress = 8, maxCap: ceiling = 94 } = start;
  const keys = [groupKey(canvas, group), groupKey(canvas, master)];
  const shown = { stage, detail, percent: clamp(Math.round(progress), 5, 99) };
  for (const key of keys) stitches(canvas).set(key, shown);
  canvas.renderAll();

  /** In place: a redraw would make the spinners start again at every tick. */
  function show() {
    shown.percent = clamp(Math.round(progress), 5, 99);
    if (groupKey(canvas, group) !== keys[0]) return;
    const button = canvas.nodeElement(group.id)?.querySelector(`[${buttonAttr}]`);
    const work = canvas.nodeElement(master.id)?.querySelector(".node-work");
    if (button) patch(button, escapedByHand(contentOf(shown)));
    if (work) patch(work, escapedByHand(contentOf({ ...shown, stage: shown.detail })));
  }

  const timer = setInterval(() => {
    const gap = ceiling - progress;
    if (gap <= 0.15) return;
    const step = ceiling <= 30 ? Math.max(0.8, 0.14 * gap) : Math.max(0.35, 0.05 * gap);
    progress = Math.min(ceiling, progress + step);
    show();
  }, TICK_MS);

  return {
    setStage(next, nextDetail = shown.detail, minPct = 28, cap = 94) {
      Object.assign(shown, { stage: next, detail: nextDetail });
      [progress, ceiling] = [Math.max(progress, minPct), cap];
      show();
    },
    finish() {
      clearInterval(timer);
      for (const key of keys) if (stitches(canvas).get(key) === shown) stitches(canvas).delete(key);
    },
  };
}

export function installStitchProgress(canvas: Canvas) {
  canvas.hooks.work.add((node) => {
    const shown = stitches(canvas).size > 0 ? stitches(canvas).get(groupKey(canvas, node)) : undefined;
    return shown && { label: shown.detail, share: shown.percent / 100 };
  });
}
