import { call, event, unwrapped } from "./define";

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

/** The gateway: models, generation, chat and prompt services. */
export const mirabo = {
  config: call<void, MiraboPublicConfig>("kelvo:mirabo:config"),
  saveKey: call<KeyEdit, MiraboPublicConfig>("kelvo:mirabo:save-key"),
  models: call<any, any>("kelvo:mirabo:models"),
  quota: call<any, any>("kelvo:mirabo:quota"),
  credits: call<any, any>("kelvo:mirabo:credits"),

  image: unwrapped<any, any>("kelvo:mirabo:image", "图片生成失败"),
  recoverImage: unwrapped<any, any>("kelvo:mirabo:recover-image", "图片结果取回失败"),
  video: call<any, any>("kelvo:mirabo:video"),
  quoteVideo: call<any, any>("kelvo:mirabo:quote-video"),
  task: call<any, any>("kelvo:mirabo:task"),
  recoverTask: call<any, any>("kelvo:mirabo:recover-task"),
  videoProviders: call<any, any>("kelvo:video:providers"),

  audio: call<any, any>("kelvo:mirabo:audio-speech"),
  audioTask: call<any, any>("kelvo:mirabo:audio-task"),
  audioVoices: call<any, any>("kelvo:mirabo:audio-voices"),
  minimaxVoices: call<any, any>("kelvo:mirabo:audio-minimax-voices"),
  createAudioVoice: call<any, any>("kelvo:mirabo:audio-create-voice"),
  deleteAudioVoice: call<any, any>("kelvo:mirabo:audio-delete-voice"),
  transcribe: call<any, any>("kelvo:mirabo:transcribe"),

  chat: call<any, any>("kelvo:mirabo:chat"),
  planChat: call<any, any>("kelvo:mirabo:plan-chat"),
  optimize: unwrapped<any, any>("kelvo:mirabo:optimize", "提示词优化失败"),
  onOptimizeEvent: event<any>("kelvo:mirabo:optimize:event"),
  optimizeLive: call<any, any>("kelvo:mirabo:live-prompt"),
  reversePrompt: call<any, any>("kelvo:mirabo:reverse-prompt"),
  storyboardShots: call<any, any>("kelvo:mirabo:storyboard-shots"),
  scanLayers: call<any, any>("kelvo:mirabo:scan-layers"),
};
