import { escapeHtml } from "../../../../markup";

export const checkLine = (level: "ok" | "info" | "warn" | "error", text: string) =>
  `<li data-level="${level}">${escapeHtml(text)}</li>`;
