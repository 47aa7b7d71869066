import type { Behind, Drawn, DrawnFrom } from "../../../common/planning/own-photos";
import type { PanoramaCamera } from "../image-tools/panorama/camera";

declare module "../core/types" {
  interface CanvasNode {
    /** The row of results in which an agent's node stands. */
    stripKey?: string;
    /** What tells whether its user has changed the words of a clip since agents wrote them. */
    agentPrompt?: string;
    /** The agent that laid the film named its frame. */
    ratioNamed?: boolean;
    /** A table as its reader last took note of it. */
    baseline?: { columns?: string[]; rows?: string[][] };
    /** Of a film's table: what its clips were written from, with the title of their group. Each clip has its own rows. */
    filmed?: {
      film?: string;
      columns?: string[];
      rows?: string[][];
      /** By their nodes the pictures of its people, places and products. */
      looks?: Record<string, Drawn>;
      /** By their nodes all its pictures that were drawn from the user's own. */
      sources?: Record<string, DrawnFrom>;
      /** By their nodes its keyframes, with what was replaced since they were drawn. */
      behind?: Record<string, Behind>;
      /** Of a clip that told its shots as they were: the agent's run that has then changed it, or them. */
      inRun?: string;
    };
    /** The view of a panorama that an agent has set. */
    camera?: PanoramaCamera;
    /** The request of a program outside that made it: the same request makes no second node. */
    mcpMutationKey?: string;
    mcpMutationFingerprint?: string;
    /** The decision of a run that it shows. */
    dramaDecision?: { id: string; runId: string; nextStage?: number };
    dramaClosed?: boolean;
    skillId?: string;
    skillName?: string;

    // Kept for the agent's tools, which read them back
    path?: string;
    /** The part of a film that counts when clips are joined, in seconds. */
    start?: number;
    end?: number;
    directUrl?: string;
    author?: string;
    coverUrl?: string;
    isImage?: boolean;
    via?: string;
    livePhoto?: unknown;
    layerScanCache?: unknown;
    dialogue?: string;
    segment_group?: string;
    segment_index?: number;
  }
}
