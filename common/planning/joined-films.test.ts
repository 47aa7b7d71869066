/*
 * Runs the search for a film's shots over one small project and compares the ids in order.
 */
import { expect, test } from "vitest";
import { shotsOfFilm } from "./joined-films";

/**
 * `second` stands before `first`, so only sorting by index gives the right order. `gone` has no
 * node, `music` is audio, and `cut` lists itself: each must add nothing, and the last must not
 * recurse forever.
 */
const project = [
  { id: "second", parentId: "group", longform: { index: 1 } },
  { id: "first", parentId: "group", longform: { index: 0 } },
  { id: "frame", parentId: "group" },
  { id: "long", longformMaster: { groupId: "group" } },
  { id: "new", parentId: "bench", plevikShot: { shot: 1 } },
  { id: "bench film", plevikMaster: { groupId: "bench" } },
  { id: "joined", joinedFrom: ["new", "gone", "first", "music"] },
  { id: "music", type: "audio" },
  { id: "cut", joinedFrom: ["cut", "long", "single"] },
  { id: "single" },
];

test.each([
  ["a long video", "long", "first second"],
  ["a re-creation", "bench film", "new"],
  ["what an agent joined", "joined", "new first"],
  ["a cut that holds a joined film, and its own earlier version", "cut", "first second single"],
  ["a film that was made in one piece", "single", ""],
])("the shots of %s", (_, film, shots) => {
  const found = shotsOfFilm(project, film);
  expect(found.map(({ id }) => id).join(" ")).toBe(shots);
});
