// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createCaller } from "./caller";

test("the title calls a user who is elsewhere, until they come", () => {
  const focus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const reports: boolean[] = [];
  const { mark } = createCaller((watched) => reports.push(watched));
  document.title = "画布";
  mark(true);
  expect(document.title).toBe("画布");

  focus.mockReturnValue(false);
  window.dispatchEvent(new Event("blur"));
  mark(true);
  mark(true);
  expect(document.title).toBe("● 画布");

  focus.mockReturnValue(true);
  window.dispatchEvent(new Event("focus"));
  expect(document.title).toBe("画布");
  expect(reports).toEqual([false, true]);
});
