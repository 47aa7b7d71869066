import type { ImageJobOptions } from "../../agent/generation/image-job";
import type { SubmitVideoOptions } from "../../agent/generation/submit-video";
import type { VideoNodeOptions } from "../../agent/generation/video-node";
import type { ToolArgs, ToolResult } from "../../base/tools/record";

/** The agent's own tools, which do the work of the jobs. */
export interface JobTools {
  image(args: ToolArgs, options: ImageJobOptions): Promise<ToolResult>;
  /** Places a video node and submits nothing. */
  video(args: ToolArgs, options: VideoNodeOptions): Promise<ToolResult>;
  /** Answers as soon as the gateway has taken the task. */
  submitVideoNode(args: ToolArgs, options: SubmitVideoOptions): Promise<ToolResult>;
}
