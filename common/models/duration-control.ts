import { CHARACTER_TRANSFER_VIDEO_MODEL, LONGFORM_VIDEO_MODEL } from "./catalogue";
import { videoCapsOf } from "./catalogue-rules";
import { longfilmQuote } from "./longfilm-quote";
import type { GenerationRecord, Scene } from "./types";
import {
  longfilmDurationAvailable,
  longfilmDurationRequest,
  longfilmNodeRealMax,
  videoBillableSeconds,
  videoDurationOptions,
  videoTierOf,
} from "./video-rules";

/* What the duration section of a video card shows; the page only draws it. */

/** Minutes, seconds and tenths, for moments and lengths alike. */
export function replicateTimeLabel(seconds: number): string {
  const tenths = Math.round(Math.max(0, Number(seconds) || 0) * 10);
  const rest = tenths % 600;
  return `${Math.floor(tenths / 600)}:${String(Math.floor(rest / 10)).padStart(2, "0")}.${rest % 10}`;
}

export interface DurationLock {
  tag: string;
  unit: "段" | "镜";
  origin: "原片" | "分镜计划";
  fromPlan: boolean;
  start: number;
  end: number;
  hint: string;
}

/** What fixes a segment's length; nothing when the user chooses it. */
export function durationLockOf(node: GenerationRecord): DurationLock | null {
  const lock = (marker: { start?: unknown; end?: unknown }, words: Omit<DurationLock, "start" | "end">) => ({
    ...words,
    start: Number(marker.start) || 0,
    end: Number(marker.end) || 0,
  });
  const inherited = { tag: "继承原片", origin: "原片", fromPlan: false } as const;
  if (node.plevikShot?.lockedSeconds) {
    const hint = "要改节奏就改该段台词或在复刻定界时调整切点";
    return lock(node.plevikShot, { ...inherited, unit: "段", hint });
  }
  if (node.replicate?.lockedSeconds) {
    return lock(node.replicate, { ...inherited, unit: "镜", hint: "要换节奏就换台词或重新分镜" });
  }
  if (!node.longform) return null;
  const fromPlan = node.longform.kind === "prompt";
  return lock(node.longform, {
    tag: fromPlan ? "计划分段" : "原片分段",
    unit: "段",
    origin: fromPlan ? "分镜计划" : "原片",
    fromPlan,
    hint: "缝合时按计划时长精确裁齐",
  });
}

/** Gives the segment a length of its own. */
export function unlockDuration(node: GenerationRecord): void {
  if (node.plevikShot?.lockedSeconds) node.plevikShot.lockedSeconds = false;
  else if (node.replicate?.lockedSeconds) node.replicate.lockedSeconds = false;
  else delete node.longform;
}

export interface LockedDuration {
  locked: true;
  current: number;
  tag: string;
  valueTitle: string;
  note: string;
  unlockTitle: string;
}
export interface FreeDuration {
  locked: false;
  current: number;
  options: number[];
  index: number;
  /** Where on the slider one take ends, in per cent; nothing when it never does. */
  splitMark: string | null;
}

export function durationControl(scene: Scene, node: GenerationRecord): LockedDuration | FreeDuration {
  const options = videoDurationOptions(scene, node);
  const current = Math.round(Number(node.videoSeconds)) || options[0] || 4;
  const lock = durationLockOf(node);
  if (lock) {
    const { unit, origin, fromPlan, start, end, hint, tag } = lock;
    const span = end > start ? ` ${replicateTimeLabel(start)} → ${replicateTimeLabel(end)}` : "";
    const where = `${fromPlan ? "按分镜计划切在" : "取自原片"}${span}`;
    return {
      locked: true,
      current,
      tag,
      valueTitle: `时长由${origin}决定，不能单独改`,
      note: `这一${unit}${where}，时长 ${current}s 由${origin}决定；${hint}，不在这里改秒数。`,
      unlockTitle: node.longform
        ? "把这一段从长片计划里摘出来，之后可以单独改时长、单独生成"
        : "解除「继承原片」的时长锁定，之后可以单独改时长",
    };
  }
  const realMax = longfilmNodeRealMax(scene, node);
  const split = longfilmDurationAvailable(node) ? options.findIndex((seconds) => seconds > realMax) : -1;
  const last = Math.max(1, options.length - 1);
  return {
    locked: false,
    current,
    options,
    index: Math.max(0, options.indexOf(current)),
    splitMark: split > 0 ? (((split - 0.5) / last) * 100).toFixed(2) : null,
  };
}

/** The way into the planners while the slider itself does not lead there. */
export function longfilmEntry(
  scene: Scene,
  node: GenerationRecord,
): { action: "longfilm" | "longform"; text: string } | null {
  if (node.type !== "video" || node.longform || node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) return null;
  if (longfilmDurationRequest(scene, node) > 0) return null;
  const max = longfilmNodeRealMax(scene, node);
  if (!node.src) return { action: "longfilm", text: `要超过 ${max} 秒？拆成「长片」逐段生成再缝合` };

  const longest = Math.max(4, videoCapsOf(LONGFORM_VIDEO_MODEL)?.duration.max ?? max);
  const seconds = Math.round(Number(node.durationSec)) || 0;
  if (seconds <= longest + 0.5) return null;
  return { action: "longform", text: `原片 ${seconds}s，超过 ${longest} 秒？用「长视频」分段重拍` };
}

/** The two texts at the foot of the parameter sheet. No price: the estimate stands in the card's footer. */
export function videoCostStrip(scene: Scene, node: GenerationRecord): [string, string] {
  const quote = longfilmQuote(scene, node);
  const length = quote ? `${quote.count} 段 × 约 ${quote.avg} 秒` : `${videoBillableSeconds(scene, node)} 秒`;
  return [`${videoTierOf(scene, node)} · ${length}`, "使用视频额度"];
}

/** What the submit button is: an ordinary one, or the one that splits a film. */
export function submitForm(
  scene: Scene,
  node: GenerationRecord,
): { splits: boolean; label: string; title: string } {
  const quote = longfilmQuote(scene, node);
  if (!quote) return { splits: false, label: "提交生成", title: "" };
  return {
    splits: true,
    label: "拆分生成",
    title: `至少 ${quote.count} 段逐段生成（段数由分镜模型按内容决定），再缝成一条 ${quote.target} 秒的片子`,
  };
}
