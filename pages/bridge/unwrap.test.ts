/*
 * Pins what unwrapIpcResult returns for successful replies and for null, and which record it
 * throws for a failure.
 */
import { expect, test } from "vitest";
import { unwrapIpcResult } from "./unwrap";

test("a reply gives its data, and a failure keeps every field of its error", () => {
  expect(unwrapIpcResult({ ok: true, data: 0 })).toBe(0);
  expect(unwrapIpcResult({ ok: true })).toEqual({ ok: true });
  expect(unwrapIpcResult(null)).toBe(null);
  // Hands back what was thrown; when nothing is thrown the result is undefined, and the comparison
  // fails.
  const thrown = (reply: unknown, fallback?: string) => {
    try {
      unwrapIpcResult(reply, fallback);
    } catch (error) {
      return error;
    }
  };
  expect(thrown({ ok: false, error: { code: "LOGIN_REQUIRED" } })).toEqual({
    name: "MiraboError",
    code: "LOGIN_REQUIRED",
    message: "操作失败",
  });
  expect(thrown({ ok: false, error: "text" }, "生图失败")).toEqual({
    name: "MiraboError",
    message: "生图失败",
  });
});
