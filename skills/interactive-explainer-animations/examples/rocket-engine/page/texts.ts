/**
 * Keeps the figure's short status, action and hint wording together, as plain fixed strings.
 */
export const TEXTS = {
  cold: "1,630 kg · cold",
  apart: "apart · 11 assemblies",
  opening: "taking apart",
  closing: "closing up",
  assembled: "Assembled, cold",
  firing: "firing",
  ignite: "Ignite",
  shutDown: "Shut down",
  hover: "Hover the engine to take it apart",
  tap: "Tap to take apart",
};
