// @vitest-environment happy-dom
// @vitest-environment-options { "url": "http://main.kelvo.localhost:1234/" }
import { afterEach, expect, test, vi } from "vitest";
import { keepKey } from "./key";

afterEach(() => vi.unstubAllGlobals());

const refuse = () => {
  throw new DOMException("", "QuotaExceededError");
};

test.each([
  ["full", { setItem: refuse, getItem: () => null }],
  ["barred", { setItem: refuse, getItem: refuse }],
])("a tab whose storage is %s can still be loaded again", (_, storage) => {
  vi.stubGlobal("localStorage", storage);
  history.replaceState(null, "", "/?key=once&view=2");
  expect(keepKey("left.right")()).toEqual(["left", "right"]);
  // The key of this start, and not the one that has been used up.
  expect(new URLSearchParams(location.search).get("key")).toBe("left.right");
});
