/** Chat models that the gateway knows by another name than the one in settings and skills. */
const ALIASES = new Map<string, string>();

/** What stands in for a chat model that the gateway no longer knows. */
const FALLBACKS = new Map<string, string>();

export const resolveModelAlias = (model: string) => ALIASES.get(model) ?? model;

export const noteModelFallback = (model: string) => FALLBACKS.get(model) ?? "";
