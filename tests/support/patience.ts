import { afterAll, vi } from "vitest";
import { PATIENCE } from "./limits";

const { waitFor } = vi;
vi.waitFor = (state, options) =>
  waitFor(state, typeof options === "number" ? options : { timeout: PATIENCE, ...options });

// A page's clocks end with it; those of Node.js would go on when its window is gone.
if (typeof window !== "undefined") {
  const start = globalThis.setTimeout;
  let isOpen = true;
  globalThis.setTimeout = ((call: (...args: unknown[]) => void, ...rest: [number]) =>
    start((...args) => isOpen && call(...args), ...rest)) as typeof setTimeout;
  afterAll(() => {
    isOpen = false;
  });
}
