/*
 * Reads and writes the stored preferences. Whatever is stored may be absent or malformed, so each
 * reader checks the shape and falls back to a plain default.
 */
import type { DefaultModels, ThinkingLevel } from "./state";
import { readStored, readStoredJson, store } from "./storage";

export function readStoredDefaultModels(): DefaultModels {
  const value = readStoredJson("kelvo-default-models");
  // An array is an object to typeof as well, so it is ruled out by name.
  return value && typeof value === "object" && !Array.isArray(value) ? value : {};
}

export function readStoredThinkingLevel(): ThinkingLevel {
  const value = readStored("kelvo-thinking-level");
  return value === "low" || value === "high" ? value : "auto";
}

export const readStoredSuggestionsDismissed = () => readStored("kelvo-chat-suggestions-hidden") === "1";

export function readStoredHiddenModels(): Set<string> {
  const value = readStoredJson("kelvo-hidden-models");
  return new Set(Array.isArray(value) ? value.filter((id) => typeof id === "string") : []);
}

export const persistDefaultModels = (models: DefaultModels | undefined) =>
  store("kelvo-default-models", JSON.stringify(models ?? {}));

/**
 * A Set turns into "{}" as JSON, so the ids go out as an array, the form the reader expects.
 */
export const persistHiddenModels = (ids: Set<string>) =>
  store("kelvo-hidden-models", JSON.stringify([...ids]));
