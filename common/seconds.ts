import { asNumber, hundredths } from "./values";

/* The arithmetic of lengths that all planners share. */

/** The inner bounds of `count` equal parts. */
export const evenShotCuts = (total: number, count: number): number[] =>
  Array.from({ length: Math.max(0, count - 1) }, (_, cut) => hundredths(((cut + 1) * total) / count));

/** The stretches between 0, the cuts and the end. */
export const stretchesOf = (cuts: number[], total: number) =>
  [0, ...cuts].map((start, index) => ({ start, end: cuts[index] ?? total }));

/** Whole seconds that cover a span: a shorter take would end in frozen filler frames. */
export const coveringSeconds = (span: number) => Math.ceil(hundredths(span - 0.01));

/** 75 seconds are "1:15". */
export function longformClock(seconds: number): string {
  const whole = Math.round(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}

/** When a later shot of a prompt begins: 01:15.500 */
export function formatShotClock(seconds: unknown): string {
  const ms = Math.round(Math.max(0, asNumber(seconds)) * 1000);
  const digits = (value: number, count: number) => String(Math.floor(value)).padStart(count, "0");
  return `${digits(ms / 60_000, 2)}:${digits((ms / 1000) % 60, 2)}.${digits(ms % 1000, 3)}`;
}

/** Where the two neighbours lie that are smallest together; the first such pair. */
export function smallestPair<T>(list: T[], sizeOf: (item: T) => number): number {
  const sizes = list.slice(1).map((item, at) => hundredths(sizeOf(list[at]) + sizeOf(item)));
  return sizes.indexOf(Math.min(...sizes));
}
