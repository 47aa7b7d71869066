/*
 * Turns a merge into the phrases that are printed and spoken about it. The merge is rounded before
 * the gaps are compared, so number and count agree: 10.4 reads as 10, and the gap of 10 still
 * counts as apart.
 */
import { GAPS, joinedAt, ROWS, roundMerge } from "./layout";

/**
 * Indexed by the number of joined pairs, 0 to 6, so it needs one entry more than GAPS has.
 */
const COUNTS = [
  "no blade is",
  "one blade is",
  "two blades are",
  "three blades are",
  "four blades are",
  "five blades are",
  "all six blades are",
];

const joinedOf = (merge: number) => joinedAt(roundMerge(merge));

export const listText = (values: readonly (number | string)[]) =>
  values.length < 2 ? values.join("") : `${values.slice(0, -1).join(", ")} and ${values.at(-1)}`;

export const readoutOf = (merge: number) =>
  `merge ${roundMerge(merge)} px · ${joinedOf(merge).length} of ${ROWS} joined`;

export function spokenOf(merge: number) {
  const joined = joinedOf(merge);
  // Relies on GAPS ascending: the joined gaps are then its first ones. At 20 they are 4, 10 and
  // 16, which leaves 24, 32 and 44.
  const apart = GAPS.slice(joined.length);
  const head = `merge ${roundMerge(merge)} px: ${joined.length} of ${ROWS} pairs joined`;
  if (joined.length === 0) return `${head}, all six apart`;
  if (apart.length === 0) return `${head}, every gap from ${GAPS[0]} to ${GAPS[ROWS - 1]} px`;
  return `${head}, gaps ${listText(joined)} px; ${listText(apart)} px ${apart.length === 1 ? "stays" : "stay"} apart`;
}

export function joinedListOf(merge: number) {
  const joined = joinedOf(merge);
  if (joined.length === 0) return "none of the six";
  return joined.length === ROWS ? "all six" : `${listText(joined)} px`;
}

export const bladesOutOf = (merge: number) => `${COUNTS[joinedOf(merge).length]} out`;
