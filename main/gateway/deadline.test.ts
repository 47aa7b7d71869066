/*
 * Checks with fake timers and a hand-driven clock that a limit whose timer fires an hour late
 * begins anew, and that the next 100 ms, on time, abort it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { startDeadline } from "./deadline";

test("a limit that passed while the computer slept begins anew, so that an answer is still read", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let clock = 0;
  onTestFinished(vi.spyOn(performance, "now").mockImplementation(() => clock).mockRestore);
  const { signal } = startDeadline(100);
  const pass = (slept = 0) => {
    clock += 100 + slept;
    vi.advanceTimersByTime(100);
    return signal.aborted;
  };
  expect([pass(3_600_000), pass()]).toEqual([false, true]);
});
