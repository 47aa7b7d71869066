import {
  CLONE_AUDIO_MODEL,
  DEFAULT_AUDIO_MODEL,
  MINIMAX_AUDIO_MODELS,
  SEED_AUDIO_MODEL,
} from "../../common/models/catalogue";
import type { MiraboModelEntry } from "./types";

export const AUDIO_MODEL_ALLOWLIST: ReadonlySet<string> = new Set([
  DEFAULT_AUDIO_MODEL,
  CLONE_AUDIO_MODEL,
  SEED_AUDIO_MODEL,
  ...MINIMAX_AUDIO_MODELS,
]);

/** The gateway's names of models that projects know under another one. */
const AUDIO_MODEL_ALIASES: Record<string, string> = { "indextts2-voice": CLONE_AUDIO_MODEL };

/** A speech model as pages list it. */
function publicAudioModel(entry: MiraboModelEntry) {
  const cloning = entry.id === "indextts2-voice";
  return {
    id: AUDIO_MODEL_ALIASES[entry.id] ?? entry.id,
    type: "audio" as const,
    displayName: cloning ? "IndexTTS2 · 声音克隆与情感控制" : entry.display_name || entry.id,
    pricing: entry.pricing ?? {},
    maxRefAudios: Number(entry.pricing?.max_ref_audios ?? entry.max_ref_audios) || 0,
    endpoint: entry.endpoint || "/v1/audio/speech",
  };
}

/** Of two entries with one public id the later one counts, at the place of the first. */
export function publicAudioModels(entries: MiraboModelEntry[]) {
  const models = entries.map(publicAudioModel).filter(({ id }) => AUDIO_MODEL_ALLOWLIST.has(id));
  return [...new Map(models.map((model) => [model.id, model])).values()];
}
