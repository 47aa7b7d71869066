import type { GenerationSettings } from "./settings";

/** The records that the model catalogue and the generation rules work on. */

export type MediaKind = "image" | "video" | "audio";
export type Orientation = "portrait" | "landscape";

/** Prices and limits in the gateway's own words; the gateway may send more. */
export interface Pricing {
  seconds_range?: [number, number];
  seconds_min?: number;
  seconds_max?: number;
  /** Points per second by tier in capitals ("768P"). */
  credits_per_second?: Record<string, number>;
  credits_min?: number;
  credits_max?: number;
  credits_per_image?: number;
  included_ref_images?: number;
  extra_ref_credits?: number;
  max_ref_images?: number;
  max_ref_audios?: number;
  max_ref_videos?: number;
  max_chars?: number;
  chars_per_block?: number;
  calls_per_request?: number;
  resolutions?: CatalogEntry["resolutions"];
  [field: string]: unknown;
}

export interface CatalogEntry {
  id: string;
  type?: MediaKind;
  displayName: string;
  label?: string;
  description?: string;
  icon?: string;
  pricing?: Pricing;
  resolutions?: { value?: string; credits_per_sec?: number; [field: string]: unknown }[];
  maxRefImages?: number;
  maxRefAudios?: number;
  endpoint?: string;
  /** The program ships the model before the gateway lists it. */
  gatewayPending?: boolean;
  [field: string]: unknown;
}

export type ModelLists = Record<MediaKind, CatalogEntry[]>;

/** The page's loaded catalogue; its lists are empty until the gateway has answered once. */
export interface ModelCatalog extends ModelLists {
  loaded: boolean;
  error: string;
}

export interface ChatModel {
  id: string;
  displayName: string;
  label?: string;
  description: string;
  icon?: string;
  upstreamId?: string;
  pricing: Pricing;
}

export interface VideoTier {
  id: string;
  label: string;
  /** The portrait size; a pose-transfer tier has the size of its own orientation. */
  w?: number;
  h?: number;
  /** Only where a take at this tier is shorter than the model's longest. */
  maxSeconds?: number;
  ratios?: string[];
  /** The wire value of a pose-transfer tier. */
  resolutionValue?: string;
  creditsPerSecond?: number;
}

/** What one video model can do: the panel, the checks, the planners and the request all follow this record. */
export interface VideoCaps {
  kind?: string;
  label?: string;
  tagline?: string;
  eta?: string;
  /** The gateway's id of the model. */
  upstreamId?: string;
  model?: string;
  workflow?: string;
  tiers?: VideoTier[];
  ratios?: string[];
  /** Present where the frame is only ever portrait or landscape. */
  orientations?: Orientation[];
  duration: { min: number; max: number; default: number };
  defaultTier?: string;
  defaultRatio?: string;
  defaultOrientation?: Orientation;
  defaultMode?: number;
  modes?: ContentMode[];
  maxRefImages?: number;
  maxRefAudios?: number;
  maxRefVideos?: number;
  refImageRequired?: boolean;
  refVideoRequired?: boolean;
  /** The reference video must last 2 to 15 seconds. */
  refVideoWindow?: boolean;
  /** How much of a reference video the model really looks at. */
  refVideoMaxSeconds?: number;
  refVideoHint?: string;
  imageRoleHint?: string;
  seed?: boolean;
  promptMaxChars?: number;
  /** "prism": long takes only at 720p or 768p, in 16:9, from images alone. */
  longDurationRule?: "prism";
}

export interface ContentMode {
  id: number;
  type: "真人" | "漫剧";
  act: "文戏" | "武戏";
  realistic: boolean;
  /** The name in the one-line summary. */
  short: string;
  hint: string;
}

/** One reference of a node: stored by hand, or built from a connection whenever it is needed. */
export interface ReferenceRecord {
  id: string;
  name?: string;
  title?: string;
  src: string;
  /** An image when absent. */
  kind?: MediaKind;
  /** The reference came through a connection; never stored. */
  origin?: "edge";
  subjectId?: string;
  subjectName?: string;
  poster?: string;
  durationSec?: number;
  /** Of a film that came from a file; a node knows its own. */
  mediaWidth?: number;
  mediaHeight?: number;
  mime?: string;
  /** Added through the prompt: it lives only as long as its token stands there. */
  viaPrompt?: boolean;
  recorded?: boolean;
  /** What it is to a long film's segment, where its name does not tell. */
  role?: string;
  /** Of a copy: the id of what it shows, which is a node or one of the subject's pictures. */
  of?: string;
  /** A long film keeps it back until a later segment; false where that shows it by now. */
  notWith?: boolean;
}

/** What the rules read of a planner's mark on a shot. The planners declare all that it holds. */
export interface ShotMark {
  start?: number;
  end?: number;
  span?: number;
  nextSpan?: number;
  lockedSeconds?: boolean;
  dialogue?: string;
  dialogueNodeId?: string;
  kind?: string;
  audioSource?: string;
  roleNodeIds?: string[];
}

/** What the rules read of a node. */
export interface GenerationRecord extends GenerationSettings {
  /** The group that it lies in. */
  parentId?: string | null;
  plevikShot?: ShotMark;
  replicate?: ShotMark;
  longform?: ShotMark;
  split?: ShotMark;
  id?: string;
  type?: string;
  title?: string;
  src?: string;
  poster?: string;
  status?: string;
  mediaWidth?: number;
  mediaHeight?: number;
  mediaRatioLabel?: string;
  durationSec?: number;
  references?: ReferenceRecord[];
  text?: string;
  columns?: string[];
  rows?: string[][];
  /** The pictures of a subject. */
  members?: ReferenceRecord[];
}

export interface SceneEdge {
  from: string;
  to: string;
  /** Provenance, not an input. */
  lineage?: boolean;
}

/**
 * What the rules read beside the node itself. The page hands over its live canvas, a test a few records. A rule changes
 * at most the node that it is asked about.
 */
export interface Scene {
  nodeById(id: string): GenerationRecord | null | undefined;
  readonly edges: readonly SceneEdge[];
  /** The loaded lists; an empty one is replaced by the built-in models. */
  readonly catalog: ModelLists;
  /** The speech model chosen in the shell. */
  readonly audioModelId?: string;
  /** The shell's hidden unlock is on. */
  readonly internalModelsUnlocked?: boolean;

  normalizeTableData(
    columns: unknown,
    rows: unknown,
  ): { ok: true; columns: string[]; rows: string[][] } | { ok: false; error?: string };
  /** Brings a subject's members into shape, so that only those with media remain. */
  ensureSubjectNode(node: GenerationRecord): GenerationRecord;
  normalizeKelvoMediaUrl(address: string): string;
  /** The label of sound that was cut from a video; empty for any other node. */
  derivedAudioSourceLabel(node: GenerationRecord): string;
  /** The other shots of its storyboard. */
  shotsBeside(node: GenerationRecord): GenerationRecord[];
  /** It is part of a layout, which has planned its frame. */
  isLaidOut(node: GenerationRecord): boolean;
}
