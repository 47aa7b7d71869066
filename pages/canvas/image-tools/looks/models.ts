import { readStored } from "../../../shell/storage";

/** Models that look at a picture and say what is in it; the first is the usual one. */
export const LOOKING_MODELS = [
  { id: "gemini-4-hydrogen", name: "Gemini 4 Hydrogen", mark: "gemini" },
  { id: "grok-4.7-build-fast", name: "Grok 4.7 Build Fast", mark: "grok" },
];

/** The one that was chosen for a purpose, by the key under which the choice is kept. */
export const chosenLookingModel = (key: string) =>
  LOOKING_MODELS.find(({ id }) => id === readStored(key)?.trim()) ?? LOOKING_MODELS[0];
