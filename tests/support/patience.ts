import { vi } from "vitest";
import { PATIENCE } from "./limits";

const { waitFor } = vi;
vi.waitFor = (state, options) =>
  waitFor(state, typeof options === "number" ? options : { timeout: PATIENCE, ...options });
