/*
 * Drives the power watch with a fake clock, which must be in place before `createPower` takes its
 * first reading.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPower } from "./power";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("only a clock that jumped means that the computer has slept", () => {
  let resumed = 0;
  createPower().onResume(() => void (resumed += 1));
  vi.advanceTimersByTime(60_000);
  expect(resumed).toBe(0);
  // Moves the clock without running timers: the next tick sees more than 40 seconds gone, the two
  // after it only 10 each.
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(30_000);
  expect(resumed).toBe(1);
});
