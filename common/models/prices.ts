import { asNumber } from "../values";
import { normalizeVideoGatewayResolution } from "./resolution";
import type { CatalogEntry } from "./types";

/**
 * The points of one render by the gateway's own billing rule, so that what is shown before a submission is what is
 * charged after it; null when no price is known.
 */
export function quoteVideoCredits(
  entry: Pick<CatalogEntry, "pricing"> | null | undefined,
  resolution: unknown,
  seconds: unknown,
): number | null {
  const pricing = entry?.pricing ?? {};
  const tier = normalizeVideoGatewayResolution(resolution);
  const floor = asNumber(pricing.credits_min);
  const cap = asNumber(pricing.credits_max);

  let rate = rateOf(pricing.credits_per_second, tier);
  let rowFloor = 0;
  let rowCap = 0;
  if (!rate) {
    const rows: Record<string, unknown>[] = Array.isArray(pricing.resolutions) ? pricing.resolutions : [];
    const row =
      rows.find((one) => String(one.value ?? "").toUpperCase() === tier) ??
      rows.find((one) => asNumber(one.credits_per_sec) > 0);
    rate = asNumber(row?.credits_per_sec);
    rowFloor = asNumber(row?.floor_credits);
    rowCap = asNumber(row?.max_credits);
  }
  if (!rate) return floor || null;

  let credits = Math.ceil(rate * Math.max(0, asNumber(seconds)));
  if (rowFloor || floor) credits = Math.max(credits, rowFloor || floor);
  if (rowCap || cap) credits = Math.min(credits, rowCap || cap);
  return credits;
}

/** An unknown tier is quoted at 768P: the first one is the cheapest and would promise too little. */
function rateOf(rates: unknown, tier: string): number {
  if (!rates || typeof rates !== "object" || Array.isArray(rates)) return 0;
  const byTier = Object.entries(rates);
  const found =
    byTier.find(([name]) => name.toUpperCase() === tier) ??
    byTier.find(([name]) => name.toUpperCase() === "768P") ??
    byTier[0];
  return asNumber(found?.[1]);
}

/** The points of some pictures made from so many references; null when no price is known. */
export function quoteImageCredits(
  entry: Pick<CatalogEntry, "pricing"> | null | undefined,
  count: number,
  references: number,
): number | null {
  const { credits_per_image: unit, included_ref_images, extra_ref_credits } = entry?.pricing ?? {};
  if (typeof unit !== "number" || !(unit > 0)) return null;
  const extra = Math.max(0, references - asNumber(included_ref_images)) * asNumber(extra_ref_credits);
  const credits = Math.ceil(Number(((unit + extra) * count * 100).toFixed(6))) / 100;
  return Number.isFinite(credits) && credits > 0 ? credits : null;
}

/** Speech is billed by blocks of characters; the points are null when no price is known. */
export function quoteSpeech(entry: Pick<CatalogEntry, "pricing"> | null | undefined, text: string) {
  const { chars_per_block, credits_per_call } = entry?.pricing ?? {};
  const blocks = asNumber(chars_per_block) ? Math.ceil(text.length / asNumber(chars_per_block)) : 1;
  return { blocks, credits: blocks * asNumber(credits_per_call) || null };
}
