/*
 * Builds the body of a video submission in two ways: one for a model the request chooses, one for
 * character transfers. Both resolve their media through the shared `references`, weigh the inline
 * images afterwards and return a plain object without sending it. Optional fields are spread in
 * under a condition, so that an absent value leaves no key in the body. The checks of a transfer
 * that need no media stand in a function of their own, so a request can be tested before anything
 * is read.
 */
import type { MiraboVideoRequest, VideoOrder } from "../../common/gateway";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../common/models/catalogue";
import {
  characterTransferVideoSettings,
  formatCharacterTransferPrompt,
} from "../../common/models/character-transfer";
import { normalizeVideoGatewayResolution } from "../../common/models/resolution";
import { isGiven } from "../../common/values";
import { decodedBytes } from "./audio-references";
import { MiraboError } from "./errors";
import type { References } from "./references";
import type { MiraboModelCatalog } from "./types";
import { clampSeconds, MOST_AUDIOS, referenceLimits, resolveVideoModelId } from "./video-models";

export interface VideoRequestOptions {
  references: References;
  /** The largest inline reference image. */
  maxImageBytes: number;
}

export const VIDEO_IMAGE_LIMITS = { compressLarge: true, maxBytes: 500 * 1024, maxSide: 1440 };

const refuse = (message: string, hint = "") => new MiraboError(message, { code: "BAD_REQUEST", hint });
/**
 * These fields may hold anything, so a lone string or an empty list counts as nothing given.
 */
const isFilledList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0;

export function requirePrompt(prompt: unknown): string {
  // Null and undefined become empty text and are refused like blanks.
  const text = String(prompt ?? "").trim();
  if (!text) throw refuse("提示词不能为空", "写下镜头与画面描述");
  return text;
}

/** The decoded size of an inline image; 0 for anything else, web addresses included. */
function inlineImageBytes(value: string): number {
  const head = /^data:image\/[a-z0-9.+-]+;base64,/i.exec(value);
  // Line breaks and blanks inside the base64 carry no data, so they go before the size is worked
  // out.
  return head ? decodedBytes(value.slice(head[0].length).replace(/\s+/g, "")) : 0;
}

/**
 * Media that are already resolved and cut to the model's limits; a list may be empty.
 */
interface Media {
  images: string[];
  audios: string[];
  videos: string[];
}

/** What every body says alike, whichever way it goes: the media, who is heard in them, and the look. */
export function sharedFields({ audioRoles, stylePreset, seed }: VideoOrder, media: Media) {
  const { images, audios, videos } = media;
  // Without `isGiven` an empty seed would go out as a real one, since Number("") is 0. The audio
  // slots are cut to the same number as the audios themselves.
  return {
    ...(images.length > 0 && { ref_images: images }),
    ...(audios.length > 0 && { ref_audios: audios }),
    ...(isFilledList(audioRoles) && { ref_audio_slots: audioRoles.slice(0, MOST_AUDIOS) }),
    ...(videos.length > 0 && { ref_videos: videos }),
    ...(isGiven(stylePreset) && { style_preset: Number(stylePreset) }),
    ...(isGiven(seed) && { seed: Number(seed) }),
  };
}

/**
 * A transfer is upright unless landscape is asked for, by `orientation` or by a resolution that
 * ends in 横. A ratio that is given wins over both. "768p横" alone gives 768P at 16:9; no wish at
 * all gives 768P at 9:16.
 */
function transferFrame(request: MiraboVideoRequest) {
  const resolution = normalizeVideoGatewayResolution(request.resolution, request.resolutionTier) || "768P";
  const landscape = request.orientation === "landscape" || /横\s*$/.test(String(request.resolution ?? ""));
  const ratio = String(request.ratio || (landscape ? "16:9" : "9:16")).trim();
  if (resolution !== "768P" || !["9:16", "16:9"].includes(ratio)) {
    throw refuse("角色迁移支持 768p 竖屏或横屏");
  }
  return { resolution, ratio };
}

/** What a character transfer is made from; throws what it lacks, before any of it is read. */
export function transferOf(request: MiraboVideoRequest) {
  // The settings come back either as values or as an `error` text, for instance for a length of
  // 12.5 seconds.
  const settings = characterTransferVideoSettings(request);
  if ("error" in settings) throw refuse(settings.error);
  const frame = transferFrame(request);
  const { refImages, refVideos, refAudios } = request;
  if (!isFilledList(refImages) || refImages.length > 9) throw refuse("角色迁移需要 1–9 张参考图");
  if (!isFilledList(refVideos) || refVideos.length > 1) throw refuse("角色迁移需要 1 段参考视频");
  // An empty list of audios passes; only a filled one contradicts keeping the video's own sound.
  if (isFilledList(refAudios)) throw refuse("角色迁移会保留参考视频原声，请移除单独的参考音频");
  return { settings, frame, refImages, refVideos };
}

/** Turns a video request into the body that the gateway takes. */
export function createVideoRequests({ references, maxImageBytes }: VideoRequestOptions) {
  // One slot for each call: a list resolved as a whole loses its duplicates, and the pictures
  // behind them would move up. An unreadable slot gives nothing, which the callers refuse under
  // its number.
  const resolveSlot = async (slot: unknown) =>
    (await references.resolveReferenceImages([slot], VIDEO_IMAGE_LIMITS))[0];

  function checkSizes(images: string[]) {
    // An image of exactly `maxImageBytes` still passes, and web addresses count as 0.
    if (images.every((image) => inlineImageBytes(image) <= maxImageBytes)) return;
    throw new MiraboError("单张视频参考图不能超过 30 MB", {
      code: "REF_IMAGE_TOO_LARGE",
      hint: "压缩图片或改用公网图片链接后重试",
    });
  }

  /** Slot by slot: every "@图" number keeps its picture, also when two slots show the same one. */
  async function reviewedImages(slots: unknown[], limit: number) {
    // Refused rather than cut: a number in the prompt could otherwise point at a picture that was
    // not sent.
    if (slots.length > limit) {
      throw refuse(`当前模型最多支持 ${limit} 张参考图，请调整素材后重新优化`);
    }
    const images: string[] = [];
    // Awaited in turn, so the first unreadable slot is the one reported, counted from 1.
    for (const [index, slot] of slots.entries()) {
      const image = await resolveSlot(slot);
      if (!image) throw refuse(`无法读取参考图 ${index + 1}，请重新选择`);
      images.push(image);
    }
    return images;
  }

  // The prompt and the model are checked before any reference is read, so a request that fails on
  // them costs no reading.
  async function buildVideoRequest(request: MiraboVideoRequest, catalogue: MiraboModelCatalog | undefined) {
    const prompt = requirePrompt(request.prompt);
    const model = resolveVideoModelId(request, catalogue?.video);
    // Stays undefined without a list. The limits then fall back to 4–15 seconds, 9 images and 1
    // video, apart from the models that `referenceLimits` names.
    const entry = catalogue?.video.find(({ id }) => id === model);
    const limits = referenceLimits(model, entry);
    const seconds = clampSeconds(entry, request.seconds);
    const resolution = normalizeVideoGatewayResolution(request.resolution, request.resolutionTier);
    const { ratio, resolutionTier, orientation, refSlots, refImages } = request;

    // A reviewed prompt names its pictures by number, so they are kept slot by slot. Otherwise the
    // list is resolved as a whole and cut: with a limit of 2, three pictures are refused in the
    // first case and become two in the second.
    const images =
      request.reviewedPrompt === true
        ? await reviewedImages(Array.isArray(refImages) ? refImages : [], limits.images)
        : (await references.resolveReferenceImages(refImages, VIDEO_IMAGE_LIMITS)).slice(0, limits.images);
    // Comes after the cut, so a picture that is not sent cannot cause a refusal.
    checkSizes(images);
    const audios = (await references.resolveReferenceAudios(request.refAudios)).slice(0, limits.audios);
    const videos = (await references.resolveReferenceVideos(request.refVideos))
      .map(({ src }) => src)
      .slice(0, limits.videos);

    // The request's `duration` is only a switch here: when set, the body repeats the clamped
    // seconds, so 40 seconds with a range of 4–15 give 15 in both fields.
    return {
      prompt,
      model,
      seconds,
      ...(ratio && { ratio }),
      ...(resolution && { resolution }),
      ...(Boolean(request.duration) && { duration: seconds }),
      ...(resolutionTier && { resolution_tier: resolutionTier }),
      ...(orientation && { orientation }),
      ...(isFilledList(refSlots) && { ref_image_slots: refSlots }),
      ...sharedFields(request, { images, audios, videos }),
    };
  }

  async function buildCharacterTransferVideoRequest(request: MiraboVideoRequest) {
    const { settings, frame, refImages, refVideos } = transferOf(request);
    // A reviewed text goes out as it stands, any other with the guidance added. If the result is
    // empty, the body has no `prompt` at all.
    const prompt =
      request.reviewedPrompt === true
        ? settings.prompt.trim()
        : formatCharacterTransferPrompt(settings.prompt);

    const [video] = await references.resolveReferenceVideos(refVideos);
    // A web address passes whatever it ends in; only inline data name their type, so
    // `data:video/quicktime` is refused here.
    if (!video || !/^(?:https?:\/\/|data:video\/(?:mp4|webm);base64,)/i.test(video.src)) {
      throw refuse("请添加 MP4 或 WebM 参考视频");
    }
    const images: string[] = [];
    // Two slots with the same picture stay two, and an error can name the slot.
    for (const [index, slot] of refImages.entries()) {
      const image = await resolveSlot(slot);
      if (!image || !/^(?:https?:\/\/|data:image\/(?:jpe?g|png|webp);base64,)/i.test(image)) {
        throw refuse(`参考图 ${index + 1} 请使用 JPG、PNG 或 WebP`);
      }
      images.push(image);
    }
    checkSizes(images);
    return {
      model: CHARACTER_TRANSFER_VIDEO_MODEL,
      ...(prompt && { prompt }),
      seconds: settings.seconds,
      ...frame,
      ref_images: images,
      ref_videos: [video.src],
      video_subject_to_replace: settings.videoSubjectToReplace,
    };
  }

  return { buildVideoRequest, buildCharacterTransferVideoRequest };
}
