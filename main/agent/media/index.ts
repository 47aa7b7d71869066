/*
 * Puts the agent's film and media operations together into two plain objects, spread from the
 * factories of this folder. Nothing is kept here: the tools come in as arguments, so a caller
 * decides what the operations work on, be it real tools or mocks.
 */
import type { MediaTools } from "../../media";
import type { VideoTools } from "../../video";
import type { VideoSplit } from "../../video/split";
import { createComposingOps } from "./composing";
import { createExchangeOps } from "./exchange";
import { createFilmOps } from "./films";
import { createLinkOp } from "./links";

export interface VideoAgentOptions {
  videoTools: VideoTools;
  videoSplit: VideoSplit;
}

/** The agent's hands on films: cutting, joining, listening. */
export const createVideoAgentOps = ({ videoTools, videoSplit }: VideoAgentOptions) => ({
  ...createFilmOps(videoTools),
  ...createComposingOps(videoTools, videoSplit),
});

/** What comes from elsewhere, and what goes out. */
export const createMediaAgentTools = (mediaTools: MediaTools, videoTools: VideoTools) => ({
  resolveVideoLink: createLinkOp(mediaTools, videoTools),
  ...createExchangeOps(mediaTools),
});
