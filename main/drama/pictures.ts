import type { Behind, Drawn, DrawnFrom } from "../../common/planning/own-photos";
import { asText, cleanText, trimmedText } from "../../common/values";
import { segmentIn } from "./storyboard/lengths";
import { distinct, positive, shortened } from "./text";

/** The pictures of a production, and what their titles and prompts say of them. */

export type ImageCategory = "base_character" | "base_scene" | "base_product" | "keyframe" | "other";

export interface DramaImageRecord {
  node_id: string;
  title: string;
  category: ImageCategory;
  isPurePlotKeyframe?: boolean;
  /** The user's own, of the product. */
  isPhoto?: true;
  /** What a base picture shows, in a few words. */
  visualAnchor?: string;
  topAttireSig?: string;
  /** All that a keyframe was drawn from. */
  refIds?: string[];
  charRefIds?: string[];
  isFacelessMacro?: true;
  /** Whether the clip of a keyframe showed the product when this was drawn. */
  isOfProduct?: boolean;
  /** A base picture's node as the film knows it; its user may draw it anew right there. */
  drawn?: Drawn;
  drawnFrom?: DrawnFrom;
  behind?: Behind;
}

export interface FilmPictures {
  generatedImages?: readonly DramaImageRecord[];
  /** The user's own photos of the product. */
  attachmentImageIds?: ReadonlySet<string>;
}

export const ofCategory = (images: readonly DramaImageRecord[], category: ImageCategory) =>
  images.filter((image) => image.category === category);
export const titleAndId = ({ title, node_id }: DramaImageRecord) => `${title || node_id}(${node_id})`;

export const normaliseRefIds = (given: unknown): string[] =>
  distinct([given].flat().map(trimmedText).filter(Boolean));

/** What a picture is in the film: the name of its card may be the file's, or the user's own. */
export const titleInFilm = (
  id: string,
  { generatedImages = [], attachmentImageIds }: FilmPictures,
): string | undefined =>
  generatedImages.find(({ node_id }) => node_id === id)?.title ||
  (attachmentImageIds?.has(id) ? "产品锚点｜用户原图" : undefined);

const numberAfter = (pattern: RegExp, title: string) => Number(pattern.exec(title)?.[1] ?? 0);
export const slotNumberOf = (title: string) => numberAfter(/@图\s?(\d{1,3})/, title);
export const extractClipNumFromTitle = (title: string) => numberAfter(/clip[\s_-]?(\d{1,3})/i, title);
/** Of a clip, or of what was asked for one; 0 when nothing tells. */
export function clipNumberOf({ segment_index, title }: { segment_index?: unknown; title?: unknown }) {
  const name = asText(title);
  return Math.round(positive(segment_index)) || extractClipNumFromTitle(name) || segmentIn(name);
}
export const extractKeyframeNumFromTitle = (title: string) => numberAfter(/kf[\s_-]?(\d{1,3})/i, title);

const KEYFRAME_MARK = /九宫格|3[×x]3|kf[-_ ]?0?[1-9]/i;
const EXPLICIT_KEYFRAME = /关键帧|分镜图|(?:clip|shot)[\s_-]?\d/i;
const KEYFRAME_TITLE = /关键帧|分镜|参考帧|首帧|尾帧|起幅|落幅|(?:clip|shot)[\s_-]?\d/i;
const SCENE_TITLE = /场景|空镜|环境|门头|scene/i;
const PRODUCT_TITLE = /产品|商品|包装|product/i;
const BASE_PRODUCT_TITLE = /^(?:产品|商品)(?:[_\s·：:\d]|$)|(?:产品|商品)(?:白底|锚点|定妆)/;
const CHARACTER_TITLE = /角色|人物|定妆|主角|[男女]主|配角|反派|NPC|character/i;
const WHITE_BACKGROUND = /纯白无缝背景|#FFFFFF/;
const asToken = (words: string) => new RegExp(`(?:^|[_\\s·：:])(?:${words})(?:$|[_\\s·：:\\d])`);
const SCENE_TOKEN = asToken("场景|空镜");
const CHARACTER_TOKEN = asToken("角色");

function bySlot(slot: number): ImageCategory | undefined {
  if (slot < 1 || slot > 9) return undefined;
  if (slot <= 3) return slot === 3 ? "base_scene" : "base_character";
  return slot === 9 ? "base_product" : "keyframe";
}

function byTitle(title: string): ImageCategory | undefined {
  if (BASE_PRODUCT_TITLE.test(title) && !EXPLICIT_KEYFRAME.test(title)) return "base_product";
  if (KEYFRAME_TITLE.test(title)) return "keyframe";
  if (SCENE_TITLE.test(title)) return "base_scene";
  if (PRODUCT_TITLE.test(title)) return "base_product";
  return CHARACTER_TITLE.test(title) ? "base_character" : undefined;
}

export function classifyXijuImageCall(args: { title?: unknown; prompt?: unknown }): ImageCategory {
  const [title, prompt] = [trimmedText(args.title), trimmedText(args.prompt)];
  if (KEYFRAME_MARK.test(title) || /storyboard|grid/i.test(title)) return "keyframe";
  if (/^(?:场景|空镜)[_\s·：:\d]/.test(title) && !/(?:clip|shot)[\s_-]?\d/i.test(title)) return "base_scene";
  const isKeyframe = KEYFRAME_TITLE.test(title);
  const isOnWhite = WHITE_BACKGROUND.test(prompt);
  const isPlate = (kind: RegExp) => isOnWhite && kind.test(title) && !isKeyframe;
  if (prompt.includes("画面中空无一人") || (SCENE_TOKEN.test(title) && !isKeyframe)) return "base_scene";
  if (/画面中仅出现一件完整单体商品|单件单体/.test(prompt) || isPlate(PRODUCT_TITLE)) return "base_product";
  if (CHARACTER_TOKEN.test(title) || isPlate(CHARACTER_TITLE)) return "base_character";
  const named = bySlot(slotNumberOf(title)) ?? byTitle(title);
  if (named) return named;
  if (isOnWhite) return prompt.includes("产品") ? "base_product" : "base_character";
  return /@图\s?\d/.test(prompt) ? "keyframe" : "other";
}

export function analyzeXijuImageCall(
  args: Record<string, unknown>,
  images: readonly DramaImageRecord[],
  attachmentIds: ReadonlySet<string>,
) {
  const category = classifyXijuImageCall(args);
  const title = trimmedText(args.title) || "AI 图片";
  const prompt = trimmedText(args.prompt);
  const refIds = normaliseRefIds(args.reference_node_ids);
  const productNodes = ofCategory(images, "base_product");
  const referencesAttachmentProduct = refIds.some((id) => attachmentIds.has(id));
  const usesProductNode = productNodes.some(({ node_id }) => refIds.includes(node_id));
  const isPlot =
    /纯剧|无产品|无品/.test(title) || /纯剧情|(?:不含|不出现|没有|无)(?:任何)?[产商]品/.test(prompt);
  const isPurePlotKeyframe =
    category === "keyframe" && !referencesAttachmentProduct && !usesProductNode && isPlot;
  return {
    category,
    title,
    prompt,
    refIds,
    productNodes,
    referencesAttachmentProduct,
    usesProductNode,
    isPurePlotKeyframe,
  };
}

/** The record that a new picture of this title takes the place of; -1 when there is none. */
export function findMatchingImageSlotIndex(images: readonly DramaImageRecord[], title: string): number {
  if (!title.trim()) return -1;
  const slot = slotNumberOf(title);
  const sameSlot = slot > 0 ? images.findIndex((image) => slotNumberOf(image.title) === slot) : -1;
  return sameSlot >= 0 ? sameSlot : images.findIndex((image) => image.title.trim() === title.trim());
}

const ANCHOR_CHARS: Partial<Record<ImageCategory, number>> = {
  base_scene: 180,
  base_product: 160,
  base_character: 120,
};
const CAMERA_PRESET =
  /iPhone\s*原相机直出|35mm\s*竖屏写实实拍|50mm\s*[–-]\s*85mm\s*竖屏短剧|贴近台面\s*30cm\s*极近微距/i;
const BOILERPLATE =
  /(?:9:16\s*竖幅(?:全身构图|无人空镜)|画面中空无一人|纯白无缝背景（#FFFFFF）|画面洁净无多余)[^。]*。?/g;

export function summarizeImageAnchor(prompt: unknown, category: ImageCategory): string {
  const cap = ANCHOR_CHARS[category];
  return cap
    ? shortened(cleanText(asText(prompt).split(CAMERA_PRESET)[0].replace(BOILERPLATE, "")), cap)
    : "";
}

/** "角色_1_主角林晚" is 林晚. */
export const extractRoleNameFromCharTitle = (title: string) =>
  title
    .replace(
      /@?图\s?\d+|#\d+$|骨相|角色|人物|定妆照?|正面|锚点|白底|全身|[男女]?主角|[男女]主|配角|反派/g,
      " ",
    )
    .split(/[\s_·｜|/:：\-（）()\d]+/)
    .find((piece) => piece.length >= 2) ?? "";

/** What a picture is for; titles may go on with a description. Empty when the title does not tell. */
export function purposeOf(title: string): string {
  const [clip, frame] = [extractClipNumFromTitle(title), extractKeyframeNumFromTitle(title)];
  if (clip && frame) return `clip${clip}-kf${frame}`;
  const [, kind, mark] = /^(角色|场景|产品)_(\d+[A-Z]?)(?![\dA-Za-z])/.exec(title) ?? [];
  if (!kind) return "";
  return [kind, mark, kind === "角色" && extractRoleNameFromCharTitle(title)].filter(Boolean).join("-");
}

/** What no clip can be made from, by its title alone: a cover, or a picture for a shop. */
export const isOwnPicture = (title: string) => classifyXijuImageCall({ title }) === "other";

export const formatCharacterMapHint = (images: readonly DramaImageRecord[]) =>
  ofCategory(images, "base_character").map(titleAndId).join("、");
