/*
 * Holds the lists of chat, image, video and audio models and turns the user's stored defaults into
 * the current choice on installation. A renamed default is replaced by its successor, while one
 * that is internal or not in its list leaves the choice in the state as it was. The shell receives
 * the lists themselves, not copies, and its selected models are looked up anew on each call.
 */
import {
  DEFAULT_IMAGE_MODEL,
  KELVO_CATALOG,
  KELVO_CHAT_MODELS,
  KELVO_DEFAULT_VIDEO_MODEL,
  LEGACY_CHAT_MODEL_ALIASES,
  LEGACY_IMAGE_MODEL_ALIASES,
} from "../../common/models/catalogue";
import { isInternalModel } from "../../common/models/catalogue-rules";
import type { CatalogEntry, MediaKind } from "../../common/models/types";
import { persistDefaultModels } from "./preferences";
import type { Shell } from "./shell";

const chosenId = { image: "imageModelId", video: "videoModelId", audio: "audioModelId" } as const;

/** The models that the composers offer, and which of them are chosen. */
export function installModels(shell: Shell): void {
  const { state } = shell;
  const v3Models = [...KELVO_CHAT_MODELS];
  // Copies, so that narrowing the audio list leaves the catalogue whole for the next comparison.
  const lists: Record<MediaKind, CatalogEntry[]> = {
    image: [...KELVO_CATALOG.image],
    video: [...KELVO_CATALOG.video],
    audio: [...KELVO_CATALOG.audio],
  };

  function applyDefaultChatModel(): void {
    const models = state.defaultModels;
    const stored = models.chat;
    // A number is a position in v3Models: 2 picks the third model, whose id then replaces the
    // number in the state's defaults. A position outside the list or of an internal model changes
    // nothing.
    if (typeof stored === "number") {
      const model = v3Models[stored];
      if (!model || isInternalModel(model)) return;
      state.v3ModelIndex = stored;
      models.chat = model.id;
      return;
    }
    if (typeof stored !== "string") return;
    const id = renamed(LEGACY_CHAT_MODEL_ALIASES, stored);
    const index = v3Models.findIndex((model) => model.id === id && !isInternalModel(model));
    // Unlike for images below, a successor that is not offered is not saved either.
    if (index < 0) return;
    state.v3ModelIndex = index;
    if (id === stored) return;
    models.chat = id;
    persistDefaultModels(models);
  }

  /** What the user set for new conversations, as far as it is still offered. */
  function applyStoredDefaultModels(): void {
    applyDefaultChatModel();
    const models = state.defaultModels;
    const image = typeof models.image === "string" && renamed(LEGACY_IMAGE_MODEL_ALIASES, models.image);
    if (image && image !== models.image) {
      // Written back even while the list lacks the successor: the old id is gone for good.
      models.image = image;
      persistDefaultModels(models);
    }
    // Runs after the image id was renamed, so it checks the successor against the list.
    for (const kind of ["image", "video", "audio"] as const) {
      const id = models[kind];
      if (typeof id !== "string" || isInternalModel(id)) continue;
      if (lists[kind].some((model) => model.id === id)) state[chosenId[kind]] = id;
    }
  }

  function modelsForDisplay<Model extends { id: string }>(list: Model[]): Model[] {
    // Both are needed: internal models show only on the canvas and only while unlocked. Hidden ids
    // are left out even then.
    const internal = state.unlockedModels && state.route === "canvas";
    return list.filter(
      (model) => !state.hiddenModelIds.has(model.id) && (internal || !isInternalModel(model)),
    );
  }

  function resetLockedModelDefaults(): void {
    // Locking must also undo a choice made while unlocked, or an internal model would stay
    // selected though no list shows it.
    if (isInternalModel(state.imageModelId)) state.imageModelId = DEFAULT_IMAGE_MODEL;
    if (isInternalModel(state.videoModelId)) state.videoModelId = KELVO_DEFAULT_VIDEO_MODEL;
    if (isInternalModel(v3Models[state.v3ModelIndex])) state.v3ModelIndex = 0;
  }

  /** Narrows the audio models to those of the gateway, in place: others hold the same list. */
  function syncGatewayAudioModels(models: CatalogEntry[]): void {
    const known = new Map(KELVO_CATALOG.audio.map((model) => [model.id, model]));
    const offered = (models ?? []).filter((model) => known.has(model?.id));
    // An empty or wholly unknown answer keeps the present list, so the composer is not left
    // without audio models.
    if (offered.length === 0) return;
    // The gateway's fields win, and the catalogue fills in those it does not send.
    const merged = offered.map((model) => ({ ...known.get(model.id), ...model }));
    // The endless count is clamped to the list's length, so all old entries go.
    lists.audio.splice(0, Number.POSITIVE_INFINITY, ...merged);
  }

  // Undefined when the chosen id is not in the list, as can happen after the audio list was
  // narrowed.
  const selected = (kind: MediaKind) => lists[kind].find((model) => model.id === state[chosenId[kind]]);

  applyStoredDefaultModels();
  Object.assign(shell, {
    v3Models,
    imageModels: lists.image,
    videoModels: lists.video,
    audioModels: lists.audio,
    selectedV3Model: () => v3Models[state.v3ModelIndex],
    selectedImageModel: () => selected("image"),
    selectedVideoModel: () => selected("video"),
    selectedAudioModel: () => selected("audio"),
    modelsForDisplay,
    resetLockedModelDefaults,
  });
  Object.assign(shell.replica, { syncGatewayAudioModels });
}

/**
 * Only own keys count, so "constructor" or "__proto__" is no alias. The successor is not looked up
 * again, so an alias must point straight to the final id.
 */
const renamed = (aliases: Record<string, string>, id: string) =>
  Object.hasOwn(aliases, id) ? aliases[id] : id;
