import {
  CLONE_AUDIO_MODEL,
  DEFAULT_AUDIO_MODEL,
  DEFAULT_IMAGE_MODEL,
  INTERNAL_MODEL_IDS,
  KELVO_CATALOG,
  KELVO_CHAT_MODELS,
  KELVO_VIDEO_CAPS,
  MINIMAX_AUDIO_MODELS,
} from "./catalogue";
import { parseVideoResolution } from "./resolution";
import type { CatalogEntry, GenerationRecord, MediaKind, ModelLists, Scene, VideoCaps } from "./types";

export function videoCapsOf(modelId: unknown): VideoCaps | undefined {
  const id = String(modelId ?? "");
  return Object.hasOwn(KELVO_VIDEO_CAPS, id) ? KELVO_VIDEO_CAPS[id] : undefined;
}

/** A quality by the model's own name: what some call 720P is 768P to others. One that it lacks becomes the nearest. */
export function offeredTier(wish: string, modelId: unknown): string {
  const wanted = Number.parseInt(parseVideoResolution(wish)?.tier ?? "", 10);
  const offered = videoCapsOf(modelId)?.tiers?.map(({ id }) => id) ?? [];
  const farness = (tier: string) => Math.abs(Number.parseInt(tier, 10) - wanted);
  return (wanted && [...offered].sort((a, b) => farness(a) - farness(b))[0]) || wish;
}

export const isMinimaxAudioModel = (modelId: unknown) =>
  MINIMAX_AUDIO_MODELS.includes(String(modelId ?? "").toLowerCase());

/** Speech models that run over their own pool of keys. */
export const isMossModelId = (modelId: unknown) => /^moss[-_]/i.test(String(modelId ?? ""));

/** As the user knows it; a reply may name it as the gateway does. */
export const chatModelName = (modelId: string) =>
  KELVO_CHAT_MODELS.find(({ id, upstreamId }) => id === modelId || upstreamId === modelId)?.displayName ??
  modelId;

/** As the user knows it. */
export const mediaModelName = (kind: MediaKind, modelId: string) =>
  KELVO_CATALOG[kind].find(({ id }) => id === modelId)?.displayName ?? modelId;

/** A model of the internal channel, given as an entry or an id. */
export function isInternalModel(model: { id: string } | string | null | undefined): boolean {
  const id = typeof model === "string" ? model : (model?.id ?? "");
  return INTERNAL_MODEL_IDS.has(id) || isMossModelId(id);
}

/** What the page keeps of the gateway's model lists. */
export const mergeCatalog = (gateway: Partial<ModelLists>): ModelLists => ({
  image: withPendingImageModels(gateway.image ?? []),
  video: mergeVideoCatalog(gateway.video ?? []),
  audio: mergeAudioCatalog(gateway.audio ?? []),
});

/** A gateway that has not heard of our newest image models must not hide them. */
export function withPendingImageModels(images: CatalogEntry[]): CatalogEntry[] {
  const listed = new Set(images.map((entry) => entry.id));
  return [...images, ...KELVO_CATALOG.image.filter((entry) => entry.gatewayPending && !listed.has(entry.id))];
}

/**
 * Exactly the local models in their order, with the gateway's resolutions; of prices that both have, the local ones win.
 * Several of them may be sold under one gateway model; each then shows the tiers that it has itself.
 */
export function mergeVideoCatalog(videos: CatalogEntry[]): CatalogEntry[] {
  return KELVO_CATALOG.video.map((local) => {
    const caps = videoCapsOf(local.id);
    const sold =
      videos.find((entry) => entry.id === local.id) ??
      videos.find((entry) => entry.id === (caps?.upstreamId ?? local.id));
    if (!sold) return local;

    const tiers = new Set(caps?.tiers?.map((tier) => tier.id));
    const rows = sold.resolutions ?? [];
    return {
      ...local,
      displayName: local.displayName || sold.displayName || sold.id,
      pricing: { ...sold.pricing, ...local.pricing },
      resolutions:
        tiers.size === 0
          ? rows
          : rows.filter((row) => tiers.has(parseVideoResolution(row.value)?.tier ?? "")),
      maxRefImages: sold.maxRefImages || sold.pricing?.max_ref_images || 0,
    };
  });
}

/** MiniMax speech is left out: such a node is spoken by Qwen TTS, so nobody should choose it anew. */
function mergeAudioCatalog(voices: CatalogEntry[]): CatalogEntry[] {
  return voices.flatMap((entry) => {
    const local = KELVO_CATALOG.audio.find((known) => known.id === entry.id);
    if (!local || isMinimaxAudioModel(entry.id)) return [];
    return {
      ...local,
      ...entry,
      pricing: { ...local.pricing, ...entry.pricing },
      maxRefAudios: entry.maxRefAudios || local.maxRefAudios,
    };
  });
}

const BUILT_IN: ModelLists = {
  image: KELVO_CATALOG.image.filter((entry) => entry.id === DEFAULT_IMAGE_MODEL),
  video: KELVO_CATALOG.video,
  audio: KELVO_CATALOG.audio.filter((entry) => [DEFAULT_AUDIO_MODEL, CLONE_AUDIO_MODEL].includes(entry.id)),
};

/** The models on offer; the built-in ones until the gateway has answered. Any other type counts as image. */
export function modelListFor(scene: Pick<Scene, "catalog">, type: string | undefined): CatalogEntry[] {
  const kind: MediaKind = type === "video" || type === "audio" ? type : "image";
  return scene.catalog[kind].length > 0 ? scene.catalog[kind] : BUILT_IN[kind];
}

export const currentModel = (
  scene: Pick<Scene, "catalog">,
  node: GenerationRecord,
): CatalogEntry | undefined => modelListFor(scene, node.type).find((entry) => entry.id === node.modelId);

/** The canvas's id of a video model that may be named as the gateway sells it, or as skills do; undefined when there is none. */
export function canvasVideoModelId(id: string): string | undefined {
  return KELVO_CATALOG.video.find((one) => {
    const { upstreamId, workflow } = videoCapsOf(one.id) ?? {};
    return [one.id, upstreamId, workflow].includes(id);
  })?.id;
}
