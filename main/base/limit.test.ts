/*
 * Checks with faked clocks and one real child process that a limit rings after waking time only
 * and that a very long one does not ring early.
 */
import { afterEach, expect, test, vi } from "vitest";
import { startLimit } from "./limit";
import { runProgram } from "./run-program";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a limit that passed while the computer slept begins anew, so that an answer is still read", () => {
  vi.useFakeTimers();
  let clock = 0;
  vi.spyOn(performance, "now").mockImplementation(() => clock);
  const ring = vi.fn();
  startLimit(100, ring);
  const pass = (slept = 0) => {
    // The first timer finds 3,600,100 ms gone, more than 100 + 5000, and begins anew; the second
    // finds 100 and rings.
    clock += 100 + slept;
    vi.advanceTimersByTime(100);
    return ring.mock.calls.length;
  };
  expect([pass(3_600_000), pass()]).toEqual([0, 1]);
});

test("a limit of weeks does not ring at once", () => {
  vi.useFakeTimers();
  const ring = vi.fn();
  // 5,184,000,000 ms is more than a timer holds, which would otherwise ring almost at once.
  startLimit(60 * 86_400_000, ring);
  vi.advanceTimersByTime(86_400_000);
  expect(ring).not.toHaveBeenCalled();
});

test("work on a film outlives a sleep of the computer", async () => {
  // Bound before the spy is set, or the mock would call itself.
  const now = performance.now.bind(performance);
  const start = now();
  // An hour passes with the first limit.
  vi.spyOn(performance, "now").mockImplementation(() => now() + (now() - start > 700 ? 3_600_000 : 0));
  expect(await runProgram("sleep", ["1.8"], { timeout: 1500 })).toMatchObject({ code: 0, timedOut: false });
});
