import { type AiToolOptions, createAiTool } from "./ai-tool";
import { createLivePhotoTool, type LivePhotoToolOptions } from "./live-photo";
import { createLooking, type LookingOptions } from "./looking";

/** What the agent does with pictures that lie on the canvas. */
export const createImageAgentTools = (options: AiToolOptions & LivePhotoToolOptions & LookingOptions) => ({
  aiTool: createAiTool(options),
  livePhoto: createLivePhotoTool(options),
  ...createLooking(options),
});
