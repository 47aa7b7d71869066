import { expect, test, vi } from "vitest";
import { startProgressTicker } from "./progress";
import type { Run } from "./runs";

test.each([
  ["generating", 60, 65],
  // It waits for its turn.
  ["queued", 1, 1],
  // It has its result, which is still being written.
  ["ready", 100, 100],
])("the bar of a node that is %s goes from %i to %i", (status, before, after) => {
  vi.useFakeTimers();
  const node = { status, progress: before };
  const run = {
    isCurrent: () => true,
    node: () => node,
    show: (patch: object) => Object.assign(node, patch),
  };
  const stop = startProgressTicker(run as unknown as Run, { from: 60 });
  vi.advanceTimersByTime(1200);
  stop();
  vi.useRealTimers();
  expect(node.progress).toBe(after);
});
