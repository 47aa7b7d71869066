import { isRunning } from "../../../common/records/node-status";
import { escapeHtml } from "../../markup";
import { type Canvas, extend } from "./canvas";
import type { CanvasNode } from "./types";

declare module "./canvas" {
  interface Canvas {
    /**
     * The waiting card of a queued or generating node: the moving ground, and what it says. They are elements of
     * their own, so that a progress tick leaves the ground moving.
     */
    generationWash(node: CanvasNode): { ground: string; words: string };
  }
}

/** Animated layers with their periods in seconds. */
const LAYERS = {
  "crawl-a": 29,
  "tone-a": 10.5,
  "crawl-b": 43,
  "tone-b": 13,
  press: 9.5,
  breathe: 12.5,
  reg: 31,
  misreg: 23,
};

/** A number of its own for each card, so that neighbours do not move in step. */
function seedOf(node: CanvasNode): number {
  let seed = 7;
  for (const character of node.id || node.title || "riso") seed = (seed * 31 + character.charCodeAt(0)) % 997;
  return seed;
}

/**
 * The phases come from the wall clock, so a card that is drawn anew goes on where it was. They are fixed when the
 * card first appears: a redraw that changes nothing else must not change the markup.
 */
const started = new Map<string, string>();

function phases(node: CanvasNode): string {
  const known = started.get(node.id);
  if (known) return known;
  const seed = seedOf(node);
  const clock = Date.now() / 1000 + seed * 3.7;
  const style = [
    ...Object.entries(LAYERS).map(([name, period]) => `--riso-${name}:${(-(clock % period)).toFixed(2)}s`),
    `--riso-rot-a:${((seed % 7) - 3) * 0.35}deg`,
    `--riso-rot-b:${((Math.floor(seed / 7) % 7) - 3) * 0.4}deg`,
    `--riso-dot-a:${((seed % 5) - 2) * 0.18}px`,
    `--riso-dot-b:${((Math.floor(seed / 5) % 5) - 2) * 0.22}px`,
  ].join(";");
  started.set(node.id, style);
  return style;
}

const KINDS: Record<string, { task: string; phase: string }> = {
  video: { task: "视频任务", phase: "正在生成视频" },
  audio: { task: "音频任务", phase: "正在生成音频" },
};
const OTHER = { task: "GPT-Image 2.6", phase: "正在生成图片" };

export function installWash(canvas: Canvas) {
  function generationWash(node: CanvasNode) {
    const kind = KINDS[node.type] ?? OTHER;
    const queued = node.status === "queued";
    const progress = Math.min(99, Math.max(0, Math.round(node.progress ?? 0)));
    const phase = queued ? "排队中" : kind.phase;
    const hint = [
      (node.model || node.modelId || "").trim() || kind.task,
      node.queuedFor ? `队列第 ${node.queuedFor} 位` : "",
      node.resumed ? "接回原任务" : "",
    ]
      .filter(Boolean)
      .join(" · ");
    return {
      ground: `<div class="node-body wash${queued ? " is-queued" : ""}" style="${phases(node)}"><i class="wash-screen wash-a"></i><i class="wash-screen wash-b"></i><i class="wash-press"></i><i class="wash-fade"></i><b></b><b></b><b></b><b></b></div>`,
      words: `<div class="wash-words"><strong data-ghost="${escapeHtml(phase)}">${escapeHtml(phase)}<span class="wash-dots"><i>.</i><i>.</i><i>.</i></span></strong><div class="progress" role="progressbar" aria-valuenow="${progress}" aria-valuemin="0" aria-valuemax="100"><i style="width:${progress}%"></i></div><small>${escapeHtml(hint)}</small></div>`,
    };
  }

  extend(canvas, { generationWash });

  canvas.hooks.nodesDrawn.add(() => {
    for (const id of started.keys()) {
      const node = canvas.nodeById(id);
      if (!node || !isRunning(node)) started.delete(id);
    }
  });
}
