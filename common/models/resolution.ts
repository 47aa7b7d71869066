import type { Orientation } from "./types";

const STORED = /^(\d+)\s*p(?:\s*(竖|横|\([^)]*\)|（[^）]*）))?$/i;

/** Reads a stored wire value such as "768p竖" back; nothing for values of another form. */
export function parseVideoResolution(value: unknown): { tier: string; orientation: Orientation | "" } | null {
  const match = STORED.exec(String(value ?? "").trim());
  if (!match) return null;
  const orientation = match[2] === "竖" ? "portrait" : match[2] === "横" ? "landscape" : "";
  return { tier: `${match[1]}p`, orientation };
}

/** The tier as the gateway accepts it: "768p竖" and "480p(1:1)" become "768P" and "480P". */
export function normalizeVideoGatewayResolution(resolution: unknown, resolutionTier: unknown = ""): string {
  const text = String(resolution ?? "").trim();
  if (!text)
    return String(resolutionTier ?? "")
      .trim()
      .toUpperCase();
  const tier = /^(\d{3,4})\s*p(?:\s*(?:竖|横|\([^)]*\)|（[^）]*）))?$/i.exec(text);
  return tier ? `${tier[1]}P` : text.toUpperCase();
}

export const orientationOf = (ratio: string): Orientation => {
  const [w, h] = ratio.split(":").map(Number);
  return h > w ? "portrait" : "landscape";
};
