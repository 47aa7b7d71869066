import { DEFAULT_IMAGE_MODEL } from "../../common/models/catalogue";
import { trimmedText } from "../../common/values";
import type { ToolArgs } from "../base/tools/record";
import type { AgentContext } from "./types";

/** What a tool's declaration and its operation must agree on. */

export const RATIO_TO_SIZE: Record<string, string> = {
  "1:1": "1024x1024",
  "3:2": "1536x1024",
  "16:9": "1536x864",
  "4:3": "1536x1152",
  "2:3": "1024x1536",
  "9:16": "864x1536",
  "3:4": "1152x1536",
};

/** The model takes the picture as the first of the film. */
export const LIVE_FILM = { modelId: "video-frames", seconds: 6 };

const REALISTIC_MODEL = "nano-banana-2.1";

/** The model of an edit, which decides its price. */
export function editModel({ tool, realism, model }: ToolArgs, { imageModelId }: Partial<AgentContext>) {
  const usual = tool === "de-ai" && realism !== false ? REALISTIC_MODEL : imageModelId;
  return trimmedText(model) || usual || DEFAULT_IMAGE_MODEL;
}
