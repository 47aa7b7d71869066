/** What the gateway sells: the entries of its model list, with prices in credits. */
export interface Model {
  id: string;
  type: "image" | "video" | "audio" | "chat";
  display_name: string;
  endpoint: string;
  max_ref_images?: number;
  max_ref_audios?: number;
  pricing: Pricing;
}

/** Each type of model has its own few of these. */
interface Pricing {
  credits_per_image?: number;
  included_ref_images?: number;
  extra_ref_credits?: number;
  seconds_range?: [number, number];
  credits_per_second?: Record<string, number>;
  credits_min?: number;
  credits_max?: number;
  credits_per_call?: number;
  calls_per_request?: number;
  chars_per_block?: number;
  [limit: string]: unknown;
}

const image = (id: string, name: string, credits: number, refs: number): Model => ({
  id,
  type: "image",
  display_name: name,
  endpoint: "/v1/images/generations",
  max_ref_images: refs,
  pricing: {
    credits_per_image: credits,
    included_ref_images: refs,
    extra_ref_credits: 0,
    max_ref_images: refs,
  },
});

interface Clip {
  rates: Record<string, number>;
  seconds?: [number, number];
  images?: number;
  audios?: number;
  videos?: number;
}

const video = (id: string, name: string, clip: Clip): Model => {
  const { rates, seconds = [4, 15], images = 9, audios = 3, videos = 0 } = clip;
  return {
    id,
    type: "video",
    display_name: name,
    endpoint: "/v1/videos/generations",
    pricing: {
      seconds_range: seconds,
      credits_per_second: rates,
      resolutions: Object.entries(rates).map(([value, rate]) => ({ value, credits_per_sec: rate })),
      credits_min: 2,
      credits_max: Math.ceil(Math.max(...Object.values(rates)) * seconds[1]),
      max_ref_images: images,
      max_ref_audios: audios,
      max_ref_videos: videos,
    },
  };
};

const audio = (id: string, name: string, audios: number, chars = 3000): Model => ({
  id,
  type: "audio",
  display_name: name,
  endpoint: "/v1/audio/speech",
  max_ref_audios: audios,
  pricing: { credits_per_call: 1, max_chars: chars, chars_per_block: 300, max_ref_audios: audios },
});

const chat = (id: string, name: string, calls = 1): Model => ({
  id,
  type: "chat",
  display_name: name,
  endpoint: "/v1/chat/completions",
  pricing: { calls_per_request: calls, credits_per_call: calls / 10 },
});

const TWO_TIERS = { "480P": 0.5, "768P": 0.8 };
const FIVE_TIERS = { "480P": 0.3, "720P": 0.5, "768P": 0.5, "960P": 1, "1080P": 1.2 };

export const MODELS: Model[] = [
  image("gpt-image-2.6-sunburst", "GPT-Image 2.6 · Sunburst", 1, 16),
  image("gpt-image-2.6-flare", "GPT-Image 2.6 · Flare", 0.5, 16),
  image("nano-banana-2.1", "Nano Banana 2.1", 1, 10),
  image("doubao-seedream-5-5-261028", "Seedream 5.5", 1, 10),
  image("doubao-seedream-5-0-flash-260915", "Seedream 5.0 Flash", 0.5, 10),
  image("seedream-5-5", "Seedream 5.5 内部通道", 1, 10),
  image("seedream-5-pro", "Seedream 5 Pro", 1, 10),
  image("seedream-5-lite", "Seedream 5 Lite", 0.5, 10),
  image("z-image", "Z-Image", 0.5, 4),
  image("z-image-pro", "Z-Image Pro", 1, 4),

  video("minimax-h3-short", "短视频专用", { rates: TWO_TIERS }),
  video("minimax-h3-film", "质量版", { rates: { "480P": 0.5, "768P": 0.8, "1088P": 1, "1440P": 1.4 } }),
  video("minimax-h3-turbo", "加速版", { rates: TWO_TIERS }),
  video("h3-value-flex", "极速版 Flex", { rates: FIVE_TIERS, videos: 1 }),
  video("h3-frames", "首尾帧 Frames", { rates: FIVE_TIERS, images: 0, audios: 0 }),
  video("h3-value", "性价比版", { rates: FIVE_TIERS, seconds: [4, 30], videos: 1 }),
  video("h3-prism", "动作版", { rates: FIVE_TIERS, seconds: [4, 30], videos: 3 }),
  video("minimax_h3_zm_titim", "角色迁移", { rates: { "768P": 1 }, seconds: [5, 25], audios: 0, videos: 1 }),

  audio("qwen-audio-3.1-tts-next", "Qwen TTS Next", 3),
  audio("seed-audio-1.0", "Seed Audio", 0),
  audio("indextts2-v1", "IndexTTS2 · 声音克隆与情感控制", 1, 2048),
  ...["2.8", "2.6", "02"].flatMap((version) => [
    audio(`speech-${version}-hd`, `MiniMax Speech ${version} HD`, 0),
    audio(`speech-${version}-turbo`, `MiniMax Speech ${version} Turbo`, 0),
  ]),
  audio("qwen-audio-3.0-asr-flash", "Qwen 语音转写", 0),

  chat("gemini-4-hydrogen", "Gemini 4 Hydrogen"),
  chat("gemini-4-neon", "Gemini 4 Neon"),
  chat("gemini-4-argon", "Gemini 4 Argon"),
  chat("gpt-6.2-sol", "GPT-6.2 Sol", 2),
  chat("gpt-6.1-sol", "GPT-6.1 Sol", 2),
  chat("claude-opus-5-5", "Claude Opus 5.5", 4),
  chat("claude-sonnet-5-5", "Claude Sonnet 5.5", 2),
  chat("grok-4.7-build-fast", "Grok 4.7 Build Fast"),
  chat("kimi-k3.1-pro", "Kimi K3.1 Pro"),
  chat("deepseek-v4.1-flash-1017", "DeepSeek V4.1 Flash"),
  chat("deepseek-v4.1-flash", "DeepSeek V4.1 Flash 旧版"),
  chat("deepseek-v4.1-flash-uncensored", "DeepSeek V4.1 Flash 无限制"),
  chat("qwen3.8-omni-flash", "Qwen 3.8 Omni Flash"),
];

export const modelOf = (type: Model["type"], id: unknown) =>
  MODELS.find((model) => model.type === type && model.id === id);
