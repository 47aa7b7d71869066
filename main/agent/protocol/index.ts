import type { Protocol } from "../types";
import { parseEnvelope, partialReply } from "./envelope";
import { buildSystemPrompt } from "./system-prompt";

export { extractJsonObject, MAX_PARALLEL_CALLS } from "./calls";
export { parseEnvelope, partialReply } from "./envelope";
export { stripFences } from "./json";
export { extractXmlToolCalls, looksLikeToolMarkup } from "./markup";
export { buildSystemPrompt } from "./system-prompt";

/** The gateway offers no tool calls of its own, so a model answers each step with one JSON object. */
export const protocol: Protocol = { parseEnvelope, partialReply, buildSystemPrompt };
