import { type AiToolOptions, createAiTool } from "./ai-tool";
import { createLooking, type LookingOptions } from "./looking";

/** What the agent does with pictures that lie on the canvas. */
export const createImageAgentTools = (options: AiToolOptions & LookingOptions) => ({
  aiTool: createAiTool(options),
  ...createLooking(options),
});
