import { type FieldsOf, kept, ofMedium, ofOriginal } from "../../../common/node-fields";
import type { Behind, Drawn, DrawnFrom } from "../../../common/planning/own-photos";
import { asNumber } from "../../../common/values";
import type { PanoramaCamera } from "../image-tools/panorama/camera";

export const agentFields = {
  /** The row of results in which an agent's node stands. */
  stripKey: kept<string>(),
  /** What tells whether its user has changed the words of a clip since agents wrote them. */
  agentPrompt: kept<string>(),
  /** The agent that laid the film named its frame. */
  ratioNamed: kept<boolean>(),
  /** A table as its reader last took note of it. */
  baseline: kept<{ columns?: string[]; rows?: string[][] }>(),
  /** Of a film's table: what its clips were written from, with the title of their group. Each clip has its own rows. */
  filmed: kept<{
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
  }>(),
  /** The view of a panorama that an agent has set. */
  camera: kept<PanoramaCamera>({ isRead: true }),
  /** The request of a program outside that made it: the same request makes no second node. */
  mcpMutationKey: ofOriginal<string>(),
  mcpMutationFingerprint: ofOriginal<string>(),
  /** The decision of a run that it shows. */
  dramaDecision: kept<{ id: string; runId: string; nextStage?: number }>(),
  dramaClosed: kept<boolean>(),
  skillId: kept<string>(),
  skillName: kept<string>(),

  // Kept for the agent's tools, which read them back
  path: ofMedium<string>({ isRead: true, take: String }),
  /** The part of a film that counts when clips are joined, in seconds. */
  start: kept<number>({ isRead: true }),
  end: kept<number>({ isRead: true }),
  directUrl: kept<string>({ take: String }),
  author: kept<string>({ isRead: true, take: String }),
  coverUrl: kept<string>({ take: String }),
  isImage: kept<boolean>({ take: Boolean }),
  via: kept<string>({ take: String }),
  livePhoto: kept<unknown>({ isRead: true, take: (said) => said }),
  layerScanCache: ofMedium<unknown>({ isRead: true, take: (said) => said }),
  dialogue: kept<string>({ isRead: true, take: String }),
  segment_group: kept<string>({ isRead: true, take: String }),
  segment_index: kept<number>({ isRead: true, take: asNumber }),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof agentFields> {}
}
