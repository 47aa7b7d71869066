import type { MediaTools } from "../../media";
import type { VideoTools } from "../../video";
import type { DescribeFrames } from "../../video/cast";
import { createComposingOps } from "./composing";
import { createExchangeOps } from "./exchange";
import { createFilmOps } from "./films";
import { createLinkOp } from "./links";

export interface VideoAgentOptions {
  videoTools: VideoTools;
  /** A model that looks at pictures. */
  describeFrames: DescribeFrames;
}

/** The agent's hands on films: cutting, joining, listening. */
export const createVideoAgentOps = ({ videoTools, describeFrames }: VideoAgentOptions) => ({
  ...createFilmOps(videoTools),
  ...createComposingOps(videoTools, describeFrames),
});

/** What comes from elsewhere, and what goes out. */
export const createMediaAgentTools = (mediaTools: MediaTools, videoTools: VideoTools) => ({
  resolveVideoLink: createLinkOp(mediaTools, videoTools),
  ...createExchangeOps(mediaTools),
});
