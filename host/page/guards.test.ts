// @vitest-environment happy-dom

import { beforeAll, expect, test } from "vitest";
import { installFrameGuards } from "./guards";

document.body.innerHTML = '<textarea id="message"></textarea><input id="name"><p id="answer">一句话</p>';
beforeAll(() => installFrameGuards(false));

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

test("a text is moved within its box, and copied into another", () => {
  drop("message", "text/plain");
  const leaves = (from: string) =>
    isLeft(
      from,
      new InputEvent("beforeinput", { inputType: "deleteByDrag", bubbles: true, cancelable: true }),
    );
  expect([leaves("message"), leaves("name")]).toEqual([true, false]);
});
