/*
 * Runs the progress bar against an invented clock and checks where it stands after given spans and
 * events.
 */
import { expect, test } from "vitest";
import { advance, noteEvent, startLive } from "./progress";

/**
 * `Omit` on a union keeps only the keys that its members share, so `text` is added to each of them
 * to survive.
 */
type News = Parameters<typeof noteEvent>[1] extends infer Event
  ? Omit<Event & { text?: string }, "id">
  : never;

/** The bar after each of the spans, in which the button repaints five times a second. */
function watch(...spans: (number | News)[]) {
  const live = startLive("a", 0);
  let now = 0;
  const seen: number[] = [];
  for (const span of spans) {
    if (typeof span === "object") {
      noteEvent(live, { id: "a", ...span } as never, now);
      continue;
    }
    for (const end = now + span * 1000; now < end; ) {
      now += 200;
      const before = live.percent;
      // Checked at each repaint, so a step back within a span fails too.
      expect(advance(live, now)).toBeGreaterThanOrEqual(before);
    }
    seen.push(Math.round(live.percent * 10) / 10);
  }
  return { live, seen };
}
const model = "m";

test("the bar moves on real signals only and is never full before the result", () => {
  // 12 + 18 × (1 − e^(−40/20)) is 27.6: without news the bar can only near 30.
  expect(watch(40).seen).toEqual([27.6]);
  const thinking = { type: "reasoning", model, text: "想".repeat(3000) } as const;
  const writing = { type: "delta", model, text: "写".repeat(600) } as const;
  // Half of the 1200 expected characters gives 58 + 34 × 0.5 = 75; 1800 count as 1200 and stop at
  // 92.
  expect(watch(10, thinking, 30, writing, 60, writing, writing, 300).seen).toEqual([19.1, 51.8, 75, 92]);
});

test("another model clears the text and goes on from where the bar stood", () => {
  const writing = { type: "delta", model, text: "写".repeat(60) } as const;
  const fallback = { type: "fallback", from: "甲", to: "乙", reason: "" } as const;
  const { live, seen } = watch(1, writing, 10, fallback, 0.2, 600);
  expect(live).toMatchObject({ text: "", notice: "甲 暂不可用，已切到 乙" });
  // The cleared counts alone would allow less than 30, so the bar climbs from 59.7 towards 78
  // instead.
  expect(seen.slice(1)).toEqual([59.7, expect.closeTo(59.8, 0), 78]);
});
