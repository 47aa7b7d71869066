import type { VideoTools } from "../../video";
import { createComposingOps } from "./composing";
import { createFilmOps } from "./films";

/** The agent's hands on films: cutting, joining, listening. */
export const createVideoAgentOps = (tools: VideoTools) => ({
  ...createFilmOps(tools),
  ...createComposingOps(tools),
});
