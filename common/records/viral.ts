/** A film that sold well, as timed shots and the texts that describe it. */

export interface TemplateShot {
  /** From 1. */
  index: number;
  startSec: number;
  endSec: number;
  durationSec: number;
  sceneType?: string;
  visual: string;
  camera: string;
  spoken: string;
  /** The user has written its line; false while it is still that of the template. */
  own?: boolean;
  frameMediaUrl?: string;
  productionType?: string;
}

/** What a whole clip looks and sounds like. */
export const LOOK_FIELDS = ["style", "environment", "camera", "lighting", "character", "bgm"] as const;
export type ClipLook = Record<(typeof LOOK_FIELDS)[number], string>;

export interface ViralTemplate extends ClipLook {
  id: string;
  origin: "user_custom" | "builtin_cn" | "builtin_overseas";
  regionGroup: "domestic" | "overseas";
  market: string;
  category: string;
  categoryLabel: string;
  title: string;
  videoType: string;
  durationSec: number;
  hook: string;
  hooks?: string[];
  presenter: string;
  promo?: string[];
  voiceover?: boolean;
  lang: string;
  rank?: string;
  rankPeriod?: string;
  sourceUrl?: string;
  localVideoUrl?: string;
  creator?: string;
  published?: string;
  openingLine: string;
  painPoint: string;
  keyVisuals: string[];
  promptZh?: string;
  promptEn?: string;
  shots: TemplateShot[];
  createdAt?: number;
  updatedAt?: number;
  /** Of built-in templates in other languages. */
  titleZh?: string;
  openingLineZh?: string;
  painPointZh?: string;
}

export interface LibraryMeta {
  markets?: { code: string; name: string }[];
  categories?: { id: string; label: string }[];
  attribution?: string;
}

export interface TemplateLibrary {
  meta: LibraryMeta;
  builtin: ViralTemplate[];
  custom: ViralTemplate[];
  stats: { builtinCount: number; customCount: number };
}

/** Each of the three analyses may be missing. */
export interface BuildRequest {
  title?: string;
  sourceUrl?: string;
  localVideoUrl?: string;
  durationSec?: number;
  category?: string;
  splitResult?: unknown;
  transcriptResult?: unknown;
  reverseResult?: unknown;
  /** A model names hook, pain point and style, and is paid; on unless false. */
  useLlm?: boolean;
}

export type PresenterMode = "character" | "hands-only";
export type MarketMode = "cn_douyin" | "global_tiktok";

/** A video that goes on with the script of the one before it. */
export interface FollowingPart {
  shots: TemplateShot[];
  durationSec: number;
  extraDirection: string;
}

export interface AdaptRequest {
  template: Partial<ViralTemplate>;
  productName: string;
  sellingPoints: string;
  forbiddenClaims: string;
  extraDirection: string;
  productImages: string[];
  presenterMode: PresenterMode;
  presenterName: string;
  presenterImage: string;
  backgroundImage: string;
  backgroundName: string;
  marketMode: MarketMode;
  language: string;
  durationSec: number;
  /** Further videos of the same script; `template`, `durationSec` and `extraDirection` are the first one's. */
  following?: FollowingPart[];
  modelId: string;
}

export interface PublishCopy {
  title: string;
  caption: string;
  hashtags: string[];
}

export interface AdaptedPart {
  shots: TemplateShot[];
  /** For when there are no shots. */
  h3VideoPrompt: string;
  keyframePrompt: string;
}

export interface Adapted extends ClipLook, AdaptedPart {
  title: string;
  publishCopy: PublishCopy | null;
  /** Who speaks beside the presenter. */
  speakers?: string[];
  model: string;
  /** One for each of the request's. */
  following?: AdaptedPart[];
}
