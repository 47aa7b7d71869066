/*
 * Works out what a video request would carry: model, tier, length, prompt, numbered references and
 * a signature. The media are gathered and numbered first, and submissionOf builds the rest on
 * them. The compiled prompt and the optimisation context start from that same submission, so
 * tokens in the text agree with the files sent. Whether a segment is optimised or submitted is
 * found by comparing a stored string with a fresh one, so no flag has to be reset when the data
 * changes.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { videoCapsOf } from "../../../common/models/catalogue-rules";
import type { VideoCaps } from "../../../common/models/types";
import { workshopClipSeconds } from "../../../common/planning/replicate/timing";
import { productPrompt } from "../../../common/planning/workshop/product-prompt";
import { type ReferenceRole, STUDIO_WORDING } from "../../../common/planning/workshop/wordings";
import { LOOK_FIELDS } from "../../../common/records/viral";
import { adaptedOf, type MediaRecord, type Segment, type SegmentData } from "./segment";

/** Exactly what would be sent for a segment, worked out from its data alone. */

export interface StudioReference extends MediaRecord {
  role: ReferenceRole;
  kind: "image" | "audio" | "video";
  label: string;
  token: string;
}

const UNITS = { image: "图", audio: "音", video: "视频" };
const USES: Record<ReferenceRole, string> = {
  keyframe: "当前段开场构图与站位",
  character: "各段固定同一主播的脸、发型与服装",
  product: "各段固定同一件商品的造型、配色、商标与按键位置",
  scene: "每一镜都使用此背景的空间布局和光线方向，将原模板内的换景改为同地点切换景别",
  voice: "各段沿用同一音色与语调，仅念本段台词，参考录音的原话不进入新段",
  motion: "借鉴运镜节奏，不沿用原片商品、人物和背景",
};
const HANDS_ONLY = "出镜方式为纯手部或仅商品，分镜中的露脸镜头改拍手部操作、商品或使用细节。";

/**
 * A model the catalogue doesn't know gives an empty object, so each reader supplies its own
 * default.
 */
export const capsOf = ({ videoModelId }: SegmentData): Partial<VideoCaps> => videoCapsOf(videoModelId) ?? {};
export const ratiosOf = ({ ratios }: Partial<VideoCaps>) => ratios ?? ["9:16", "16:9"];
export const usualTier = ({ defaultTier, tiers }: Partial<VideoCaps>) =>
  defaultTier ?? tiers?.[0]?.id ?? "768p";
export const clipSeconds = (data: SegmentData, value: unknown = data.videoSeconds) =>
  workshopClipSeconds(value, capsOf(data).duration);
/**
 * The data may still hold a presenter after the mode was changed; going through here keeps that
 * one out of references and keyframes.
 */
export const presenterOf = ({ presenterMode, presenter }: SegmentData) =>
  presenterMode === "character" ? presenter : null;

function studioReferences(data: SegmentData) {
  const { productName, sceneImage, voiceReference, template } = data;
  const { maxRefImages = 9, maxRefAudios = 0, maxRefVideos = 0, kind } = capsOf(data);
  const presenter = presenterOf(data);
  // Returns a list of one or none, so that a missing source leaves no gap in the numbering.
  const one = (role: ReferenceRole, src: string | undefined, name: string) =>
    src ? [{ role, name, src }] : [];
  // The order sets the image numbers. One ticked keyframe, a presenter, two photos and a
  // background become 图1 to 图5 in that sequence, so unticking the keyframe moves all the others up
  // by one.
  const images = [
    ...data.generatedImages
      .filter(({ checked }) => checked)
      .flatMap(({ src }, at) => one("keyframe", src, `合成首帧图 ${at + 1}`)),
    ...one("character", presenter?.src, presenter?.title || "固定主播"),
    ...data.productImages.flatMap(({ src, name }, at) =>
      one("product", src, productName || name || `商品图 ${at + 1}`),
    ),
    ...one("scene", sceneImage?.src, sceneImage?.name || "背景"),
  ];
  const audios = one("voice", voiceReference?.src, voiceReference?.name || "固定音色");
  const videos = data.useRefVideo ? one("motion", template?.localVideoUrl, "参考片运镜") : [];
  // Numbering starts at 1 for each kind and stops at the model's limit. The issues below count the
  // full lists: ten images with a limit of 9 leave nine references, and the message still speaks
  // of ten.
  const numbered = (list: typeof images, kind: StudioReference["kind"], most: number): StudioReference[] =>
    list.slice(0, most).map((entry, at) => ({
      ...entry,
      kind,
      label: `${UNITS[kind]}${at + 1}`,
      token: `@${UNITS[kind]}${at + 1}`,
    }));
  // Only the first issue that applies is reported, so the order of the entries is their priority.
  const issues = [
    data.presenterMode === "character" && !presenter && "请在商品资料中选择固定主播，或改为仅拍商品。",
    images.length > maxRefImages &&
      `当前模型最多接收 ${maxRefImages} 张图，已选 ${images.length} 张。请减少参考图或切换模型。`,
    audios.length > maxRefAudios && "当前模型不能带入固定音色。请选择极速版 Flex，或移除音色。",
    videos.length > maxRefVideos && "当前模型不能带入参考视频，请切换模型或取消参考视频。",
    sceneImage &&
      (data.videoModelId === "video-frames" || kind === "h3-character-transfer") &&
      "当前模型无法按场景用途使用背景图，请选极速版 Flex 或移除背景。",
  ];
  return {
    references: [
      ...numbered(images, "image", maxRefImages),
      ...numbered(audios, "audio", maxRefAudios),
      ...numbered(videos, "video", maxRefVideos),
    ],
    referenceIssue: issues.find(Boolean) || "",
  };
}

export type VideoSubmission = ReturnType<typeof submissionOf>;

export function submissionOf(data: SegmentData) {
  const caps = capsOf(data);
  const { videoModelId: modelId } = data;
  const { references, referenceIssue } = studioReferences(data);
  // The three lists keep the order of the references, so the position of a source matches the
  // number in its token.
  const [refImages, refAudios, refVideos] = (["image", "audio", "video"] as const).map((kind) =>
    references.filter((one) => one.kind === kind).map(({ src }) => src),
  );
  const upstreamId = caps.upstreamId ?? modelId;
  const isTransfer = upstreamId === CHARACTER_TRANSFER_VIDEO_MODEL;
  const voice = data.audioVoiceDesc.trim();
  // The description in words stands in for a voice sample; once a sample goes along it is left
  // out. It is also left out for character transfer, whose prompt asks for the original sound.
  const voiceDirection =
    voice && refAudios.length === 0 && !isTransfer
      ? `口播音色描述「${voice}」。有口播时各段沿用同样的音色和语速；无台词时保留环境声。`
      : "";
  const continuityDirection = [
    ...references.map(continuityLine),
    voiceDirection,
    data.presenterMode === "hands-only" && HANDS_ONLY,
  ]
    .filter(Boolean)
    .join("\n");
  // A tier chosen under another model counts only if this model offers the same id; otherwise the
  // model's usual tier is used.
  const tier = caps.tiers?.find(({ id }) => id === data.videoTier)?.id ?? usualTier(caps);
  const [seconds, prompt] = [clipSeconds(data), data.videoPrompt.trim()];
  // Too many or unusable references are reported ahead of required ones that are absent; an empty
  // string means nothing stands in the way.
  const missingReference =
    referenceIssue ||
    (caps.refImageRequired && refImages.length === 0 && "此模型需要参考图，请在商品资料中添加。") ||
    (caps.refVideoRequired &&
      refVideos.length === 0 &&
      "此模型需要参考视频，请从「拆解参考视频」带入原片。") ||
    "";
  // The signature is compared as a whole string with the one stored at submission. Adding,
  // removing or reordering its entries would make segments already sent count as changed.
  return {
    modelId,
    upstreamId,
    isTransfer,
    tier,
    seconds,
    prompt,
    references,
    missingReference,
    continuityDirection,
    voiceDirection,
    refImages,
    refAudios,
    refVideos,
    label: caps.label ?? modelId,
    ratio: data.videoRatio || caps.defaultRatio || "9:16",
    stylePreset: caps.kind === "h3-multimode" ? data.videoMode : undefined,
    audioRoles: references
      .filter(({ kind }) => kind === "audio")
      .map(({ name }) => ({ index: 0, role: "character_1", name })),
    signature: JSON.stringify([
      modelId,
      tier,
      data.videoRatio,
      seconds,
      data.videoMode,
      prompt,
      continuityDirection,
      refImages,
      refAudios,
      refVideos,
    ]),
  };
}

export const continuityLine = ({ token, role }: StudioReference) => `${token}：${USES[role]}`;

/** All that an optimised prompt was written for; neither its own text nor the tier is part of that. */
export function optimizationContext({ id, data }: Segment): string {
  const { modelId, seconds, ratio, stylePreset, references, continuityDirection } = submissionOf(data);
  // The segment's id is included, so a prompt carried over to another segment with equal data does
  // not count as optimised there. The shots go in without own, so a change to that field alone
  // keeps the prompt valid.
  return JSON.stringify([
    ...[
      id,
      data.template?.id,
      data.shots.map(({ own: _, ...shot }) => shot),
      LOOK_FIELDS.map((field) => data.adapted?.[field]),
    ],
    ...[data.productName, data.sellingPoints, data.forbiddenClaims, data.extraDirection, data.presenterMode],
    ...[data.language, data.marketMode, data.audioVoiceId, data.audioVoiceDesc],
    ...[modelId, seconds, ratio, stylePreset, references, continuityDirection],
  ]);
}

export const isOptimised = (segment: Segment) => segment.data.optimizedFor === optimizationContext(segment);
export const isSubmitted = ({ data, submittedSignature }: Segment) =>
  submittedSignature === submissionOf(data).signature;

/** The prompt of the shots as they stand; empty without any. */
export function compiledPrompt(data: SegmentData): string {
  if (data.shots.length === 0) return "";
  // The length and ratio come from the submission rather than from the raw data, so the prompt is
  // written for the values that would be sent, after clamping and defaults.
  const { seconds, ratio, references } = submissionOf(data);
  return productPrompt(
    {
      ...adaptedOf(data),
      // Whoever rewrites the lines for another product keeps their speakers.
      speakers: data.adapted?.speakers,
      shots: data.shots,
      productName: data.productName,
      seconds,
      ratio,
      references,
    },
    STUDIO_WORDING,
  );
}
