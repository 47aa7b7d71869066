// @vitest-environment happy-dom

import { beforeAll, expect, test } from "vitest";
import { installFrameGuards } from "./guards";

document.body.innerHTML =
  '<textarea id="message"></textarea><p id="answer">一句话</p><div><input id="title"></div>';
beforeAll(() => installFrameGuards(false));
// As the browser's pane does.
document.querySelector("div")!.addEventListener("drop", (event) => event.stopPropagation());

/** Whether the browser is left to do what it does. */
function isLeft(on: string, event: Event, more = {}) {
  document.getElementById(on)!.dispatchEvent(Object.assign(event, more));
  return !event.defaultPrevented;
}
const drop = (on: string, ...types: string[]) => {
  const dataTransfer = { types };
  return isLeft(on, new Event("drop", { bubbles: true, cancelable: true }), { dataTransfer });
};

test.each([
  ["message", ["text/plain", "text/html"], true],
  ["message", ["text/plain", "text/uri-list", "text/html"], false],
  ["message", ["Files", "text/plain"], false],
  ["message", ["application/x-kelvo-project"], false],
  ["answer", ["text/plain", "text/html"], false],
])("dropped on the %s, %j may arrive: %s", (on, types, may) => expect(drop(on, ...types)).toBe(may));

test.each(["message", "title"])("a text is moved within the %s, and copied from elsewhere", (box) => {
  drop(box, "text/plain");
  const leaves = (from: string) =>
    isLeft(
      from,
      new InputEvent("beforeinput", { inputType: "deleteByDrag", bubbles: true, cancelable: true }),
    );
  expect(["message", "title"].filter(leaves)).toEqual([box]);
});
