// @vitest-environment happy-dom

import { afterEach, expect, test } from "vitest";
import { key } from "../../../tests/support/page";
import { testCanvas } from "../canvas.fixture";
import { modules } from "../modules";

// A pane left on the window would still cover the canvas in the next test.
afterEach(() => delete window.kelvoBrowserPane);

// Each case is handed a function that lays a cover. The second ignores it and puts an open browser
// pane on the window instead.
test.each([
  ["a panel", (covers: () => void) => covers()],
  ["the browser", () => Object.assign(window, { kelvoBrowserPane: { isOpen: () => true } })],
])("beneath %s no key and no paste reaches the canvas, wherever the focus is", (_, lay) => {
  const { canvas } = testCanvas(...modules);
  const button = document.body.appendChild(document.createElement("button"));
  canvas.addNode("text", { text: "留下" });
  lay(() => canvas.cover(document.createElement("div"), () => undefined));

  // The browser would select all that the page says.
  expect(key("a", button, { ctrlKey: true })).toBe(false);
  for (const place of [button, document.body]) {
    key("Delete", place);
    key("z", place, { ctrlKey: true });
    // The canvas takes a paste by telling the page not to.
    expect(place.dispatchEvent(new ClipboardEvent("paste", { bubbles: true, cancelable: true }))).toBe(true);
  }
  // The one node with its text shows that neither the keys nor the pastes changed anything.
  expect(canvas.state.nodes.map(({ text }) => text)).toEqual(["留下"]);
});

test("an element that covered the canvas is as it was when it is taken away", () => {
  const { canvas } = testCanvas(...modules);
  const pane = document.createElement("div");
  // The second call takes the cover away at once.
  canvas.cover(pane, () => undefined)();
  // Back in the page, but no longer as a cover.
  document.body.append(pane);
  expect(canvas.isCovered()).toBe(false);
  const heard: string[] = [];
  document.body.addEventListener("wheel", () => heard.push("wheel"), { once: true });
  // It bubbles up to the body only if the listeners that stopped it on the pane are gone.
  pane.dispatchEvent(new WheelEvent("wheel", { bubbles: true }));
  expect(heard).toEqual(["wheel"]);
});
