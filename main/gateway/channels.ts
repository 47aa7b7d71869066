/*
 * Binds the page's channels to the gateway's methods and settles what a page sees of a failure.
 * Image and transcription calls are enveloped, so their errors come back as a record built by
 * failureIn; the remaining handlers let a rejection pass. Video and speech submissions also tell
 * the hooks when they start and end. Model lists are reshaped on the way, with defaults for what
 * the gateway leaves out.
 */
import { channels as table } from "../../common/channels";
import type { ErrorRecord } from "../../common/channels/define";
import type { GatewayModelLists } from "../../common/channels/mirabo";
import type { GenerationClient } from "../../common/gateway";
import { at, failureOf } from "../../common/values";
import { enveloped } from "../base/enveloped";
import type { MainChannels } from "../channels";
import { publicAudioModels } from "./audio-models";
import type { GatewayHooks } from "./hooks";
import type { GatewayServices } from "./index";
import type { MiraboModelCatalog } from "./types";

const { mirabo } = table;

/** What a page is always told of a failure, and what only when it is set. */
const DEFAULTS = { status: 0, code: "ERROR", hint: "", upstream: "" };
type Always = keyof typeof DEFAULTS;
type Sometimes = "noRetrySameRequest" | "recoveryId" | "oversizedPrompt";

export interface FailureForm {
  /** Stands in for a failure without a message. */
  message: string;
  always: Always[];
  sometimes?: Sometimes[];
}
export const SHORT: Always[] = ["code", "hint"];
export const FULL: Always[] = ["status", "code", "hint", "upstream"];

export const failureIn =
  ({ message, always, sometimes = [] }: FailureForm) =>
  (error: unknown): ErrorRecord => ({
    message: failureOf(error).message || message,
    ...Object.fromEntries(always.map((field) => [field, at(error, field) || DEFAULTS[field]])),
    ...Object.fromEntries(
      sometimes.filter((field) => at(error, field)).map((field) => [field, at(error, field)]),
    ),
  });

/** The gateway's models in the words of the pickers. */
export function toModelLists(catalogue: MiraboModelCatalog): GatewayModelLists {
  // Names and endpoints fall back with `||`, so that an empty string gives way too, while `??` for
  // prices replaces only null and undefined. Image limits lie on the entry, video limits inside
  // its pricing.
  return {
    image: catalogue.image.map(({ id, display_name, pricing, max_ref_images }) => ({
      id,
      type: "image",
      displayName: display_name || id,
      pricing: pricing ?? {},
      maxRefImages: max_ref_images || 0,
    })),
    video: catalogue.video.map(({ id, display_name, pricing, endpoint }) => ({
      id,
      type: "video",
      displayName: display_name || id,
      pricing: pricing ?? {},
      resolutions: pricing?.resolutions ?? [],
      maxRefImages: pricing?.max_ref_images || 0,
      maxRefAudios: pricing?.max_ref_audios || 0,
      endpoint: endpoint || "/v1/videos/generations",
    })),
    audio: publicAudioModels(catalogue.audio),
    chat: catalogue.chat.map(({ id, pricing }) => ({ id, pricing: pricing ?? {} })),
    fetchedAt: catalogue.fetchedAt,
  };
}

/** Lets the ledger know of the seconds in which a task has no id yet. */
const announced =
  <Request extends { client?: GenerationClient }, Result>(
    hooks: GatewayHooks,
    submit: (request: Request) => Promise<Result>,
  ) =>
  async (request: Request) => {
    // Must come before the submission, for the task has no id until that returns. It stands
    // outside the `try`, so a throw here would keep the request from being sent.
    hooks.onSubmitting(request?.client);
    try {
      return await submit(request);
    } finally {
      // Runs after success and failure alike, so that a start is not left without its end.
      hooks.onSubmitEnd(request?.client);
    }
  };

export function registerGatewayChannels(
  { handle }: MainChannels,
  gateway: GatewayServices,
  hooks: GatewayHooks,
) {
  // The arrows look a method up only when a request arrives, so registering calls nothing on the
  // gateway.
  handle(mirabo.config, () => gateway.publicConfig());
  handle(mirabo.saveKey, (edit) => gateway.editKeys(edit));
  handle(mirabo.models, async () => toModelLists(await gateway.listModels()));
  handle(mirabo.quota, () => gateway.getCredits());
  handle(mirabo.credits, () => gateway.getCredits());

  handle(
    mirabo.image,
    enveloped(
      (request) => gateway.generateImage(request),
      failureIn({
        message: "生图失败",
        always: FULL,
        sometimes: ["noRetrySameRequest", "recoveryId", "oversizedPrompt"],
      }),
    ),
  );
  handle(
    mirabo.recoverImage,
    enveloped(
      (recoveryId) => gateway.recoverImageDownload(recoveryId),
      failureIn({
        message: "重新下载图片失败",
        always: FULL,
        sometimes: ["noRetrySameRequest", "recoveryId"],
      }),
    ),
  );
  handle(mirabo.imagesLanded, (ticket) => gateway.imagesLanded(ticket));
  // Not enveloped: a failed submission rejects, after the hooks have heard of its end.
  handle(
    mirabo.video,
    announced(hooks, (request) => gateway.submitVideo(request)),
  );
  handle(mirabo.quoteVideo, (request) => gateway.quoteVideo(request));
  handle(mirabo.task, (taskId) => gateway.getTask(taskId));
  handle(mirabo.recoverTask, (taskId) => gateway.recoverTask(taskId));
  handle(mirabo.videoProviders, () => gateway.publicVideoProviders());

  handle(
    mirabo.audio,
    announced(hooks, (request) => gateway.synthesizeAudio(request)),
  );
  handle(mirabo.audioTask, (pollUrl) => gateway.getAudioTask(pollUrl));
  handle(mirabo.audioVoices, () => gateway.listAudioVoices());
  handle(mirabo.minimaxVoices, (voiceType) => gateway.listMinimaxVoices(voiceType));
  handle(mirabo.createAudioVoice, (request) => gateway.createAudioVoice(request));
  handle(mirabo.deleteAudioVoice, (voiceId) => gateway.deleteAudioVoice(voiceId));
  handle(
    mirabo.transcribe,
    enveloped(
      (request) => gateway.transcribeAudio(request),
      failureIn({ message: "转写失败", always: SHORT }),
    ),
  );
}
