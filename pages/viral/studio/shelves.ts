import type { ClonedVoice } from "../../../common/gateway";
import { CLONE_AUDIO_MODEL } from "../../../common/models/catalogue";
import {
  isInternalModel,
  mergeCatalog,
  modelListFor,
  videoCapsOf,
} from "../../../common/models/catalogue-rules";
import type { MediaKind, ModelCatalog } from "../../../common/models/types";
import type { Workshop } from "../workshop";
import type { Desk } from "./desk";

export type Shelves = ReturnType<typeof createShelves>;

/** The models and voices to choose from. Until the gateway has answered, the built-in ones stand for them. */
export function createShelves({ shell, bridge, render }: Workshop, desk: Desk) {
  let catalog: ModelCatalog = { image: [], video: [], audio: [], loaded: false, error: "" };
  let voices: ClonedVoice[] | undefined;

  async function loadModels() {
    catalog = { ...mergeCatalog(await bridge.mirabo.models()), loaded: true, error: "" };
    render();
  }

  async function loadVoices() {
    voices ??= await bridge.mirabo.audioVoices();
    desk.state.current.data.audioVoiceId ||= voices[0]?.id ?? "";
    desk.changed();
  }

  return {
    models: (kind: MediaKind) =>
      modelListFor({ catalog }, kind).filter(
        (model) =>
          (kind !== "video" || videoCapsOf(model.id)) && (!isInternalModel(model) || shell.isNsfwUnlocked()),
      ),
    voices: () => voices ?? [],
    addVoice(voice: ClonedVoice) {
      voices = [voice, ...(voices ?? []).filter(({ id }) => id !== voice.id)];
    },
    /** Nobody may be signed in yet; it is tried again at the next visit. */
    stock() {
      if (!catalog.loaded) loadModels().catch(() => undefined);
      if (desk.state.current.data.audioModelId === CLONE_AUDIO_MODEL) loadVoices().catch(() => undefined);
    },
  };
}
