/*
 * Holds what a post consists of and the rules for filling it. A seed sets the fields it brings,
 * `assetsOf` lists the media on offer, and `choose` keeps the selection and the post type in step.
 * The functions change the given draft in place, so every screen holding it sees the same values.
 */
import { normalizeTagTokenList, normalizeUiPlatform, type PlatformId } from "../../../common/platforms";
import { DEFAULT_PROFILE_ID } from "../../../common/records/browser";
import { cutTo } from "../../../common/values";
import { type Asset, canvasAssets } from "../parts";

export interface PublishDraft {
  platform: PlatformId;
  postType: "image" | "video";
  profileId: string;
  /** To which space its post will take the browser once its turn comes. */
  takesTo?: string;
  title: string;
  content: string;
  tags: string[];
  submitMode: "preview" | "direct";
  /** In the order of choosing. */
  selectedSrcs: Set<string>;
  extraLocalAssets: Asset[];
  /** Only a prepared Douyin post has it; that one offers no other platform, media or mode. */
  aiGenerated?: boolean;
}

/**
 * Tests for presence, so a prepared post with `aiGenerated: false` counts too.
 */
export const isHandoff = (draft: PublishDraft) => draft.aiGenerated !== undefined;

/**
 * A function, so that no two drafts share a set or an array.
 */
export const newPublishDraft = (): PublishDraft => ({
  platform: "xiaohongshu",
  postType: "image",
  profileId: DEFAULT_PROFILE_ID,
  submitMode: "preview",
  title: "",
  content: "",
  tags: [],
  selectedSrcs: new Set(),
  extraLocalAssets: [],
});

export interface DraftSeed {
  selectedNodes?: { src?: string; kind?: string; title?: string }[];
  postType?: string;
  platform?: string;
  profileId?: string;
  title?: string;
  content?: string;
  tags?: string[];
  tagsText?: string;
  submitMode?: string;
}

export function seedPublishDraft(draft: PublishDraft, seed: DraftSeed, activeProfileId?: string) {
  const { selectedNodes: nodes = [], postType, platform, title, content, submitMode } = seed;
  if (nodes.length > 0) {
    // Nodes without a source are dropped.
    draft.selectedSrcs = new Set(nodes.flatMap(({ src }) => src || []));
    draft.postType = nodes.some(({ kind }) => kind === "video") ? "video" : "image";
    // Fills only an empty title, whereas the seed's own `title` below replaces any.
    draft.title ||= cutTo(nodes[0].title ?? "", 30);
  } else if (postType) draft.postType = postType === "video" ? "video" : "image";
  if (platform) draft.platform = normalizeUiPlatform(platform);
  // Without an account in the seed, the active one replaces the draft's choice.
  draft.profileId = seed.profileId || activeProfileId || draft.profileId;
  if (title) draft.title = cutTo(title, 30);
  if (content) draft.content = content.trim();
  if (seed.tags ?? seed.tagsText) draft.tags = normalizeTagTokenList(seed.tags ?? seed.tagsText);
  if (submitMode) draft.submitMode = submitMode === "direct" ? "direct" : "preview";
}

function readCanvasAssetsWithPrompt(): Asset[] {
  // Assets carry no prompt here, so it is looked up by the node's id.
  const prompts = new Map(window.canvasDemo?.getState().nodes.map(({ id, prompt }) => [id, prompt]));
  return canvasAssets().map((asset) => ({ ...asset, prompt: prompts.get(asset.id) ?? "" }));
}

/** What the post can be made of. */
export function assetsOf(draft: PublishDraft): Asset[] {
  const own = isHandoff(draft) ? [] : readCanvasAssetsWithPrompt().filter(({ kind }) => kind !== "audio");
  // An added file that is also on the canvas is listed once, as the canvas asset.
  return [...own, ...draft.extraLocalAssets.filter(({ src }) => !own.some((asset) => asset.src === src))];
}

/** A post is one film or a set of pictures. */
export function choose(draft: PublishDraft, { src, kind }: Asset) {
  // Choosing a film after two pictures leaves the film alone; a picture chosen next removes it,
  // while further pictures add up.
  const films = assetsOf(draft).filter((asset) => asset.kind === "video");
  if (kind === "video") draft.selectedSrcs.clear();
  for (const film of films) draft.selectedSrcs.delete(film.src);
  draft.selectedSrcs.add(src);
  draft.postType = kind === "video" ? "video" : "image";
}
