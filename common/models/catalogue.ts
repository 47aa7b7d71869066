import type {
  CatalogEntry,
  ChatModel,
  ContentMode,
  ModelLists,
  Orientation,
  VideoCaps,
  VideoTier,
} from "./types";

/**
 * Every model that the program knows, what it can do and what it costs. Pickers, panels, planners, requests and price
 * texts all follow from this file; there is no second place to change.
 */

/* ── Video ─────────────────────────────────────────────────────────────────────────────────────────────────── */

/** The model of new video nodes, whatever the display order. */
export const KELVO_DEFAULT_VIDEO_MODEL = "video-fast";

/** Replaces the people of a reference video by those of the reference images. */
export const CHARACTER_TRANSFER_VIDEO_MODEL = "minimax_h3_zm_titim";

export const VIDEO_RATIOS = ["16:9", "9:16", "4:3", "3:4", "1:1", "21:9"];

/** Portrait sizes; landscape swaps them. */
const SIZES: Record<string, [number, number]> = {
  "480p": [480, 848],
  "720p": [720, 1280],
  "768p": [768, 1360],
  "960p": [960, 1712],
  "1080p": [1080, 1920],
  "1088p": [1088, 1920],
  "1440p": [1440, 2560],
};

/** Tiers with their points per second: twice the provider's price, at ¥0.1 a point. */
const tiers = (rates: Record<string, number>, maxSeconds: Record<string, number> = {}): VideoTier[] =>
  Object.entries(rates).map(([id, creditsPerSecond]) => {
    const [w, h] = SIZES[id];
    return { id, label: id, w, h, creditsPerSecond, ...(maxSeconds[id] && { maxSeconds: maxSeconds[id] }) };
  });

const FILM_RATES = { "480p": 0.5, "768p": 0.8, "1088p": 1, "1440p": 1.4 };
const SHORT_RATES = { "480p": 0.5, "768p": 0.8 };
const VALUE_RATES = { "480p": 0.3, "720p": 0.5, "768p": 0.5, "960p": 1, "1080p": 1.2 };
const LARGE_TIERS_STOP_AT_15 = { "960p": 15, "1080p": 15 };

const mode = (
  id: number,
  type: ContentMode["type"],
  act: ContentMode["act"],
  realistic: boolean,
  hint: string,
): ContentMode => ({ id, type, act, realistic, short: `${realistic ? "真实" : type}${act}`, hint });

const CONTENT_MODES = [
  mode(1, "真人", "文戏", false, "对白、表情和走位为主，画面干净稳定。"),
  mode(2, "真人", "武戏", false, "打斗、追逐和大幅度动作，运镜更快。"),
  mode(3, "真人", "文戏", true, "保留皮肤纹理和自然光，像实拍的对白戏。"),
  mode(4, "真人", "武戏", true, "保留皮肤纹理和自然光，像实拍的动作戏。"),
  mode(5, "漫剧", "文戏", false, "动画角色的对白和表情，线条与上色保持一致。"),
  mode(6, "漫剧", "武戏", false, "动画角色的打斗和特效，动作幅度更大。"),
];

const ORIENTATIONS: Orientation[] = ["portrait", "landscape"];

/** What each video model can do, in display order. */
export const KELVO_VIDEO_CAPS: Record<string, VideoCaps> = {
  "video-short": {
    kind: "h3-comfy",
    label: "短视频专用",
    tagline: "竖屏短片，上手最快",
    eta: "约 2–4 分钟",
    upstreamId: "minimax-h3-short",
    workflow: "h3-video-short",
    tiers: tiers(SHORT_RATES),
    defaultTier: "768p",
    orientations: ORIENTATIONS,
    defaultRatio: "9:16",
    duration: { min: 4, max: 15, default: 5 },
    maxRefImages: 9,
    maxRefAudios: 3,
    maxRefVideos: 0,
  },
  "video-film": {
    kind: "h3-multimode",
    label: "质量版",
    tagline: "六种内容模式，最高 1440p",
    eta: "约 5–10 分钟",
    upstreamId: "minimax-h3-film",
    workflow: "h3-video-film",
    tiers: tiers(FILM_RATES),
    defaultTier: "768p",
    orientations: ORIENTATIONS,
    defaultRatio: "16:9",
    duration: { min: 4, max: 15, default: 5 },
    modes: CONTENT_MODES,
    defaultMode: 1,
    maxRefImages: 9,
    maxRefAudios: 3,
    maxRefVideos: 0,
    seed: true,
  },
  [CHARACTER_TRANSFER_VIDEO_MODEL]: {
    kind: "h3-character-transfer",
    label: "角色迁移",
    tagline: "把参考视频里的人换成参考图里的角色",
    eta: "约 5–15 分钟",
    upstreamId: CHARACTER_TRANSFER_VIDEO_MODEL,
    tiers: [{ id: "768p", label: "768p", w: 768, h: 1360 }],
    defaultTier: "768p",
    orientations: ORIENTATIONS,
    defaultRatio: "9:16",
    duration: { min: 5, max: 25, default: 10 },
    maxRefImages: 9,
    maxRefAudios: 0,
    maxRefVideos: 1,
    refImageRequired: true,
    refVideoRequired: true,
    refVideoHint: "动作、走位、镜头和原声都沿用这段视频。",
    promptMaxChars: 2048,
  },
  "video-turbo": {
    kind: "h3-comfy",
    label: "加速版",
    tagline: "出片最快，支持方形画面",
    eta: "约 1–2 分钟",
    upstreamId: "minimax-h3-turbo",
    workflow: "h3-video-turbo",
    tiers: tiers(SHORT_RATES),
    defaultTier: "768p",
    ratios: ["16:9", "9:16", "1:1"],
    defaultRatio: "16:9",
    duration: { min: 4, max: 15, default: 5 },
    maxRefImages: 9,
    maxRefAudios: 3,
    maxRefVideos: 0,
  },
  "video-fast": {
    kind: "value",
    label: "极速版 Flex",
    tagline: "六种画幅，可带参考视频和角色音频",
    eta: "约 2–5 分钟",
    upstreamId: "h3-value-flex",
    workflow: "h3-video-flex",
    tiers: tiers(VALUE_RATES),
    defaultTier: "768p",
    ratios: VIDEO_RATIOS,
    defaultRatio: "16:9",
    duration: { min: 4, max: 15, default: 5 },
    maxRefImages: 9,
    maxRefAudios: 3,
    maxRefVideos: 1,
    refVideoHint: "只参考运镜与动作，人物和场景以参考图、提示词为准。",
  },
  "video-frames": {
    kind: "value",
    label: "首尾帧 Frames",
    tagline: "从首帧走到尾帧",
    eta: "约 2–5 分钟",
    upstreamId: "h3-frames",
    workflow: "h3-video-frames",
    tiers: tiers(VALUE_RATES),
    defaultTier: "768p",
    ratios: VIDEO_RATIOS,
    defaultRatio: "16:9",
    duration: { min: 4, max: 15, default: 5 },
    maxRefImages: 2,
    maxRefAudios: 0,
    maxRefVideos: 0,
    refImageRequired: true,
    imageRoleHint: "第 1 张是首帧，第 2 张是尾帧。",
  },
  "video-value": {
    kind: "value",
    label: "性价比版",
    tagline: "单条最长 30 秒",
    eta: "约 3–8 分钟",
    upstreamId: "h3-value",
    workflow: "h3-video",
    tiers: tiers(VALUE_RATES, LARGE_TIERS_STOP_AT_15),
    defaultTier: "768p",
    ratios: VIDEO_RATIOS,
    defaultRatio: "16:9",
    duration: { min: 4, max: 30, default: 5 },
    maxRefImages: 9,
    maxRefAudios: 3,
    maxRefVideos: 1,
    refVideoMaxSeconds: 15,
    refVideoHint: "只看参考视频的前 15 秒。",
  },
  "video-prism": {
    kind: "value",
    label: "动作版",
    tagline: "动作连贯，单条最长 30 秒",
    eta: "约 3–8 分钟",
    upstreamId: "h3-prism",
    workflow: "h3-video-prism",
    tiers: tiers(VALUE_RATES, LARGE_TIERS_STOP_AT_15),
    defaultTier: "768p",
    ratios: VIDEO_RATIOS,
    defaultRatio: "16:9",
    duration: { min: 4, max: 30, default: 5 },
    maxRefImages: 9,
    maxRefAudios: 3,
    maxRefVideos: 3,
    longDurationRule: "prism",
  },
};

/** The catalogue entry follows from the capabilities, so that a price or a length stands in one place. */
function videoEntry(id: string): CatalogEntry {
  const { label = id, tagline, tiers: offered = [], duration, ...caps } = KELVO_VIDEO_CAPS[id];
  const rates = offered.flatMap((tier) => tier.creditsPerSecond ?? []);
  return {
    id,
    type: "video",
    displayName: label,
    description: tagline,
    pricing: {
      seconds_range: [duration.min, duration.max],
      ...(rates.length > 0 && {
        credits_per_second: Object.fromEntries(
          offered.map((tier) => [tier.id.toUpperCase(), tier.creditsPerSecond ?? 0]),
        ),
        credits_min: Math.ceil(Math.min(...rates) * duration.min),
        credits_max: Math.ceil(Math.max(...rates) * duration.max),
      }),
    },
    resolutions: [],
    maxRefImages: caps.maxRefImages,
    maxRefAudios: caps.maxRefAudios,
  };
}

/** The longest take measured at the provider where it is shorter than promised, by model id. */
export const LONGFILM_UPSTREAM_CAP: Record<string, number> = {};

export const VIDEO_SECONDS_STEP = 1;
/** Where the duration control ends when a film may be made in segments. */
export const VIDEO_LONGFILM_MAX_SECONDS = 120;

/** Re-shoots long videos: it follows its reference video over a whole segment. */
export const LONGFORM_VIDEO_MODEL = "video-prism";
/** Relays from last frame to first frame when no model can continue a clip. */
export const LONGFILM_CHAIN_MODEL = "video-frames";
export const LONGFILM_SHOT_TARGET = 15;
export const LONGFILM_REF_SPAN = 15;
export const MIN_USEFUL_SHOT_SECONDS = 4;
/** No shot of a source film is made anew in a longer take, whatever the model could. */
export const LONGFORM_SHOT_MAX_SECONDS = 15;
/** Up to this length a film without cuts is planned as one take. */
export const LONGFILM_SINGLE_SHOT_MAX = 30;
export const LONGFORM_PLANNER_MODEL = "gemini-4-hydrogen";
/** From this spoken length on, a plain prompt is a text to be read out, not an idea. */
export const LONGFILM_SCRIPT_MIN_CHARS = 300;

/** The window of models that enforce one, in seconds. */
export const REF_VIDEO_MIN_SECONDS = 2;
export const REF_VIDEO_MAX_SECONDS = 15;
/** Relative differences of width to height that still count as the same frame. */
export const REF_ASPECT_TOLERANCE = 0.08;
export const REF_IMAGE_TOLERANCE = 0.25;
/** Beyond this length of a reference video, busy backgrounds drift. */
export const REF_LONG_SECONDS = 15;

/* ── Images ────────────────────────────────────────────────────────────────────────────────────────────────── */

export const DEFAULT_IMAGE_MODEL = "gpt-image-2.6-sunburst";

export const LAYER_DECOMPOSE_MODEL_IDS = ["doubao-seedream-5-5-261028", "doubao-seedream-5-0-flash-260915"];

const ratio = (label: string) => {
  const [w, h] = label.split(":").map(Number);
  return { label, w, h };
};
export const IMAGE_RATIOS = [
  "1:1",
  "16:9",
  "9:16",
  "4:3",
  "3:4",
  "3:2",
  "2:3",
  "5:4",
  "4:5",
  "21:9",
  "9:21",
  "2:1",
  "1:2",
  "4:1",
  "1:4",
].map(ratio);

/** `long` is the longer edge in pixels. The spelling of the ids is stored in projects. */
export const IMAGE_TIERS = [
  { id: "1k", label: "1K", long: 1024 },
  { id: "2k", label: "2K", long: 2048 },
  { id: "4K", label: "4K", long: 3840 },
];

/** In the order of the quality slider. */
export const IMAGE_QUALITIES = [
  { id: "low", label: "低" },
  { id: "medium", label: "中" },
  { id: "high", label: "高" },
];

const image = (id: string, displayName: string, fields: Partial<CatalogEntry> = {}): CatalogEntry => ({
  id,
  type: "image",
  displayName,
  pricing: {},
  ...fields,
});

/* ── Audio ─────────────────────────────────────────────────────────────────────────────────────────────────── */

export const DEFAULT_AUDIO_MODEL = "qwen-audio-3.1-tts-next";
/** Speaks with a cloned voice and, if wanted, the emotion of a second recording. */
export const CLONE_AUDIO_MODEL = "indextts2-v1";
/** Makes speech, noises and surroundings together. */
export const SEED_AUDIO_MODEL = "seed-audio-1.0";

export const MINIMAX_AUDIO_MODELS = ["2.8", "2.6", "02"].flatMap((version) => [
  `speech-${version}-hd`,
  `speech-${version}-turbo`,
]);

/** Needs neither a voice design nor a cloned voice. */
export const DEFAULT_MINIMAX_SYSTEM_VOICE_ID = "Chinese (Mandarin)_Warm_Bestie";

export const MINIMAX_EMOTION_LABELS: Record<string, string> = {
  happy: "开心",
  sad: "悲伤",
  angry: "愤怒",
  fearful: "害怕",
  disgusted: "厌恶",
  surprised: "惊讶",
  calm: "平静",
  fluent: "流畅",
  whisper: "低语",
};

const audio = (
  id: string,
  displayName: string,
  description: string,
  maxChars: number,
  maxRefAudios: number,
): CatalogEntry => ({
  id,
  type: "audio",
  displayName,
  description,
  pricing: { max_chars: maxChars },
  maxRefAudios,
});

/* ── The catalogue ─────────────────────────────────────────────────────────────────────────────────────────── */

export const KELVO_CATALOG: ModelLists = {
  image: [
    image(DEFAULT_IMAGE_MODEL, "GPT-Image 2.6 · Sunburst", {
      maxRefImages: 16,
      pricing: { credits_per_image: 1 },
    }),
    image("gpt-image-2.6-flare", "GPT-Image 2.6 · Flare", { maxRefImages: 16 }),
    image("nano-banana-2.1", "Nano Banana 2.1", { maxRefImages: 10 }),
    image("doubao-seedream-5-5-261028", "Seedream 5.5", { maxRefImages: 10, gatewayPending: true }),
  ],
  video: Object.keys(KELVO_VIDEO_CAPS).map(videoEntry),
  audio: [
    audio(DEFAULT_AUDIO_MODEL, "Qwen TTS", "按描述或参考音频设计音色", 3000, 3),
    audio(CLONE_AUDIO_MODEL, "IndexTTS2 · 声音克隆与情感控制", "克隆音色，并控制情感", 2048, 2),
    audio(SEED_AUDIO_MODEL, "Seed Audio 1.0", "台词、音效和环境声一起生成", 3000, 0),
    // No longer offered, but nodes of older projects name them.
    audio("speech-2.8-hd", "MiniMax Speech 2.8 HD", "", 3000, 0),
    audio("speech-2.8-turbo", "MiniMax Speech 2.8 Turbo", "", 3000, 0),
  ],
};

/** Offered only after the hidden unlock, like every model of the MOSS speech route (`isInternalModel`). */
export const INTERNAL_MODEL_IDS: ReadonlySet<string> = new Set([
  "z-image",
  "z-image-pro",
  "seedream-5-lite",
  "seedream-5-pro",
  "seedream-5-5",
]);

/* ── Chat ──────────────────────────────────────────────────────────────────────────────────────────────────── */

const chat = (id: string, displayName: string, description: string, pricing = {}): ChatModel => ({
  id,
  displayName,
  description,
  upstreamId: id,
  pricing,
});

/** The first one is the default. The gateway tells the prices that are missing here. */
export const KELVO_CHAT_MODELS = [
  chat("deepseek-v4.1-flash-1017", "DeepSeek V4.1 Flash", "日常任务，速度快", { calls_per_request: 1 }),
  chat("gemini-4-hydrogen", "Gemini 4 Hydrogen", "看图看视频，长任务稳定"),
  chat("kimi-k3.1-pro", "Kimi K3.1 Pro", "长文与多步规划"),
  chat("gpt-6.2-sol", "GPT-6.2 Sol", "写作与结构化策划"),
  chat("claude-opus-5-5", "Claude Opus 5.5", "复杂任务，质量优先"),
  chat("claude-sonnet-5-5", "Claude Sonnet 5.5", "质量与速度均衡"),
  chat("grok-4.7-build-fast", "Grok 4.7 Build Fast", "创意改写，响应快"),
  chat("gemini-4-neon", "Gemini 4 Neon", "轻量多模态"),
];

/** Accepted from callers inside the program, never offered. */
export const INTERNAL_CHAT_MODELS = [
  "deepseek-v4.1-flash",
  "deepseek-v4.1-flash-uncensored",
  "qwen3.8-omni-flash",
];

export const LEGACY_CHAT_MODEL_ALIASES: Record<string, string> = {
  "gemini-4-argon": "gemini-4-hydrogen",
  "gpt-6.1-sol": "gpt-6.2-sol",
};
export const LEGACY_IMAGE_MODEL_ALIASES: Record<string, string> = {
  "doubao-seedream-5-0-flash-260915": "doubao-seedream-5-5-261028",
};

/** Who takes over when a model of an agent run fails, in order. */
export const DEFAULT_FALLBACK_MODEL = "kimi-k3.1-pro";
export const MODEL_FALLBACK_CHAINS: Record<string, string[]> = {
  "deepseek-v4.1-flash-1017": ["kimi-k3.1-pro"],
  "deepseek-v4.1-flash-uncensored": ["grok-4.7-build-fast", "kimi-k3.1-pro"],
  "gemini-4-hydrogen": ["kimi-k3.1-pro"],
  "claude-sonnet-5-5": ["kimi-k3.1-pro"],
  "claude-opus-5-5": ["kimi-k3.1-pro"],
  "gpt-6.2-sol": ["kimi-k3.1-pro"],
  "gemini-4-neon": ["kimi-k3.1-pro"],
  "grok-4.7-build-fast": ["kimi-k3.1-pro"],
  "gemini-4-argon": ["kimi-k3.1-pro"],
  "kimi-k3.1-pro": ["deepseek-v4.1-flash-1017"],
};

/** The prompt optimiser's models, as the card offers them. */
export const DEFAULT_OPTIMIZE_MODEL = "gemini-4-hydrogen";
export const OPTIMIZE_MODELS = [
  { id: "gemini-4-hydrogen", name: "Gemini 4 Hydrogen", mark: "gemini" },
  { id: "claude-opus-5-5", name: "Claude Opus 5.5", mark: "claude" },
  { id: "grok-4.7-build-fast", name: "Grok 4.7 Build Fast", mark: "grok" },
  { id: "gpt-6.2-sol", name: "GPT-6.2 Sol", mark: "openai" },
];
export const OPTIMIZE_MODEL_CHAIN = ["gemini-4-hydrogen", "grok-4.7-build-fast", "deepseek-v4.1-flash-1017"];
export const ADULT_OPTIMIZED_CHAIN = [
  "grok-4.7-build-fast",
  "deepseek-v4.1-flash-uncensored",
  "deepseek-v4.1-flash-1017",
];
