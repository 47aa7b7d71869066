import type { PanoramaCamera } from "../image-tools/panorama/camera";

declare module "../core/types" {
  interface CanvasNode {
    /** The row of results in which an agent's node stands. */
    stripKey?: string;
    /** A table as its reader last took note of it. */
    baseline?: { columns?: string[]; rows?: string[][] };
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
