import { promptMarkers } from "../prompts/prompt-tokens";
import { isRunning } from "../records/node-status";
import { audioEmotionReferenceId, audioVoiceSourceId } from "./audio-roles";
import { CLONE_AUDIO_MODEL } from "./catalogue";
import { isMinimaxAudioModel } from "./catalogue-rules";
import { connectedNodes, connectedTextContext, nodeTextPayload } from "./inputs";
import { audioNarration, narrationBlockFor } from "./narration";
import {
  connectedAudioReferences,
  connectedImageReferences,
  goesAlong,
  manualReferences,
  offeredVideos,
  ownReferences,
  ownSources,
  referenceAudiosFor,
  showsPicture,
  videoAudioLimit,
  videoAudioReferences,
  videoImageReferences,
  videoRefKey,
  videoRefLimit,
  videoVideoLimit,
  videoVideoReferences,
} from "./references";
import type { GenerationRecord, MediaKind, ReferenceRecord, Scene } from "./types";
import { longfilmDurationRequest } from "./video-rules";

export interface UnusedInput {
  id: string;
  title: string;
  /** What the user reads. */
  reason: string;
  /** The card offers to make this recording the emotion reference. */
  action?: "emotion";
}

type Reason = string | { reason: string; action: "emotion" };

const KINDS = {
  image: {
    slots: videoImageReferences,
    limitOf: videoRefLimit,
    awaited: "图片还没生成完成",
    none: "这个模型不吃参考图",
    beyond: (limit: number) => `最多 ${limit} 张参考图，这张排在后面用不上`,
  },
  audio: {
    slots: videoAudioReferences,
    limitOf: videoAudioLimit,
    awaited: "音频还没生成完成",
    none: "这个视频模型不接参考音频",
    beyond: (limit: number) => `最多 ${limit} 段角色音频，这段排在后面用不上`,
  },
  video: {
    slots: offeredVideos,
    limitOf: videoVideoLimit,
    awaited: "视频还没生成完成",
    none: "这个模型不吃参考视频，可以用它的首帧当参考图",
    beyond: (limit: number) => `最多 ${limit} 段参考视频，这段排在后面用不上`,
  },
};

/** Why a film's model is not sent one of its references; empty when it is. */
export function unsentReason(
  scene: Scene,
  node: GenerationRecord,
  reference: Pick<ReferenceRecord, "id" | "kind">,
): string {
  const { slots, limitOf, none, beyond } = KINDS[reference.kind || "image"];
  const limit = limitOf(node);
  if (limit === 0) return none;
  // Each segment of a long film takes the pictures of its own people.
  if (slots === videoImageReferences && longfilmDurationRequest(scene, node) > 0) return "";
  const key = videoRefKey(reference);
  return slots(scene, node).findIndex((slot) => videoRefKey(slot) === key) >= limit ? beyond(limit) : "";
}

/** Whether the model will be sent what is still to be made. */
function isUsedThen(scene: Scene, node: GenerationRecord, source: GenerationRecord): boolean {
  const { id, src } = source;
  const made = { ...source, src: src || `coming:${id}`, status: "ready" };
  const then = { ...scene, nodeById: (one: string) => (one === id ? made : scene.nodeById(one)) };
  return !reasonFor(then, node, made);
}

/** A film or sound that is made anew goes along as it was; a picture does not, for it may show somebody else. */
function isAwaited(scene: Scene, node: GenerationRecord, source: GenerationRecord): boolean {
  const { type, src } = source;
  const isComing = type === "image" || ((type === "video" || type === "audio") && !src);
  return isComing && isRunning(source) && isUsedThen(scene, node, source);
}

const connectedTo = (scene: Scene, node: GenerationRecord) =>
  node.plevikShot ? [] : connectedNodes(scene, node);
const sourcesOf = (scene: Scene, node: GenerationRecord) => [
  ...new Set([...connectedTo(scene, node), ...ownSources(scene, node)]),
];

/** The films that are still to be made for a node, whether or not somebody has ordered them. */
export const filmsToCome = (scene: Scene, node: GenerationRecord): GenerationRecord[] =>
  sourcesOf(scene, node).filter(
    (source) => source.type === "video" && !source.src && isUsedThen(scene, node, source),
  );

/** What is being made just now and goes into a node's order. */
export const awaitedFor = (scene: Scene, node: GenerationRecord): GenerationRecord[] =>
  sourcesOf(scene, node).filter((source) => isAwaited(scene, node, source));

/** Why the node cannot be ordered yet: what feeds it is still being made, or it names a picture that nobody makes. */
export function whyAwaited(scene: Scene, node: GenerationRecord): string {
  const connected = connectedTo(scene, node);
  const coming = awaitedFor(scene, node);
  if (coming.length > 0)
    return `${coming.map(({ title }) => `「${title || "素材"}」`).join("")}还在生成，等它完成再提交`;
  // A long film offers to draw its own pictures first.
  if (scene.nodeById(node.parentId ?? "")?.longform) return "";
  const named = new Set(promptMarkers(node.prompt).map(({ refId }) => refId));
  const missing = connected.find(({ id, type, src }) => type === "image" && !src && named.has(String(id)));
  return missing ? `提示词里的「${missing.title}」还没有图片，先生成它，或从提示词里去掉` : "";
}

/** What is wired in but not used by the node's model, and why: nothing is dropped in silence. */
export function unusedUpstream(scene: Scene, node: GenerationRecord): UnusedInput[] {
  return connectedNodes(scene, node).flatMap((source) => {
    const found = isAwaited(scene, node, source)
      ? KINDS[source.type as MediaKind].awaited
      : reasonFor(scene, node, source);
    if (!found) return [];
    const why = typeof found === "string" ? { reason: found } : found;
    return { id: String(source.id), title: source.title ?? "", ...why };
  });
}

function reasonFor(scene: Scene, node: GenerationRecord, source: GenerationRecord): Reason {
  const speaks = node.type === "audio";
  switch (source.type) {
    case "text":
    case "table":
      if (speaks) return narrationBlockFor(scene, source) ? "" : "这个节点还没有能念的内容";
      return nodeTextPayload(scene, source) ? "" : "这个节点还没有可参考的内容";
    case "image":
      if (!showsPicture(source)) return KINDS.image.awaited;
      if (speaks) return "音频只能念文本或表格，图片不会变成声音";
      return node.type === "video" ? unsentReason(scene, node, { id: String(source.id) }) : "";
    case "audio":
      return audioReason(scene, node, source);
    case "video":
      if (speaks) return "音频只能念文本或表格，视频不会变成声音";
      if (node.type !== "video") return KINDS.video.none;
      return unsentReason(scene, node, { id: String(source.id), kind: "video" });
    case "subject":
      if (!scene.ensureSubjectNode(source).members?.length) return "这个主体还没有素材，先加几张图";
      return speaks ? "音频只能念文本或表格，主体图片不会变成声音" : "";
    default:
      return "";
  }
}

function audioReason(scene: Scene, node: GenerationRecord, source: GenerationRecord): Reason {
  const id = String(source.id);
  if (node.type === "video") return unsentReason(scene, node, { id, kind: "audio" });
  if (node.type !== "audio") return "图片生成只接受图片参考";
  if (isMinimaxAudioModel(node.modelId)) {
    return source.audioVoiceId || source.generatedVoiceId
      ? ""
      : "MiniMax Speech 用音色描述或已设计 voice_id 合成；仅复用带 voice_id 的上游节点";
  }
  if (node.modelId !== CLONE_AUDIO_MODEL) return "";

  if (id === audioVoiceSourceId(scene, node)) {
    return node.audioVoiceReferenceId === id ? "" : "先把这段音频克隆成音色，「开始生成」才会带上它";
  }
  const emotion = audioEmotionReferenceId(scene, node);
  if (emotion === id) return "";
  if (emotion) {
    const other = referenceAudiosFor(scene, node).find((reference) => reference.id === emotion);
    return {
      reason: `这次用「${other?.name || "另一段音频"}」做情感参考（一段就够）；点这里换成这段`,
      action: "emotion",
    };
  }
  return {
    reason: node.audioVoiceId
      ? "IndexTTS2 用已克隆的音色合成，这段音频还没生效；点这里让它当情感参考"
      : "音色和情感是两段音频：先克隆音色，再点这里把这段设为情感参考",
    action: "emotion",
  };
}

/** Recordings and dropped files are data addresses of many megabytes, and the signature is taken at every pan step. */
function mark(src: string): string {
  if (src.length < 512) return src;
  const step = Math.floor(src.length / 64);
  return `${src.length}:${Array.from({ length: 64 }, (_, place) => src[place * step]).join("")}`;
}

const pairs = (references: ReferenceRecord[]) => references.map(({ id, src }) => [id, mark(src)]);

/** Changes whenever anything changes that the card shows about references. */
export function generationReferenceSignature(scene: Scene, node: GenerationRecord): string {
  const speaks = node.type === "audio";
  const texts = speaks ? audioNarration(scene, node).blocks : connectedTextContext(scene, node).sources;
  return JSON.stringify({
    connected: pairs(speaks ? connectedAudioReferences(scene, node) : connectedImageReferences(scene, node)),
    text: texts.map(({ id, chars, rows }) => [id, chars, rows ?? 0]),
    unused: unusedUpstream(scene, node).map(({ id, action }) => [id, action ?? ""]),
    roles: speaks
      ? [node.audioVoiceReferenceId ?? "", node.audioEmotionMode ?? "", audioEmotionReferenceId(scene, node)]
      : null,
    video:
      node.type === "video"
        ? {
            order: node.videoRefOrder ?? [],
            videoOrder: node.videoVideoOrder ?? [],
            videos: pairs(videoVideoReferences(scene, node)),
            audioOrder: node.videoAudioOrder ?? [],
            audio: pairs([
              ...connectedAudioReferences(scene, node),
              ...manualReferences(scene, node, "audio"),
            ]),
          }
        : null,
    manual: ownReferences(scene, node)
      .filter(goesAlong)
      .map(({ id, src, kind }) => [id, mark(src ?? ""), kind || "image"]),
  });
}
