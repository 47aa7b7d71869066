import { vi } from "vitest";

// As with polls: a wait ends with its state, and its limit only has to outlast a busy machine.
const { waitFor } = vi;
vi.waitFor = (state, options) =>
  waitFor(state, typeof options === "number" ? options : { timeout: 60_000, ...options });
