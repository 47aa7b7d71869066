/*
 * Works out what a picture, a video or speech will cost before it is ordered, and refuses a call
 * whose price has risen since it was agreed to. The three quotes share one pattern: fetch the
 * model list, find the entry of the wanted model, and price the request by it. They differ in how
 * a failed lookup ends, which callers have to allow for.
 */
import { DEFAULT_IMAGE_MODEL, KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { quoteImageCredits, quoteSpeech } from "../../../common/models/prices";
import { trimmedText } from "../../../common/values";
import type { RunCanvas, ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import { clampSeconds, resolveVideoModelId } from "../../gateway/video-models";
import type { GenerationTools } from "../types";
import { speechOf } from "./audio";
import { imageReferences, readReferenceNodes } from "./references";

/** From one to four pictures. */
export const countOf = (count: unknown) => Math.min(4, Math.max(1, Math.trunc(Number(count)) || 1));

export interface VideoSettings {
  model: string;
  seconds: number;
  resolution: string;
}

/**
 * What a generation will cost by the gateway's own list; null when nobody can say. The user agrees to these figures,
 * so none is ever made up.
 */
export function createPrices({ listModels, quoteVideo }: Pick<Gateway, "listModels" | "quoteVideo">) {
  async function creditsForImage(
    request: Parameters<GenerationTools["creditsForImage"]>[0],
    canvas?: RunCanvas,
  ): Promise<number | null> {
    // A failed listing becomes undefined, so the entry is undefined as well and quoteImageCredits
    // decides the outcome; the failure itself doesn't reach the caller.
    const models = await listModels().catch(() => undefined);
    const model = trimmedText(request.model) || DEFAULT_IMAGE_MODEL;
    const entry = models?.image.find(({ id }) => id === model);
    let pictures = Number(request.refCount) || 0;
    // The canvas is read only when no usable refCount was given and the model charges for extra
    // references. Otherwise the number of pictures could not change the price.
    if (!pictures && canvas && entry?.pricing?.extra_ref_credits) {
      pictures = imageReferences(await readReferenceNodes(request.reference_node_ids, canvas)).images.length;
    }
    return quoteImageCredits(entry, countOf(request.count), pictures);
  }

  async function creditsForVideo(
    request: Parameters<GenerationTools["creditsForVideo"]>[0],
  ): Promise<number | null> {
    const wanted = trimmedText(request.modelId) || trimmedText(request.model) || KELVO_DEFAULT_VIDEO_MODEL;
    // The try covers the listing, the model lookup and the quote alike, so a failure in any of
    // them gives null instead of a rejection.
    try {
      const { video } = await listModels();
      const model = resolveVideoModelId({ model: wanted }, video);
      const entry = video.find(({ id }) => id === model);
      // The length is clamped to the model's entry before the quote, so the price is for the
      // clamped seconds and not for those requested.
      const seconds = clampSeconds(entry, request.seconds);
      return (await quoteVideo({ model, seconds, resolution: request.resolution || "768P" })).credits;
    } catch {
      return null;
    }
  }

  async function creditsForSpeech(
    request: Parameters<GenerationTools["creditsForSpeech"]>[0],
    canvas: RunCanvas,
  ): Promise<number | null> {
    // Nothing is caught here: unlike the other two quotes, a failed listing or canvas read
    // rejects, and the caller must handle it.
    const { audio } = await listModels();
    const { model, spoken } = speechOf(request, await readReferenceNodes(request.reference_node_ids, canvas));
    const entry = audio.find(({ id }) => id === model);
    return quoteSpeech(entry, spoken).credits;
  }

  return { creditsForImage, creditsForVideo, creditsForSpeech };
}

/** The refusal of a call that has become dearer than what was agreed to; nothing has been sent. */
export function dearerThanPlanned(price: number | null, planned: number | null | undefined) {
  // With 10 planned, a price of 12 is refused, while 10 or 8 goes through. An unknown price or a
  // missing plan also goes through, since there is nothing to compare.
  if (typeof planned !== "number" || price === null || price <= planned) return undefined;
  const error = `价格已从 ${planned} 点变为 ${price} 点（模型、参数或参考素材有变化），没有提交。需要的话请重新调用，由用户确认新价格`;
  return {
    ok: false,
    error,
    code: "PRICE_CHANGED",
    noRetrySameRequest: true,
    credits: 0,
  } satisfies ToolResult;
}
