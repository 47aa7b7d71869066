/*
 * Words the unit in which a model's use is counted and, where a positive rate is known, roughly
 * how many points one unit takes.
 */
import type { Pricing } from "../../../common/models/types";
import { formatCredits, isAmount } from "./quota";

type Priced = { pricing?: Pricing } | null | undefined;

/**
 * Rates 2 and 5 give "2–5", two equal ones a single number. The list must not be empty, or the
 * bounds become infinite.
 */
const range = (rates: number[]): string => {
  const [least, most] = [Math.min(...rates), Math.max(...rates)];
  return least === most ? formatCredits(least) : `${formatCredits(least)}–${formatCredits(most)}`;
};
/**
 * Numeric strings count as well; a missing rate becomes NaN or 0 and drops out.
 */
const positive = (rates: unknown[]) => rates.map(Number).filter((rate) => isAmount(rate) && rate > 0);

/** What one picture, second or call takes from its quota, with its points where the gateway tells them. */
export function imagePriceLabel(model: Priced): string {
  const [points] = positive([model?.pricing?.credits_per_image]);
  return points ? `按张 · 约 ${formatCredits(points)} 点` : "按张";
}

export function videoPriceLabel(model: Priced): string {
  const { credits_per_second: byTier, resolutions } = model?.pricing ?? {};
  const rows: { credits_per_sec?: unknown }[] = Array.isArray(resolutions) ? resolutions : [];
  // A tier table takes precedence over the resolutions, even when it holds no usable rate.
  const rates = positive(byTier ? Object.values(byTier) : rows.map((row) => row.credits_per_sec));
  return rates.length > 0 ? `按秒 · 约 ${range(rates)} 点` : "按秒";
}

export const audioPriceLabel = (_model: Priced): string => "使用文本额度";
