import {
  DEFAULT_FALLBACK_MODEL,
  KELVO_CHAT_MODELS,
  MODEL_FALLBACK_CHAINS,
} from "../../../common/models/catalogue";

export const DEFAULT_CHAT_MODEL = KELVO_CHAT_MODELS[0]!.id;

/** The model that steps in for another; empty when there is none. A configured one replaces the table. */
export function fallbackModelFor(model: string | undefined, configured?: string): string {
  const key = (model ?? DEFAULT_CHAT_MODEL).trim();
  if (!key) return "";
  const candidates =
    configured === undefined ? (MODEL_FALLBACK_CHAINS[key] ?? [DEFAULT_FALLBACK_MODEL]) : [configured];
  return candidates.find((candidate) => candidate !== key) ?? "";
}
