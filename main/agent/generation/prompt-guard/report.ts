/*
 * Gives the checks one shape for their findings, and the helpers that word slots and quoted text
 * in messages.
 */
import type { Slot } from "./reading";

export interface Issue {
  code: string;
  message: string;
  hint: string;
}

/** Takes down what is wrong. */
export interface Report {
  error(code: string, message: string, hint?: string): void;
  warn(code: string, message: string, hint?: string): void;
}

export const slotList = (slots: Slot[]) =>
  slots.map(({ slot, id, title }) => `${slot}=${title || id}`).join("；");

/**
 * The ellipsis is added on top: 70 characters become 61.
 */
export const clipText = (text: string, longest = 60) => {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > longest ? `${line.slice(0, longest)}…` : line;
};
