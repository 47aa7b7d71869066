/*
 * Compares the film a node asks for with its first reference video and first reference image, and
 * returns warnings with the actions that can resolve them. `videoRefIssues` is the entry: it picks
 * either the character transfer checks or four separate checks, whose results keep a fixed order.
 * Each check reads its facts afresh through `videoRefFacts` and changes nothing on the node. A
 * zero length or aspect stands for "unknown" throughout, and a check that needs the value then
 * stays silent.
 */
import {
  CHARACTER_TRANSFER_VIDEO_MODEL,
  REF_ASPECT_TOLERANCE,
  REF_IMAGE_TOLERANCE,
  REF_LONG_SECONDS,
} from "./catalogue";
import { videoCapsOf } from "./catalogue-rules";
import { videoImageReferences, videoVideoReferences } from "./references";
import type { GenerationRecord, ReferenceRecord, Scene } from "./types";
import { longfilmDurationRequest, videoOrientationOf, videoPlannedSeconds } from "./video-rules";

/* How a film's references fit the film that is asked for, said before it is paid for. */

export interface VideoIssue {
  /**
   * `text` is the finished sentence for the user. In an action, `action` is the fixed key that
   * tells what to do and `label` is the wording of its button, so a label can change without
   * touching the key.
   */
  text: string;
  actions: { action: string; label: string }[];
}

/** A take counts as longer than its reference only beyond this. */
const MARGIN = 0.5;

/**
 * An aspect of 0 goes with an empty size and means that the measures are unknown.
 */
interface Frame {
  aspect: number;
  size: string;
}

/** Known of what stands on the canvas, and of films that came from a file. */
function frameOf(scene: Scene, reference: ReferenceRecord | undefined): Frame {
  // The node on the canvas wins over the measures kept in the reference, which count only when no
  // such node exists. A node without measures therefore gives an unknown frame, even if the
  // reference has some.
  const { mediaWidth: w = 0, mediaHeight: h = 0 } =
    (reference && scene.nodeById(reference.id)) ?? reference ?? {};
  return w > 0 && h > 0 ? { aspect: w / h, size: `${w}×${h}` } : { aspect: 0, size: "" };
}

/**
 * Only the first video and the first image are looked at; further references have no part in the
 * checks. Without a video, or without a known length, `seconds` is 0.
 */
function videoRefFacts(scene: Scene, node: GenerationRecord) {
  const [video] = videoVideoReferences(scene, node);
  const [image] = videoImageReferences(scene, node);
  const seconds = video?.durationSec ?? 0;
  return { video, image, seconds, videoFrame: frameOf(scene, video), imageFrame: frameOf(scene, image) };
}

/**
 * Turns "9:16" into 0.5625. Anything that is not two numbers around a colon, and a height of 0,
 * gives 0, so callers must test for 0 before they divide by the result.
 */
function aspectOfRatio(ratio: string | undefined): number {
  const [, w, h] = /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/.exec(ratio ?? "") ?? [];
  return Number(h) > 0 ? Number(w) / Number(h) : 0;
}

/**
 * The distance is relative to `wanted`, which must not be 0. For example, 1 against a wanted
 * 0.5625 is off by 0.4375 / 0.5625, about 0.78.
 */
const isNear = (aspect: number, wanted: number, tolerance: number) =>
  Math.abs(aspect - wanted) / wanted <= tolerance;
const tenths = (seconds: number) => seconds.toFixed(1);

export function videoRefIssues(scene: Scene, node: GenerationRecord): VideoIssue[] {
  // A model that takes no reference videos has nothing to compare, even if a clip is connected.
  if (!videoCapsOf(node.modelId)?.maxRefVideos) return [];
  return node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL
    ? transferIssues(scene, node)
    : [overrun, croppedFrame, closerImage, longReference].flatMap((check) => check(scene, node) ?? []);
}

/**
 * These issues carry no actions, and the seconds are reported as picked. The two length checks
 * exclude each other: with a clip of 10.6 s, 12 picked seconds exceed 11.1 and give the first,
 * while 10 picked seconds give the second, because 10.6 exceeds 10.5.
 */
function transferIssues(scene: Scene, node: GenerationRecord): VideoIssue[] {
  const { seconds, videoFrame } = videoRefFacts(scene, node);
  const picked = Number(node.videoSeconds) || 0;
  const ratio = videoOrientationOf(node) === "portrait" ? "9:16" : "16:9";
  const issues: VideoIssue[] = [];
  if (seconds && picked > seconds + MARGIN) {
    const text = `参考视频长 ${tenths(seconds)} 秒，成片仍按 ${picked} 秒生成。超出的部分可用提示词指定动作。`;
    issues.push({ text, actions: [] });
  }
  if (picked && seconds > picked + MARGIN) {
    const text = `参考视频长 ${tenths(seconds)} 秒，成片只有 ${picked} 秒：最后 ${tenths(seconds - picked)} 秒不在成片里。`;
    issues.push({ text, actions: [] });
  }
  if (videoFrame.aspect && !isNear(videoFrame.aspect, aspectOfRatio(ratio), REF_ASPECT_TOLERANCE)) {
    const text = `参考视频为 ${videoFrame.size}，输出画幅 ${ratio} 可能裁掉部分画面。`;
    issues.push({ text, actions: [] });
  }
  return issues;
}

/** The seconds beyond the reference have nothing to follow. A film that is made in segments is another matter. */
function overrun(scene: Scene, node: GenerationRecord): VideoIssue | undefined {
  const { seconds } = videoRefFacts(scene, node);
  const picked = Number(node.videoSeconds) || 0;
  if (!seconds || node.longform || picked <= seconds + MARGIN) return undefined;
  if (longfilmDurationRequest(scene, node) > 0) return undefined;
  // The plan is made on a copy with the permission switched off, so `fit` is the capped length
  // even when the user has allowed the overrun. For 12 s picked against a 10.6 s clip it is 10,
  // while `rest` is 1.4.
  const fit = videoPlannedSeconds(scene, { ...node, allowRefOverrun: false });
  const rest = tenths(picked - seconds);
  if (node.allowRefOverrun) {
    return {
      text: `已允许超出参考视频：成片 ${picked}s，参考只有 ${tenths(seconds)}s，最后 ${rest}s 由模型自由发挥。`,
      actions: fit === picked ? [] : [{ action: "cap-ref-seconds", label: `改回 ${fit}s` }],
    };
  }
  const warning = `成片选了 ${picked}s，参考视频只有 ${tenths(seconds)}s：多出的 ${rest}s 没有任何参考可依，模型只能自由发挥——动作停住、背景重排、领口变形多半出在这一段。`;
  // No shorter take can be made.
  if (fit === picked) return { text: warning, actions: [] };
  return {
    text: `${warning}提交会按 ${fit}s 走。`,
    actions: [
      { action: "cap-ref-seconds", label: `按 ${fit}s 出` },
      { action: "allow-ref-overrun", label: `就要 ${picked}s` },
    ],
  };
}

/** The ratio of the model that shows the whole reference; nothing when the present one does, or none. */
export function matchingRatio(scene: Scene, node: GenerationRecord): string | undefined {
  // An unknown aspect of 0 matches no ratio, since dividing by it gives Infinity or NaN. Otherwise
  // the first match in the order of the model's list is taken, not the closest one.
  const { aspect } = videoRefFacts(scene, node).videoFrame;
  return videoCapsOf(node.modelId)?.ratios?.find(
    (ratio) =>
      ratio !== outputRatio(node) && Math.abs(aspectOfRatio(ratio) - aspect) / aspect <= REF_ASPECT_TOLERANCE,
  );
}

const outputRatio = (node: GenerationRecord) =>
  node.videoRatio || videoCapsOf(node.modelId)?.defaultRatio || "9:16";

function croppedFrame(scene: Scene, node: GenerationRecord): VideoIssue | undefined {
  const { aspect, size } = videoRefFacts(scene, node).videoFrame;
  const ratio = outputRatio(node);
  const target = aspectOfRatio(ratio);
  // A ratio that is not written as two numbers has the target 0 and cannot be judged. The check
  // also keeps the division in `isNear` away from 0.
  if (!aspect || !target || isNear(aspect, target, REF_ASPECT_TOLERANCE)) return undefined;
  // The warning stands even when the model has no ratio that fits; it then comes without a button.
  const better = matchingRatio(scene, node);
  return {
    text: `参考视频是 ${size}（${aspect.toFixed(2)}），成片画幅 ${ratio}（${target.toFixed(2)}）：为了铺满只能裁切推近，人物被放大后，表情上的小毛病跟着一起被放大。`,
    actions: better ? [{ action: "match-ref-aspect", label: `改成 ${better}` }] : [],
  };
}

function closerImage(scene: Scene, node: GenerationRecord): VideoIssue | undefined {
  const { videoFrame, imageFrame } = videoRefFacts(scene, node);
  if (!videoFrame.aspect || !imageFrame.aspect) return undefined;
  // The reference video is the measure here, not the ratio of the film. A square picture beside a
  // 1080×1920 clip is off by about 0.78 of the clip's aspect.
  if (isNear(imageFrame.aspect, videoFrame.aspect, REF_IMAGE_TOLERANCE)) return undefined;
  const text = `参考图（${imageFrame.size}）比参考视频（${videoFrame.size}）更「近」，构图会被参考图接管：远景全身被压成半身特写。换一张全身、镜头拉远、表情中性的图最省事。`;
  return { text, actions: [] };
}

function longReference(scene: Scene, node: GenerationRecord): VideoIssue | undefined {
  const { seconds } = videoRefFacts(scene, node);
  if (seconds <= REF_LONG_SECONDS) return undefined;
  // The button for segments appears only when the clip is longer than one take can be, margin
  // included. Without a known maximum 30 s is assumed, so a 20 s clip would get the warning alone.
  const longest = Math.max(4, videoCapsOf(node.modelId)?.duration.max ?? 30);
  const label = `用长视频分段（整条 ${Math.round(seconds)}s）`;
  return {
    text: `参考视频 ${tenths(seconds)}s，过了 ${REF_LONG_SECONDS}s 之后复杂背景（多张球桌、镜面反射、顶部灯箱）容易被逐帧重新想象。要更长就用「长视频」按内容分段重拍，切片当参考。`,
    actions: seconds > longest + MARGIN ? [{ action: "longform", label }] : [],
  };
}
