import type {
  ChatRequest,
  ChatResult,
  ImagePromptResult,
  LayerScanResult,
  OptimizeEvent,
  OptimizeRequest,
  OptimizeResult,
  PlanChatRequest,
  PlanChatResult,
  StoryboardRequest,
  StoryboardResult,
} from "../chat";
import type {
  ClonedVoice,
  MinimaxVoice,
  MiraboAudioRequest,
  MiraboAudioSubmission,
  MiraboAudioTask,
  MiraboImageRequest,
  MiraboImageResult,
  MiraboTask,
  MiraboVideoRequest,
  MiraboVideoSubmission,
  Transcription,
  TranscriptionRequest,
  VideoQuote,
} from "../gateway";
import type { ModelLists, Pricing } from "../models/types";
import type { QuotaBuckets } from "./account";
import { call, type Envelope, event, unwrapped } from "./define";

/** One key as a page may see it. */
export interface KeyRow {
  /** The masked key. */
  hint: string;
  /** It failed recently. */
  dead: boolean;
}

/** The gateway's configuration without any key. */
export interface MiraboPublicConfig {
  hasKey: boolean;
  keyHint: string;
  keyCount: number;
  keyList: KeyRow[];
  /** Requests at once for one key; 0 is any number. */
  keyConcurrency: number;
  mossKeyCount: number;
  mossKeyList: KeyRow[];
  mossKeyConcurrency: number;
  mossBaseUrl: string;
  mossRoute: "gateway";
  keySource: "stored" | "env" | "none";
  baseUrl: string;
  mediaDir: string;
  configPath: string;
  secrets: { encrypted: boolean; backend: string; decryptFailures: number };
}

/** A change to the key lists; indexes count in `keyList` and `mossKeyList`. */
export interface KeyEdit {
  /** Keys separated by blanks, lines, commas or semicolons. */
  addKeys?: string;
  removeIndex?: number;
  clearKeys?: boolean;
  apiKeys?: string[];
  apiKey?: string;
  addMossKeys?: string;
  removeMossIndex?: number;
  clearMossKeys?: boolean;
  mossApiKeys?: string[];
  baseUrl?: string;
}

/** The models that a page can choose from; `chat` tells only what a call costs. */
export interface GatewayModelLists extends ModelLists {
  chat: { id: string; pricing: Pricing }[];
  /** When the gateway was asked, in milliseconds since 1970. */
  fetchedAt: number;
}

/** The gateway's credit reply for the pool's first key. */
export interface KeyCredits {
  quota?: QuotaBuckets;
  [field: string]: unknown;
}

/** The gateway: models, generation, chat and prompt services. */
export const mirabo = {
  config: call<void, MiraboPublicConfig>("kelvo:mirabo:config"),
  saveKey: call<KeyEdit, MiraboPublicConfig>("kelvo:mirabo:save-key"),
  models: call<void, GatewayModelLists>("kelvo:mirabo:models"),
  quota: call<void, KeyCredits>("kelvo:mirabo:quota"),
  credits: call<void, KeyCredits>("kelvo:mirabo:credits"),

  image: unwrapped<MiraboImageRequest, MiraboImageResult>("kelvo:mirabo:image", "图片生成失败"),
  recoverImage: unwrapped<string, MiraboImageResult>("kelvo:mirabo:recover-image", "图片结果取回失败"),
  /** The pictures of this ticket are in a saved project. */
  imagesLanded: call<string, void>("kelvo:mirabo:images-landed"),
  video: call<MiraboVideoRequest, MiraboVideoSubmission>("kelvo:mirabo:video"),
  quoteVideo: call<{ model: string; resolution?: string; seconds?: number | string }, VideoQuote>(
    "kelvo:mirabo:quote-video",
  ),
  task: call<string, MiraboTask>("kelvo:mirabo:task"),
  recoverTask: call<string, MiraboTask>("kelvo:mirabo:recover-task"),
  videoProviders: call<void, { gateway: { baseUrl: string; hasKey: boolean; keyHint: string } }>(
    "kelvo:video:providers",
  ),

  audio: call<MiraboAudioRequest, MiraboAudioSubmission>("kelvo:mirabo:audio-speech"),
  /** Takes the poll address that the submission answered. */
  audioTask: call<string, MiraboAudioTask>("kelvo:mirabo:audio-task"),
  audioVoices: call<void, ClonedVoice[]>("kelvo:mirabo:audio-voices"),
  minimaxVoices: call<string | undefined, MinimaxVoice[]>("kelvo:mirabo:audio-minimax-voices"),
  createAudioVoice: call<{ name: string; audioBase64: string }, ClonedVoice>(
    "kelvo:mirabo:audio-create-voice",
  ),
  deleteAudioVoice: call<string, unknown>("kelvo:mirabo:audio-delete-voice"),
  transcribe: call<TranscriptionRequest, Envelope<Transcription>>("kelvo:mirabo:transcribe"),

  chat: call<ChatRequest, ChatResult>("kelvo:mirabo:chat"),
  planChat: call<PlanChatRequest, PlanChatResult>("kelvo:mirabo:plan-chat"),
  optimize: unwrapped<OptimizeRequest, OptimizeResult>("kelvo:mirabo:optimize", "提示词优化失败"),
  onOptimizeEvent: event<OptimizeEvent>("kelvo:mirabo:optimize:event"),
  optimizeLive: call<{ image: string; prompt?: string }, Envelope<ImagePromptResult>>(
    "kelvo:mirabo:live-prompt",
  ),
  reversePrompt: call<{ image: string; model?: string }, Envelope<ImagePromptResult>>(
    "kelvo:mirabo:reverse-prompt",
  ),
  storyboardShots: call<StoryboardRequest, Envelope<StoryboardResult>>("kelvo:mirabo:storyboard-shots"),
  scanLayers: call<{ image: string; model?: string }, Envelope<LayerScanResult>>("kelvo:mirabo:scan-layers"),
};
