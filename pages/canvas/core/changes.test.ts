/*
 * Checks that a recorded difference between two values can be taken back from a later value
 * without undoing what others changed since. Each table row runs one such round, and a second test
 * covers equal values and overtaken changes.
 */
import { expect, test } from "vitest";
import { changeOf, takenBack } from "./changes";

const a = { id: "a", x: 1 };
const b = { id: "b", x: 2 };
const c = { id: "c", x: 3 };
/**
 * The id is the same for each edge on purpose, so only the ends can tell them apart.
 */
const edge = (to: string) => ({ id: "edge-1", from: "a", to });

// In the third row x went from 1 to 2 and then to 3 elsewhere, so 3 stays; y still has the 2 it
// was given and returns to 1.
test.each<[string, before: unknown, now: unknown, later: unknown, back: unknown]>([
  ["nothing came since", { x: 1, y: 1 }, { x: 2 }, { x: 2 }, { x: 1, y: 1 }],
  ["a field that others set", { x: 1 }, { x: 2 }, { x: 2, found: [1] }, { x: 1, found: [1] }],
  ["a field that others changed again", { x: 1, y: 1 }, { x: 2, y: 2 }, { x: 3, y: 2 }, { x: 3, y: 1 }],
  [
    "a record in a record",
    { mark: { on: 1 } },
    { mark: { on: 2 } },
    { mark: { on: 2, paid: 1 } },
    { mark: { on: 1, paid: 1 } },
  ],
  [
    "an item that is gone, in its place",
    [a, b, c],
    [a, c],
    [a, { ...c, paid: 1 }],
    [a, b, { ...c, paid: 1 }],
  ],
  ["an item that was made", [a], [a, b], [a, { ...b, x: 9 }, c], [a, c]],
  ["an item that was changed and deleted since", [a, b], [{ ...a, x: 5 }, b], [b], [b]],
  ["another order", [a, b], [b, a], [b, a], [a, b]],
  ["another order, and one that came later", [a, b], [b, a], [b, a, c], [b, a, c]],
  ["texts", ["一", "二"], ["二"], ["二"], ["一", "二"]],
  [
    "edges that share an id",
    [edge("b"), edge("c")],
    [edge("c")],
    [edge("c"), edge("d")],
    [edge("b"), edge("c"), edge("d")],
  ],
])("taking a change back: %s", (_, before, now, later, back) => {
  const change = changeOf(before, now);
  // A copy, so that the check against `later` shows whether `takenBack` altered its input.
  const given = structuredClone(later);
  const taken = takenBack(change, given);
  expect(taken).toEqual(back);
  expect(given).toEqual(later);
  // The way forward again is a change like any other.
  expect(takenBack(changeOf(given, taken), taken)).toEqual(later);
});

test("values that are alike differ in nothing, and a change that was overtaken leaves the very same value", () => {
  const value = { nodes: [a, { ...b, list: ["一", { x: [1] }] }], none: undefined };
  expect(changeOf(value, { nodes: structuredClone(value.nodes) })).toBeUndefined();
  const later = { nodes: [{ ...a, x: 7 }] };
  // `toBe` asks for the same object, not an equal one: x is 7 by now, not the 5 that was set, so
  // nothing is taken back.
  expect(takenBack(changeOf({ nodes: [a] }, { nodes: [{ ...a, x: 5 }] }), later)).toBe(later);
});
