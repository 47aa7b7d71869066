// @vitest-environment happy-dom

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { HOST, state } from "./state";

/**
 * Assigned in beforeAll, because the modules are imported after the page's markup has been put
 * into the document.
 */
let cut: typeof state;
let host: typeof HOST;
const element = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
const caption = () => element<HTMLTextAreaElement>("captionText");
/**
 * Goes track by track, so the expected lists name the pictures first and the caption after them.
 */
const names = () => cut.tracks.flatMap(({ clips }) => clips.map(({ name }) => name));

beforeAll(async () => {
  const page = readFileSync(join(import.meta.dirname, "index.html"), "utf8");
  // The s flag lets the dot cross line breaks, and the match stops before a script tag, so the
  // test loads the editor itself.
  document.body.innerHTML = /<body>(.*)<script/s.exec(page)![1];
  await import("./editor");
  ({ state: cut, HOST: host } = await import("./state"));
});

/** The canvas sends the cut as it has it. */
function send(tracks: object[]) {
  // The clone keeps the page from sharing clips with the test, which builds its next message out
  // of cut.tracks.
  const data = { source: host.tag, type: "quickcut:init", payload: { tracks: structuredClone(tracks) } };
  dispatchEvent(new MessageEvent("message", { data, origin: host.origin, source: window }));
}

function write(text: string) {
  caption().value = text;
  // Setting value from code fires no input event, so the one that typing would cause is dispatched
  // by hand.
  caption().dispatchEvent(new InputEvent("input"));
}

const film = (name: string, start: number) => ({
  id: name,
  src: name,
  name,
  kind: "image",
  start,
  in: 0,
  out: 2,
});
const films = (...names: string[]) => names.map((name, at) => film(name, at * 2));
/** What the agent does to the pictures; the captions stay as the page has reported them. */
const cutByAgent = (...names: string[]) =>
  send(cut.tracks.map((track) => (track.id === "v1" ? { ...track, clips: films(...names) } : track)));

test("who writes a caption while the agent cuts goes on writing, and takes back each cut", () => {
  send([{ id: "v1", clips: films("红", "绿") }]);
  cut.playhead = 3;
  element("addText").click();
  const field = caption();
  write("周三");
  cutByAgent("红");
  expect([caption(), document.activeElement, cut.playhead]).toEqual([field, field, 3]);
  write("周三市集");
  expect(names()).toEqual(["红", "周三市集"]);

  // Each undo takes back one thing, latest first: the second writing, the agent's cut, the first
  // writing, and the adding of the caption. The writing before the cut and the writing after it
  // are therefore separate steps.
  const steps = [
    ["红", "周三"],
    ["红", "绿", "周三"],
    ["红", "绿", "文字"],
    ["红", "绿"],
  ];
  for (const expected of steps) {
    element("undo").click();
    expect(names()).toEqual(expected);
  }
  // The first tracks that were sent must not count as a step, or a fifth undo would be left here.
  expect(element<HTMLButtonElement>("undo").disabled).toBe(true);
});
