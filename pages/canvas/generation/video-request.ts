/*
 * Turns a video node into the order for the gateway, and into a short hash by which a later look
 * at the node can tell whether its last film was ordered the same way. Both rest on one builder,
 * which reads the model's capabilities and leaves out fields the model has no use for. The full
 * payload adds reference checks and the client details on top. Whatever is added to the shared
 * builder therefore also changes the hash, and stored hashes stop matching.
 */
import type { MiraboVideoRequest, VideoOrder } from "../../../common/gateway";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { videoCapsOf } from "../../../common/models/catalogue-rules";
import { characterTransferVideoSettings } from "../../../common/models/character-transfer";
import { refVideoIssue } from "../../../common/models/submit-rules";
import type { ReferenceRecord, VideoCaps } from "../../../common/models/types";
import { videoOrientationOf } from "../../../common/models/video-rules";
import { shortHash } from "../../../common/planning/replicate/hashes";
import { fieldsOf } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

const sources = (references: ReferenceRecord[]) => references.map((reference) => reference.src);

/**
 * The request as the node stands now, with the seconds that the user picked. Throws what the card would have refused:
 * batch runs and resumed nodes pass no card.
 */
export function videoPayloadFor(node: CanvasNode, canvas: Canvas) {
  checkReferences(node, canvas);
  // The client part is added here and not in videoRequestOf, because the run's id would otherwise
  // enter the hash and make equal orders look different.
  const request: MiraboVideoRequest = {
    ...videoRequestOf(node, canvas),
    client: { nodeId: node.id, projectName: canvas.ownerProject(), runId: node.taskId },
  };
  if (node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) {
    // Judged on the finished request; the value it settles on replaces the node's raw one. The
    // hash below is still built from the raw one.
    const settings = characterTransferVideoSettings(request);
    if ("error" in settings) throw new Error(settings.error);
    request.videoSubjectToReplace = settings.videoSubjectToReplace;
  }
  // pickedSeconds may differ from request.seconds, which is the planned length; the caller
  // compares them to tell the user.
  return { request, pickedSeconds: Number(node.videoSeconds), orderedAs: orderOf(node, canvas) };
}

/** Tells one order from another. That of a copy is its own. */
export const orderOf = (node: CanvasNode, canvas: Canvas) =>
  shortHash({ id: node.id, ...videoRequestOf(node, canvas) });

/** Whether the node's last film was ordered like `wanted`: perhaps when nobody knew how long its references are. */
export function wasOrdered(node: CanvasNode, canvas: Canvas, wanted = node): boolean {
  // The id is the node's own even when `wanted` is another object, since orderedAs was hashed with
  // it.
  const order = { id: node.id, ...videoRequestOf(wanted, canvas) };
  const unmeasured = {
    ...order,
    refVideos: order.refVideos?.map((one) => ({ ...fieldsOf(one), durationSec: 0 })),
  };
  // A reference measured at 4 seconds today may have been hashed with 0 when the order went out.
  // The second form, with the durations set to 0, still recognises that order.
  return [order, unmeasured].some((one) => shortHash(one) === node.orderedAs);
}

/** What the gateway is told of the node's film, whoever has it made. */
export function videoRequestOf(node: CanvasNode, canvas: Canvas): VideoOrder {
  // Undefined for a model without an entry; the fallbacks below then apply, such as nine pictures
  // and the node's own model id.
  const caps: VideoCaps | undefined = videoCapsOf(node.modelId);
  const images = canvas.videoImageReferences(node).slice(0, caps?.maxRefImages ?? 9);
  const seconds = canvas.videoPlannedSeconds(node);
  // The node's ratio counts if the model has no orientations or lists ratios of its own. Otherwise
  // the orientation decides between 9:16 and 16:9.
  const isFree = !caps?.orientations || caps.ratios?.length;
  const orientation = videoOrientationOf(node);
  const request: VideoOrder = {
    kind: caps?.kind ?? "",
    prompt: canvas.generationPromptFor(node),
    model: caps?.model || caps?.workflow || node.modelId,
    apiModel: caps?.upstreamId ?? "",
    workflow: caps?.workflow ?? "",
    variant: node.modelId,
    seconds,
    duration: seconds,
    ratio: isFree ? node.videoRatio : orientation === "portrait" ? "9:16" : "16:9",
    resolution: canvas.videoResolutionValue(node),
    resolutionTier: canvas.videoTierOf(node),
    refImages: sources(images),
  };
  if (caps) request.orientation = orientation;
  if (caps?.kind === "openai-video") request.size = canvas.videoSizeValue(node);
  if (caps?.maxRefAudios) addAudios(request, canvas.referenceAudiosFor(node).slice(0, caps.maxRefAudios));
  if (caps?.maxRefVideos) request.refVideos = canvas.videoVideoReferences(node).map(videoReferencePayload);
  if (caps?.kind === "h3-multimode") {
    request.stylePreset = Number(node.videoStyleMode);
    // The ninth picture is the scene; the others are characters.
    request.refSlots = images.map((image, index) => ({
      index,
      role: index === 8 ? "scene" : "character",
      name: image.name ?? "",
    }));
  }
  // Compared one by one because 0 is a valid seed, while Number("") would turn an empty field into
  // seed 0.
  const hasSeed = node.videoSeed !== "" && node.videoSeed !== undefined && node.videoSeed !== null;
  if (caps?.seed && hasSeed) request.seed = Number(node.videoSeed);
  if (node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) {
    request.videoSubjectToReplace = node.videoSubjectToReplace;
  }
  return request;
}

function checkReferences(node: CanvasNode, canvas: Canvas) {
  const caps: VideoCaps | undefined = videoCapsOf(node.modelId);
  // Only the first reference video is examined below.
  const [video] = canvas.videoVideoReferences(node);
  const model = node.model || "这个模型";
  if (caps?.refImageRequired && canvas.videoImageReferences(node).length === 0) {
    throw new Error(`${model}至少需要 1 张参考图（ref_image_0），先连一张图再提交`);
  }
  if (caps?.refVideoRequired && !video) throw new Error(`${model}需要一段参考视频`);
  const issue = caps?.refVideoWindow ? refVideoIssue(video) : "";
  if (issue) throw new Error(`${issue}，参考视频要 2–15 秒`);
}

function addAudios(request: VideoOrder, audios: ReferenceRecord[]) {
  request.refAudios = sources(audios);
  // Without audio the request keeps an empty refAudios and gets no audioRoles. Otherwise the index
  // counts from 0 and the role from 1: the first audio is index 0 and character_1.
  if (audios.length === 0) return;
  request.audioRoles = audios.map((audio, index) => ({
    index,
    role: `character_${index + 1}`,
    name: audio.name ?? "",
  }));
}

const videoReferencePayload = ({ src, name, durationSec, mime }: ReferenceRecord) => ({
  src,
  name,
  durationSec,
  ...(mime && { mime }),
});
