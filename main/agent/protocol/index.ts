/** The gateway offers no tool calls of its own, so a model answers each step with one JSON object. */
export { partialReply } from "../../../common/lenient-json";
export { extractJsonObject } from "./calls";
export { parseEnvelope } from "./envelope";
export { isProse } from "./prose";
export { buildSystemPrompt } from "./system-prompt";
