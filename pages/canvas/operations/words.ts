import { KELVO_CATALOG, KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { canvasVideoModelId, offeredTier, videoCapsOf } from "../../../common/models/catalogue-rules";
import { closestVideoRatioFromSize, frameOf } from "../../../common/models/image-size";
import type { Fields } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

/*
 * Tools speak of every node in the same words ("seconds", "ratio"); the canvas keeps them in the fields of the kind's
 * own settings.
 */

const text = (value: unknown) => String(value);

const STATUSES = "empty queued generating ready error parsing awaiting_user idle".split(" ");

const isGiven = (value: unknown) => value !== undefined && value !== null;
export const isKnownStatus = (status: unknown) => !status || STATUSES.includes(text(status));

/** The canvas would put its default in the place of such a model, and the user would pay for that one. */
export const isUnknownVideoModel = (type: string, { modelId }: Fields) =>
  type === "video" && !!modelId && !canvasVideoModelId(text(modelId));

/** What a tool says about a node, as the node keeps it; absent words change nothing. `node`: the one that is changed. */
export function nodeFieldsOf(
  canvas: Canvas,
  type: string,
  args: Fields,
  node?: CanvasNode,
): Partial<CanvasNode> {
  const fields: Partial<CanvasNode> = {};
  for (const [name, { take }] of Object.entries(canvas.fields)) {
    const value = isGiven(args[name]) ? take?.(args[name]) : undefined;
    if (value !== undefined) setFields(fields, { [name]: value });
  }
  // The gateway's number of a task is all that is needed to take it up again.
  if (isGiven(args.task_id)) fields.remoteTaskId = text(args.remoteTaskId ?? args.task_id);
  if (type === "text" && isGiven(args.content)) fields.text = text(args.content);
  // What is read as a group's title is its label.
  if (type === "group" && fields.title) {
    fields.label = fields.title;
    delete fields.title;
  }
  if (type === "image") setFields(fields, imageSettings(args));
  if (type === "video") setFields(fields, videoSettings(args, node));
  return fields;
}

function imageSettings({ ratio, tier, quality, background }: Fields): Partial<CanvasNode> {
  return {
    ...(!!ratio && { imageRatio: frameOf(text(ratio)) }),
    ...(!!tier && { imageTier: text(tier) }),
    ...(!!quality && { imageQuality: text(quality) }),
    ...(!!background && { imageBackground: text(background) }),
  };
}

/** The model's frame that is nearest to the wish and stands or lies like it: the canvas would take just any. */
function offeredRatio(wish: string, modelId: string | undefined): string {
  const offered = videoCapsOf(modelId || KELVO_DEFAULT_VIDEO_MODEL)?.ratios ?? [];
  const sidesOf = (ratio: string) => ratio.split(":").map(Number);
  const [width, height] = sidesOf(wish);
  if (!width || !height || offered.length === 0 || offered.includes(wish)) return wish;
  const alike = offered.filter((ratio) => {
    const [w, h] = sidesOf(ratio);
    return Math.sign(w - h) === Math.sign(width - height);
  });
  return closestVideoRatioFromSize(width, height, alike);
}

function videoSettings(
  { modelId, ratio, seconds, resolution }: Fields,
  node?: CanvasNode,
): Partial<CanvasNode> {
  const settings: Partial<CanvasNode> = ratio ? { ratioNamed: true } : {};
  if (modelId) {
    settings.modelId = canvasVideoModelId(text(modelId));
    // By its old name the card would offer another model than it orders.
    settings.model = KELVO_CATALOG.video.find(({ id }) => id === settings.modelId)?.displayName;
  }
  if (Number(seconds) > 0) settings.videoSeconds = Number(seconds);
  // Another model may offer neither the quality nor the frame that the node has.
  const quality = resolution || (modelId && (node?.videoTier || node?.videoResolution));
  if (quality) {
    const named = offeredTier(text(quality), settings.modelId ?? node?.modelId ?? KELVO_DEFAULT_VIDEO_MODEL);
    setFields(settings, { videoResolution: named, videoTier: "" });
  }
  const wish = frameOf(text(ratio || (modelId && node?.videoRatio) || ""));
  if (wish) {
    const [width, height] = wish.split(":").map(Number);
    settings.videoRatio = offeredRatio(wish, settings.modelId ?? node?.modelId);
    // Some models know only the orientation.
    if (width && height) settings.videoOrientation = height > width ? "portrait" : "landscape";
  }
  return settings;
}

/** Clips that the node itself brings along, beside those that are connected to it. */
export const videoReferences = (given: unknown): CanvasNode["references"] =>
  (Array.isArray(given) ? given : []).map((one, index) => ({
    id: `ref-${Date.now().toString(36)}-${index}`,
    name: text(one?.name ?? `参考视频 ${index + 1}`),
    src: text(one?.src ?? one),
    kind: "video",
    ...(Number(one?.durationSec) > 0 && { durationSec: Number(one.durationSec) }),
  }));
