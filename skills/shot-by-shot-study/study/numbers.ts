/**
 * Stateless helpers for rounding, sorting, medians and minute-second times; the median sorts a
 * copy with the shared comparator, and the time format pads its parts to two digits.
 */
export const round2 = (value: number) => Math.round(value * 100) / 100;
export const round1 = (value: number) => Math.round(value * 10) / 10;
export const isNumber = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value);
export const ascending = (one: number, other: number) => one - other;
export const twoDigits = (value: number) => String(value).padStart(2, "0");

/** 0 of no values. */
export function median(values: number[]): number {
  const sorted = [...values].sort(ascending);
  // For four values middle is 2, so the even case averages sorted[1] and sorted[2]; for no values
  // both lookups miss and give 0.
  const middle = sorted.length >> 1;
  return sorted.length % 2 ? sorted[middle] : ((sorted[middle - 1] ?? 0) + (sorted[middle] ?? 0)) / 2;
}

/** MM:SS.ss. Rounded as a whole, so that 59.999 is a minute and not sixty seconds. */
export function fmtTime(seconds: unknown): string {
  const hundredths = Math.max(0, Math.round((Number(seconds) || 0) * 100));
  const whole = Math.floor(hundredths / 100);
  return `${twoDigits(Math.floor(whole / 60))}:${twoDigits(whole % 60)}.${twoDigits(hundredths % 100)}`;
}
