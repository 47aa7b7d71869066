/*
 * Picks and shuffles with a source of randomness that the caller can replace to get repeatable
 * results.
 */
import { clamp } from "../../common/values";

/** A number from 0 up to 1. */
export type Random = () => number;

/**
 * A source that gives exactly 1 is held to the last index, and NaN becomes 0.
 */
const indexBelow = (count: number, random: Random) => clamp(Math.floor(random() * count) || 0, 0, count - 1);

export const anyOf = <Item>(items: readonly Item[], random: Random = Math.random): Item =>
  items[indexBelow(items.length, random)];

/**
 * Swaps from the end downwards on a copy, so the caller's list keeps its order.
 */
export function shuffled<Item>(items: readonly Item[], random: Random): Item[] {
  const list = [...items];
  for (let place = list.length - 1; place > 0; place -= 1) {
    const other = indexBelow(place + 1, random);
    [list[place], list[other]] = [list[other], list[place]];
  }
  return list;
}
