import { trimmedText } from "../values";

/** The clip that a row of a drama's storyboard belongs to; 0 when it names none. */
export const extractRowClipNumber = (row: readonly unknown[]) =>
  Number(/^(?:clip|段)\s?(\d{1,3})/i.exec(trimmedText(row[1]))?.[1] ?? 0);
