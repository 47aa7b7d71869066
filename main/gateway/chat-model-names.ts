import { KELVO_CHAT_MODELS, MODEL_FALLBACK_CHAINS } from "../../common/models/catalogue";

/** The gateway may know a chat model by another name than the program. */
const UPSTREAM_IDS = new Map(KELVO_CHAT_MODELS.map(({ id, upstreamId }) => [id, upstreamId]));

export const resolveModelAlias = (model: string) => UPSTREAM_IDS.get(model) ?? model;

/** What stands in for a chat model that the gateway does not know; empty when nothing does. */
export const noteModelFallback = (model: string) => MODEL_FALLBACK_CHAINS[model]?.[0] ?? "";
